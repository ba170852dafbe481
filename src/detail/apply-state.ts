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

/** A time that runs down is no part of the button's name, which a screen reader would say again each second. */
type Piece = string | { runningTime: string };

export interface ApplyState {
  /** The text. One too long for a small phone wraps between its pieces: after a dot and not before it. */
  pieces: Piece[];
  action: ApplyAction;
  showsReward: boolean;
}

export const stateOf = (action: ApplyAction, ...pieces: Piece[]): ApplyState => ({
  pieces,
  action,
  showsReward: action === "signUp",
});

export function applyState(situation: ApplySituation, now: number): ApplyState {
  const { application, done, taskStatus, slotsLeft, hasExpired } = situation;
  if (situation.isOwn) return stateOf(null, "自己发布 · ", "不可报名");
  const label = reviewLabel(application?.rejectionCount ?? 0);
  // An open sign-up comes before what is done: another task of the same project may have been paid meanwhile.
  switch (application?.status) {
    case "appealed":
      return stateOf(null, "申诉处理中");
    case "member_rejected":
      if (application.locked) return stateOf("appeal", "查看驳回并申诉");
      if (situation.isRevising) return stateOf("submit", `${label} · `, "提交任务");
      return stateOf("revise", "查看原因并修改 · ", label);
    case "pending": {
      const { reviewDeadline } = application;
      const left = reviewDeadline ? [{ runningTime: `剩余 ${countdownText(reviewDeadline, now)} · ` }] : [];
      return stateOf("showSteps", `${label}审核中 · `, ...left, "查看提交");
    }
    case "doing": {
      const { submitDeadline } = application;
      const left = submitDeadline
        ? [{ runningTime: `（倒计时:${countdownText(submitDeadline, now)}）` }]
        : [];
      return stateOf("submit", "提交任务", ...left);
    }
  }
  if (done) return stateOf(null, doneTexts[done]);
  if (taskStatus !== "active") return stateOf(null, closedTexts[taskStatus] ?? "任务已下架");
  if (situation.isOutsideHours) return stateOf(null, "当前不在展示时段");
  if (slotsLeft === 0) return { ...stateOf(null, "名额已抢完"), showsReward: true };
  return stateOf("signUp", hasExpired ? "重新报名" : "立即报名");
}
