import { closest, onInside } from "../common/dom";
import { isChanged } from "../common/draw";
import { html, type Markup } from "../common/markup";
import type { PictureDraft } from "../shell/picture-form";
import { drawsItself, redraw } from "../shell/redraw";
import { api } from "./api";
import type { Area } from "./area";
import { dropDraft, followDrafts, inTime, keepDraft, readDrafts } from "./drafts";
import { type Contents, contentsOf, empty, fieldsIn, fillIn, isForWords, keyOf } from "./form-fields";

/*
 * What is typed and chosen in a form and not yet sent. It outlives the form and a reload: phones drop a page while
 * its writer looks something up. A draft has a name, which says what it is for: the record, and its revision or turn
 * where the next one is another matter. By that name
 * - `data-draft` on the form, or on any element around the fields, keeps what is typed and fills it in again,
 * - `pictureForm({ draft: draftPictures(name) })` does the same for pictures,
 * - `keyedWrite({ draft: name })` empties both once they have arrived, also if the answer was lost.
 * Never for passwords, real names or payout accounts: it stays on the device.
 *
 * What is saved is no draft: a form that shows stored prices, rates, switches or statuses has no `data-draft`. One that
 * edits a record's words names the version of the record too:
 *
 *   html`<form data-draft="content 7" data-draft-version="3" …>${olderWords("content 7")}…</form>`
 *
 * Of its fields only words are kept. Once the record has a newer version, the form shows and sends that one, and
 * `olderWords` offers what was typed before.
 */

/** Fields and pictures are stored apart, so that a typed letter does not write the pictures again. */
interface Part {
  draft: string;
  keptAt: number;
  /** The key of the write that has sent it as it is */
  sentAs?: string;
  /** Only those that differ from what the server has */
  fields?: Contents;
  /** The record's version that they were typed into */
  version?: number | undefined;
  /** Words for an earlier one. They are only offered. */
  older?: Contents | undefined;
  pictures?: Blob[];
}

/** This user's */
let parts = new Map<string, Part>();
let reading: Promise<void> | undefined;
let readInTime: Promise<unknown> | undefined;
/** The picture forms on the screen, by draft */
const shownPictures = new Map<string, (pictures: Blob[]) => void>();
/** What was typed when the user pressed send, by draft */
const typedAtPress = new Map<string, Part | undefined>();

const BEGINNING = "form:";
type Named = Pick<Part, "draft" | "pictures">;
const nameOf = ({ draft, pictures }: Named) => `${BEGINNING}${pictures ? "pictures" : "fields"}:${draft}`;

/** Older drafts are dropped: nobody looks for them any more. */
export const KEPT_MS = 7 * 86_400_000;

/** A `File` is a picture that is still to be made smaller: it is stored again at once. */
const isUnfinished = ({ pictures = [] }: Part) => pictures.some((picture) => picture instanceof File);

function keep(part: Part) {
  parts.set(nameOf(part), part);
  void keepDraft(nameOf(part), part, { isTold: !isUnfinished(part) });
}

