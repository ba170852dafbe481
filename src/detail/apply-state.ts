import type { ServerApplication } from "../../contract/applications";
import type { TaskStatus } from "../../contract/tasks";
import { countdownText } from "../common/time-text";
import { reviewLabel } from "../tasks/resubmissions";

/** What the button under a task does; null when there is nothing to do. */
type ApplyAction = "signUp" | "submit" | "showSteps" | "revise" | "appeal" | null;

export interface ApplySituation {
  isOwn: boolean;
  /** The sign-up that governs the task */
  application?: Pick<
    ServerApplication,
    "status" | "rejectionCount" | "locked" | "submitDeadline" | "reviewDeadline"
  >;
  isRevising: boolean;
  /** Why the worker cannot do the task once more */
  done: keyof typeof doneTexts | null;
  taskStatus: TaskStatus;
  slotsLeft: number;
  isOutsideHours: boolean;
  /** The last sign-up ran out before anything was submitted. */
  hasExpired: boolean;
}

const doneTexts = { sameProject: "已完成过同类任务", today: "今日已完成", limit: "已达到完成次数" };
const closedTexts: Partial<Record<TaskStatus, string>> = { paused: "任务已暂停", ended: "任务已结束" };

export function applyState(situation: ApplySituation, now: number): { text: string; action: ApplyAction } {
  const { application, done, taskStatus, slotsLeft, hasExpired } = situation;
  if (situation.isOwn) return { text: "自己发布 · 不可报名", action: null };
  const label = reviewLabel(application?.rejectionCount ?? 0);
  // An open sign-up comes before what is done: another task of the same project may have been paid meanwhile.
  switch (application?.status) {
    case "appealed":
      return { text: "申诉处理中", action: null };
    case "member_rejected":
      if (application.locked) return { text: "查看驳回并申诉", action: "appeal" };
      if (situation.isRevising) return { text: `${label} · 提交任务`, action: "submit" };
      return { text: `查看原因并修改 · ${label}`, action: "revise" };
    case "pending": {
      const { reviewDeadline } = application;
      const left = reviewDeadline ? ` · 剩余 ${countdownText(reviewDeadline, now)}` : "";
      return { text: `${label}审核中${left} · 查看提交`, action: "showSteps" };
    }
    case "doing": {
      const left = countdownText(application.submitDeadline, now);
      return { text: `提交任务（倒计时:${left}）`, action: "submit" };
    }
  }
  if (done) return { text: doneTexts[done], action: null };
  if (taskStatus !== "active") return { text: closedTexts[taskStatus] ?? "任务已下架", action: null };
  if (situation.isOutsideHours) return { text: "当前不在展示时段", action: null };
  if (slotsLeft === 0) return { text: "名额已抢完", action: null };
  return { text: hasExpired ? "重新报名" : "立即报名", action: "signUp" };
}
