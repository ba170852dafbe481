import { dropDraft, keepDraft, readDrafts } from "../backend/drafts";
import { redraw } from "../shell/redraw";
import { newForm, type PublishForm } from "./form";
import { dropPicturesBut, forgetPictures, restorePictures, shownAddress } from "./held-pictures";

/** The user's unfinished forms, by name. They stay on the device until they are sent or he signs out. */
let forms = new Map<string, PublishForm>();
let restoring: Promise<void> | undefined;

const PREFIX = "publish-form:";

export async function keptForms(): Promise<PublishForm[]> {
  restoring ??= restore(forms);
  await restoring;
  return [...forms.values()];
}

async function restore(own: typeof forms) {
  const [stored] = await Promise.all([readDrafts(PREFIX), restorePictures(() => own === forms)]);
  for (const kept of stored.filter(isForm)) {
    const form = { ...newForm(kept.category), ...kept };
    for (const step of [...form.steps, form.editedStep])
      if (step && !shownAddress(step.asset)) step.asset = "";
    own.set(form.name, form);
  }
}

function isForm(stored: unknown): stored is PublishForm {
  const { name, steps } = Object(stored);
  return typeof name === "string" && Array.isArray(steps);
}

/** The unfinished form of that name, else this one from now on. */
export async function keptOr(fresh: PublishForm): Promise<PublishForm> {
  await keptForms();
  const form = forms.get(fresh.name) ?? fresh;
  forms.set(form.name, form);
  return form;
}

/** False once it is sent or given up, or its user has gone. */
export const isKept = (form: PublishForm) => forms.get(form.name) === form;

/** Stores and shows the form as it is now. */
export function keep(form: PublishForm, changes: Partial<PublishForm> = {}) {
  Object.assign(form, changes);
  if (!isKept(form)) return;
  void keepDraft(PREFIX + form.name, form);
  dropUnusedPictures();
  redraw();
}

/** The same for what the publisher has done himself. */
export const change = (form: PublishForm, changes: Partial<PublishForm> = {}) =>
  keep(form, { ...changes, isChanged: true });

export function dropForm(form: PublishForm) {
  if (!isKept(form)) return;
  forms.delete(form.name);
  void dropDraft(PREFIX + form.name);
  dropUnusedPictures();
}

function dropUnusedPictures() {
  const steps = [...forms.values()].flatMap(({ steps, editedStep, unanswered }) => [
    editedStep,
    ...steps,
    ...(unanswered?.body.stepDetails ?? []),
  ]);
  dropPicturesBut((name) => steps.some((step) => step?.asset === name));
}

export function forgetForms() {
  forms = new Map();
  restoring = undefined;
  forgetPictures();
}
