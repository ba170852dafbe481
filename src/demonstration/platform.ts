import type { OwnTask } from "../../contract/tasks";
import { type ApplicationEvent, isOpenStatus } from "../../rules/applications";
import { chinaDay } from "../../rules/china-time";
import { APPEAL_HOURS } from "../../rules/deadlines";
import { restoredStatus } from "../../rules/task-states";
import { syncAll } from "../backend/synchronise";
import { copyOf } from "../common/copy-of";
import { sampleUser } from "./account";
import { moveDeadline } from "./application-steps";
import {
  changeTask,
  endTask,
  leaveOffer,
  moveSubmission,
  ownTaskOf,
  published,
  refundUnused,
  refundUpheld,
  savePublished,
  submissionOf,
  submissionsOf,
} from "./publisher";
import { refuse, taskFor } from "./publisher-center";
import { takedown } from "./sample-publisher";
import { memberSignUp } from "./sample-submissions";

/** What a host page may do to the sample user's tasks in the place of the platform or of a member. */
export const platformOutcomes = {
  korvelPlatformReviewTask: shown(review),
  korvelPlatformViolateTask: shown(takeDown),
  korvelPlatformResolveTaskViolation: shown(rule),
  korvelPublisherRegisterTask: shown(signUp),
  korvelPublisherSubmit: shown(
    ({ submissionId = "", payload: { text = "", evidence = [] as string[] } = {} }) => {
      refuse(!text.trim() && evidence.length === 0 && "提交内容或证据至少填写一项");
      const payload = { note: text.trim(), stepValues: [], proofs: evidence };
      return Object.assign(move(submissionId, "submit", "当前记录不能提交"), { payload });
    },
  ),
  korvelPublisherCancelRegistration: shown(({ submissionId = "" }) =>
    move(submissionId, "cancel", ONLY_DOING),
  ),
  korvelPublisherExpireRegistration: shown((submissionId: string) => {
    const submission = submissionOf(submissionId);
    refuse(submission.status !== "doing" && ONLY_DOING);
    moveDeadline(submission, new Date());
    return move(submissionId, "run_out", ONLY_DOING);
  }),
  korvelPublisherAppealSubmission: shown(({ submissionId = "" }) =>
    move(submissionId, "appeal", "只有第三次驳回后才能申诉"),
  ),
  korvelPlatformResolvePublisherAppeal: shown(({ submissionId = "", approved = false }) =>
    move(submissionId, approved ? "win" : "refuse_appeal", "申诉不在平台复核状态"),
  ),
  korvelProcessPublisherDeadlines: shown((timestamp: number = Date.now()) => {
    const closed = applyDeadlines(new Date(timestamp));
    const idsOf = (wanted: string) => closed.filter(({ status }) => status === wanted).map(({ id }) => id);
    return {
      expired: idsOf("expired"),
      resubmitExpired: idsOf("resubmit_expired"),
      autoApproved: idsOf("approved"),
    };
  }),
  korvelPublisherRecordView: shown((taskId: string) => ++ownTaskOf(taskId).viewCount),
};

const ONLY_DOING = "只有进行中的报名可以取消或超时";

/** Keeps what the host has done, shows it, and gives the host a copy. */
export function shown<Given extends unknown[]>(act: (...given: Given) => unknown) {
  return (...given: Given): unknown => {
    const result = act(...given);
    savePublished();
    void syncAll();
    return copyOf(result);
  };
}

export function startPublisherDeadlines() {
  applyDeadlines();
  setInterval(() => applyDeadlines().length > 0 && syncAll(), 1000);
}

function applyDeadlines(now = new Date()) {
  return published().submissions.filter((submission) => moveSubmission(submission, "run_out", now));
}

function move(id: string, event: ApplicationEvent, fault: string) {
  const submission = submissionOf(id);
  refuse(!moveSubmission(submission, event) && fault);
  return submission;
}

function signUp({ taskId = "", memberId = "", memberName = "会员" }) {
  const task = taskFor(taskId, "pause", "任务未展示或已暂停");
  refuse(!memberId.trim() && "会员编号不能为空");
  refuse(memberId === sampleUser.id && "不能报名自己发布的任务");
  refuse(published().blacklist.some(({ id }) => id === memberId) && "该会员已被当前悬赏主限制报名");
  const earlier = submissionsOf(task).filter((submission) => submission.memberId === memberId);
  const open = earlier.find(({ status }) => isOpenStatus(status));
  if (open) return open;
  const paid = earlier.filter(({ status }) => status === "approved").length;
  refuse(task.repeatMax > 0 && paid >= task.repeatMax && "该会员已完成过此任务");
  refuse(task.availableSlots === 0 && "任务名额已满");
  const submission = { ...memberSignUp(task, memberId, memberName), occurrence: paid + 1 };
  published().submissions.unshift(submission);
  return submission;
}

function review(taskId: string, { approved = false, reason = "" } = {}): OwnTask {
  const task = taskFor(taskId, "review", "任务不在平台审核状态");
  if (approved) {
    const listed = { status: "active", approvedAt: new Date().toISOString(), platformReason: "" } as const;
    return changeTask(task, listed, "platform-approved").task;
  }
  refuse(!reason.trim() && "平台驳回必须填写原因");
  refundUnused(task);
  return changeTask(task, { status: "rejected", platformReason: reason }, "platform-rejected", reason).task;
}

function takeDown(taskId: string, { reason = "", penalty = "", appealHours = APPEAL_HOURS } = {}): OwnTask {
  const task = taskFor(taskId, "take_down", "当前任务状态不能执行违规下架");
  refuse(!reason.trim() && "违规下架必须填写违规原因");
  const caseNo = `WG${chinaDay(new Date()).replace(/-/g, "")}${String(Date.now()).slice(-5)}`;
  const violation = takedown(caseNo, reason, appealHours, penalty || undefined);
  return leaveOffer(task, { status: "violated", platformReason: reason, violation }, "task-violated", reason)
    .task;
}

function rule({ taskId = "", decision = "uphold", note = "" }): OwnTask {
  const task = ownTaskOf(taskId);
  const { violation } = task;
  if (violation?.case.status !== "open") throw new Error("任务不在违规下架状态");
  const isRestored = decision === "restore";
  const resolution = note.trim() || (isRestored ? "平台复核通过，恢复任务展示" : "平台复核后维持违规下架");
  for (const statement of violation.submissions.filter(({ status }) => status === "pending")) {
    Object.assign(statement, { status: isRestored ? "approved" : "rejected", resolution });
  }
  if (!isRestored) {
    violation.case.status = "upheld";
    refundUpheld(task);
    return changeTask(task, {}, "task-violation-upheld", resolution).task;
  }
  Object.assign(violation.case, { status: "restored", fundStatus: "in_use" });
  const before = !task.approvedAt ? "platform_review" : task.pausedAt ? "paused" : "active";
  changeTask(
    task,
    { status: restoredStatus(before, task), platformReason: "" },
    "task-violation-restored",
    resolution,
  );
  return task.status === "ended" ? endTask(task).task : task;
}
