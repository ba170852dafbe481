/*
 * Draws the consequences of payouts: it raises the monthly boards, books commissions for inviters,
 * and then sees which invited friends qualify or finish as newcomers. countApprovals reads the
 * invitations of all workers and publishers concerned once and hands them to its helpers. Boards
 * and commissions are written in portions; the steps that concern friends follow after their
 * relations are locked. Whether an approval counts for growth is already settled in
 * countsForGrowth when it arrives here.
 */
import { and, eq, inArray, ne } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import { chinaMonth } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { GAME_CATEGORY, QUALIFYING_INCOME_CENTS, taskCommissions } from "../../rules/growth";
import type { Tx } from "../database/connection";
import { inPortions } from "../database/portions";
import { applications, type Order, sessions } from "../database/schema";
import { earnByPublishing, earningRows, type Invited, readInvited } from "./earnings";
import { updateEligibility } from "./eligibility";
import { withTasksCompleted } from "./mission-progress";
import { finishNewcomer } from "./missions";
import { keepMonthOpen } from "./open-months";
import { inviteProgramme } from "./programme";
import { mayStillQualify } from "./qualified-friends";
import { raiseScores } from "./rankings";
import { lockRelations } from "./relation";
import { addRewards } from "./rewards";

/** An approved sign-up with its money. */
export interface Approval extends Order {
  incomeCents: number;
  /** What the platform keeps */
  revenueCents: number;
  /** For missions, boards and qualified friends */
  countsForGrowth: boolean;
}

/** The sign-ups whose publisher and worker have ever signed in on the same device. They do not count. */
export async function onSharedDevices(tx: Tx, orders: Order[]): Promise<Set<Id<"application">>> {
  // Sessions are joined twice, once for each side of the sign-up, so each needs a name of its own.
  const [workers, publishers] = [alias(sessions, "workers"), alias(sessions, "publishers")];
  const ids = orders.map(({ application }) => application.id);
  // Distinct, because two people may share several devices or have many sessions on one.
  const rows = await tx
    .selectDistinct({ id: applications.id })
    .from(applications)
    .innerJoin(workers, and(eq(workers.userId, applications.memberId), ne(workers.deviceId, "")))
    .innerJoin(
      publishers,
      and(eq(publishers.userId, applications.publisherId), eq(publishers.deviceId, workers.deviceId)),
    )
    .where(inArray(applications.id, ids));
  return new Set(rows.map(({ id }) => id));
}

/** All that follows from payouts which are in the ledger: the boards, commissions, and friends who qualify. */
export async function countApprovals(tx: Tx, approvals: Approval[], now: Date) {
  // Several approvals of one new task all carry a count of 0 and all land here. The set below
  // still names their publisher once.
  const firstOfTask = approvals.filter(({ task }) => task.completedCount === 0);
  const publishers = new Set(firstOfTask.map(({ task }) => task.publisherId));
  const invited = await readInvited(tx, [
    ...approvals.map(({ application }) => application.memberId),
    ...publishers,
  ]);
  for (const some of inPortions(approvals)) {
    await addToBoards(tx, some, now);
    await addCommissions(tx, some, invited);
  }

  // Publishers whom nobody invited have no relation and drop out.
  const invitedPublishers = invited.map(({ relation }) => relation.userId).filter((id) => publishers.has(id));
  const qualifying = await mayQualifyBy(tx, approvals, invited, now);
  const newcomers = await mayFinishBy(tx, approvals, invited, now);
  // One call locks the relations for all three loops below, before any of them writes. The same
  // user may stand in more than one list.
  await lockRelations(tx, [...invitedPublishers, ...qualifying, ...newcomers]);
  const firstIds = firstOfTask.map(({ application }) => application.id);
  // Each publisher is given all the first sign-ups of this call, not only those of their own
  // tasks.
  for (const userId of invitedPublishers) await earnByPublishing(tx, userId, firstIds);
  for (const userId of qualifying) await updateEligibility(tx, userId);
  for (const id of newcomers) await finishNewcomer(tx, { user: { id } });
}

