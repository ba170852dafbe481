import type { StepDetail, TaskSnapshot } from "../../contract/tasks";
import { defaultSteps } from "./category-texts";

export type TaskSteps = Pick<TaskSnapshot, "category" | "steps" | "proofRequirements" | "stepDetails">;

/** The steps of a task whose publisher gave them no type: its own texts, else those of its category. */
export function plainSteps({
  category,
  steps,
  proofRequirements,
}: TaskSteps): [title: string, text: string][] {
  if (steps.length === 0) return defaultSteps[category] ?? defaultSteps.其他;
  return steps.map((text, position) => {
    const proof = proofRequirements[position];
    return [`步骤 ${position + 1}`, [text, proof && `验证要求：${proof}`].filter(Boolean).join("；")];
  });
}

const wantInfo = new Set<TaskSnapshot["category"]>(["认证绑卡", "网页注册", "后续回收"]);

/** What each step of a task asks for. Plain steps want a picture each but the first, some a text at the end. */
export function askedSteps(task: TaskSteps): Pick<StepDetail, "type" | "instruction">[] {
  if (task.stepDetails.length > 0) return task.stepDetails;
  const asked = plainSteps(task).map((_step, position) => ({
    type: position === 0 ? ("text" as const) : ("screenshot" as const),
    instruction: "",
  }));
  return wantInfo.has(task.category) ? [...asked, { type: "info", instruction: "" }] : asked;
}
