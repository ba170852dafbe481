import { LONGEST_PASSWORD, SHORTEST_PASSWORD } from "../../contract/choices";
import { icon } from "../common/dom";
import { html } from "../common/markup";

/** What a page of the settings is for. */
export function hero(iconName: string, heading: string, text: string) {
  return html`<header class="summary middle settings-hero"><i class="glyph">${icon(iconName)}</i><div><h2>${heading}</h2><small>${text}</small></div></header>`;
}

export function passwordField(
  label: string,
  name: string,
  hint: "current-password" | "new-password",
  placeholder = "",
) {
  return html`<label class="field">${label}<input name="${name}" type="password" autocomplete="${hint}" minlength="${SHORTEST_PASSWORD}"
  maxlength="${LONGEST_PASSWORD}" required placeholder="${placeholder}" /></label>`;
}

/** A closed page keeps its last view, and must keep no password in it. */
export function emptyForms() {
  const forms = document.querySelectorAll<HTMLFormElement>(
    "[data-phase6-password-change], [data-phase6-deletion-form]",
  );
  for (const form of forms) form.reset();
}
