import type { TaskBody } from "../../contract/publishing";
import type { OwnTask } from "../../contract/tasks";
import { allows } from "../../rules/task-states";
import { offeredWords } from "../client/form-drafts";
import { html, type Markup } from "../common/markup";
import { bodyOf, formOfTask, type PublishForm, putStep, type Words, wordsOf } from "./form";
import { change, keep } from "./kept-forms";

/**
 * A task that has been corrected on another device since: the form goes on from that version, with its price, and only
 * offers the words that were written here. True if there is something to look at anew.
 */
export function beginFromNewer(form: PublishForm, task: OwnTask): boolean {
  const { taskVersion, isChanged, unheardEdit, sentBody } = form;
  // A list may be older than the form.
  if (task.version <= taskVersion || !allows(task, "edit")) return false;
  const newer = formOfTask(task, "edit");
  const stored = bodyOf(newer);
  const isOwn = unheardEdit !== null && textOf(unheardEdit) === textOf(stored);
  const known = [JSON.stringify(bodyOf(form)), sentBody];
  // Earlier releases did not note the version.
  const isKnown = taskVersion === 0 || isOwn || known.includes(JSON.stringify(stored));
  if (isKnown) {
    keep(form, { taskVersion: task.version });
    return false;
  }
  // What a step's sheet was left with was written too.
  if (form.leftStep) putStep(form, form.leftStep);
  const { name, mode, isOpen, stage } = form;
  const older = isChanged ? wordsOf(form) : null;
  // What he has agreed to was another version.
  keep(form, { ...newer, name, mode, isOpen, stage, isChanged, older, rulesAccepted: !isChanged });
  return isChanged;
}

/** Pictures are left out: the server has given them other addresses. */
function textOf({ stepDetails, ...body }: TaskBody): string {
  const steps = stepDetails.map((step) => (step.type === "url" ? step : { ...step, asset: "" }));
  return JSON.stringify([body, steps]);
}

const textsIn = ({ title, description, steps }: Words) => [
  title,
  description,
  ...steps.map(({ instruction }) => instruction),
];

export function offerOlder(form: PublishForm): Markup | null {
  const shown = textsIn(form);
  const missing = form.older ? textsIn(form.older).filter((text) => text && !shown.includes(text)) : [];
  if (missing.length === 0) return null;
  return html`<section class="card">${offeredWords(missing, "data-publisher-older")}</section>`;
}

export function putInOlder(form: PublishForm) {
  if (form.older) change(form, { ...form.older, older: null });
}
