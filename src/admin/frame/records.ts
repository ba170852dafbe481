/*
 * Builds small pieces of markup for showing and filtering records, from their arguments alone and
 * without shared state. Rows and forms take their identifying attributes from the caller, as no
 * handler is attached here.
 */
import type { Period } from "../../../contract/admin/lists";
import { html, type Markup, type MarkupValue } from "../../common/markup";

export const json = (value: unknown) =>
  html`<pre class="kvl-admin-json">${JSON.stringify(value, null, 2)}</pre>`;

export const warning = (text: MarkupValue) => html`<p class="note"><span>${text}</span></p>`;

export const pill = (text: MarkupValue, tone: "" | "ok" | "warn" | "bad" = "") =>
  html`<i class="pill ${tone}">${text}</i>`;

/** A whole row that opens its record. */
export function recordRow(
  attributes: Markup,
  title: MarkupValue,
  note: MarkupValue,
  end: MarkupValue,
  isNew = false,
) {
  return html`<button type="button" class="kvl-admin-audit-row kvl-admin-queue-row row ${isNew && "unread"}" ${attributes}>${[
    html`<span><b>${title}</b><small>${note}</small></span>`,
    html`<small class="end">${end}</small>`,
  ]}</button>`;
}

/** Choices that are shown as their codes */
export const codes = (...values: string[]) => values.map((value): [string, string] => [value, value]);

/** A filter form that ends with a first and a last day. */
export function periodForm(
  attribute: string,
  button: string,
  { from, to }: Period,
  ...fields: MarkupValue[]
) {
  // Without `max`, browsers let a year grow to six digits, which `periodOf` could not turn into an
  // instant.
  const day = (name: string, caption: string, value = "") =>
    html`<input type="date" name="${name}" value="${value}" max="9999-12-31" aria-label="${caption}" title="${caption}">`;
  // By its class, the submit handler of `startPages` reopens the shown page with these fields and
  // offset 0; a day left empty becomes undefined there.
  return html`<form class="kvl-ops-filter" ${attribute}>${fields}${day("from", "开始日期", from)}${day("to", "结束日期", to)}<button type="submit" class="btn">${button}</button></form>`;
}
