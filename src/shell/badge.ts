import { byId, show } from "../common/dom";
import { html, type Markup } from "../common/markup";

export const countText = (count: number, most = 99) => (count > most ? `${most}+` : String(count));

/** For a badge that stands in the page: hidden while there is nothing to count. */
export function setCount(badgeId: string, count: number) {
  const badge = byId(badgeId);
  badge.textContent = countText(count);
  show(badge, count > 0);
}

/** Nothing while all is read */
export function unreadBadge(count: number, most?: number): Markup {
  return html`${count > 0 && html`<b class="badge" aria-label="${count}条未读">${countText(count, most)}</b>`}`;
}
