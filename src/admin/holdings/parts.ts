/*
 * Holds what the inventory and membership pages share: form fields, the reason with its draft, the
 * two row buttons and the range of a history read.
 */
import { html } from "../../common/markup";
import { fieldsOf } from "../frame/editors";
import { rowButton } from "../frame/parts";

export const fields = fieldsOf("adjustment");

/**
 * Disabled, so the value is for reading only and the browser does not submit it.
 */
export const fixedField = (caption: string, name: string, value: string | number) =>
  fields.input(caption, name, value, html`disabled`);

/** Only the reason is kept: a number left over from earlier could be confirmed unseen. */
export function reasonField(draft: string) {
  const rules = html`required minlength="3" maxlength="500" placeholder="请填写可审计的业务原因"`;
  return html`<div class="field" data-draft="${draft}">${fields.text("调整原因", "reason", "", rules)}</div>`;
}

/**
 * `kind` becomes part of the attribute names, such as `data-phase6-inventory-adjust`, which the
 * pages' click selectors must match.
 */
export function rowButtons(kind: "inventory" | "membership", position: number, userId: string) {
  return html`<div class="kvl-ops-inline-actions">${rowButton("调整", `data-phase6-${kind}-adjust`, position)}${rowButton("历史", `data-phase6-${kind}-history`, userId)}</div>`;
}

export const historyQuery = { limit: 100, offset: 0 };
