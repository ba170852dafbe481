/*
 * Completes replies to three conversation requests that may lack fields. Each handler returns
 * undefined when what it looks for is there, and otherwise reads further through `api` to build
 * the reply.
 */
import type { ConversationMessage } from "../../contract/conversations";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { madeAmong, supplement } from "../client/replies";
import { isSameText } from "../tasks/basic-server";
import { counted } from "./conversations";

supplement({
  async "GET /conversations"({ items }, sent) {
    if (!sent || [sent.total, sent.unreadCount].every(Number.isInteger)) return undefined;
    const page = counted(items);
    // The poll compares it with this count, and would read the list again and again.
    const { count } = await api("GET /conversations/unread-count").catch(() => ({ count: page.unreadCount }));
    // The server's count replaces the page's own, which remains only when asking for it has
    // failed.
    return { ...page, unreadCount: count };
  },
  async "POST /conversations"({ conversation }, _sent) {
    if (conversation?.taskId) return undefined;
    const { items } = await api("GET /conversations");
    return { conversation: madeAmong(items, ({ id }) => id === conversation?.id) };
  },
  async "POST /conversations/:id/messages"({ message }, _sent, { id, body }) {
    if (message?.senderId) return undefined;
    const { items } = await api("GET /conversations/:id/messages", { id });
    // Without an id the message is recognised by sender, type and, for texts, content; pictures
    // and videos match on sender and type alone.
    const isSent = ({ senderId, type, content }: ConversationMessage) =>
      senderId === ownUserId() &&
      type === body.type &&
      (type !== "text" || isSameText(content, body.content));
    return { message: madeAmong(items.reverse(), isSent) };
  },
});
