import { supplement } from "../client/replies";

supplement({
  "GET /official-messages": (reply, sent) =>
    sent && sent.unreadCount === undefined
      ? { ...reply, unreadCount: reply.items.filter(({ readAt }) => !readAt).length }
      : undefined,
});
