import { type PlatformPart, platform, syncPlatformState } from "../backend/platform";
import { html, type Markup } from "../common/markup";

/** Three kinds of messages are counted apart. Nothing is counted twice, so the badge shows their sum. */
const counts = ["unreadNotifications", "unreadOfficialMessages", "unreadMessages"] as const;

/** Reads the counts again, after something was read or sent, and whatever list changed with them. */
export const syncUnreadCounts = (...lists: PlatformPart[]) => syncPlatformState([...lists, ...counts]);

export const unreadTotal = () => counts.reduce((sum, name) => sum + platform[name], 0);

export function unreadBadge(count: number, most = 99): Markup | null {
  return count > 0
    ? html`<b class="badge" aria-label="${count}条未读">${count > most ? `${most}+` : count}</b>`
    : null;
}
