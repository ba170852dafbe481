import { and, eq, inArray, isNotNull, isNull, min, ne, type SQL, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import type { InviteProgramConfiguration } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { commissionCents } from "../../rules/growth";
import { clock } from "../base/clock";
import { only, type Tx } from "../database/connection";
import {
  applications,
  cases,
  inviteRelations,
  type ProductOrder,
  productOrders,
  type RewardDetail,
  rewards,
  users,
  withdrawals,
} from "../database/schema";
import { keepMonthOpen } from "./open-months";
import { inviteProgramme } from "./programme";
import { lockRelation } from "./relation";
import { addRewards, changeReward, findReward, lockRewards, type NewReward, rejectRewards } from "./rewards";

/*
 * What a friend does earns their inviters a waiting reward in the same transaction, at the rates of that moment.
 * It is paid in another one, so that no write waits for a third person's wallet.
 */

/** Those of the users who have an inviter; while a relation is under review, the one they asked for. */
export function readInvited(tx: Tx, ids: Id<"user">[]) {
  const above = alias(inviteRelations, "above");
  const inviters = alias(users, "inviters");
  const isOpenCase = and(
    eq(cases.userId, inviteRelations.userId),
    eq(cases.type, "device"),
    isNull(cases.decidedAt),
  );
  return tx
    .select({
      relation: inviteRelations,
      publicId: users.publicId,
      status: users.status,
      personId: users.personId,
      inviterId: inviters.id,
      level2Id: sql<Id<"user"> | null>`CASE WHEN ${inviters.status} = 'active' THEN ${above.inviterId} END`,
    })
    .from(inviteRelations)
    .innerJoin(users, eq(users.id, inviteRelations.userId))
    .leftJoin(cases, isOpenCase)
    .innerJoin(inviters, eq(inviters.id, sql`coalesce(${inviteRelations.inviterId}, ${cases.targetId})`))
    .innerJoin(above, eq(above.userId, inviters.id))
    .where(inArray(inviteRelations.userId, ids));
}

export type Invited = Awaited<ReturnType<typeof readInvited>>[number];

interface Earning {
  /** `event` and `of` make the reward's key, with the level. What is earned once a person is `of` that person. */
  event: string;
  of: string;
  title: string;
  /** For the first level, and for the second where it earns too */
  cents: number[];
  detail?: RewardDetail;
}

export function earningRows(friend: Invited, { event, of, title, cents, detail }: Earning): NewReward[] {
  const { userId: friendId, eligibleFrom } = friend.relation;
  return [friend.inviterId, friend.level2Id].flatMap((userId, position) => {
    const amountCents = cents[position] ?? 0;
    if (!userId || amountCents <= 0) return [];
    return {
      ...{ userId, friendId, amountCents, level: position + 1 },
      type: "invite",
      key: `invite:${event}:${position + 1}:${of}`,
      status: "waiting",
      availableAt: eligibleFrom && clock.now(),
      detail: { reason: `${position === 0 ? "一级" : "二级"}好友${friend.publicId}${title}`, ...detail },
    };
  });
}

type Once = Omit<Earning, "of" | "cents"> & {
  cents: (programme: InviteProgramConfiguration) => number[];
  /** Asked of the person's accounts, deleted ones too. */
  isFirst?: (accounts: SQL) => Promise<boolean>;
};

const accountsOf = (userId: Id<"user">) =>
  sql`(SELECT id FROM users WHERE person_id = (SELECT person_id FROM users WHERE id = ${userId}))`;

/** What a person earns their inviters once. It waits until they are eligible. */
async function earnOnce(tx: Tx, userId: Id<"user">, { cents, isFirst, ...earning }: Once) {
  // Without the lock the friend might become eligible at this moment, and nobody would release the new reward.
  await lockRelation(tx, userId);
  const [friend] = await readInvited(tx, [userId]);
  if (!friend || (isFirst && !(await isFirst(accountsOf(userId))))) return;
  const programme = await inviteProgramme(tx);
  if (!programme.enabled) return;
  await addRewards(tx, earningRows(friend, { ...earning, of: friend.personId, cents: cents(programme) }));
}

/** Once a person: the buttons that were left may be pressed after it, or never, on account after account. */
export async function earnByNewcomer(tx: Tx, userId: Id<"user">, now: Date) {
  await lockRelation(tx, userId);
  const isDone = and(
    inArray(inviteRelations.userId, accountsOf(userId)),
    isNotNull(inviteRelations.newcomerDoneAt),
  );
  if ((await tx.$count(inviteRelations, isDone)) > 0) return;
  await keepMonthOpen(tx, chinaMonth(now));
  await tx.update(inviteRelations).set({ newcomerDoneAt: now }).where(eq(inviteRelations.userId, userId));
  await earnOnce(tx, userId, {
    event: "newcomer",
    title: "完成新人福利",
    cents: ({ newcomerLevel1Cents }) => [newcomerLevel1Cents],
  });
}

/** For a withdrawal of income that is stored as paid. */
export async function earnByWithdrawal(tx: Tx, userId: Id<"user">) {
  if ((await lockRelation(tx, userId)).firstWithdrawalAt) return;
  const isPaid = and(eq(withdrawals.status, "paid"), eq(withdrawals.wallet, "income"));
  const { first, earlier } = await only(
    tx
      .select({
        first: min(withdrawals.decidedAt),
        earlier: sql<number>`count(*) FILTER (WHERE ${withdrawals.userId} <> ${userId})`,
      })
      .from(withdrawals)
      .where(and(inArray(withdrawals.userId, accountsOf(userId)), isPaid)),
  );
  // A withdrawal on a deleted account of the same person counts as the first: otherwise one person could qualify for
  // several inviters in a month.
  if (!first || earlier > 0) return;
  await keepMonthOpen(tx, chinaMonth(first));
  await tx
    .update(inviteRelations)
    .set({ firstWithdrawalAt: first })
    .where(eq(inviteRelations.userId, userId));
  await earnOnce(tx, userId, {
    event: "withdrawal",
    title: "首次提现",
    cents: (programme) => [programme.firstWithdrawalLevel1Cents, programme.firstWithdrawalLevel2Cents],
  });
}

/** For sign-ups on a publisher's tasks that are approved just now. */
export function earnByPublishing(tx: Tx, publisherId: Id<"user">, approvedIds: Id<"application">[]) {
  const earlier = (accounts: SQL) =>
    tx.query.applications.findFirst({
      columns: { id: true },
      where: and(
        inArray(applications.publisherId, accounts),
        eq(applications.status, "approved"),
        sql`NOT ${inArray(applications.id, approvedIds)}`,
      ),
    });
  return earnOnce(tx, publisherId, {
    event: "bounty",
    title: "首次发布悬赏",
    cents: ({ publisherFirstBountyLevel1Cents }) => [publisherFirstBountyLevel1Cents],
    isFirst: async (accounts) => !(await earlier(accounts)),
  });
}

export async function earnByPurchase(tx: Tx, { id, userId, product, amountCents }: ProductOrder) {
  if (amountCents === 0) return;
  if (product.type === "membership") {
    const isEarlier = and(
      ne(productOrders.id, id),
      eq(productOrders.status, "paid"),
      sql`${productOrders.amountCents} > 0 AND ${productOrders.product} ->> 'type' = 'membership'`,
    );
    await earnOnce(tx, userId, {
      event: "membership",
      title: "首次开通会员",
      cents: (programme) => [commissionCents(amountCents, programme.publisherMembershipLevel1Bps)],
      detail: { orderId: id },
      isFirst: async (accounts) =>
        (await tx.$count(productOrders, and(inArray(productOrders.userId, accounts), isEarlier))) === 0,
    });
  }
  if (product.type !== "refresh_pack") return;
  const [friend] = await readInvited(tx, [userId]);
  if (!friend?.relation.eligibleFrom) return;
  const { enabled, publisherRefreshLevel1Bps } = await inviteProgramme(tx);
  const cents = enabled ? [commissionCents(amountCents, publisherRefreshLevel1Bps)] : [];
  await addRewards(tx, earningRows(friend, { event: "refresh", of: id, title: "购买刷新包", cents }));
}

const waitsFor = (friendId: Id<"user">) =>
  and(eq(rewards.friendId, friendId), eq(rewards.status, "waiting"), isNull(rewards.availableAt));

/** The friend has become eligible. Only now it is certain who they are: perhaps somebody who has earned this before. */
export async function releaseEarnings(tx: Tx, friendId: Id<"user">, personId: Id<"user">) {
  for (const reward of await lockRewards(tx, waitsFor(friendId))) {
    const key = reward.key.replace(/[^:]+$/, personId);
    const isUsed = key !== reward.key && (await findReward(tx, key));
    await changeReward(tx, reward, isUsed ? { status: "rejected" } : { key, availableAt: clock.now() });
  }
}

/** The friend can never become eligible. */
export async function dropEarnings(tx: Tx, friendId: Id<"user">) {
  await rejectRewards(tx, waitsFor(friendId));
}
