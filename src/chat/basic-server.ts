import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { madeAmong } from "../tasks/basic-server";
import { counted } from "./conversations";

supplement({
  "GET /conversations": ({ items }, sent) =>
    sent && [sent.total, sent.unreadCount].includes(undefined) ? counted(items) : undefined,
  async "POST /conversations"({ conversation }, _sent, { body }) {
    if (conversation?.taskId) return undefined;
    const { items } = await api("GET /conversations");
    const isIt = ({ id, taskId, peer }: (typeof items)[number]) =>
      conversation ? id === conversation.id : taskId === body.taskId && peer.id === body.peerId;
    return { conversation: madeAmong(items, isIt) };
  },
  async "POST /conversations/:id/messages"({ message }, _sent, { id, body }) {
    if (message?.senderId) return undefined;
    const { items } = await api("GET /conversations/:id/messages", { id });
    const isIt = ({ senderId, type, content }: (typeof items)[number]) =>
      senderId === ownUserId() && (type !== "text" || content === body.content);
    return { message: madeAmong(items.reverse(), isIt) };
  },
});