function drop(part: Named, telling?: Parameters<typeof dropDraft>[1]) {
  parts.delete(nameOf(part));
  void dropDraft(nameOf(part), telling);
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
      const { pictures: kept = [] } = parts.get(nameOf(part)) ?? {};
      // Of what another tab has sent over, nothing is news.
      if (pictures.length === kept.length && pictures.every((picture) => kept.includes(picture))) return;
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

/** Nothing has been typed or chosen in it since the write with this key has sent it. */
export const isSentAs = (draft: string, key: string) =>
  [...parts.values()].every((part) => part.draft !== draft || part.sentAs === key);

/** The write with this key has been carried out. */
export function dropSent(key: string) {
  for (const part of [...parts.values()]) {
    if (part.sentAs !== key) continue;
    drop(part);
    showAnew(nameOf(part));
  }
}

/** Fields are filled in with the drawing. */
function showAnew(name: string) {
  for (const form of formsOnPage()) if (nameOf({ draft: draftOf(form) }) === name) empty(form);
  for (const [draft, show] of shownPictures)
    if (nameOf({ draft, pictures: [] }) === name) show(parts.get(name)?.pictures ?? []);
  redraw();
}

/** For a form that goes on showing what it has saved. Older words that were not put in stay on offer. */
export function forgetTyped(form: HTMLElement) {
  const draft = draftOf(form);
  const part = typedIn(draft);
  if (part?.older) keep({ ...part, fields: {} });
  else drop({ draft });
}

/** Whether something is typed in it */
export const isBegun = (draft: string) => parts.has(nameOf({ draft }));

const draftOf = ({ dataset }: HTMLElement) => dataset.draft ?? "";
const versionOf = ({ dataset }: HTMLElement) => Number(dataset.draftVersion) || undefined;
const typedIn = (draft: string) => parts.get(nameOf({ draft }));

const formsOnPage = () => document.querySelectorAll<HTMLElement>("[data-draft]");

function keepTyped(form: HTMLElement) {
  const [draft, version] = [draftOf(form), versionOf(form)];
  const typed = fieldsIn(form).filter((field) => isChanged(field) && (!version || isForWords(field)));
  const older = wordsBefore(version, typedIn(draft));
  const part = { draft, fields: contentsOf(typed), version, older, keptAt: Date.now() };
  if (typed.length > 0 || older) keep(part);
  else drop(part);
}

const wordsBefore = (version: number | undefined, part: Part | undefined) =>
  !part || part.version === version ? part?.older : { ...part.older, ...part.fields };

/** Runs after every drawing: a field may have come with it. */
function fillInForms() {
  let isNews = false;
  for (const form of formsOnPage()) {
    isNews = beginFromNewer(form) || isNews;
    const part = typedIn(draftOf(form));
    if (part?.fields && part.version === versionOf(form)) isNews = fillIn(form, part.fields) || isNews;
  }
  // Screens depend on what is typed: they count its characters, or show and hide parts by it.
  if (isNews) redraw();
}

/** The version in which each form was drawn last, by draft */
const drawnVersions = new Map<string, number>();

/** What is typed outlives a drawing, but must not be sent as if it had been typed into the version that came with it. */
function beginFromNewer(form: HTMLElement): boolean {
  const [draft, version] = [draftOf(form), versionOf(form)];
  if (!version) return false;
  const isNewer = version > (drawnVersions.get(draft) ?? version);
  if (isNewer) empty(form);
  drawnVersions.set(draft, version);

  const part = typedIn(draft);
  if (!part || (part.version ?? 0) >= version) return isNewer;
  const words = wordsBefore(version, part) ?? {};
  // The newer version may be the very one that he has saved.
  const missing = fieldsIn(form).filter((field) => isForWords(field) && differs(words[keyOf(field)], field));
  const older = Object.fromEntries(missing.map((field) => [keyOf(field), words[keyOf(field)] ?? ""]));
  // Other tabs are not told: one may show the earlier version still, and its user be writing into it.
  if (missing.length > 0) parts.set(nameOf(part), { ...part, version, fields: {}, older });
  else drop(part, { isTold: false });
  return true;
}

const differs = (words: Contents[string] | undefined, field: HTMLInputElement | HTMLTextAreaElement) =>
  Boolean(words) && words !== field.defaultValue;

/**
 * Offers what was typed into an earlier version of the record, until it is put in or not wanted. Its place is in the
 * form, before the button that has just been pressed.
 */
export function olderWords(draft: string): Markup | undefined {
  const { older } = typedIn(draft) ?? {};
  const refusal = html`<button type="button" class="btn quiet" data-older-words="unwanted">不用了</button>`;
  return older && offeredWords(Object.values(older).map(String), "data-older-words", refusal);
}

/** `attribute`: marks the button that puts them in */
export const offeredWords = (words: string[], attribute: `data-${string}`, refusal?: Markup): Markup =>
  html`<div class="stack older-words">
  <p class="note">内容已有新版本，现在显示的是新版本。您之前填写的文字：</p>
  <p class="boxed lines">${words.filter(Boolean).join("\n")}</p>
  <button type="button" class="btn" ${attribute}>填入之前的文字</button>${refusal}
</div>`;

function endOffer(form: HTMLElement, isWanted: boolean) {
  const part = typedIn(draftOf(form));
  if (!part?.older) return;
  if (isWanted) fillIn(form, part.older);
  keep({ ...part, older: undefined });
  keepTyped(form);
  redraw();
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

/** What is typed, chosen and sent in another tab */
function takeOver(part: unknown) {
  if (!isPart(part) || isUnfinished(part)) return;
  const name = nameOf(part);
  const isShown = parts.get(name)?.keptAt === part.keptAt;
  parts.set(name, part);
  if (!isShown) showAnew(name);
}

export const formDrafts: Area = {
  start() {
    // Before any other listener: one that redraws would have the field filled with what was kept before this letter.
    const follow = ({ target }: Event) => {
      const form = closest(target, "[data-draft]");
      if (form) keepTyped(form);
    };
    document.body.addEventListener("input", follow, { capture: true });
    onInside(document.body, "click", "[data-older-words]", (button) => {
      const form = closest(button, "[data-draft]");
      if (form) endOffer(form, button.dataset.olderWords !== "unwanted");
    });
    drawsItself(document.body, fillInForms);
    followDrafts(BEGINNING, {
      kept: takeOver,
      dropped(name) {
        if (parts.delete(name)) showAnew(name);
      },
    });
  },
  async read() {
    reading ??= restore(parts);
    readInTime ??= inTime(reading);
    await readInTime;
    await dropWhatHasArrived();
  },
  forget() {
    parts = new Map();
    reading = readInTime = undefined;
    shownPictures.clear();
    typedAtPress.clear();
    drawnVersions.clear();
  },
};
