/*
 * Walks through the steps a task asks for, once to find what is missing and once to collect the
 * typed answers. Both number steps from 1 and trim the text, so what passes the check is what gets
 * sent.
 */
import type { StepDetail } from "../../contract/tasks";
import { askedSteps, type TaskSteps } from "../tasks/plain-steps";
import type { Proof } from "./proof-drafts";

const PHONE = /^1[3-9]\d{9}$/;

/** The first thing that a proof still lacks, in words for the worker; null when it is complete. */
export function proofGap(
  task: TaskSteps,
  draft: Pick<Proof, "values"> & { pictures: { has(step: number): boolean } },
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
    // An empty value fails the pattern too, so a missing number needs no case of its own.
    if (type === "phone" && !PHONE.test(value)) return lacks(`第${step}步需要填写正确的11位手机号`);
  }
  return null;
}

/** The typed values as a submission carries them. */
export function stepValues(steps: Pick<StepDetail, "type">[], { values }: Pick<Proof, "values">) {
  // Skipped steps keep their numbers: with a link, a screenshot, a text and a phone, the answers
  // carry 3 and 4.
  return steps.flatMap(({ type }, position) => {
    const value = values.get(position + 1)?.trim();
    return value && (type === "info" || type === "phone") ? [{ stepNumber: position + 1, type, value }] : [];
  });
}
