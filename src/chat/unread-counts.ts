import { platform, syncPlatformState } from "../backend/platform";
import { html, type Markup } from "../common/markup";

/** Reads again whatever the badges count. */
export const syncUnreadCounts = () =>
  syncPlatformState(["conversations", "officialMessages", "unreadNotifications"]);

/** Three kinds of messages are counted apart. Nothing is counted twice, so the badge shows their sum. */
export const unreadTotal = () =>
  platform.unreadNotifications + platform.officialMessages.unreadCount + unreadInConversations();

export function unreadInConversations(): number {
  return platform.conversations.reduce((sum, { unreadCount }) => sum + (unreadCount || 0), 0);
}

export function unreadBadge(count: number, most = 99): Markup | null {
  return count > 0
    ? html`<b class="badge" aria-label="${count}条未读">${count > most ? `${most}+` : count}</b>`
    : null;
}
