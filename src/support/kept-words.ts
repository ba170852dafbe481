import { ownUserId } from "../backend/account";
import { dropDraft, keepDraft, readDrafts } from "../backend/drafts";
import { redraw } from "../shell/redraw";

/** What is typed to the staff and not yet sent, by field: "support-create:subject" */
const words = new Map<string, string>();
const BEGINNING = "support:";

export const wordsOf = (field: string) => words.get(field) ?? "";

export function keepWords(field: string, text: string) {
  words.set(field, text);
  void (text ? keepDraft(BEGINNING + field, { field, text }) : dropDraft(BEGINNING + field));
}

/** Takes up what the device has kept. */
export async function restoreWords() {
  const userId = ownUserId();
  const kept = await readDrafts(BEGINNING);
  if (userId !== ownUserId()) return;
  for (const stored of kept) {
    const { field, text } = Object(stored);
    if (typeof field === "string" && typeof text === "string" && !words.has(field)) words.set(field, text);
  }
  redraw();
}

export const forgetWords = () => words.clear();
