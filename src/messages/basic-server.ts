/*
 * Counts the messages without readAt when the reply carries no unreadCount.
 */
import { supplement } from "../client/replies";

supplement({
  "GET /official-messages": (reply, sent) =>
    sent && {
      ...reply,
      unreadCount: Number(sent.unreadCount ?? reply.items.filter(({ readAt }) => !readAt).length),
    },
});
