/*
 * Plays the platform and the members towards the sample user's tasks, so that a host page can
 * drive reviews, takedowns, sign-ups, submissions and appeals. Each outcome checks its input,
 * moves a task or submission to its next status, and passes through one wrapper that saves,
 * redraws and hands out a copy. Beside this a timer closes submissions whose deadline has passed.
 * Both paths work on the same published record and use the same transitions, so a step that is
 * refused by hand is not taken by the timer either.
 */
import type { ApplicationStatus, ServerApplication } from "../../contract/applications";
import { APPEAL_TOO_SHORT, SHORTEST_APPEAL } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import {
  type ApplicationEvent,
  isOpenStatus,
  MOST_REJECTIONS,
  ONLY_APPEAL_LEFT,
  TOO_EARLY_TO_APPEAL,
  tooLateTexts,
} from "../../rules/applications";
import { chinaDay } from "../../rules/china-time";
import { TAKEDOWN_APPEAL_HOURS } from "../../rules/deadlines";
import { restoredStatus } from "../../rules/task-states";
import { newId } from "../client/demonstration";
import { copyOf } from "../common/copy-of";
import { submissionForHost, taskForHost } from "../publisher/host-records";
import { sampleUser } from "./account";
import { checkRepeat, moveDeadline } from "./application-steps";
import {
  announce,
  changeTask,
  endTask,
  leaveOffer,
  moveSubmission,
  ownTaskOf,
  published,
  refundUnused,
  refundUpheld,
  savePublished,
  showPublished,
  submissionOf,
  submissionsOf,
} from "./publisher";
import { refuse, taskFor } from "./publisher-center";
import { takedown, takedownNotes } from "./sample-publisher";
import { memberSignUp } from "./sample-submissions";

/** What a host page may do to the sample user's tasks in the place of the platform or of a member. */
export const platformOutcomes = {
  korvelPlatformReviewTask: shown((taskId: string, { approved = false, reason = "" } = {}) => {
    const task = taskForHost(review(taskId, approved, reason.trim()));
    // A task that has been listed cannot be changed, so every review is that of a first publication.
    announce("task-platform-reviewed", { task, approved: Boolean(approved), submissionType: "publish" });
    return task;
  }),
  korvelPlatformViolateTask: shown((...given: Parameters<typeof takeDown>) => {
    const task = taskForHost(takeDown(...given));
    announce("task-violated", { task });
    return task;
  }),
  korvelPlatformResolveTaskViolation: shown(({ taskId = "", decision = "uphold", note = "" }) => {
    const task = taskForHost(rule(taskId, decision === "restore", note.trim()));
    announce("task-violation-resolved", { task, decision });
    return task;
  }),
  korvelPublisherRegisterTask: shownSubmission(signUp),
  korvelPublisherSubmit: shownSubmission(submit),
  korvelPublisherCancelRegistration: shownSubmission(({ submissionId = "" }) =>
    move(submissionId, "cancel", ONLY_DOING),
  ),
  korvelPublisherExpireRegistration: shownSubmission((submissionId: string) => {
    const submission = submissionOf(submissionId);
    // Checked before the deadline is touched, or a refused call would still have shortened the
    // deadline of a submission in another status.
    refuse(submission.status !== "doing" && ONLY_DOING);
    // Ends the time now, so that the same run_out step as the timer's finds the deadline reached.
    moveDeadline(submission, new Date());
    return move(submissionId, "run_out", ONLY_DOING);
  }),
  korvelPublisherAppealSubmission: shownSubmission(appeal),
  korvelPlatformResolvePublisherAppeal: shownSubmission(resolveAppeal),
  korvelProcessPublisherDeadlines: shown((timestamp: number = Date.now()) => {
    // A host may pass a later time to see what would have closed by then; the changes are real and
    // stay.
    const closed = applyDeadlines(new Date(timestamp));
    return {
      expired: idsOf(closed, "expired"),
      resubmitExpired: idsOf(closed, "resubmit_expired"),
      autoApproved: idsOf(closed, "approved"),
    };
  }),
  korvelPublisherRecordView: shown((taskId: string) => ++ownTaskOf(taskId).viewCount),
};

const ONLY_DOING = "只有进行中的报名可以取消或超时";

/** Keeps what the host has done, shows it, and gives the host a copy. */
export function shown<Given extends unknown[]>(act: (...given: Given) => unknown) {
  // If `act` throws, the error goes straight to the host and neither saving nor redrawing takes
  // place.
  return (...given: Given): unknown => {
    const result = act(...given);
    savePublished();
    showPublished();
    return copyOf(result);
  };
}

function shownSubmission<Given extends unknown[]>(act: (...given: Given) => ServerApplication) {
  return shown((...given: Given) => submissionForHost(act(...given)));
}

