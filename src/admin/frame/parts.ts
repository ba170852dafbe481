import { html, type Markup, type MarkupValue } from "../../common/markup";
import { tileAddress } from "../../shell/pictures";
import type { Mode } from "./modes";
import { wordOf } from "./texts";

interface Head {
  title: MarkupValue;
  note?: MarkupValue;
  tag?: MarkupValue;
}

/** Standing directly in a page, it is what the context bar's filter shows and hides. */
export function card(head: Head, ...content: MarkupValue[]): Markup {
  return html`<section class="kvl-admin-card">${cardHead(head)}${content}</section>`;
}

export function cardHead({ title, note, tag }: Head): Markup {
  return html`<header class="head"><span><h3>${title}</h3>${note && html`<small>${note}</small>`}</span>${tag && html`<i class="tag">${tag}</i>`}</header>`;
}

export function stats(...tiles: Markup[]): Markup {
  return html`<div class="kvl-admin-status-grid">${tiles}</div>`;
}

export function stat(
  caption: string,
  value: MarkupValue,
  note: MarkupValue,
  tone: "" | "pending" = "",
): Markup {
  return html`<article class="kvl-admin-stat card ${tone}"><small>${caption}</small><b>${value}</b><p>${note}</p></article>`;
}

/** A bold line over a small one, and what belongs to them at the right */
export function row(title: MarkupValue, note: MarkupValue, end?: MarkupValue): Markup {
  return html`<div class="row"><span>${twoLines(html`<b>${title}</b>`, note)}</span>${end !== undefined && html`<div class="end">${end}</div>`}</div>`;
}

export function twoLines(main: MarkupValue, note: MarkupValue): Markup {
  return html`${main}<small>${note}</small>`;
}

/** A code with its word below, for whoever has to decide by it */
export function coded(code: string, word = wordOf(code)): Markup {
  return html`<span class="kvl-admin-code">${twoLines(code, word)}</span>`;
}

/** Stays in one line: the browser would break after the sign. */
export const amount = (text: string) => html`<span class="kvl-admin-amount">${text}</span>`;

export function listOr<Item>(items: Item[], drawOne: (item: Item) => Markup, emptyText: string): MarkupValue {
  return items.length > 0 ? items.map(drawOne) : html`<p class="empty">${emptyText}</p>`;
}

/** "手机号：138…", a line each. What is not known has none. */
export function facts(lines: Record<string, MarkupValue>): Markup {
  return html`<div class="kvl-admin-facts">${Object.entries(lines).map(([caption, value]) => value && html`<p><span>${caption}：</span>${value}</p>`)}</div>`;
}

/** Scrolls sideways; a last column "操作" stays in sight. On a phone each row is a list of its cells instead. */
export function table(columns: string[], rows: MarkupValue[][], emptyText: string): Markup {
  const lines = rows.map(
    (cells) =>
      html`<tr>${cells.map((cell, position) => html`<td data-column="${columns[position]}"><div>${cell}</div></td>`)}</tr>`,
  );
  const isEmpty = rows.length === 0;
  return html`<div class="kvl-ops-table-wrap" tabindex="0" role="group" aria-label="列表"><table class="kvl-admin-table ${isEmpty ? "none" : columns[columns.length - 1] === "操作" && "with-actions"}">
<thead><tr>${columns.map((column) => html`<th>${column}</th>`)}</tr></thead>
<tbody>${isEmpty ? html`<tr><td colspan="${columns.length}" class="empty">${emptyText}</td></tr>` : lines}</tbody></table></div>`;
}

/** A small button that names its record: `rowButton("查看详情", "data-phase6-admin-user-detail", user.id)` */
export function rowButton(text: string, attribute: string, value: string | number): Markup {
  return html`<button type="button" class="btn small" ${attribute}="${value}">${text}</button>`;
}

/** Leads to another page, as the sidebar does. */
export function pageLink(mode: Mode, text: MarkupValue, attributes?: Markup): Markup {
  return html`<button type="button" class="link" data-admin-tab="${mode}" ${attributes}>${text} ›</button>`;
}

export function tabs(attribute: string, choices: Record<string, string>, chosen: string | number): Markup {
  return html`<div class="kvl-ops-tabs chips">${Object.entries(choices).map(([value, text]) => {
    const isChosen = value === String(chosen);
    return html`<button type="button" class="${isChosen && "on"}" ${attribute}="${value}" aria-pressed="${String(isChosen)}">${text}</button>`;
  })}</div>`;
}

const PAGE_SIZE = 20;

export const firstPage = { limit: PAGE_SIZE, offset: 0 };

/** Its buttons open the shown page at their offset. */
export function pager(kind: string, { offset = 0 }: { offset?: number }, total: number): Markup {
  const page = total > 0 ? Math.floor(offset / PAGE_SIZE) + 1 : 0;
  return pagerLine(`第 ${page} 页 · 共 ${total} 条`, "data-phase6-admin-page", offset, total, kind);
}

/** The pager of the books and of other long records */
export function recordPager(kind: string, { offset = 0 }: { offset?: number }, total: number): Markup {
  const page = Math.floor(offset / PAGE_SIZE) + 1;
  return pagerLine(`${total} 条 · 第 ${page} 页`, "data-phase6-ops-page", offset, total, kind);
}

export function rangePager({ offset, limit }: typeof firstPage, shown: number, total: number): Markup {
  const range = `${offset + 1}-${Math.min(offset + shown, total)} / ${total}`;
  return pagerLine(range, "data-phase7-config-audit-page", offset, total, "", limit);
}

/** Each button's attribute holds the kind of list, or else the offset that it leads to. */
function pagerLine(
  text: string,
  attribute: string,
  offset: number,
  total: number,
  kind: string,
  limit = PAGE_SIZE,
): Markup {
  const button = (name: string, to: number, isThere: boolean) =>
    html`<button type="button" class="btn small" ${attribute}="${kind || to}" data-offset="${to}" ${!isThere && "disabled"}>${name}</button>`;
  return html`<div class="kvl-admin-pager"><span>${text}</span>${button("上一页", Math.max(0, offset - limit), offset > 0)}${button("下一页", offset + limit, offset + limit < total)}</div>`;
}

/** Small pictures that a tap enlarges */
export function pictures(addresses: string[], name: string): MarkupValue {
  const tile = (address: string, position: number) =>
    html`<button type="button" class="tile" data-admin-picture="${address}"><img src="${tileAddress(address)}" alt="${name} ${position + 1}" loading="lazy"></button>`;
  return addresses.length > 0 && html`<div class="kvl-admin-pictures">${addresses.map(tile)}</div>`;
}
