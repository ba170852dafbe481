import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { infoText } from "../../rules/submissions";
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import { keyedWrite } from "../client/keyed-writes";
import { uploadPicture } from "../client/uploads";
import { redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { writeOn } from "../tasks/application-writes";
import { askedSteps } from "../tasks/plain-steps";
import { stepValues } from "./proof-checks";
import type { Proof, ProofPicture } from "./proof-drafts";
import { proofOf, rememberSent } from "./sent-proofs";

/** The proofs on their way, by the id of their sign-up, each with what 取消 does to it now */
const sendings = new Map<string, () => void>();

/** An upload outlasts 取消: the next press takes it up if the picture is still the same. */
const uploads = new WeakMap<ProofPicture, Promise<Id<"file">>>();
const sentShares = new WeakMap<ProofPicture, number>();

/** Also those that were refused or are in doubt: their workers have been told so. */
const handedIn = new Set<string>();
const occasionOf = ({ id, revision }: ServerApplication) => `${id}:${revision}`;
export const wasHandedIn = (application: ServerApplication) => handedIn.has(occasionOf(application));

export const isSending = ({ id }: ServerApplication) => sendings.has(id);

/** How much of a picture has been uploaded, from 0 to 1 */
export const uploadedShare = (picture: ProofPicture) => (picture.fileId ? 1 : (sentShares.get(picture) ?? 0));

export function stopSending() {
  for (const stop of sendings.values()) stop();
}

/** Uploads the pictures and hands the proof in. False when the worker has stopped it before that last request. */
export async function sendProof(application: ServerApplication, tidyUp: () => void): Promise<boolean> {
  const proof = proofOf(application);
  const stopped = new Promise<null>((resolve) => sendings.set(application.id, () => resolve(null)));
  redraw();
  try {
    const fileIds: Id<"file">[] = [];
    // One after the other: an upload that has succeeded is not repeated when a later one fails.
    for (const [, picture] of [...proof.pictures].sort(([step], [other]) => step - other)) {
      const fileId = await Promise.race([stopped, fileIdOf(picture)]);
      if (!fileId) return false;
      fileIds.push(fileId);
    }
    sendings.set(application.id, () => notify("资料已经发出，正在等待提交结果"));
    handedIn.add(occasionOf(application));
    await handIn(application, proof, fileIds, tidyUp).catch((error) => {
      if (isAboutFiles(error))
        for (const picture of proof.pictures.values()) if (picture.file) picture.fileId = undefined;
      throw error;
    });
    return true;
  } finally {
    sendings.delete(application.id);
    redraw();
  }
}

/** No code says so: the server may have deleted what was uploaded days ago. */
const isAboutFiles = (error: unknown) =>
  isRefusal(error) && /图|文件|上传|file|upload/i.test(error.code + error.message);

async function fileIdOf(picture: ProofPicture): Promise<Id<"file">> {
  if (!picture.file) return picture.fileId;
  if (picture.fileId) return picture.fileId;
  const upload =
    uploads.get(picture) ??
    uploadPicture(picture.file, "task_proof", (share) => {
      sentShares.set(picture, share);
      redraw();
    });
  uploads.set(picture, upload);
  try {
    picture.fileId = await upload;
    return picture.fileId;
  } finally {
    uploads.delete(picture);
    sentShares.delete(picture);
    redraw();
  }
}

function handIn(application: ServerApplication, proof: Proof, proofs: Id<"file">[], tidyUp: () => void) {
  const { id, taskId, revision, taskSnapshot } = application;
  const values = stepValues(askedSteps(taskSnapshot), proof);
  const body = {
    proofs,
    note: infoText(values) || "已按任务步骤完成并提交验证资料",
    stepValues: values.map(({ stepNumber, value }) => ({ stepNumber, value })),
    expectedRevision: revision,
  };
  return writeOn(taskId, async () => {
    const reply = await keyedWrite(
      // What follows a rejection is another write, also while the proof before it is in doubt.
      { prefix: "application-submission", scope: [[id, revision], body], name: "任务提交", tidyUp },
      (idempotencyKey) =>
        api("POST /applications/:id/submissions", { id, body: { ...body, idempotencyKey } }),
    );
    rememberSent(reply.application, proof);
    return reply.application;
  });
}
