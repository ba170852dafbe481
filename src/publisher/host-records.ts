/*
 * Turns the server's tasks and sign-ups into the plain objects that the functions in for-hosts.ts
 * hand out. Each of the two main converters spreads the server's record first and lays converted
 * members over it, so whatever is not named passes through unchanged and the order of the spreads
 * decides which value wins. A task is completed with the tool data kept for it and with its
 * takedown, if there is one. The results still share nested objects with the records they are made
 * from, which is why the callers put them through `copyOf`.
 */
import type { ApplicationStatus, ServerApplication } from "../../contract/applications";
import type { ApplicationExport } from "../../contract/exports";
import type { SchedulePlan } from "../../contract/promotion";
import type { TaskSettings } from "../../contract/publisher";
import type { OwnTask } from "../../contract/tasks";
import type { Violation, ViolationSubmission } from "../../contract/violations";
import { isAhead } from "../../rules/deadlines";
import { submissionText } from "../../rules/submissions";
import { unitRewardCents } from "../../rules/task-charges";
import { serverNow } from "../common/server-time";
import { type ToolData, toolDataOf } from "./own-tasks";
import { proofsOf } from "./proofs";
import { fundText } from "./violation";

/** Tasks and sign-ups as every host function and event tells them: in yuan and in milliseconds, 0 for no time. */

export const timeOf = (iso: string | null) => (iso ? Date.parse(iso) : 0);

/**
 * Sums are added in cents and divided once, which keeps fractions of a yuan from drifting: a
 * budget of 10000 and a fee of 1300 give `rewardTotal` 100, `serviceFee` 13 and `frozenAmount`
 * 113. Refunds are told apart in `refundedAmount` and not taken off `frozenAmount`.
 */
export function taskForHost(task: OwnTask) {
  return {
    ...task,
    realBackend: !__DEMONSTRATION__,
    unitReward: unitRewardCents(task) / 100,
    rewardTotal: task.rewardBudgetCents / 100,
    serviceFee: task.serviceFeeCents / 100,
    frozenAmount: (task.rewardBudgetCents + task.serviceFeeCents) / 100,
    refundedAmount: task.refundedCents / 100,
    views: task.viewCount,
    quickReviewEnabled: task.expeditedReview,
    createdAt: timeOf(task.createdAt),
    updatedAt: timeOf(task.updatedAt),
    approvedAt: timeOf(task.approvedAt),
    pausedAt: timeOf(task.pausedAt),
    endedAt: timeOf(task.endedAt),
    lastRefreshedAt: timeOf(task.refreshedAt),
    topUntil: timeOf(task.toppedUntil),
    recommendationUntil: timeOf(task.recommendationUntil),
    recommendEnabled: isAhead(task.recommendationUntil, serverNow()),
    // No task is published or ended by the clock.
    scheduledPublishAt: 0,
    scheduledEndAt: 0,
    autoRefreshEnabled: task.enabledPlans.refresh > 0,
    ...toolsForHost(toolDataOf(task.id)),
    ...(task.violation && takedownForHost(task.violation)),
  };
}

/** A member stays away until a tool has read it: nobody may take "not known" for "off". */
function toolsForHost({ settings, topPlans, refreshPlans, exports }: ToolData) {
  // An empty array counts as read, so a task without plans gets an empty list, while unread plans
  // leave the member out. The interval is that of the first enabled plan: with a disabled one of
  // 30 minutes before an enabled one of 60 it is 60, and with none enabled it is 0.
  return {
    ...(settings && settingsForHost(settings)),
    ...(topPlans && { scheduleTopPlans: topPlans.map(planForHost) }),
    ...(refreshPlans && {
      scheduleRefreshPlans: refreshPlans.map(planForHost),
      autoRefreshIntervalMinutes: refreshPlans.find(({ enabled }) => enabled)?.intervalMinutes ?? 0,
    }),
    ...(exports && { approvedExportHistory: exports.map(exportForHost) }),
  };
}

function settingsForHost(settings: TaskSettings) {
  const { autoReview, quickReplies, autoReply, displaySchedule, expiryPauseAt, expiryPausedAt } = settings;
  // The pause is on when a time is set for it. `triggeredAt` departs from the rule of 0 for no
  // time: it is null until the pause has happened.
  const expiryPause = {
    enabled: expiryPauseAt !== null,
    at: timeOf(expiryPauseAt),
    triggeredAt: timeOf(expiryPausedAt) || null,
  };
  return { autoReview, quickReplies, autoReply, displaySchedule, expiryPause };
}

/**
 * Built member by member, not by spreading, so a new field of the plan reaches hosts only when it
 * is added here. The defaults of 1 hour and 30 minutes step in for null or undefined, not for 0.
 */
