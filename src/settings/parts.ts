import { icon } from "../common/dom";
import { html } from "../common/markup";

/** What a page of the settings is for. */
export function hero(iconName: string, heading: string, text: string) {
  return html`<header class="summary middle settings-hero"><i class="glyph">${icon(iconName)}</i><div><h2>${heading}</h2><small>${text}</small></div></header>`;
}

/** A closed page keeps its last view, and must keep no password in it. */
export function emptyForms() {
  const forms = document.querySelectorAll<HTMLFormElement>(
    "[data-phase6-password-change], [data-phase6-deletion-form]",
  );
  for (const form of forms) form.reset();
}
