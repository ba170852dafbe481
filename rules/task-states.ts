import type { OwnTask, TaskStatus } from "../contract/tasks";
import type { Violation, ViolationSubmission } from "../contract/violations";
import { HOURS_WITHOUT_SIGN_UPS } from "./deadlines";

/** In which states a task allows what. */
const allowedIn = {
  // Its publisher
  edit: ["draft", "rejected"],
  submit: ["draft", "rejected"],
  pause: ["active"],
  resume: ["paused"],
  adjust: ["active", "paused"],
  end: ["active", "paused", "rejected"],
  remove: ["draft", "ended"],
  // The platform
  review: ["platform_review"],
  take_down: ["active", "paused", "platform_review"],
} satisfies Record<string, TaskStatus[]>;

export function allows({ status }: { status: TaskStatus }, act: keyof typeof allowedIn): boolean {
  return allowedIn[act].some((allowed) => allowed === status);
}

/** What a takedown means for whoever has signed up before it */
export const STILL_PAID =
  "你的报名仍然有效：按时提交并审核通过后，赏金照常发放。如任务要求付款、转账或提供验证码，请停止操作并举报。";

/** The sign-ups that wait for the publisher's word, for a correction or for a ruling. */
export function undecidedCount({ pending, member_rejected, appealed }: OwnTask["applicationCounts"]): number {
  return pending + member_rejected + appealed;
}

/** What keeps a publisher from ending a task and taking its money back; empty when nothing does. */
export function endObstacles(
  task: Pick<OwnTask, "status" | "applicationCounts" | "signUpsLastDay">,
): string[] {
  const { doing } = task.applicationCounts;
  const undecided = undecidedCount(task.applicationCounts);
  return [
    !allows(task, "end") && "当前任务状态不支持下架退款",
    doing > 0 && `仍有 ${doing} 个进行中的报名`,
    task.signUpsLastDay > 0 && `最近${HOURS_WITHOUT_SIGN_UPS}小时内有 ${task.signUpsLastDay} 条报名记录`,
    undecided > 0 && `仍有 ${undecided} 条待审核、复审或申诉记录`,
  ].filter((obstacle) => obstacle !== false);
}

/** Where a task stands once its takedown is lifted. One that was never reviewed goes back to the review. */
export function restoredStatus(
  before: TaskStatus,
  {
    totalSlots,
    availableSlots,
    completedCount,
  }: Pick<OwnTask, "totalSlots" | "availableSlots" | "completedCount">,
): TaskStatus {
  if (before === "platform_review") return before;
  if (completedCount === totalSlots) return "ended";
  return availableSlots === 0 ? "paused" : before;
}

/** Why a takedown cannot be answered in this way now; null while its form is offered. */
export function statementObstacle(
  { case: takedown, submissions }: Violation,
  type: ViolationSubmission["submissionType"],
  now: Date,
): string | null {
  if (takedown.status === "restored") return "任务已不在违规下架状态";
  if (submissions.some(({ submissionType, status }) => submissionType === type && status === "pending")) {
    return "已有资料正在平台复核";
  }
  const isLate = type === "appeal" && new Date(takedown.appealDeadline) <= now;
  if (takedown.status === "upheld" || isLate) return "违规申诉期限已结束";
  return type === "remediation" && !takedown.canRectify ? "该违规处置不支持整改，如有异议请提交申诉" : null;
}
