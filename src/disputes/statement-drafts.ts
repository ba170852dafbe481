import type { OrderDispute } from "../../contract/disputes";
import { dropDraft, keepDraft, readDrafts } from "../backend/drafts";
import { hasEnded } from "./stages";

/** A statement being written. Words and picture are stored apart, so that a letter does not write the picture again. */
interface StatementDraft {
  words?: string;
  pictures?: Blob[];
}

/** It is for one turn: once that is used, it has been sent. */
type Stored = StatementDraft & { turnsUsed: number };

const beginningOf = (id: string) => `statement:${id}:`;
const nameOf = (id: string, { pictures }: StatementDraft) =>
  beginningOf(id) + (pictures ? "pictures" : "words");

export function keepStatementPart({ id, myTurnsUsed }: OrderDispute, part: StatementDraft) {
  const isEmpty = !part.words && !part.pictures?.length;
  const name = nameOf(id, part);
  void (isEmpty ? dropDraft(name) : keepDraft(name, { turnsUsed: myTurnsUsed, ...part }));
}

/** What is kept for the next turn. What was kept for an earlier one is dropped. */
export async function keptStatement(dispute: OrderDispute): Promise<StatementDraft> {
  const parts = (await readDrafts(beginningOf(dispute.id))).filter(isStored);
  const isWanted = ({ turnsUsed }: Stored) => turnsUsed === dispute.myTurnsUsed && !hasEnded(dispute);
  for (const part of parts) if (!isWanted(part)) void dropDraft(nameOf(dispute.id, part));
  return Object.assign({}, ...parts.filter(isWanted));
}

function isStored(stored: unknown): stored is Stored {
  const { turnsUsed, words, pictures } = Object(stored);
  return Number.isInteger(turnsUsed) && (typeof words === "string" || Array.isArray(pictures));
}
