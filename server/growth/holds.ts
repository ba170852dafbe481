import { and, eq, inArray, or, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { only, type Tx } from "../database/connection";
import { inviteRelations, rewards, users } from "../database/schema";
import { deviceOf } from "./friend-facts";
import { changeReward, claimStatus, lockRewards, type Reward, tellOfReward } from "./rewards";
import { subsidyCents } from "./subsidies";

/* While the platform reviews a friend's device, the red packets, prizes and subsidies that rest on them are held. */

export const underReview = (publicId: string) => `好友${publicId}的注册设备正在核验，通过后可领取`;
export const FRIEND_SUSPENDED = "好友账号已停用，暂时不能领取";
const refusedFor = (publicId: string) => `好友${publicId}的注册设备重复，这笔奖励不再补发`;

export async function holdRewards(tx: Tx, friendId: Id<"user">) {
  for (const reward of await lockResting(tx, friendId, ["pending", "claimable"])) {
    if (claimStatus(reward, clock.now()) === "claimable") await holdIfReviewed(tx, reward);
  }
}

/** Tells whether it has held the reward. */
export async function holdIfReviewed(tx: Tx, reward: Reward): Promise<boolean> {
  const hold = await reviewOf(tx, reward);
  if (!hold) return false;
  await changeReward(tx, reward, { status: "pending_review", detail: { ...reward.detail, hold } });
  await tellOfReward(tx, reward, {
    title: "奖励暂缓发放",
    body: `${reward.detail.reason}：${hold}。`,
  });
  return true;
}

/** The review is over. A refusal is final for what was held, whatever a later appeal brings. */
export async function decideHolds(tx: Tx, friendId: Id<"user">, isCleared: boolean) {
  const { publicId } = await only(
    tx.select({ publicId: users.publicId }).from(users).where(eq(users.id, friendId)),
  );
  for (const held of await lockResting(tx, friendId, ["pending_review"])) {
    const left = isCleared ? held : without(held, friendId);
    if (left) await release(tx, left);
    else await refuse(tx, held, refusedFor(publicId));
  }
}

/** What is left of a reward without one of its friends. */
function without(reward: Reward, friendId: Id<"user">): Reward | null {
  const { friends = [], leastFriends = 1 } = reward.detail;
  const others = friends.filter(({ id }) => id !== friendId);
  const amountCents = reward.type === "leader_subsidy" ? subsidyCents(others) : reward.amountCents;
  const qualified = others.filter(({ isUnqualified }) => !isUnqualified);
  if (qualified.length < leastFriends || amountCents === 0) return null;
  return { ...reward, amountCents, detail: { ...reward.detail, friends: others } };
}

async function release(tx: Tx, reward: Reward) {
  const hold = await reviewOf(tx, reward);
  const open = reward.type === "red_packet" ? "pending" : "claimable";
  await changeReward(tx, reward, {
    status: hold ? "pending_review" : open,
    amountCents: reward.amountCents,
    detail: { ...reward.detail, hold, creditsItself: true },
  });
  // Once its claim window is over, the sweep credits the reward and tells its owner.
  if (hold || !reward.expiresAt || reward.expiresAt <= clock.now()) return;
  await tellOfReward(tx, reward, { title: "奖励已恢复", body: `${reward.detail.reason}现在可以领取。` });
}

async function refuse(tx: Tx, reward: Reward, hold: string) {
  await changeReward(tx, reward, { status: "rejected", detail: { ...reward.detail, hold } });
  await tellOfReward(tx, reward, {
    title: "奖励未通过核验",
    body: `${reward.detail.reason}：${hold}。`,
  });
}

/** The reason to hold a reward, or "". */
async function reviewOf(tx: Tx, { friendId, detail }: Reward): Promise<string> {
  const ids = friendId ? [friendId] : (detail.friends ?? []).map(({ id }) => id);
  const [reviewed] = await tx
    .select({ publicId: users.publicId })
    .from(users)
    .where(and(inArray(users.id, ids), eq(deviceOf, "under_review")))
    .limit(1);
  return reviewed ? underReview(reviewed.publicId) : "";
}

/** Of the query's `cases`: the rewards that wait for the review of its user's device. */
const restingCents = (commissionsToo: SQL) =>
  sql`(
  SELECT coalesce(sum(amount_cents), 0) FROM rewards
  WHERE ${commissionsToo} AND friend_id = cases.user_id AND status = 'waiting' AND available_at IS NULL
    OR rewards.user_id = cases.target_id AND status = 'pending_review' AND (
      friend_id = cases.user_id
      OR detail -> 'friends' @> jsonb_build_array(jsonb_build_object('id', cases.user_id))
    )
)`.mapWith(Number);

export const heldCents = restingCents(sql`true`);
/** What a refusal takes from the inviters for good: commissions go on waiting until the last one. */
export const lostCents = restingCents;

function lockResting(tx: Tx, friendId: Id<"user">, statuses: Reward["status"][]) {
  const inviter = tx
    .select({ id: inviteRelations.inviterId })
    .from(inviteRelations)
    .where(eq(inviteRelations.userId, friendId));
  const isNamed = sql`${rewards.detail} -> 'friends' @> ${JSON.stringify([{ id: friendId }])}::jsonb`;
  return lockRewards(
    tx,
    and(
      inArray(rewards.userId, inviter),
      inArray(rewards.type, ["red_packet", "ranking", "leader_subsidy"]),
      inArray(rewards.status, statuses),
      or(eq(rewards.friendId, friendId), isNamed),
    ),
  );
}
