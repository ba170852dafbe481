import type { ServerApplication } from "../../contract/applications";
import { maskAccount } from "../../rules/masks";
import { api, type ReplyOf } from "../client/api";
import { type Remote, refresh, remote } from "../client/remote";
import { askedSteps, type TaskSteps } from "../tasks/plain-steps";
import { isRevising } from "../tasks/resubmissions";
import { draftOf, emptyProof, type Proof, release } from "./proof-drafts";

interface Sent {
  id: string;
  revision: number;
  proof: Remote<Proof>;
  /** Until when the addresses of its pictures are surely good */
  freshUntil: number;
}

/** The server's addresses last an hour. */
const FRESH_MS = 30 * 60_000;
const MOST_KEPT = 10;

/** Of the sign-ups looked at last, the latest first */
let kept: Sent[] = [];

function sentFor({ id, revision, taskSnapshot }: ServerApplication): Sent {
  const known = kept.find((sent) => sent.id === id && sent.revision === revision);
  if (known) return known;
  const ask = async () => {
    const { submission } = await api("GET /applications/:id", { id });
    sent.freshUntil = Date.now() + FRESH_MS;
    return submission ? bySteps(taskSnapshot, submission) : emptyProof();
  };
  const sent: Sent = { id, revision, proof: remote(ask, emptyProof()), freshUntil: 0 };
  kept = [sent, ...kept];
  for (const { proof } of kept.splice(MOST_KEPT)) release(proof.value);
  return sent;
}

/** What the worker handed in last */
export const sentProofOf = (application: ServerApplication) => sentFor(application).proof;

export async function readSentProof(application: ServerApplication | undefined) {
  if (!application?.revision) return;
  const { proof, freshUntil } = sentFor(application);
  if (!proof.isRead || freshUntil < Date.now()) await refresh(proof);
}

/** What has just been sent from this device need not be fetched. */
export function rememberSent(application: ServerApplication, { pictures, values }: Proof) {
  const proof = emptyProof();
  for (const [step, picture] of pictures) {
    proof.pictures.set(
      step,
      picture.file ? { ...picture, previewUrl: URL.createObjectURL(picture.file) } : picture,
    );
  }
  for (const [step, value] of values) {
    proof.values.set(step, asksPhone(application, step) ? maskAccount(value) : value);
  }
  const sent = sentFor(application);
  sent.proof.set(proof);
  sent.freshUntil = [...pictures.values()].every(({ file }) => file) ? Number.POSITIVE_INFINITY : 0;
}

export function forgetSentProofs() {
  for (const { proof } of kept.splice(0)) release(proof.value);
}

export const canEditProof = (application: ServerApplication) =>
  application.status === "doing" || isRevising(application);

/** What was sent, and over it what the worker has changed since. A phone number is kept only masked: it is typed anew. */
export function proofOf(application: ServerApplication): Proof {
  const sent = sentProofOf(application).value;
  if (!canEditProof(application)) return sent;
  const draft = draftOf(application);
  const texts = [...sent.values].filter(([step]) => !asksPhone(application, step));
  return {
    pictures: new Map([...sent.pictures, ...draft.pictures]),
    values: new Map([...texts, ...draft.values]),
  };
}

/** A rejected proof as it was sent: it would only be rejected again. */
export function isRejectedUnchanged(application: ServerApplication): boolean {
  const { pictures, values } = draftOf(application);
  const sent = sentProofOf(application).value.values;
  const isSame = [...values].every(([step, value]) => value.trim() === (sent.get(step) ?? ""));
  return application.status === "member_rejected" && pictures.size === 0 && isSame;
}

const asksPhone = ({ taskSnapshot }: ServerApplication, step: number) =>
  askedSteps(taskSnapshot)[step - 1]?.type === "phone";

type Submission = NonNullable<ReplyOf<"GET /applications/:id">["submission"]>;

/** Pictures travel in the order of their steps, without their numbers. */
function bySteps(task: TaskSteps, { proofs, stepValues, note }: Submission): Proof {
  const stepsOf = (wanted: string) =>
    askedSteps(task).flatMap(({ type }, position) => (type === wanted ? [position + 1] : []));
  const pictureSteps = stepsOf("screenshot");
  const proof = emptyProof();
  for (const { stepNumber, value } of stepValues) proof.values.set(stepNumber, value);
  if (task.stepDetails.length === 0) {
    // The first of plain steps takes a picture when it shows a code, and their one text travels as the note.
    if (proofs.length > pictureSteps.length) pictureSteps.unshift(1);
    for (const step of stepsOf("info")) proof.values.set(step, note);
  }
  pictureSteps.forEach((step, position) => {
    const sent = proofs[position];
    if (sent) proof.pictures.set(step, { fileId: sent.fileId, previewUrl: sent.url });
  });
  return proof;
}
