/*
 * Creates a sign-up and moves it through its states, leaving the decisions to the shared rules and
 * writing their outcome into the record. `advance` does the step itself, and `settle` adds the
 * payment when the step ends in approval. Records are changed in place and not stored here, so the
 * caller has to save them.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { type ApplicationEvent, dueAt, repeatFault, standingAfter } from "../../rules/applications";
import { chinaDay } from "../../rules/china-time";
import { addMinutes } from "../../rules/deadlines";
import { payoutCents } from "../../rules/money";
import { newId, refusal } from "../client/demonstration";
import { livePlan } from "./commerce";
import { payIncome } from "./wallet";

export function newApplication(task: ServerTask, now: Date): ServerApplication {
  const { benefits } = livePlan();
  // The order number is the day in China and the last six digits of the time in milliseconds:
  // 2026-08-18T10:30:05.400Z gives "20260818005400". Task and benefits are kept with the sign-up,
  // so that later steps reckon with the terms it began with.
  return {
    id: newId<"application">(),
    orderNo: chinaDay(now).replace(/-/g, "") + String(now.getTime() % 1_000_000).padStart(6, "0"),
    taskId: task.id,
    taskVersion: task.version,
    taskSnapshot: task,
    status: "doing",
    revision: 0,
    registeredAt: now.toISOString(),
    submitDeadline: addMinutes(now, task.submitLimitMinutes).toISOString(),
    submittedAt: null,
    reviewDeadline: null,
    reviewedAt: null,
    resubmitDeadline: null,
    rejectionCount: 0,
    rejectionReason: "",
    rejectionEvidence: [],
    locked: false,
    memberBenefitPlanId: benefits.planId,
    memberBenefitVersion: benefits.configVersion,
    memberPayoutRateBps: benefits.memberPayoutRateBps,
    memberBenefitSnapshot: benefits,
    payoutCents: null,
    autoApproved: false,
    occurrence: 1,
    appeal: null,
    appealDeadline: null,
  };
}

/** By the task's repeat rule and the same person's sign-ups for it, of which none is open */
export function checkRepeat(task: ServerTask, earlier: ServerApplication[]) {
  // The rule counts from `createdAt`, which for a sign-up is the moment it was registered.
  const dated = earlier.map(({ status, registeredAt }) => ({ status, createdAt: new Date(registeredAt) }));
  const fault = repeatFault(task, dated, new Date());
  if (fault) throw refusal(fault);
}

/** Moves a sign-up on by the rules; false when the event cannot happen now. */
export function advance(application: ServerApplication, event: ApplicationEvent, now = new Date()): boolean {
  const { taskSnapshot: task } = application;
  const next = standingAfter(
    event,
    {
      ...application,
      dueAt: dueAt(application),
      quickReview: task.expeditedReview,
      reviewMinutes: task.expeditedReview ? task.quickReviewLimitMinutes : task.reviewLimitMinutes,
    },
    now,
  );
  // Nothing has been changed up to here, so a refused event leaves the record intact.
  if (!next) return false;
  const { status, locked, rejectionCount } = next;
  const deadline = next.dueAt?.toISOString() ?? null;
  // The rules return a single deadline, and the status decides which field gets it; the other two
  // are cleared. A rejected sign-up that is not locked gets `resubmitDeadline`, a locked one
  // `appealDeadline`. `submitDeadline` stays as it was.
  Object.assign(application, {
    status,
    locked,
    rejectionCount,
    reviewDeadline: status === "pending" ? deadline : null,
    resubmitDeadline: status === "member_rejected" && !locked ? deadline : null,
    appealDeadline: status === "member_rejected" && locked ? deadline : null,
  });
  // Each submission raises `revision`, so 0 means that nothing was sent yet.
  if (event === "submit") {
    application.revision++;
    application.submittedAt = now.toISOString();
  } else if (event !== "appeal") application.reviewedAt = now.toISOString();
  if (status === "approved") {
    // The share is the one fixed at sign-up, not that of the plan now in force.
    application.payoutCents = payoutCents(task.unitRewardMicros, application.memberPayoutRateBps);
    application.autoApproved = event === "run_out";
  }
  return true;
}

/** Moves a sign-up on, and pays the worker when that approves it. */
export function settle(application: ServerApplication, event: ApplicationEvent): boolean {
  if (!advance(application, event)) return false;
  // Paid after `advance`, which has by then filled in `payoutCents`. An event that was refused
  // returns earlier and pays nothing.
  if (application.status === "approved") payIncome(application);
  return true;
}

/** Sets the deadline that is running, if one is. */
export function moveDeadline(application: ServerApplication, to: Date) {
  const running = (["reviewDeadline", "resubmitDeadline", "appealDeadline"] as const).find(
    (name) => application[name],
  );
  // `submitDeadline` remains filled in after the submission, so the status has to tell whether it
  // still runs. Of the other three `advance` leaves at most one set. Where none runs, nothing
  // happens.
  const name = application.status === "doing" ? "submitDeadline" : running;
  if (name) application[name] = to.toISOString();
}
