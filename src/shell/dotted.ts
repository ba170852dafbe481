import { html, type Markup, type MarkupValue } from "../common/markup";

/** Facts in a line with a dot between two of them. Where the line wraps, the dot falls away. */
export function dotted(...facts: MarkupValue[]): Markup {
  const given = facts.filter((fact) => fact !== false && fact !== "" && fact !== null && fact !== undefined);
  return html`<span class="dotted">${given.map((fact, position) => html`<span>${position > 0 && html`<i> · </i>`}${fact}</span>`)}</span>`;
}
