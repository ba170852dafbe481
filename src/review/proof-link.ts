/*
 * Makes a link whose fragment names a submission and the zero-based position of one of its proofs,
 * and follows such a link after sign-in. The submission opens first, then its proofs load, and the
 * viewer opens over it only if the place marked in between is still current.
 */
import { session } from "../client/session";
import { loadProofs } from "../publisher/proofs";
import { readSubmission, type Submission } from "../publisher/submissions";
import { markPlace } from "../shell/place";
import { showToast } from "../shell/toast";
import { openProofViewer } from "./proof-viewer";
import { openSubmission } from "./submission-page";

/** The app's own address, made to open one proof for the task's publisher. */
export function proofLink({ id }: Submission, position: number): string {
  return `${location.href.replace(/[?#].*/, "")}#approved-proof=${encodeURIComponent(id)}&index=${position}`;
}

let isFollowed = false;

/** Once, as soon as somebody is signed in. */
export async function followProofLink() {
  const link = new URLSearchParams(location.hash.slice(1));
  const id = link.get("approved-proof");
  if (isFollowed || !id || !session()) return;
  // Set before the first await, so a second call made while the submission is being read returns
  // at once.
  isFollowed = true;
  // A missing, non-numeric or negative index becomes 0, the first proof.
  const position = Math.max(0, Number(link.get("index")) || 0);
  const submission = await readSubmission(id).catch(() => undefined);
  if (!submission?.proofFiles?.[position]) return showToast("验证图链接已失效");
  openSubmission(id, submission);
  const isStillHere = markPlace();
  await loadProofs(submission);
  if (isStillHere()) openProofViewer(submission, position);
}
