import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";

/** Says whose messages follow, and how many of them are unread. */
export function threadHead(iconName: string, name: string, line: string, tag: string | false): Markup {
  return html`<header class="summary middle message-head"><i class="glyph">${icon(iconName)}</i><div><h2>${name}</h2><small>${line}</small></div>${tag && html`<i class="pill">${tag}</i>`}</header>`;
}

export const backToCenter = () =>
  html`<button type="button" class="btn quiet wide" data-kvl-message-back>返回消息中心</button>`;
