import { ownUserId } from "../client/account";
import { dropDraft, keepDraft, readDrafts } from "../client/drafts";
import { store } from "../common/storage";
import { redraw } from "../shell/redraw";
import { newForm, type PublishForm } from "./form";
import { dropPicturesBut, forgetHeldPictures, isHeld, restorePictures, shownAddress } from "./held-pictures";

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
    for (const step of [...form.steps, form.editedStep, form.leftStep])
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

let opened: PublishForm | undefined;

/** The form on the publisher's page, also while rules, preview or recharge lie over it */
export const openedForm = () => (opened && isKept(opened) ? opened : undefined);

export function setOpenedForm(form: PublishForm | undefined) {
  opened = form;
}

/** Stores and shows the form as it is now. */
export function keep(form: PublishForm, changes: Partial<PublishForm> = {}) {
  Object.assign(form, changes);
  if (!isKept(form)) return;
  void keepDraft(PREFIX + form.name, form);
  tellOtherTabs(form);
  dropUnusedPictures();
  redraw();
}

/** The same for what the publisher has done himself. */
export const change = (form: PublishForm, changes: Partial<PublishForm> = {}) =>
  keep(form, { ...changes, isChanged: true });

export function dropForm(form: PublishForm) {
  if (!isKept(form)) return;
  void dropDraft(PREFIX + form.name);
  // One that was changed is dropped only when it has been sent.
  tellOtherTabs(form, { isSent: true });
  dropOwnCopy(form);
}

/** For a tab that only hears of it, maybe late: what is stored under that name may be the next form by now. */
export function dropOwnCopy(form: PublishForm) {
  forms.delete(form.name);
  dropUnusedPictures();
}

const NEWS_KEY = "korvel-publish-form-news-v1";

/** The browser tells a change of its storage to all other tabs, also on phones that have no other way to. */
function tellOtherTabs(form: PublishForm, { isSent = false } = {}) {
  if (!form.isChanged) return;
  store(NEWS_KEY, JSON.stringify({ userId: ownUserId(), form, isSent }));
  store(NEWS_KEY, null);
}

/** A tab with an older copy of a form would store it over the newer one, or bring back one that is paid for. */
export function followOtherTabs(whenSent: (form: PublishForm) => void) {
  addEventListener("storage", async ({ key, newValue }) => {
    if (key !== NEWS_KEY || !newValue) return;
    const { userId, form, isSent } = JSON.parse(newValue);
    if (userId === ownUserId()) await keptForms();
    if (userId !== ownUserId() || !isForm(form)) return;
    const own = forms.get(form.name);
    if (!isSent) await takeOver(form, own ?? newForm(form.category));
    else if (own) whenSent(own);
  });
}

/** Where the publisher is in it, and the step that he is editing, stay each tab's own. */
async function takeOver(newer: PublishForm, own: PublishForm) {
  const { isOpen, stage, editedStep } = own;
  forms.set(newer.name, Object.assign(own, newer, { isOpen, stage, editedStep }));
  const isMissing = (name: string) =>
    isKept(own) && isHeld(name) && !shownAddress(name) && own.steps.some(({ asset }) => asset === name);
  if (own.steps.some(({ asset }) => isMissing(asset))) await restorePictures(isMissing);
  redraw();
}

function dropUnusedPictures() {
  const steps = [...forms.values()].flatMap(({ steps, editedStep, leftStep, unanswered }) => [
    editedStep,
    leftStep,
    ...steps,
    ...(unanswered?.body.stepDetails ?? []),
  ]);
  dropPicturesBut((name) => steps.some((step) => step?.asset === name));
}

export function forgetForms() {
  forms = new Map();
  restoring = undefined;
  forgetHeldPictures();
}
