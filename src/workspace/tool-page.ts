import { byId } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { publisherPage } from "../publisher/publisher-page";
import { isInFront } from "../publisher/view-states";
import { openCenter } from "../publisher/ways-in";
import { notify } from "../shell/toast";

export const inputOf = (id: string) => byId<HTMLInputElement>(id);

export function switchRow(id: string, label: string, note: string, isOn: boolean): Markup {
  return html`<label class="row"><span><b>${label}</b><small>${note}</small></span><input type="checkbox" role="switch" class="switch" id="${id}" ${isOn && html`checked`}></label>`;
}

export function submitButton(name: string, label: string): Markup {
  return html`<button type="button" class="btn primary wide" data-tool-submit="${name}">${label}</button>`;
}

/** A tool's work is done when it is saved, and leads back to the list of tasks; without a server, to its task. */
export async function saveAndLeave(save: () => Promise<unknown>, word: string) {
  const view = publisherPage.shown();
  await save();
  if (isInFront(view)) {
    if (__DEMONSTRATION__) publisherPage.back();
    else openCenter("tasks");
  }
  notify(word);
}
