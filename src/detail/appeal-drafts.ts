import type { ServerApplication } from "../../contract/applications";
import { ownUserId } from "../backend/account";
import { dropDraft, keepDraft, readDrafts } from "../backend/drafts";
import { applicationById } from "../tasks/applications";

/** An appeal being written. Words and pictures are stored apart, so that a letter does not write the pictures again. */
interface AppealDraft {
  words?: [reason: string, description: string];
  pictures?: Blob[];
}

/** It answers one rejection of one sign-up. */
type Occasion = Pick<ServerApplication, "id" | "reviewedAt">;
type Stored = Occasion & AppealDraft;

const BEGINNING = "appeal:";
const nameOf = ({ id, words }: Stored) => `${BEGINNING}${id}:${words ? "words" : "pictures"}`;

export function keepAppealPart({ id, reviewedAt }: Occasion, part: AppealDraft) {
  const stored = { id, reviewedAt, ...part };
  void keepDraft(nameOf(stored), stored);
}

export async function keptAppeal(id: string): Promise<AppealDraft> {
  return Object.assign({}, ...(await storedParts(`${id}:`)).filter(isWanted));
}

/** The sign-ups must have been read. */
export async function dropEndedAppeals() {
  const userId = ownUserId();
  const parts = await storedParts("");
  if (userId !== ownUserId()) return;
  for (const part of parts) if (!isWanted(part)) void dropDraft(nameOf(part));
}

function isWanted({ id, reviewedAt }: Occasion) {
  const application = applicationById(id);
  return application?.status === "member_rejected" && application.reviewedAt === reviewedAt;
}

const storedParts = async (beginning: string) => (await readDrafts(BEGINNING + beginning)).filter(isStored);

function isStored(stored: unknown): stored is Stored {
  const { id, words, pictures } = Object(stored);
  return typeof id === "string" && Array.isArray(words ?? pictures);
}
