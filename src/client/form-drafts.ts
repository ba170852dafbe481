import { closest } from "../common/dom";
import { type Field, isChanged, isChoice } from "../common/draw";
import type { PictureDraft } from "../shell/picture-form";
import { drawsItself, redraw } from "../shell/redraw";
import { api } from "./api";
import type { Area } from "./area";
import { dropDraft, keepDraft, readDrafts } from "./drafts";

/*
 * What is typed and chosen in a form and not yet sent. It outlives the form and a reload: phones drop a page while
 * its writer looks something up. A draft has a name, which says what it is for: the record, and its revision or turn
 * where the next one is another matter. By that name
 * - `data-draft` on the form, or on any element around the fields, keeps what is typed and fills it in again,
 * - `pictureForm({ draft: draftPictures(name) })` does the same for pictures,
 * - `keyedWrite({ draft: name })` empties both once they have arrived, also if the answer was lost.
 * Never for passwords, real names or payout accounts: it stays on the device.
 */

/** Fields and pictures are stored apart, so that a typed letter does not write the pictures again. */
interface Part {
  draft: string;
  keptAt: number;
  /** The key of the write that has sent it as it is */
  sentAs?: string;
  /** Only those that differ from what the server has */
  fields?: Record<string, string | boolean>;
  pictures?: Blob[];
}

/** This user's */
let parts = new Map<string, Part>();
let reading: Promise<void> | undefined;
/** The picture forms on the screen, by draft */
const shownPictures = new Map<string, (pictures: Blob[]) => void>();
/** What was typed when the user pressed send, by draft */
const typedAtPress = new Map<string, Part | undefined>();

const BEGINNING = "form:";
type Named = Pick<Part, "draft" | "pictures">;
const nameOf = ({ draft, pictures }: Named) => `${BEGINNING}${pictures ? "pictures" : "fields"}:${draft}`;

/** Older drafts are dropped: nobody looks for them any more. */
const KEPT_MS = 7 * 86_400_000;

function keep(part: Part) {
  parts.set(nameOf(part), part);
  void keepDraft(nameOf(part), part);
}

function drop(part: Named) {
  parts.delete(nameOf(part));
  void dropDraft(nameOf(part));
}

export function draftPictures(draft: string): PictureDraft {
  const own = parts;
  return {
    async follow(show) {
      shownPictures.set(draft, show);
      await reading;
      const kept = own.get(nameOf({ draft, pictures: [] }))?.pictures;
      if (kept && shownPictures.get(draft) === show) show(kept);
    },
    keep(pictures) {
      // A picture can be ready so late that another user has signed in: it must not enter his drafts.
      if (own !== parts) return;
      const part = { draft, pictures, keptAt: Date.now() };
      if (pictures.length > 0) keep(part);
      else drop(part);
    },
    beginSending: () => void typedAtPress.set(draft, parts.get(nameOf({ draft }))),
  };
}

/** Notes the key of the write that sends the draft. What is typed or chosen later is not part of it. */
export function markSent(draft: string, key: string) {
  for (const part of [...parts.values()]) {
    const isTypedLater = part.fields && typedAtPress.has(draft) && typedAtPress.get(draft) !== part;
    if (part.draft === draft && !isTypedLater) keep({ ...part, sentAs: key });
  }
  typedAtPress.delete(draft);
}

/** The write with this key has been carried out. */
export function dropSent(key: string) {
  for (const part of [...parts.values()]) {
    if (part.sentAs !== key) continue;
    drop(part);
    if (part.pictures) shownPictures.get(part.draft)?.([]);
    else
      for (const form of formsOnPage()) if (form.dataset.draft === part.draft) fieldsIn(form).forEach(empty);
    redraw();
  }
}

/** For a form that goes on showing what it has saved */
export function forgetTyped(form: HTMLElement) {
  drop({ draft: form.dataset.draft ?? "" });
}

/** Whether something is typed in it */
export const isBegun = (draft: string) => parts.has(nameOf({ draft }));

const formsOnPage = () => document.querySelectorAll<HTMLElement>("[data-draft]");

const fieldsIn = (form: HTMLElement) => [
  ...form.querySelectorAll<Field>("input:not([type=file], [type=password]), textarea, select"),
];

const keyOf = (field: Field) => (field.name || field.id) + (isChoice(field) ? `=${field.value}` : "");
const contentOf = (field: Field) => (isChoice(field) ? field.checked : field.value);

function keepTyped(form: HTMLElement) {
  const typed = fieldsIn(form).filter(isChanged);
  const fields = Object.fromEntries(typed.map((field) => [keyOf(field), contentOf(field)]));
  const part = { draft: form.dataset.draft ?? "", fields, keptAt: Date.now() };
  if (typed.length > 0) keep(part);
  else drop(part);
}

/** Runs after every drawing: a field may have come with it. */
function fillInForms() {
  let isNews = false;
  for (const form of formsOnPage()) {
    const { fields } = parts.get(nameOf({ draft: form.dataset.draft ?? "" })) ?? {};
    if (fields) for (const field of fieldsIn(form)) isNews = fillIn(field, fields[keyOf(field)]) || isNews;
  }
  // Screens depend on what is typed: they count its characters, or show and hide parts by it.
  if (isNews) redraw();
}

function fillIn(field: Field, kept: string | boolean | undefined): boolean {
  const shown = contentOf(field);
  if (kept === undefined || kept === shown) return false;
  if (isChoice(field)) field.checked = kept === true;
  else field.value = String(kept);
  // The kept choice is no longer offered: the shown one stays.
  if (field instanceof HTMLSelectElement && field.selectedIndex < 0) field.value = String(shown);
  return contentOf(field) !== shown;
}

function empty(field: Field) {
  if (isChoice(field)) field.checked = field.defaultChecked;
  else if (!(field instanceof HTMLSelectElement)) field.value = field.defaultValue;
  else for (const option of field.options) option.selected = option.defaultSelected;
}

async function restore(own: typeof parts) {
  const stored = (await readDrafts(BEGINNING)).filter(isPart);
  if (own !== parts) return;
  for (const part of stored) {
    if (Date.now() - part.keptAt > KEPT_MS) void dropDraft(nameOf(part));
    else if (!own.has(nameOf(part))) own.set(nameOf(part), part);
  }
  redraw();
}

function isPart(stored: unknown): stored is Part {
  const { draft, keptAt, fields, pictures }: Partial<Part> = Object(stored);
  const hasContent = Array.isArray(pictures) || fields instanceof Object;
  return hasContent && typeof draft === "string" && typeof keptAt === "number";
}

async function dropWhatHasArrived() {
  const keys = new Set([...parts.values()].map(({ sentAs }) => sentAs));
  const questions = [...keys].map(async (key) => {
    if (key && (await api("GET /writes/:key", { key })).carriedOut) dropSent(key);
  });
  await Promise.allSettled(questions);
}

export const formDrafts: Area = {
  start() {
    // Before any other listener: one that redraws would have the field filled with what was kept before this letter.
    const follow = ({ target }: Event) => {
      const form = closest(target, "[data-draft]");
      if (form) keepTyped(form);
    };
    document.body.addEventListener("input", follow, { capture: true });
    drawsItself(document.body, fillInForms);
  },
  async read() {
    reading ??= restore(parts);
    await reading;
    await dropWhatHasArrived();
  },
  forget() {
    parts = new Map();
    reading = undefined;
    shownPictures.clear();
    typedAtPress.clear();
  },
};
