import { dropDraft, followDrafts, inTime, keepDraft, readDrafts } from "../client/drafts";
import { redraw } from "../shell/redraw";
import { newForm, type PublishForm } from "./form";
import { dropPicturesBut, forgetHeldPictures, isHeld, restorePictures, shownAddress } from "./held-pictures";

/** The user's unfinished forms, by name. They stay on the device until they are sent or he signs out. */
let forms = new Map<string, PublishForm>();
let restoring: Promise<void> | undefined;
let restoredInTime: Promise<unknown> | undefined;
/** Until then, a form that nobody has changed is not stored: it could take the place of one that is on its way. */
let isRestored = false;

const PREFIX = "publish-form:";

export async function keptForms(): Promise<PublishForm[]> {
  restoredInTime ??= inTime(restoredForms());
  await restoredInTime;
  return [...forms.values()];
}

/** However long the device takes for them */
export async function restoredForms(): Promise<PublishForm[]> {
  restoring ??= restore(forms);
  await restoring;
  return [...forms.values()];
}

async function restore(own: typeof forms) {
  const [stored] = await Promise.all([readDrafts(PREFIX), restorePictures(() => own === forms)]);
  for (const kept of stored.filter(isForm)) {
    const form = { ...newForm(kept.category), ...kept };
    for (const step of stepsIn(form)) if (!shownAddress(step.asset)) step.asset = "";
    const begun = own.get(form.name);
    if (!begun) own.set(form.name, form);
    else if (!begun.isChanged && !begun.editedStep) giveWay(begun, form);
  }
  if (own === forms) isRestored = true;
}

/** Wherever a picture that is held here may be named */
const stepsIn = ({ steps, editedStep, leftStep, older }: PublishForm) =>
  [...steps, editedStep, leftStep, ...(older?.steps ?? [])].flatMap((step) => step ?? []);

/** Opened while the device was slow: the step that was being written is kept for when it is opened again. */
function giveWay(begun: PublishForm, { editedStep, ...kept }: PublishForm) {
  const { isOpen, stage } = begun;
  Object.assign(begun, kept, { isOpen, stage, leftStep: editedStep ?? kept.leftStep });
  redraw();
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

let opened: PublishForm | undefined;

/** The form on the publisher's page, also while rules, preview or recharge lie over it */
export const openedForm = () => (opened && isKept(opened) ? opened : undefined);

export function setOpenedForm(form: PublishForm | undefined) {
  opened = form;
}

const isStored = ({ isChanged }: PublishForm) => isChanged || isRestored;

/** Stores and shows the form as it is now. */
export function keep(form: PublishForm, changes: Partial<PublishForm> = {}): Promise<unknown> {
  Object.assign(form, changes);
  if (!isKept(form)) return Promise.resolve();
  const stored = isStored(form)
    ? keepDraft(PREFIX + form.name, form, { isTold: form.isChanged })
    : Promise.resolve();
  dropUnusedPictures();
  redraw();
  return inTime(stored);
}

/** The same for what the publisher has done himself. */
export const change = (form: PublishForm, changes: Partial<PublishForm> = {}) =>
  keep(form, { ...changes, isChanged: true });

export function dropForm(form: PublishForm) {
  if (!isKept(form)) return;
  // One that was changed is dropped only when it has been sent.
  if (isStored(form)) void dropDraft(PREFIX + form.name, { isTold: form.isChanged });
  dropOwnCopy(form);
}

/** For a tab that only hears of it, maybe late: what is stored under that name may be the next form by now. */
export function dropOwnCopy(form: PublishForm) {
  forms.delete(form.name);
  dropUnusedPictures();
}

/** A tab with an older copy of a form would store it over the newer one, or bring back one that is paid for. */
export function followOtherTabs(whenSent: (form: PublishForm) => void) {
  followDrafts(PREFIX, {
    async kept(form) {
      await keptForms();
      if (isForm(form)) await takeOver(form, forms.get(form.name) ?? newForm(form.category));
    },
    async dropped(name) {
      await keptForms();
      const own = forms.get(name.slice(PREFIX.length));
      if (own) whenSent(own);
    },
  });
}

/** Where the publisher is in it, and the step that he is editing, stay each tab's own. */
async function takeOver(newer: PublishForm, own: PublishForm) {
  const { isOpen, stage, editedStep } = own;
  forms.set(newer.name, Object.assign(own, newer, { isOpen, stage, editedStep }));
  const isMissing = (name: string) =>
    isKept(own) && isHeld(name) && !shownAddress(name) && stepsIn(own).some(({ asset }) => asset === name);
  if (stepsIn(own).some(({ asset }) => isMissing(asset))) await restorePictures(isMissing);
  redraw();
}

function dropUnusedPictures() {
  const steps = [...forms.values()].flatMap((form) => [
    ...stepsIn(form),
    ...(form.unanswered?.body.stepDetails ?? []),
  ]);
  dropPicturesBut((name) => steps.some(({ asset }) => asset === name));
}

export function forgetForms() {
  forms = new Map();
  restoring = restoredInTime = undefined;
  isRestored = false;
  forgetHeldPictures();
}