/** Few programmes last longer. With those the inviter waits until the friend presses a button. */
const NEWCOMER_DAYS = 30;

/** The newcomers whose last step one of these approvals may be. Most are spared the full test. */
function mayFinishBy(tx: Tx, approvals: Approval[], invited: Invited[], now: Date) {
  const workers = new Set(approvals.map(({ application }) => application.memberId));
  const approvedIds = new Set(approvals.map(({ application }) => application.id));
  // A newcomer must be active, have withdrawn once, not be done yet, and have been invited within
  // the last 720 hours. Only those who also worked on one of these approvals go on to the costlier
  // test.
  const newcomers = invited.flatMap(({ relation, status }) => {
    const { userId, firstWithdrawalAt, newcomerDoneAt, createdAt } = relation;
    const isRecent = createdAt > addHours(now, -24 * NEWCOMER_DAYS);
    const isOpen = status === "active" && firstWithdrawalAt && !newcomerDoneAt && isRecent;
    return isOpen && workers.has(userId) ? userId : [];
  });
  return withTasksCompleted(tx, newcomers, approvedIds, now);
}

/** The workers for whom one of these incomes may be all that was missing. */
async function mayQualifyBy(tx: Tx, approvals: Approval[], invited: Invited[], now: Date) {
  // An income of exactly QUALIFYING_INCOME_CENTS is not enough.
  const large = approvals.filter(
    ({ countsForGrowth, incomeCents }) => countsForGrowth && incomeCents > QUALIFYING_INCOME_CENTS,
  );
  const earners = new Set(large.map(({ application }) => application.memberId));
  const userIds: Id<"user">[] = [];
  for (const { relation } of invited) {
    // The lookup in the set comes first, so mayStillQualify runs only for friends with a large
    // enough income among these approvals.
    if (earners.has(relation.userId) && (await mayStillQualify(tx, relation, now)))
      userIds.push(relation.userId);
  }
  return userIds;
}

async function addToBoards(tx: Tx, approvals: Approval[], reachedAt: Date) {
  // One moment decides the month for the whole portion, whenever the work itself was done.
  const period = chinaMonth(reachedAt);
  await keepMonthOpen(tx, period);
  // An approval of 1500 cents in the game category gives two gains of 1500, one for each board. In
  // other categories it gives one, and none if it does not count for growth.
  const gains = approvals.flatMap(({ task, application, incomeCents, countsForGrowth }) => {
    if (!countsForGrowth) return [];
    const boards = task.category === GAME_CATEGORY ? (["task", "game"] as const) : (["task"] as const);
    return boards.map((board) => ({ board, userId: application.memberId, metric: incomeCents }));
  });
  await raiseScores(tx, period, gains, reachedAt);
}

async function addCommissions(tx: Tx, approvals: Approval[], invited: Invited[]) {
  // The relations were read before countApprovals updates eligibility, so a friend who becomes
  // eligible through these very approvals is not yet among them. Without eligible friends the
  // programme is not even read.
  const eligible = invited.filter(({ relation }) => relation.eligibleFrom);
  if (eligible.length === 0) return;
  const { enabled, taskCommissionLevel1Bps, taskCommissionLevel2Bps } = await inviteProgramme(tx);
  if (!enabled) return;
  // countsForGrowth is not asked here: it governs boards and qualifying, not commissions.
  const rows = approvals.flatMap(({ application: { id, memberId }, incomeCents, revenueCents }) => {
    const friend = eligible.find(({ relation }) => relation.userId === memberId);
    const cents = taskCommissions(
      incomeCents,
      [taskCommissionLevel1Bps, taskCommissionLevel2Bps],
      revenueCents,
    );
    // The id of the sign-up ties the reward to its cause. For a worker without an eligible
    // relation the earning is dropped in the next line.
    const earning = { event: "task", of: id, title: "任务分佣", cents, detail: { applicationId: id } };
    return friend ? earningRows(friend, earning) : [];
  });
  await addRewards(tx, rows);
}
