import { and, eq, isNull, lte, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaMonth } from "../../rules/china-time";
import type { Span } from "../../rules/months";
import { clock } from "../base/clock";
import { only, type Tx } from "../database/connection";
import { type inviteRelations, leaderApplications, qualifiedFriends, rankings } from "../database/schema";
import {
  countFriends,
  type Friend,
  friendsOf,
  lastingQualification,
  monthOf,
  qualification,
  withIncome,
} from "./friend-facts";
import { passAssessment } from "./leaders";
import { dropMilestones, makeUpMilestone, tellOfMilestone } from "./milestones";
import { keepMonthOpen } from "./open-months";
import { inviteProgramme } from "./programme";
import { raiseScores, scoreOf } from "./rankings";

/*
 * A friend can qualify in the month in which they were bound, and in the leader assessment that their inviter was
 * in then. Who has qualified is stored, and stays so whatever becomes of their payout accounts.
 */

type Row = typeof qualifiedFriends.$inferSelect;
type Period = Span & { key: string; isOpen: boolean };

const rowOf = (friendId: Id<"user">, period: string) =>
  and(eq(qualifiedFriends.friendId, friendId), eq(qualifiedFriends.period, period));

const counts = (row: Row | undefined) => row !== undefined && row.heldAt === null;

const assessedWith = (inviterId: Id<"user">, boundAt: Date) =>
  and(
    eq(leaderApplications.userId, inviterId),
    ne(leaderApplications.status, "expired"),
    lte(leaderApplications.createdAt, boundAt),
    sql`${leaderApplications.endsAt} > ${boundAt}`,
  );

/** A cheap test that spares most approvals the full one. */
export async function mayStillQualify(tx: Tx, relation: typeof inviteRelations.$inferSelect, now: Date) {
  const { userId, inviterId, boundAt, firstWithdrawalAt } = relation;
  if (!inviterId || !boundAt || !firstWithdrawalAt) return false;
  const month = chinaMonth(now);
  if (chinaMonth(boundAt) === month) return (await tx.$count(qualifiedFriends, rowOf(userId, month))) === 0;
  const isRunning = eq(leaderApplications.status, "assessing");
  return (await tx.$count(leaderApplications, and(assessedWith(inviterId, boundAt), isRunning))) > 0;
}

/** The friend's relation is locked, and with it the inviter's, so that his friends are counted one at a time. */
export async function updateQualification(tx: Tx, friend: Friend, inviterId: Id<"user">) {
  const { boundAt, firstWithdrawalAt } = friend.relation;
  if (!boundAt) return;
  const month = chinaMonth(boundAt);
  // The month must stay open even if the friend has withdrawn nothing yet: a leader's subsidy may already rest on
  // him.
  const isMonthOpen = await keepMonthOpen(tx, month);
  if (!firstWithdrawalAt) return;
  await updateMonth(tx, friend, inviterId, { key: month, ...monthOf(friend, month), isOpen: isMonthOpen });

  const [assessment] = await tx
    .select()
    .from(leaderApplications)
    .where(assessedWith(inviterId, boundAt))
    .for("no key update");
  if (!assessment) return;
  const { id: key, createdAt: start, endsAt: end, status } = assessment;
  const isOpen = status === "assessing" && clock.now() < end;
  await updateRow(tx, friend, inviterId, { key, start, end, isOpen });
  if (isOpen && (await countFriends(tx, inviterId, key)).qualifiedCount >= assessment.target) {
    await passAssessment(tx, assessment);
  }
}

async function updateMonth(tx: Tx, friend: Friend, inviterId: Id<"user">, period: Period) {
  const { key: month, isOpen } = period;
  const { before, after } = await updateRow(tx, friend, inviterId, period);
  if (before && !counts(after)) await dropMilestones(tx, inviterId, month);
  if (counts(before) === counts(after)) return;
  if (!after || after.heldAt) {
    if (isOpen) await lowerScore(tx, inviterId, month);
    return;
  }
  if (isOpen) {
    const gain = { board: "promotion", userId: inviterId, metric: 1 } as const;
    const { metric } = await only(raiseScores(tx, month, [gain], after.qualifiedAt));
    await tellOfMilestone(tx, inviterId, month, metric);
  }
  await makeUpMilestone(tx, inviterId, month, before?.heldAt);
}

async function updateRow(tx: Tx, friend: Friend, inviterId: Id<"user">, period: Period) {
  const friendId = friend.relation.userId;
  const isMeant = rowOf(friendId, period.key);
  const [before] = await tx.select().from(qualifiedFriends).where(isMeant);
  if (!before && !(period.isOpen && (await inviteProgramme(tx)).enabled)) return {};
  const reason = before
    ? lastingQualification(friend)
    : qualification(friend, period, (await withIncome(tx, [friendId], period)).has(friendId));

  const isSuspended = reason === "INVITEE_ACCOUNT_NOT_ACTIVE" && friend.standing === "suspended";
  if (reason !== "QUALIFIED" && reason !== "DUPLICATE_DEVICE_COMMISSION_REVIEW" && !isSuspended) {
    if (before) await tx.delete(qualifiedFriends).where(isMeant);
    return { before };
  }
  const now = clock.now();
  const heldAt = reason === "QUALIFIED" ? null : (before?.heldAt ?? now);
  const after = { friendId, inviterId, period: period.key, qualifiedAt: before?.qualifiedAt ?? now, heldAt };
  await (before
    ? tx.update(qualifiedFriends).set({ heldAt }).where(isMeant)
    : tx.insert(qualifiedFriends).values(after));
  return { before, after };
}

/**
 * Takes a friend off the inviter's score. The lower score counts as reached when the last of the other friends
 * qualified.
 */
async function lowerScore(tx: Tx, inviterId: Id<"user">, month: string) {
  const lastOfOthers = tx
    .select({ at: sql`max(${qualifiedFriends.qualifiedAt})` })
    .from(qualifiedFriends)
    .where(and(friendsOf(inviterId, month), isNull(qualifiedFriends.heldAt)));
  await tx
    .update(rankings)
    .set({
      metric: sql`${rankings.metric} - 1`,
      reachedAt: sql`coalesce((${lastOfOthers}), ${rankings.reachedAt})`,
    })
    .where(scoreOf("promotion", month, inviterId));
}
