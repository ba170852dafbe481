import type { OfficialMessage } from "../../contract/notifications";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { serverNow } from "../common/server-time";

/** What platform staff have written to this user, newest first. */
export const officialMessages = remote(() => api("GET /official-messages", { query: { limit: 100 } }), {
  items: [],
  unreadCount: 0,
});

/** Asks for the number alone, and for the messages only when that has changed. */
export async function readOfficialNews() {
  const { unreadCount } = await api("GET /official-messages", { query: { limit: 1 } });
  if (unreadCount !== officialMessages.value.unreadCount) await officialMessages.read();
}

/** With its whole text, which another server's list may have shortened. */
export async function markOfficialRead(id: string) {
  const [text, { readAt }] = await Promise.all([
    api("GET /official-messages/:id", { id }).then(
      ({ message }) => message.body,
      () => "",
    ),
    api("POST /official-messages/:id/read", { id, body: {} }),
  ]);
  const { items, unreadCount } = officialMessages.value;
  const now = new Date(serverNow()).toISOString();
  const wasUnread = items.some((message) => message.id === id && !message.readAt);
  officialMessages.set({
    items: items.map((message) =>
      message.id === id ? { ...message, body: text || message.body, readAt: readAt || now } : message,
    ),
    unreadCount: unreadCount - Number(wasUnread),
  });
}

/** Puts a list in the place of the one last read, for the page that holds the app. */
export function setOfficialMessages(given: OfficialMessage[]) {
  const items = Array.isArray(given) ? [...given] : [];
  officialMessages.set({ items, unreadCount: items.filter(({ readAt }) => !readAt).length });
}