export function startPublisherDeadlines() {
  // Catches up with deadlines that passed while the page was closed, before the timer starts.
  applyDeadlines();
  setInterval(applyAndShow, 1000);
}

const applyAndShow = () => applyDeadlines().length > 0 && showPublished();

function applyDeadlines(now = new Date()) {
  // The filter does the work as well: it tries run_out on every submission and keeps those that
  // moved. One whose time has not come must therefore give a falsy result.
  const closed = published().submissions.filter((submission) => moveSubmission(submission, "run_out", now));
  for (const [status, event] of [
    ["resubmit_expired", "publisher-resubmissions-expired"],
    ["approved", "publisher-submissions-auto-approved"],
  ] as const) {
    // Events are sent for these two statuses only, one for the whole group and none for an empty
    // group. Expired registrations are in the returned list without an event.
    const submissionIds = idsOf(closed, status);
    if (submissionIds.length > 0) announce(event, { submissionIds, processedAt: now.getTime() });
  }
  return closed;
}

const idsOf = (submissions: ServerApplication[], wanted: ApplicationStatus) =>
  submissions.filter(({ status }) => status === wanted).map(({ id }) => id);

/**
 * Takes one step for a submission or refuses with the given text. Callers that go on to write to
 * the submission can rely on the step having been taken.
 */
function move(id: string, event: ApplicationEvent, fault: string) {
  const submission = submissionOf(id);
  refuse(!moveSubmission(submission, event) && fault);
  return submission;
}

function signUp({ taskId = "", memberId = "", memberName = "会员", memberRegion = "" }) {
  // The "pause" step serves as a test here: a task that could be paused is one that is on display.
  // Nothing is paused.
  const task = taskFor(taskId, "pause", "任务未展示或已暂停");
  refuse(!memberId.trim() && "会员编号不能为空");
  refuse(memberId === sampleUser.id && "不能报名自己发布的任务");
  refuse(published().blacklist.some(({ id }) => id === memberId) && "该会员已被当前悬赏主限制报名");
  refuse(!isInRegions(task, memberRegion) && "当前地区不符合任务限制");
  const earlier = submissionsOf(task).filter((submission) => submission.memberId === memberId);
  const open = earlier.find(({ status }) => isOpenStatus(status));
  // Signing up again while a submission is open gives that one back. This stands before the check
  // for free slots, so it works even when the task is full.
  if (open) return open;
  checkRepeat(task, earlier);
  refuse(task.availableSlots === 0 && "任务名额已满");
  const submission = memberSignUp(task, memberId, memberName);
  // Counts on from what the member has already had approved: two approved submissions raise the
  // number by 2, while rejected or expired ones add nothing.
  submission.occurrence += earlier.filter(({ status }) => status === "approved").length;
  published().submissions.unshift(submission);
  return submission;
}

/** "浙江" and "浙江省杭州市" both lie in "浙江省". Whoever names no region is let in. */
function isInRegions({ regionMode, regions }: OwnTask, region: string): boolean {
  // Splits at Chinese and Western separators and at spaces, so "浙江、江苏" gives two names. Empty
  // pieces must go, because an empty name would match every region.
  const allowed = regions.split(/[、,，;；\s]+/).filter(Boolean);
  if (regionMode !== "specified" || allowed.length === 0) return true;
  // Looked up in both directions, since either side may be the longer one. An empty region is
  // contained in each name, which is why it passes.
  return allowed.some((name) => region.includes(name) || name.includes(region));
}

function submit({ submissionId = "", payload: { text = "", evidence = [] as string[] } = {} }) {
  const payload = { note: text.trim(), stepValues: [], proofs: evidence.filter(Boolean) };
  // Deadlines first: a submission that ran out since the last tick must have its expired status
  // before it is read below, or it could still be handed in late.
  applyAndShow();
  const { status, rejectionCount } = submissionOf(submissionId);
  refuse(status === "resubmit_expired" && tooLateTexts.resubmit_expired);
  refuse(rejectionCount === MOST_REJECTIONS && ONLY_APPEAL_LEFT);
  refuse(!payload.note && payload.proofs.length === 0 && "提交内容或证据至少填写一项");
  // move() is evaluated first and throws when the step is refused, so the earlier payload is
  // replaced only by a submission that counts.
  return Object.assign(move(submissionId, "submit", "当前记录不能提交"), { payload });
}

