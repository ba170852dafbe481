import type { ServerApplication } from "../../contract/applications";
import type { OwnTask } from "../../contract/tasks";
import { type ApplicationEvent, isOpenStatus } from "../../rules/applications";
import { RESUBMIT_HOURS } from "../../rules/deadlines";
import { unusedFunds, usedFeeCents, yuan } from "../../rules/money";
import { signUpCounts } from "../../rules/own-tasks";
import { secondsLeft } from "../../rules/promotion";
import { afterApproval, afterClosing, afterRefund, hasOpenOrders, isCompleted } from "../../rules/task-books";
import type { Charge } from "../../rules/task-charges";
import { newId, refusal, SEED_VERSION } from "../client/demonstration";
import { syncAll } from "../client/synchronise";
import { copyOf } from "../common/copy-of";
import { tellHost } from "../host/host-hooks";
import { advance } from "./application-steps";
import { moveStock } from "./commerce";
import { type Kept, keep, readKept } from "./kept";
import { fillSamplePublisher, newOwnTask, type Published } from "./sample-publisher";
import { payFromBounty, worded } from "./wallet";

const KEY = "korvel-publisher-system-v1";
const LOG_LINES = 100;
const kept: Kept<Published> = {};

export function published(): Published {
  if (kept.record) return kept.record;
  const stored = readKept(KEY, kept) as Partial<Published> | null;
  const { demoSeedVersion, tasks, submissions, blacklist, operations } = stored ?? {};
  if (demoSeedVersion === SEED_VERSION && tasks && submissions && blacklist && operations) {
    // What an earlier release stored lacks the members that were added since.
    const whole = tasks.map((task) => newOwnTask(task));
    const signUps = submissions.map((submission) => withSteps(submission, whole));
    kept.record = { demoSeedVersion, tasks: whole, submissions: signUps, blacklist, operations };
  } else {
    kept.record = {
      demoSeedVersion: SEED_VERSION,
      tasks: [],
      submissions: [],
      blacklist: [],
      operations: [],
    };
    fillSamplePublisher(kept.record);
    const title = `预置 ${kept.record.tasks.length} 个测试任务与 ${kept.record.submissions.length} 条报名记录`;
    logOperation({ id: "", title }, "demo-seed");
  }
  savePublished();
  return kept.record;
}

/** The steps never change once somebody has signed up, and their pictures would fill the device with every sign-up. */
const withoutSteps = ({
  taskSnapshot: { stepDetails: _steps, ...taskSnapshot },
  ...submission
}: ServerApplication) => ({
  ...submission,
  taskSnapshot,
});

function withSteps(submission: ServerApplication, tasks: OwnTask[]): ServerApplication {
  const { stepDetails = [] } = tasks.find(({ id }) => id === submission.taskId) ?? {};
  return { ...submission, taskSnapshot: { ...submission.taskSnapshot, stepDetails } };
}

/** After every change. What follows from the sign-ups is counted here, and nowhere kept by hand. */
export function savePublished() {
  published().tasks.forEach(recount);
  keep(KEY, { ...published(), submissions: published().submissions.map(withoutSteps) });
}

export const submissionsOf = ({ id }: OwnTask) =>
  published().submissions.filter(({ taskId }) => taskId === id);

function recount(task: OwnTask) {
  const own = submissionsOf(task);
  Object.assign(task, signUpCounts(own, new Date()));
  task.availableSlots =
    task.totalSlots - task.completedCount - own.filter(({ status }) => isOpenStatus(status)).length;
  task.usedServiceFeeCents = usedFeeCents(task);
}

export function ownTaskOf(id: string): OwnTask {
  const task = published().tasks.find((task) => task.id === id);
  if (!task) throw refusal("任务不存在", 404);
  return task;
}

export function submissionOf(id: string): ServerApplication {
  const submission = published().submissions.find((submission) => submission.id === id);
  if (!submission) throw refusal("提交记录不存在");
  return submission;
}

/**
 * Reads everything after a change that did not come from the app. Twice, because the first call may join a
 * synchronisation that began before the change.
 */
export function showPublished() {
  void syncAll().then(syncAll);
}

/** Tells the host of an outcome. */
export const announce = (event: string, detail: object) => tellHost(`korvel:${event}`, copyOf(detail));

