import type { ApplicationStatus, ServerApplication } from "../../contract/applications";
import type { OwnTask } from "../../contract/tasks";
import type { Violation, ViolationSubmission } from "../../contract/violations";
import { isAhead } from "../../rules/deadlines";
import { submissionText } from "../../rules/submissions";
import { unitRewardCents } from "../../rules/task-charges";
import { serverNow } from "../common/server-time";
import { proofsOf } from "./proofs";
import { fundTexts } from "./violation";

/** Tasks and sign-ups as every host function and event tells them: in yuan and in milliseconds, 0 for no time. */

export const timeOf = (iso: string | null) => (iso ? Date.parse(iso) : 0);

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
    ...UNREAD,
    ...(task.violation && takedownForHost(task.violation)),
  };
}

/** A task's settings, plans and exports are read only where they are shown. */
const UNREAD = {
  scheduledPublishAt: 0,
  scheduledEndAt: 0,
  autoRefreshEnabled: false,
  autoRefreshIntervalMinutes: 0,
  autoReview: { enabled: false, rule: "evidence_count_gte_1", action: "manual" },
  quickReplies: [],
  autoReply: { enabled: false, message: "" },
  displaySchedule: { enabled: false, mode: "daily", start: "00:00", end: "23:59" },
  expiryPause: { enabled: false, at: 0, triggeredAt: null },
  scheduleTopPlans: [],
  scheduleRefreshPlans: [],
  approvedExportHistory: [],
};

function takedownForHost({ case: takedown, submissions }: Violation) {
  const last = (type: ViolationSubmission["submissionType"]) =>
    submissions.find(({ submissionType }) => submissionType === type);
  const [remediation, appeal] = [last("remediation"), last("appeal")];
  return {
    violationCaseId: takedown.caseNo,
    violationReason: takedown.reason,
    violationPenalty: takedown.penalty,
    violationFundStatus: fundTexts[takedown.fundStatus],
    violationCanRectify: takedown.canRectify,
    violationRemediationStatus: remediation?.status,
    violationRemediation: remediation && { text: remediation.statement, status: remediation.status },
    violationAppealDeadline: timeOf(takedown.appealDeadline),
    violationAppealStatus: takedown.status === "restored" ? "approved" : (appeal?.status ?? "available"),
    violationAppeal: appeal && { reason: appeal.statement, status: appeal.status },
    violationResolution: submissions.find(({ resolution }) => resolution)?.resolution ?? "",
  };
}

const appealOutcomes: Partial<Record<ApplicationStatus, string>> = {
  appealed: "reviewing",
  appeal_rejected: "rejected",
  cancelled: "rejected",
};

export function submissionForHost(submission: ServerApplication) {
  const { status, memberId, memberPublicId, payload, appeal } = submission;
  const reviewedAt = timeOf(submission.reviewedAt);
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