function appeal({ submissionId = "", reason = "", evidence = [] as string[] }) {
  const submission = submissionOf(submissionId);
  // Without an appeal deadline there is nothing to appeal against yet. The length of the reason is
  // then measured without the spaces around it.
  refuse(!submission.appealDeadline && TOO_EARLY_TO_APPEAL);
  refuse(reason.trim().length < SHORTEST_APPEAL && APPEAL_TOO_SHORT);
  refuse(evidence.length === 0 && "申诉必须上传证据");
  const filed = { reason: reason.trim(), evidence, createdAt: new Date().toISOString(), reviewedAt: null };
  // The left side runs first, so the appeal is attached only after the submission has taken the
  // appeal step.
  move(submissionId, "appeal", TOO_EARLY_TO_APPEAL).appeal = {
    id: newId<"case">(),
    status: "service_review",
    ...filed,
  };
  return submission;
}

function resolveAppeal({ submissionId = "", approved = false }) {
  const submission = move(submissionId, approved ? "win" : "refuse_appeal", "申诉不在平台复核状态");
  // Closes the appeal with the same review time that the submission has after its step. A
  // submission without an appeal object is left without one.
  submission.appeal &&= { ...submission.appeal, status: "resolved", reviewedAt: submission.reviewedAt };
  return submission;
}

/**
 * Approval lists the task and clears any earlier reason; a reason given along with it is not used.
 * Rejection needs a reason, and gives back what is unused before the status changes.
 */
function review(taskId: string, approved: boolean, reason: string): OwnTask {
  const task = taskFor(taskId, "review", "任务不在平台审核状态");
  if (approved) {
    const listed = { status: "active", approvedAt: new Date().toISOString(), platformReason: "" } as const;
    return changeTask(task, listed, "platform-approved").task;
  }
  refuse(!reason && "平台驳回必须填写原因");
  refundUnused(task, `平台审核未通过：${reason}`);
  return changeTask(task, { status: "rejected", platformReason: reason }, "platform-rejected", reason).task;
}

function takeDown(taskId: string, { reason = "", code = "", penalty = "", appealHours = 0 } = {}): OwnTask {
  const task = taskFor(taskId, "take_down", "当前任务状态不能执行违规下架");
  refuse(!reason.trim() && "违规下架必须填写违规原因");
  // WG, the day without its dashes, and the last five digits of the clock in milliseconds: a clock
  // that ends in 12345 gives a number that ends in 12345.
  const caseNo = `WG${chinaDay(new Date()).replace(/-/g, "")}${String(Date.now()).slice(-5)}`;
  // A missing or zero value means the usual time, and anything below one hour is raised to one:
  // 0.5 becomes 1.
  const hours = Math.max(1, appealHours || TAKEDOWN_APPEAL_HOURS);
  const violation = takedown(caseNo, reason, hours, penalty || undefined);
  const changes = { status: "violated" as const, platformReason: reason, violation };
  // Must be read while the task still has its former status; leaveOffer sets it to violated. Where
  // both objects have the same field, the notes win.
  const notes = takedownNotes(task.status, code);
  return leaveOffer(task, { ...changes, ...notes }, "task-violated", reason).task;
}

/**
 * Settles an open violation case in one of two ways. Upheld, the task stays violated and the
 * refund is made; restored, it goes back to the status that its own dates point to.
 */
function rule(taskId: string, isRestored: boolean, note: string): OwnTask {
  const task = ownTaskOf(taskId);
  const { violation } = task;
  // A case that has been settled is no longer open, so a second ruling throws here and cannot
  // refund again.
  if (violation?.case.status !== "open") throw new Error("任务不在违规下架状态");
  const resolution = note || (isRestored ? "平台复核通过，恢复任务展示" : "平台复核后维持违规下架");
  const ruled = {
    status: task.status,
    violationResolution: resolution,
    violationResolvedAt: Date.now(),
  };
  // Only statements still waiting receive this decision; those answered earlier keep their own
  // status and resolution.
  for (const statement of violation.submissions.filter(({ status }) => status === "pending")) {
    Object.assign(statement, { status: isRestored ? "approved" : "rejected", resolution });
  }
  if (!isRestored) {
    violation.case.status = "upheld";
    refundUpheld(task);
    return changeTask(task, ruled, "task-violation-upheld", resolution).task;
  }
  Object.assign(violation.case, { status: "restored", fundStatus: "in_use" });
  // The former status is worked out from the dates: never approved means that it was in review,
  // approved with a pause date means paused, and approved without one means active.
  const before = !task.approvedAt ? "platform_review" : task.pausedAt ? "paused" : "active";
  // The new status has to follow the spread, because `ruled` carries the present one, which is
  // right only for an upheld case.
  changeTask(
    task,
    { ...ruled, status: restoredStatus(before, task), platformReason: "" },
    "task-violation-restored",
    resolution,
  );
  // restoredStatus may find that the task can only end. It then goes through endTask as well,
  // instead of merely bearing that status.
  return task.status === "ended" ? endTask(task).task : task;
}
