import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { madeAmong } from "../tasks/basic-server";
import { counted } from "./conversations";

supplement({
  "GET /conversations": ({ items }, sent) =>
    sent && [sent.total, sent.unreadCount].includes(undefined) ? counted(items) : undefined,
  async "POST /conversations"({ conversation }, _sent) {
    if (conversation?.taskId) return undefined;
    const { items } = await api("GET /conversations");
    return { conversation: madeAmong(items, ({ id }) => id === conversation?.id) };
  },
  async "POST /conversations/:id/messages"({ message }, _sent, { id }) {
    if (message?.senderId) return undefined;
    const { items } = await api("GET /conversations/:id/messages", { id });
    return { message: madeAmong(items.reverse(), ({ senderId }) => senderId === ownUserId()) };
  },
});
