import { onInside } from "../common/dom";
import { redraw } from "../shell/redraw";
import { ownUserId } from "./account";
import { api } from "./api";
import type { Area } from "./area";
import { dropDraft, keepDraft, readDrafts } from "./drafts";

/*
 * What is typed to the platform's staff and not yet sent. It survives leaving the page and a reload: phones drop a
 * page while its writer looks something up. Its field says `data-kept-words`, with a name of its own, and is drawn
 * with `wordsOf` that name.
 */

interface Kept {
  name: string;
  text: string;
  /** The key of the write that sent it last */
  sentAs?: string | undefined;
}

const words = new Map<string, string>();
const BEGINNING = "words:";

/** Undefined while nothing was typed: a field may begin with a sentence of its own. */
export const wordsOf = (name: string) => words.get(name);

/** Before they are sent: should the answer be lost, their key tells later whether they have arrived. */
export function markSent(form: HTMLElement, key: string) {
  for (const kept of keptIn(form)) keep(kept, key);
}

export function dropWords(form: HTMLElement) {
  for (const kept of keptIn(form)) drop(kept);
}

type Field = HTMLInputElement | HTMLTextAreaElement;

const keptOf = ({ dataset, value }: Field): Kept => ({ name: dataset.keptWords ?? "", text: value });
const keptIn = (form: HTMLElement) => [...form.querySelectorAll<Field>("[data-kept-words]")].map(keptOf);

function keep({ name, text }: Kept, sentAs?: string) {
  words.set(name, text);
  void keepDraft(BEGINNING + name, { name, text, sentAs } satisfies Kept);
}

function drop({ name }: Kept) {
  words.delete(name);
  void dropDraft(BEGINNING + name);
}

/** Takes up what the device has kept, and drops what has arrived although its answer was lost. */
async function restore() {
  const userId = ownUserId();
  const restoring = (await readDrafts(BEGINNING)).filter(isKept).map(async (kept) => {
    const hasArrived = kept.sentAs && (await isCarriedOut(kept.sentAs));
    if (userId !== ownUserId()) return;
    const shown = words.get(kept.name);
    if (hasArrived && (shown ?? kept.text) === kept.text) drop(kept);
    else if (shown === undefined) words.set(kept.name, kept.text);
  });
  await Promise.all(restoring);
  redraw();
}

const isCarriedOut = (key: string) =>
  api("GET /writes/:key", { key }).then(
    ({ carriedOut }) => carriedOut,
    () => false,
  );

function isKept(stored: unknown): stored is Kept {
  const { name, text }: Partial<Kept> = Object(stored);
  return typeof name === "string" && typeof text === "string";
}

export const keptWords: Area = {
  start() {
    onInside(document.body, "input", "[data-kept-words]", (field) => keep(keptOf(field as Field)));
  },
  read: restore,
  forget: () => words.clear(),
};
