import type { StepDetail } from "../../contract/tasks";
import { askedSteps, type TaskSteps } from "../tasks/plain-steps";

/** A proof picture: kept as a file, shown by a short address, uploaded once. */
interface ProofPicture {
  file: Blob;
  previewUrl: string;
  fileId?: string;
}

/** What a worker has picked and typed for a sign-up, by step number. It lasts as long as the page. */
export interface ProofDraft {
  pictures: Map<number, ProofPicture>;
  values: Map<number, string>;
  /** The key of a submission that was not accepted yet; any change of the proof ends it. */
  submissionKey: string;
}

/** By sign-up, so that a new sign-up of the same task begins with an empty draft. */
const drafts = new Map<string, ProofDraft>();

export function draftOf(applicationId: string): ProofDraft {
  let draft = drafts.get(applicationId);
  if (!draft) {
    draft = { pictures: new Map(), values: new Map(), submissionKey: "" };
    drafts.set(applicationId, draft);
  }
  return draft;
}

export function keepPicture(draft: ProofDraft, step: number, file: Blob) {
  const earlier = draft.pictures.get(step);
  if (earlier) URL.revokeObjectURL(earlier.previewUrl);
  draft.pictures.set(step, { file, previewUrl: URL.createObjectURL(file) });
  draft.submissionKey = "";
}

export function keepValue(draft: ProofDraft, step: number, value: string) {
  draft.values.set(step, value);
  draft.submissionKey = "";
}

/** Frees the pictures of sign-ups that have ended. */
export function dropDraftsExcept(applicationIds: Set<string>) {
  for (const [id, { pictures }] of drafts) {
    if (applicationIds.has(id)) continue;
    for (const { previewUrl } of pictures.values()) URL.revokeObjectURL(previewUrl);
    drafts.delete(id);
  }
}

const PHONE = /^1[3-9]\d{9}$/;

/** The first thing that a proof still lacks, in words for the worker; null when it is complete. */
export function proofGap(
  task: TaskSteps,
  draft: Pick<ProofDraft, "values"> & { pictures: { has(step: number): boolean } },
): { step: number; message: string } | null {
  const isPlain = task.stepDetails.length === 0;
  for (const [position, { type, instruction }] of askedSteps(task).entries()) {
    const step = position + 1;
    const lacks = (message: string) => ({ step, message });
    const value = draft.values.get(step)?.trim() ?? "";
    if (type === "screenshot" && !draft.pictures.has(step)) {
      return lacks(
        isPlain
          ? `第${step}步骤需要上传图片，请上传后再提交任务`
          : `第${step}步需要上传完成截图，请上传后再提交`,
      );
    }
    if (type === "info" && !value) {
      return lacks(
        isPlain
          ? `第${step}步骤需要填写提交信息，请填写后再提交任务`
          : `第${step}步需要填写${instruction || "提交信息"}，请填写后再提交`,
      );
    }
    if (type === "phone" && !PHONE.test(value)) return lacks(`第${step}步需要填写正确的11位手机号`);
  }
  return null;
}

/** The typed values as a submission carries them. */
export function stepValues(steps: Pick<StepDetail, "type">[], { values }: Pick<ProofDraft, "values">) {
  return steps.flatMap(({ type }, position) => {
    const value = values.get(position + 1)?.trim();
    return value && (type === "info" || type === "phone") ? [{ stepNumber: position + 1, type, value }] : [];
  });
}
