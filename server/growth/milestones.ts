import { and, eq, gte, inArray, isNull, ne, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { InviteProgramState } from "../../contract/invites";
import { ClaimMilestone } from "../../contract/rewards";
import { chinaMonth } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { milestoneStatus } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { monthAfter, monthSpan } from "../../rules/months";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { qualifiedFriends, rewards } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import type { ConfiguredGrowthTier } from "./configured-terms";
import { countFriends, friendsOf } from "./friend-facts";
import { FRIEND_SUSPENDED, underReview } from "./holds";
import { growthTiers } from "./programme";
import { addRewards, credit, lockClaim, type NewReward, tellOfReward } from "./rewards";

/**
 * Rewards for so many qualified friends in one month. They are claimed one by one, and lapse with the month. Where less
 * than a day was left to claim one, it waits in `rewards`, and the server pays it at the month's end.
 */
export const milestoneRoutes: Routes = async (app) => {
  answer(app, ClaimMilestone, transact(claimMilestone));
};

const keyOf = (userId: Id<"user">, month: string, targetCount: number) =>
  `growth:${month}:${targetCount}:${userId}`;

export async function readMilestones(
  db: Database | Tx,
  userId: Id<"user">,
  month: string,
): Promise<InviteProgramState["growth"]> {
  const configured = await growthTiers(db);
  const { heldNumber, ...friends } = await countFriends(db, userId, month);
  const keys = configured.map(({ targetCount }) => keyOf(userId, month, targetCount));
  const claims = await db
    .select({ detail: rewards.detail })
    .from(rewards)
    .where(and(inArray(rewards.key, keys), ne(rewards.status, "waiting")));
  const claimedTargets = claims.flatMap(({ detail }) => detail.targetCount ?? []).sort((a, b) => a - b);
  const tiers = configured.map((tier) => {
    const status = milestoneStatus({ ...tier, ...friends }, claimedTargets.includes(tier.targetCount));
    const hold = heldNumber ? underReview(heldNumber) : FRIEND_SUSPENDED;
    const reason = status === "pending_review" ? hold : "";
    return { ...tier, ...friends, status, reason };
  });
  return {
    completedLevel1Count: friends.qualifiedCount,
    totalRewardCents: tiers.reduce((sum, tier) => sum + (tier.enabled ? tier.rewardCents : 0), 0),
    claimedTargets,
    tiers,
  };
}

async function claimMilestone(tx: Tx, { user, params }: Asked<typeof ClaimMilestone>) {
  const now = clock.now();
  const month = chinaMonth(now);
  const tier = withTarget((await readMilestones(tx, user.id, month)).tiers, params.targetCount);
  if (!tier) throw conflict("该奖励档位不存在或已停用");
  if (tier.status === "in_progress") throw conflict("本月推广达标好友人数不足");
  if (tier.status === "pending_review") throw conflict(tier.reason);
  const isWaiting = and(
    eq(rewards.key, keyOf(user.id, month, tier.targetCount)),
    eq(rewards.status, "waiting"),
  );
  const waiting = await lockClaim(tx, user.id, isWaiting);
  const [reward = waiting] = await addRewards(tx, [rewardOf(user.id, month, tier)]);
  if (!reward) throw conflict("奖励已领取");
  await credit(tx, reward, now);
  return {};
}

function withTarget<Tier extends ConfiguredGrowthTier>(tiers: Tier[], count: number) {
  return tiers.find(({ enabled, targetCount }) => enabled && targetCount === count);
}

function rewardOf(userId: Id<"user">, period: string, tier: ConfiguredGrowthTier): NewReward {
  const { targetCount, rewardCents: amountCents } = tier;
  return {
    ...{ userId, period, amountCents },
    type: "growth",
    key: keyOf(userId, period, targetCount),
    status: "waiting",
    availableAt: monthSpan(period).end,
    detail: { reason: `${period} 裂变阶梯奖`, targetCount },
  };
}

export async function tellOfMilestone(tx: Tx, userId: Id<"user">, month: string, friends: number) {
  const tier = withTarget(await growthTiers(tx), friends);
  if (!tier || month !== chinaMonth(clock.now())) return;
  const paysItself = isAlmostOver(month);
  const whatNow = paysItself ? "可立即领取，未领取的在月底自动到账" : "请在本月内领取";
  const body = `本月已有 ${friends} 位推广达标好友，¥${yuanText(tier.rewardCents)} ${whatNow}。`;
  const deadline = paysItself ? {} : ({ deadlineSms: "有奖励待领取，逾期失效" } as const);
  await tellOfReward(
    tx,
    { userId, type: "growth" },
    { title: "裂变阶梯奖待领取", body, key: keyOf(userId, month, friends), ...deadline },
  );
}

/** A friend counts, perhaps after a hold. What they complete with less than a day left to claim it, the server pays. */
export async function makeUpMilestone(tx: Tx, userId: Id<"user">, month: string, heldAt?: Date | null) {
  if ((heldAt && heldAt >= monthSpan(month).end) || !isAlmostOver(month)) return;
  const tier = withTarget(await growthTiers(tx), await countedIn(tx, userId, month));
  if (tier) await addRewards(tx, [rewardOf(userId, month, tier)]);
}

/**
 * A friend no longer counts, and what waited for the month's end is not owed without them. It is deleted: rejected, it
 * would keep its key, and could not be paid once they count again.
 */
export async function dropMilestones(tx: Tx, userId: Id<"user">, month: string) {
  const friends = await countedIn(tx, userId, month);
  const isWaiting = and(eq(rewards.type, "growth"), eq(rewards.period, month), eq(rewards.status, "waiting"));
  const isMissed = sql`(${rewards.detail} ->> 'targetCount')::int > ${friends}`;
  await tx.delete(rewards).where(and(eq(rewards.userId, userId), isWaiting, isMissed));
}

/** Their owner comes back from a suspension, in which he could claim nothing. */
export async function makeUpMilestones(tx: Tx, userId: Id<"user">, suspendedAt: Date) {
  const tiers = (await growthTiers(tx)).filter(({ enabled }) => enabled);
  for (let month = chinaMonth(suspendedAt); isAlmostOver(month); month = monthAfter(month)) {
    const friends = await countedIn(tx, userId, month);
    const reached = tiers.filter(({ targetCount }) => targetCount <= friends);
    await addRewards(
      tx,
      reached.map((tier) => rewardOf(userId, month, tier)),
    );
  }
}

const isAlmostOver = (month: string) => monthSpan(month).end < addHours(clock.now(), 24);

/** Friends who are held since the month's end were good for a claim in it. */
function countedIn(tx: Tx, userId: Id<"user">, month: string) {
  const { heldAt } = qualifiedFriends;
  const counted = or(isNull(heldAt), gte(heldAt, monthSpan(month).end));
  return tx.$count(qualifiedFriends, and(friendsOf(userId, month), counted));
}
