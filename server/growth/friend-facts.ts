import { and, eq, gte, inArray, lt, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { CommissionReason, QualificationReason } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { QUALIFYING_INCOME_CENTS } from "../../rules/growth";
import { isWithin, monthSpan, type Span } from "../../rules/months";
import { idsSince } from "../base/ids";
import type { Database, Tx } from "../database/connection";
import { only } from "../database/connection";
import { inviteRelations, ledger, qualifiedFriends, users } from "../database/schema";

/** Of the query's `users`. Only the history tells a ban from a suspension. */
export const standingOf = sql<"active" | "suspended" | "banned" | "deleted">`CASE
  WHEN users.status <> 'disabled' THEN users.status
  WHEN 'ban' = (
    SELECT action FROM audit
    WHERE source = 'user_violation' AND entity_type = 'user' AND entity_id = users.id::text AND action IN ('ban', 'suspend')
    ORDER BY id DESC LIMIT 1
  ) THEN 'banned' ELSE 'suspended' END`;

export async function readStanding(db: Database | Tx, userId: Id<"user">) {
  const [user] = await db.select({ standing: standingOf }).from(users).where(eq(users.id, userId));
  return user?.standing;
}

/** Of the query's `users`: a duplicate device is under review while an appeal waits for the platform. */
export const deviceOf = sql<"own" | "duplicate" | "under_review">`coalesce((
  SELECT CASE WHEN EXISTS (SELECT FROM case_statements s WHERE s.case_id = c.id AND s.status = 'pending')
    THEN 'under_review' ELSE 'duplicate' END
  FROM cases c WHERE c.user_id = users.id AND c.type = 'device' AND c.status <> 'resolved' LIMIT 1
), 'own')`;

/**
 * Of the query's `invite_relations`: when the relation was asked for. Nothing before it counts. One that needed an
 * appeal was asked for when its case was opened.
 */
export const askedAt = sql<Date | null>`least(invite_relations.bound_at, (
  SELECT min(c.created_at) FROM cases c WHERE c.user_id = invite_relations.user_id AND c.type = 'device'
))`.mapWith(inviteRelations.boundAt);

/** The part of a period in which a friend's deeds count. */
function sinceAsked({ askedAt }: Friend, { start, end }: Span): Span {
  return { start: askedAt && askedAt > start ? askedAt : start, end };
}

const binding = (type: string) =>
  sql`SELECT FROM payout_bindings b WHERE b.user_id = users.id AND b.type = ${type} AND b.status = 'verified'`;

/** All that decides what users are worth to their inviters. */
export function readFriends(db: Database | Tx, ids: Id<"user">[]) {
  return db
    .select({
      relation: inviteRelations,
      askedAt,
      publicId: users.publicId,
      personId: users.personId,
      standing: standingOf,
      device: deviceOf,
      hasDevice: sql<boolean>`${users.deviceId} IS NOT NULL`,
      isVerified: sql<boolean>`${users.identityStatus} = 'verified'`,
      hasWechat: sql<boolean>`EXISTS (${binding("wechat")})`,
      hasWechatName: sql<boolean>`EXISTS (${binding("wechat")} AND b.name_checked)`,
      hasAlipay: sql<boolean>`EXISTS (${binding("alipay")})`,
    })
    .from(inviteRelations)
    .innerJoin(users, eq(users.id, inviteRelations.userId))
    .where(inArray(inviteRelations.userId, ids));
}

export type Friend = Awaited<ReturnType<typeof readFriends>>[number];

/**
 * A friend can qualify in the month in which they are bound. Where that took an appeal, however long, the time in which
 * the relation waited belongs to it.
 */
export function monthOf({ relation, askedAt }: Friend, month: string): Span {
  const span = monthSpan(month);
  if (!askedAt || !isWithin(relation.boundAt, span)) return span;
  return { start: monthSpan(chinaMonth(askedAt)).start, end: span.end };
}

/** A payout proves whose the WeChat account is, an administrator whose the Alipay account is: all three are one person. */
export function missingProof({ isVerified, hasWechatName, hasAlipay }: Friend) {
  if (!isVerified) return "PLATFORM_IDENTITY_NOT_VERIFIED";
  if (!hasWechatName) return "WECHAT_REAL_NAME_NOT_VERIFIED";
  return hasAlipay ? null : "ALIPAY_IDENTITY_NOT_VERIFIED";
}

/** The first thing that keeps the inviter from earning commission. */
export function commissionObstacle(friend: Friend): CommissionReason | null {
  if (friend.relation.status !== "bound") return "INVITE_RELATION_REQUIRED";
  if (!friend.hasDevice) return "DEVICE_FINGERPRINT_REQUIRED";
  if (friend.device !== "own") return "DUPLICATE_REGISTRATION_DEVICE";
  return missingProof(friend);
}

/** Those of the users who had a large enough task income in the period, after asking for their inviter. */
export async function withIncome(db: Database | Tx, ids: Id<"user">[], period: Span) {
  const isLarge = sql`${ledger.amountCents} > ${QUALIFYING_INCOME_CENTS}`;
  const rows = await db
    .selectDistinct({ id: ledger.userId })
    .from(ledger)
    .innerJoin(inviteRelations, eq(inviteRelations.userId, ledger.userId))
    .where(
      and(inArray(ledger.userId, ids), isCountedIncome(period), gte(ledger.createdAt, askedAt), isLarge),
    );
  return new Set(rows.map(({ id }) => id));
}

/** The first test that a friend fails in a period. */
export function qualification(friend: Friend, period: Span, hasIncome: boolean): QualificationReason {
  const { boundAt, provedAt, firstWithdrawalAt } = friend.relation;
  // Earlier friends still bring commission, but only with all three proofs.
  const missing = missingProof(friend);
  if (missing) return missing;
  if (!isWithin(boundAt, period)) return "RELATION_OUTSIDE_PERIOD";
  if (!provedAt) return "IDENTITY_NOT_COMPLETE";
  if (!isWithin(provedAt, period)) return "IDENTITY_OUTSIDE_PERIOD";
  if (!friend.hasDevice) return "REGISTRATION_DEVICE_REQUIRED";
  if (friend.device === "duplicate") return "OLD_REGISTRATION_DEVICE";
  if (!hasIncome) return "TASK_REWARD_NOT_ABOVE_MINIMUM";
  if (!firstWithdrawalAt) return "FIRST_WITHDRAWAL_NOT_PAID";
  if (!isWithin(firstWithdrawalAt, sinceAsked(friend, period))) return "FIRST_WITHDRAWAL_OUTSIDE_PERIOD";
  return lastingQualification(friend);
}

/** A friend who has qualified can lose that only by failing one of these tests. */
export function lastingQualification({ device, standing }: Friend): QualificationReason {
  if (device === "duplicate") return "OLD_REGISTRATION_DEVICE";
  if (device === "under_review") return "DUPLICATE_DEVICE_COMMISSION_REVIEW";
  if (standing === "banned") return "CONFIRMED_FRAUD";
  return standing === "active" ? "QUALIFIED" : "INVITEE_ACCOUNT_NOT_ACTIVE";
}

/** The ledger's payouts of a period that count. Those from before there was such a test all do. */
export function isCountedIncome({ start, end }: Span) {
  return and(
    gte(ledger.id, idsSince(start)),
    eq(ledger.kind, "task_reward_received"),
    sql`${ledger.countsForGrowth} IS NOT FALSE`,
    gte(ledger.createdAt, start),
    lt(ledger.createdAt, end),
  );
}

export const friendsOf = (inviterId: Id<"user">, period: string) =>
  and(eq(qualifiedFriends.inviterId, inviterId), eq(qualifiedFriends.period, period));

export function countFriends(db: Database | Tx, inviterId: Id<"user">, period: string) {
  const isHeld = sql`${qualifiedFriends.heldAt} IS NOT NULL`;
  return only(
    db
      .select({
        qualifiedCount: sql<number>`count(*) FILTER (WHERE NOT ${isHeld})`,
        pendingReviewCount: sql<number>`count(*) FILTER (WHERE ${isHeld})`,
        /** The user number of one of the friends under review. Without one, all who are held are suspended. */
        heldNumber: sql<string | null>`min(${users.publicId}) FILTER (WHERE ${users.status} = 'active')`,
      })
      .from(qualifiedFriends)
      .leftJoin(users, and(isHeld, eq(users.id, qualifiedFriends.friendId)))
      .where(friendsOf(inviterId, period)),
  );
}
