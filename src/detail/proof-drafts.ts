import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { ownUserId } from "../client/account";
import { dropDraft, followDrafts, keepDraft, readDrafts } from "../client/drafts";
import { KEPT_MS } from "../client/form-drafts";
import { redraw } from "../shell/redraw";
import { applicationById, isOpen } from "../tasks/applications";
import { beginRevision } from "../tasks/resubmissions";

/** Chosen on this device and uploaded once, or known from the server alone */
export type ProofPicture = { previewUrl: string } & (
  | { file: Blob; fileId?: Id<"file"> | undefined }
  | { file?: undefined; fileId: Id<"file"> }
);

/** Pictures and texts, by step number */
export interface Proof {
  pictures: Map<number, ProofPicture>;
  values: Map<number, string>;
}

export const emptyProof = (): Proof => ({ pictures: new Map(), values: new Map() });

/** A draft is for the next proof of one sign-up: it ends with the sign-up, or when that proof has been sent. */
interface Occasion {
  id: string;
  revision: number;
}

const drafts = new Map<string, Occasion & Proof>();

const BEGINNING = "proof:";
const nameOf = ({ id, revision }: Occasion) => `${BEGINNING}${id}:${revision}`;

/** What the worker has picked and typed and not sent yet */
export function draftOf({ id, revision }: Occasion): Proof {
  const name = nameOf({ id, revision });
  const draft = drafts.get(name) ?? { id, revision, ...emptyProof() };
  drafts.set(name, draft);
  return draft;
}

/** Each step is stored by itself, so that a typed letter does not write the pictures again. */
type StoredStep = Occasion & { step: number; content: Blob | string; keptAt?: number };

export function keepStep({ id, revision }: ServerApplication, step: number, content: Blob | string) {
  const stored = { id, revision, step, content, keptAt: Date.now() };
  fillIn(stored);
  void keepDraft(`${nameOf(stored)}:${step}`, stored);
}

function fillIn({ step, content, ...occasion }: StoredStep) {
  const { pictures, values } = draftOf(occasion);
  if (typeof content === "string") return void values.set(step, content);
  const earlier = pictures.get(step);
  if (earlier) URL.revokeObjectURL(earlier.previewUrl);
  pictures.set(step, { file: content, previewUrl: URL.createObjectURL(content) });
}

/** Takes up what the device has kept. The sign-ups must have been read. */
export async function restoreDrafts() {
  const userId = ownUserId();
  const steps = (await readDrafts(BEGINNING)).filter(isStoredStep);
  if (userId !== ownUserId()) return;
  for (const stored of steps) {
    const application = applicationById(stored.id);
    // It ended long ago, before all sign-ups that are listed.
    if (!application && Date.now() - (stored.keptAt ?? 0) > KEPT_MS) {
      void dropDraft(`${nameOf(stored)}:${stored.step}`);
      continue;
    }
    const { pictures, values } = draftOf(stored);
    if (!pictures.has(stored.step) && !values.has(stored.step)) fillIn(stored);
    if (application?.revision === stored.revision) beginRevision(application);
  }
  dropEndedDrafts();
}

/** Once it is sent, its sign-up tells so. */
export function followOtherTabs() {
  const kept = (stored: unknown) => {
    if (!isStoredStep(stored)) return;
    fillIn(stored);
    redraw();
  };
  followDrafts(BEGINNING, { kept });
}

function isStoredStep(stored: unknown): stored is StoredStep {
  const { id, revision, step, content }: Partial<StoredStep> = Object(stored);
  const hasContent = typeof content === "string" || content instanceof Blob;
  return hasContent && typeof id === "string" && Number.isInteger(revision) && Number.isInteger(step);
}

/** A sign-up that is not known may have been made in another tab just now. */
export function dropEndedDrafts() {
  for (const [name, draft] of drafts) {
    const application = applicationById(draft.id);
    if (!application || (isOpen(application) && application.revision <= draft.revision)) continue;
    for (const step of [...draft.pictures.keys(), ...draft.values.keys()]) void dropDraft(`${name}:${step}`);
    release(draft);
    drafts.delete(name);
  }
}

/** The device keeps them for a user whose sign-in has only run out. */
export function forgetDrafts() {
  drafts.forEach(release);
  drafts.clear();
}

export function release({ pictures }: Proof) {
  for (const { previewUrl } of pictures.values()) URL.revokeObjectURL(previewUrl);
}
