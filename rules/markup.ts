/** Markup in which every value is escaped. Only `html` makes it. */
export class Markup {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
  toString() {
    return this.text;
  }
}

export type MarkupValue = string | number | boolean | null | undefined | Markup | readonly MarkupValue[];

/** Builds markup from a template. Texts are escaped, other markup passes as it is, lists are joined;
 *  nothing is written for null, undefined and false, so that `${open && html`…`}` reads well. */
export function html(parts: TemplateStringsArray, ...values: MarkupValue[]): Markup {
  let text = parts[0] as string;
  for (let i = 0; i < values.length; i++) text += written(values[i]) + parts[i + 1];
  return new Markup(text);
}

function written(value: MarkupValue): string {
  if (typeof value === "string") return escapeText(value);
  if (value instanceof Markup) return value.text;
  if (typeof value === "number") return String(value);
  if (Array.isArray(value)) {
    let text = "";
    for (const item of value) text += written(item);
    return text;
  }
  return value === true ? "true" : "";
}

const special = /[&<>"']/;
const entities: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

function escapeText(text: string): string {
  return special.test(text) ? text.replace(/[&<>"']/g, (character) => entities[character] as string) : text;
}