/** Stores the next version of a task, with a line in the log. Gives the reply of a write. */
export function changeTask(task: OwnTask, changes: Partial<OwnTask>, operation?: string, detail?: string) {
  Object.assign(task, changes, { version: task.version + 1, updatedAt: new Date().toISOString() });
  if (operation) logOperation(task, operation, detail);
  savePublished();
  return { task };
}

/** What has come of a member's sign-up */
export const logOutcome = (
  { taskId, memberName = "" }: ServerApplication,
  operation: string,
  ...parts: string[]
) => logOperation({ id: taskId, title: memberName }, operation, parts.join(" · "));

export function logOperation(
  { id, title }: Pick<OwnTask, "title"> & { id: string },
  operation: string,
  more?: string,
) {
  const { operations } = published();
  const detail = more ? `${title} · ${more}` : title;
  operations.unshift({
    id: newId(),
    taskId: id,
    operation,
    detail,
    actor: null,
    createdAt: new Date().toISOString(),
  });
  operations.splice(LOG_LINES);
}

/** Moves a charge from the wallet into the task. */
export function payForTask(
  task: OwnTask,
  kind: "task_publish_payment" | "task_adjust",
  charge: Charge,
  wording: ReturnType<typeof worded>,
) {
  payFromBounty(kind, charge.totalCents, {
    task_id: task.id,
    detail: { taskTitle: task.title, quantity: charge.quantity },
    ...wording,
  });
  task.rewardBudgetCents += charge.rewardCents;
  task.serviceFeeCents += charge.feeCents;
}

export function refundUnused(task: OwnTask, reason = "任务下架，退回未完成份数对应赏金与服务费"): number {
  const { totalCents, rewardCents, feeCents } = unusedFunds(task);
  if (totalCents > 0) {
    const shares = `剩余赏金${yuan(rewardCents)}＋对应平台手续费${yuan(feeCents)}`;
    const line = worded("任务下架退款", [reason, shares, `合并退款${yuan(totalCents)}`], "已退款");
    payFromBounty("task_end_refund", -totalCents, { task_id: task.id, ...line });
  }
  Object.assign(task, afterRefund(task));
  return totalCents;
}

/** The one way by which a task stops being on offer. */
export function leaveOffer(task: OwnTask, changes: Partial<OwnTask>, operation: string, detail?: string) {
  const unused = secondsLeft(new Date(task.toppedUntil ?? 0), new Date());
  if (unused > 0) moveStock(task, "top", unused, "暂停任务退回置顶时长");
  return changeTask(task, { toppedUntil: null, recommendationUntil: null, ...changes }, operation, detail);
}

export function endTask(task: OwnTask) {
  const refundedCents = refundUnused(task);
  const ended = { status: "ended", endedAt: new Date().toISOString() } as const;
  return { ...leaveOffer(task, ended, "task-end", `下架退款 ${yuan(refundedCents)}`), refundedCents };
}

/** The money of a task that stays down comes back once no order can claim any of it. */
export function refundUpheld(task: OwnTask) {
  const takedown = task.violation?.case;
  if (takedown?.status !== "upheld" || hasOpenOrders(task)) return;
  takedown.fundStatus = "refunded";
  refundUnused(task);
}

/** Moves a member's sign-up on, with all that follows for its task. False when the event cannot happen now. */
export function moveSubmission(
  submission: ServerApplication,
  event: ApplicationEvent,
  now = new Date(),
): boolean {
  const { id, status: before } = submission;
  if (!advance(submission, event, now)) return false;
  const task = ownTaskOf(submission.taskId);
  if (submission.status === "resubmit_expired") {
    logOutcome(submission, "submission-resubmit-expired", `${RESUBMIT_HOURS}小时未补交，名额已释放`);
  }
  if (submission.status === "approved") {
    Object.assign(task, afterApproval(task, submission.taskSnapshot));
    if (before === "member_rejected") logOutcome(submission, "submission-reapproved", id, "保留名额直接结算");
    else
      logOutcome(
        submission,
        submission.autoApproved ? "submission-auto-approved" : "submission-approved",
        id,
      );
  } else if (!isOpenStatus(submission.status)) {
    Object.assign(task, afterClosing(task, submission.taskSnapshot));
  }
  if (isCompleted(task)) endTask(task);
  else refundUpheld(task);
  savePublished();
  return true;
}
