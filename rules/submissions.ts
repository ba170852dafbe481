import type { ServerApplication } from "../contract/applications";

/** All that a member has written, in one line. Phone numbers are masked when they are handed in. */
export function submissionText({ payload }: Pick<ServerApplication, "payload">): string {
  if (!payload) return "";
  const steps = payload.stepValues.map(
    ({ stepNumber, type, label, value }) =>
      `第${stepNumber}步 ${type === "phone" ? "收集手机号" : label || "收集信息"}：${value}`,
  );
  return [payload.note.trim(), ...steps].filter(Boolean).join("；");
}

/** A single value goes without its label: it is copied to look up an order or a number. */
export function copiedText(submission: Pick<ServerApplication, "payload">): string {
  const { note = "", stepValues = [] } = submission.payload ?? {};
  const [only, ...others] = stepValues;
  return only && others.length === 0 && !note.trim() ? only.value : submissionText(submission);
}

/** The note with which the app sends what was asked for, for servers that keep no step's value. */
export function infoText(values: { type: string; value: string }[]): string {
  const texts = values.filter(({ type }) => type === "info").map(({ value }) => value);
  return texts.join("；");
}
