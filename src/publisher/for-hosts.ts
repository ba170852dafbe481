import type { ServerApplication } from "../../contract/applications";
import type { OwnTask } from "../../contract/tasks";
import { unitRewardCents } from "../../rules/task-charges";
import { endObstacles, undecidedCount } from "../../rules/task-states";
import { api } from "../backend/api";
import { SEED_VERSION } from "../backend/demonstration";
import { refresh, remote } from "../backend/remote";
import { copyOf } from "../common/copy-of";
import { serverNow } from "../common/server-time";
import { tellHost } from "../host/host-hooks";
import { countsIn, ownTaskCounts } from "../tasks/own-task-counts";
import { wallet } from "../wallet/wallet";
import { openAnnouncements } from "./announcements";
import { barredMembers, readmit } from "./barred-members";
import { figures } from "./figures";
import { openMyTasks } from "./my-tasks";
import { knownOwnTasks, ownTask, readOwnTask, readOwnTasks } from "./own-tasks";
import { openRules } from "./rules";
import { changeStatus, endTask } from "./task-actions";
import { delistableAt } from "./task-dialogs";
import { closeCenter, openCenter } from "./ways-in";

/** The one read of a synchronisation: the first hundred tasks, and the counts over all. */
export const firstTasks = remote(
  () => readOwnTasks(api("GET /publisher/tasks"), ({ items }) => items),
  null,
  {
    follow(listed) {
      if (listed) ownTaskCounts.set(countsIn(listed));
      announceState();
    },
  },
);

export const announceState = () => tellHost("korvel:publisher-state-changed", publisherState());

const timeOf = (iso: string | null) => (iso ? Date.parse(iso) : 0);

/** Hosts count in yuan and milliseconds. */
export function forHost(task: OwnTask) {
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
    topUntil: timeOf(task.toppedUntil) || null,
    violationCaseId: task.violation?.case.caseNo,
    violationReason: task.violation?.case.reason,
  };
}

const barredForHost = () =>
  barredMembers.value.map(({ id, publicId, displayName, reason, createdAt }) => ({
    memberId: publicId,
    memberPublicId: publicId,
    memberInternalId: id,
    memberName: displayName,
    reason,
    blockedAt: timeOf(createdAt),
  }));

let knownSubmissions = (): ServerApplication[] => [];

/** The review's lists hold the sign-ups, and they stand on the center. */
export function takeSubmissionsFrom(source: typeof knownSubmissions) {
  knownSubmissions = source;
}

export const submissionForHost = (submission: ServerApplication) => ({
  ...submission,
  memberId: submission.memberPublicId,
  memberInternalId: submission.memberId,
  registeredAt: timeOf(submission.registeredAt),
  submittedAt: timeOf(submission.submittedAt),
  reviewDeadline: timeOf(submission.reviewDeadline),
  reviewedAt: timeOf(submission.reviewedAt),
});

/** What the app has read so far. There may be thousands of sign-ups: none is read for a host's sake. */
function publisherState() {
  return copyOf({
    version: 1,
    demoSeedVersion: __DEMONSTRATION__ ? SEED_VERSION : 0,
    tasks: knownOwnTasks().map(forHost),
    submissions: knownSubmissions().map(submissionForHost),
    ...ownTaskCounts.value.listed,
    ledger: wallet.value?.ledger ?? [],
    blacklist: barredForHost(),
    operations: (figures.first?.operations ?? []).map(({ operation, createdAt, ...line }) => ({
      ...line,
      type: operation,
      createdAt: timeOf(createdAt),
    })),
  });
}

function delistEligibility(taskId: string) {
  const task = ownTask(taskId);
  const reasons = task ? endObstacles(task) : ["任务不存在"];
  return {
    eligible: reasons.length === 0,
    reasons,
    ongoingCount: task?.applicationCounts.doing ?? 0,
    recentRegistrationCount: task?.signUpsLastDay ?? 0,
    pendingLiabilityCount: task ? undecidedCount(task.applicationCounts) : 0,
    lastRegisteredAt: timeOf(task?.lastSignUpAt ?? null) || null,
    waitUntil: (task && delistableAt(task)?.getTime()) ?? null,
    checkedAt: serverNow(),
  };
}

/** Hosts know a member by his number, the server by his account. */
async function accountOf(memberNo: string, before?: string): Promise<string> {
  const barred = barredMembers.value.find(({ publicId }) => publicId === memberNo);
  if (barred) return barred.id;
  const { items, nextBefore } = await api("GET /publisher/applications", { query: { before } });
  const memberId = items.find(({ memberPublicId }) => memberPublicId === memberNo)?.memberId;
  if (memberId) return memberId;
  if (!nextBefore) throw new Error("未找到会员真实账号");
  return accountOf(memberNo, nextBefore);
}

async function setBarred({ memberId = "", blocked = true, reason = "审核端加入黑名单" }) {
  await barredMembers.read();
  const id = await accountOf(memberId);
  if (blocked) await api("PUT /blacklist/:id", { id, body: { reason } });
  else await readmit(id);
  await refresh(barredMembers);
  return barredForHost();
}

/** The writes answer when the server has. */
export const publisherHost = {
  korvelOpenPublisherCenter: openCenter,
  korvelClosePublisherCenter: closeCenter,
  korvelOpenPublisherTaskFilter: openMyTasks,
  korvelOpenPublisherAnnouncements: openAnnouncements,
  korvelOpenPublisherRules: () => openRules(),
  korvelOpenPublisherRule: openRules,
  korvelGetPublisherState: publisherState,
  korvelCriticalStateSync: { syncPublisher: firstTasks.read, getPublisherState: publisherState },
  korvelCheckPublisherDelistEligibility: delistEligibility,
  korvelPublisherSetBlacklist: setBarred,
  async korvelPublisherDelistTask(taskId: string) {
    const before = await readOwnTask(taskId);
    const refundedCents = await endTask(before);
    return copyOf({ task: forHost(ownTask(taskId) ?? before), refund: refundedCents / 100 });
  },
  async korvelPublisherSetTaskPaused({ taskId = "", paused = true }) {
    const { task } = await changeStatus(await readOwnTask(taskId), paused ? "pause" : "resume");
    return copyOf(forHost(task));
  },
};
