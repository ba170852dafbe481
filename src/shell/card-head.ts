import { html, type Markup } from "../common/markup";

/** A card's title over a line that explains it, with a pill or button beside them. */
export function cardHead(title: string, line: string, mark?: Markup): Markup {
  return html`<header class="summary"><div><h3>${title}</h3><small>${line}</small></div>${mark}</header>`;
}
