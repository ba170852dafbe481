import type { ConversationMessage } from "../../contract/conversations";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { madeAmong, supplement } from "../client/replies";
import { isSameText } from "../tasks/basic-server";
import { counted } from "./conversations";

supplement({
  "GET /conversations": ({ items }, sent) =>
    sent && [sent.total, sent.unreadCount].includes(undefined) ? counted(items) : undefined,
  async "POST /conversations"({ conversation }, _sent) {
    if (conversation?.taskId) return undefined;
    const { items } = await api("GET /conversations");
    return { conversation: madeAmong(items, ({ id }) => id === conversation?.id) };
  },
  async "POST /conversations/:id/messages"({ message }, _sent, { id, body }) {
    if (message?.senderId) return undefined;
    const { items } = await api("GET /conversations/:id/messages", { id });
    const isSent = ({ senderId, type, content }: ConversationMessage) =>
      senderId === ownUserId() &&
      type === body.type &&
      (type !== "text" || isSameText(content, body.content));
    return { message: madeAmong(items.reverse(), isSent) };
  },
});
