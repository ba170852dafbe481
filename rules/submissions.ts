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