const planForHost = (plan: SchedulePlan) => ({
  id: plan.id,
  version: plan.version,
  kind: plan.type,
  startAt: timeOf(plan.startsAt),
  nextRunAt: timeOf(plan.nextRunAt),
  endAt: timeOf(plan.endsAt),
  durationHours: plan.durationHours ?? 1,
  frequencyMinutes: plan.intervalMinutes ?? 30,
  repeatDaily: plan.repeatMode === "daily",
  enabled: plan.enabled,
  lastStatus: plan.lastStatus,
  lastMessage: plan.lastMessage,
});

/**
 * `rowCount` is taken out before the rest is spread, so hosts see it only under the name `count`.
 */
const exportForHost = ({ rowCount, createdAt, ...made }: ApplicationExport) => ({
  ...made,
  createdAt: timeOf(createdAt),
  count: rowCount,
});

/**
 * `case` is a reserved word and can't name a variable, hence the renaming.
 */
function takedownForHost({ case: takedown, submissions }: Violation) {
  // `find` stops at the first match, so this is the latest submission only if the list comes
  // newest first. The resolution below is picked in the same way.
  const last = (type: ViolationSubmission["submissionType"]) =>
    submissions.find(({ submissionType }) => submissionType === type);
  const [remediation, appeal] = [last("remediation"), last("appeal")];
  // A restored case reads as an approved appeal, whatever the appeal itself says. Otherwise the
  // appeal's own status counts, and without an appeal it is "available"; the deadline is not
  // weighed here but stands beside it.
  return {
    violationCaseId: takedown.caseNo,
    violationReason: takedown.reason,
    violationPenalty: takedown.penalty,
    violationFundStatus: fundText(takedown),
    violationCanRectify: takedown.canRectify,
    violationRemediationStatus: remediation?.status,
    violationRemediation: remediation && { ...remediation, text: remediation.statement },
    violationAppealDeadline: timeOf(takedown.appealDeadline),
    violationAppealStatus: takedown.status === "restored" ? "approved" : (appeal?.status ?? "available"),
    violationAppeal: appeal && { ...appeal, reason: appeal.statement },
    // Without a server, a ruling keeps its note also when nothing had been handed in.
    ...(!__DEMONSTRATION__ && {
      violationResolution: submissions.find(({ resolution }) => resolution)?.resolution ?? "",
    }),
  };
}

/**
 * The outcome of an appeal is read from the status of the sign-up. A status not listed here is
 * told as "approved", so a new one that can follow a pending or lost appeal has to be added.
 */
const appealOutcomes: Partial<Record<ApplicationStatus, string>> = {
  appealed: "reviewing",
  appeal_rejected: "rejected",
  cancelled: "rejected",
};

/**
 * Hosts get the public number as `memberId`, or the account where there is no number;
 * `memberInternalId` is the account in either case. `payload` is replaced as a whole, so only the
 * three members built here reach the host.
 */
export function submissionForHost(submission: ServerApplication) {
  const { status, memberId, memberPublicId, payload, appeal } = submission;
  // One review time serves three members. It is repeated as `approvedAt` or `rejectedAt` only
  // while the status is the matching one; a sign-up under appeal has 0 in both.
  const reviewedAt = timeOf(submission.reviewedAt);
  // Proofs without an address drop out: of two proofs with one address between them, one picture
  // remains.
  const pictures = proofsOf(submission).flatMap(({ address }) => address ?? []);
  return {
    ...submission,
    realBackend: !__DEMONSTRATION__,
    memberId: memberPublicId || memberId,
    memberInternalId: memberId,
    registeredAt: timeOf(submission.registeredAt),
    deadline: timeOf(submission.submitDeadline),
    submitDeadline: timeOf(submission.submitDeadline),
    submittedAt: timeOf(submission.submittedAt),
    reviewDeadline: timeOf(submission.reviewDeadline),
    reviewedAt,
    approvedAt: status === "approved" ? reviewedAt : 0,
    rejectedAt: status === "member_rejected" ? reviewedAt : 0,
    lastRejectReason: submission.rejectionReason,
    resubmitDeadline: timeOf(submission.resubmitDeadline),
    appealDeadline: timeOf(submission.appealDeadline),
    payload: {
      text: submissionText(submission),
      // The pictures of an opened sign-up are there, and what the demonstration's members name in their place
      evidence: pictures.length > 0 ? pictures : (payload?.proofs ?? []),
      stepValues: payload?.stepValues ?? [],
    },
    appeal: appeal && {
      ...appeal,
      status: appealOutcomes[status] ?? "approved",
      submittedAt: timeOf(appeal.createdAt),
      resolvedAt: timeOf(appeal.reviewedAt),
    },
  };
}
