import { html, type Markup, type MarkupValue } from "../../common/markup";

/** What a form holds by the names of its fields, trimmed. Disabled fields and unticked boxes are absent. */
export function textsOf(form: HTMLElement): Partial<Record<string, string>> {
  const fields = form instanceof HTMLFormElement ? [...new FormData(form)] : [];
  return Object.fromEntries(fields.map(([name, value]) => [name, String(value).trim()]));
}

/** The fields of a filter; empty ones are undefined, and so are not sent. */
export const filtersOf = (form: HTMLElement) =>
  Object.fromEntries(Object.entries(textsOf(form)).map(([name, text]) => [name, text || undefined]));

/** Sent on a page, it opens that page anew at its beginning; the fields become its state. */
export function filterForm(attribute: string, ...fields: MarkupValue[]): Markup {
  return html`<form class="kvl-ops-filter" ${attribute}>${fields}<button type="submit" class="btn">筛选</button></form>`;
}

export function textFilter(name: string, placeholder: string, value = ""): Markup {
  return html`<input name="${name}" value="${value}" maxlength="200" placeholder="${placeholder}" aria-label="${placeholder}">`;
}

type Choices = Record<string, string> | [value: string, text: string][];

/** `all` is the first choice, which does not filter. */
export function choiceFilter(name: string, all: string, choices: Choices, value = ""): Markup {
  return html`<select name="${name}" aria-label="${all}"><option value="">${all}</option>${options(choices, value)}</select>`;
}

export function options(choices: Choices, chosen = ""): Markup[] {
  return (Array.isArray(choices) ? choices : Object.entries(choices)).map(
    ([value, text]) => html`<option value="${value}" ${value === chosen && "selected"}>${text}</option>`,
  );
}

/** A control under its caption, for a `kvl-admin-form-grid` or a form in the drawer */
export function field(caption: string, control: Markup, width: "" | "wide" = ""): Markup {
  return html`<label class="kvl-admin-field field ${width}">${caption}${control}</label>`;
}
