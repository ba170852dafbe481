import { and, asc, eq, type SQL } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { lockWallets } from "../database/locks";
import { rewards } from "../database/schema";
import { move } from "../ledger/move";
import { notifyUser } from "../records/notices";

/*
 * Whatever the platform gives is a row of `rewards` with a key of its own, so that it exists once, and becomes
 * money in `credit` alone. A waiting row is paid by the server, a pending or claimable one when its owner asks.
 */

export type Reward = typeof rewards.$inferSelect;
export type NewReward = typeof rewards.$inferInsert;

/** Stores those that do not exist yet, and gives them. */
export async function addRewards(tx: Tx, rows: NewReward[]): Promise<Reward[]> {
  if (rows.length === 0) return [];
  return tx.insert(rewards).values(rows).onConflictDoNothing({ target: rewards.key }).returning();
}

export function findReward(db: Database | Tx, key: string): Promise<Reward | undefined> {
  return db.query.rewards.findFirst({ where: eq(rewards.key, key) });
}

export function lockRewards(tx: Tx, which: SQL | undefined) {
  return tx.select().from(rewards).where(which).orderBy(asc(rewards.id)).for("no key update");
}

/** A reward that its owner claims, locked after the wallet that it goes to. */
export async function lockClaim(
  tx: Tx,
  userId: Id<"user">,
  which: SQL | undefined,
): Promise<Reward | undefined> {
  await lockWallets(tx, [userId]);
  const [reward] = await lockRewards(tx, and(eq(rewards.userId, userId), which));
  return reward;
}

export async function rejectRewards(tx: Tx, which: SQL | undefined) {
  for (const reward of await lockRewards(tx, which)) await changeReward(tx, reward, { status: "rejected" });
}

export async function changeReward(tx: Tx, reward: Reward, changes: Partial<Reward>): Promise<Reward> {
  const changed = { updatedAt: clock.now(), ...changes };
  await tx.update(rewards).set(changed).where(eq(rewards.id, reward.id));
  return { ...reward, ...changed };
}

/** Pays a locked reward into its owner's income. */
export async function credit(tx: Tx, reward: Reward, now = clock.now()): Promise<Reward> {
  const { reason = "", board, targetCount } = reward.detail;
  const isBenefit = reward.type === "mission" || board === "task" || board === "game";
  await move(tx, reward.userId, {
    wallet: "income",
    kind: isBenefit ? "benefit_reward" : "invite_reward",
    amountCents: reward.amountCents,
    sourceKey: `reward:${reward.id}`,
    refId: reward.id,
    detail: { reason, ...(targetCount && { targetCount }) },
  });
  return changeReward(tx, reward, { status: "claimed", settledAt: now });
}

/** How a reward that its owner claims stands at a moment, whether or not the sweep has been there. */
export function claimStatus({ status, expiresAt, detail }: Reward, now: Date) {
  if (status === "frozen") return "claimed";
  if (status !== "pending" && status !== "claimable" && status !== "waiting") return status;
  const isKept = status === "waiting" || detail.creditsItself;
  const hasLapsed = expiresAt !== null && expiresAt <= now && !isKept;
  return hasLapsed ? "expired" : "claimable";
}

export const holdReason = ({ detail }: Reward) => detail.hold ?? "";

/** Why it cannot be claimed now; null when it can. */
export function claimObstacle(reward: Reward, now: Date): string | null {
  return {
    claimable: null,
    claimed: "奖励已领取",
    expired: "奖励已过期",
    pending_review: holdReason(reward),
    rejected: holdReason(reward),
  }[claimStatus(reward, now)];
}

/** Pays the prize or subsidy that a month's closing has made. */
export async function claimByKey(tx: Tx, userId: Id<"user">, key: string, missing: string) {
  const now = clock.now();
  const reward = await lockClaim(tx, userId, eq(rewards.key, key));
  if (!reward) throw conflict(missing);
  const obstacle = claimObstacle(reward, now);
  if (obstacle !== null) throw conflict(obstacle);
  await credit(tx, reward, now);
  return {};
}

type News = Pick<Parameters<typeof notifyUser>[2], "title" | "body" | "deadlineSms" | "key">;

/** The notice leads to the page on which rewards of its type are claimed; "paid" leads to the wallet. */
export function tellOfReward(tx: Tx, to: { userId: Id<"user">; type: Reward["type"] | "paid" }, news: News) {
  const about = { type: "wallet", entityType: "reward", entityId: to.type } as const;
  // The app labels a success "已完成", which only money in the wallet is.
  const severity = to.type === "paid" ? "success" : "warning";
  return notifyUser(tx, to.userId, { severity, ...about, ...news });
}
