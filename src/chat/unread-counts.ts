import { api } from "../backend/api";
import { refresh, remote } from "../backend/remote";
import { html, type Markup } from "../common/markup";
import { conversations } from "./conversations";

export const officialMessages = remote(() => api("GET /official-messages"), { items: [], unreadCount: 0 });
export const unreadNotifications = remote(
  async () => (await api("GET /notifications/unread-count")).count,
  0,
);

/** Reads again whatever the badges count. */
export const syncUnreadCounts = () => refresh(conversations, officialMessages, unreadNotifications);

/** Three kinds of messages are counted apart. Nothing is counted twice, so the badge shows their sum. */
export const unreadTotal = () =>
  unreadNotifications.value + officialMessages.value.unreadCount + unreadInConversations();

export function unreadInConversations(): number {
  return conversations.value.reduce((sum, { unreadCount }) => sum + (unreadCount || 0), 0);
}

export function unreadBadge(count: number, most = 99): Markup | null {
  return count > 0
    ? html`<b class="badge" aria-label="${count}条未读">${count > most ? `${most}+` : count}</b>`
    : null;
}
