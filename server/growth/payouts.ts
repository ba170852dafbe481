import { and, asc, eq, gt, inArray, lte, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { lockWallets } from "../database/locks";
import { productOrders, rewards, users } from "../database/schema";
import { inChunks } from "../database/sweep";
import { isRefunded } from "../holdings/refunded-orders";
import { standingOf } from "./friend-facts";
import { changeReward, credit, tellOfReward } from "./rewards";

const MOST_AT_ONCE = 2000;

/** Pays what waits and is due, to one user or to all. The rows of a suspended account wait for its return. */
export async function payDueRewards(db: Database, userId?: Id<"user">) {
  const isDue = and(eq(rewards.status, "waiting"), lte(rewards.availableAt, clock.now()));
  for (let last: Id<"reward"> | undefined; ; ) {
    const due = await db
      .select({ id: rewards.id })
      .from(rewards)
      .innerJoin(users, eq(users.id, rewards.userId))
      .where(
        and(
          isDue,
          userId && eq(rewards.userId, userId),
          last && gt(rewards.id, last),
          sql`${standingOf} <> 'suspended'`,
        ),
      )
      .orderBy(asc(rewards.id))
      .limit(MOST_AT_ONCE);
    await inChunks(db, due, payRewards, 50);
    if (due.length < MOST_AT_ONCE) return;
    last = due.at(-1)?.id;
  }
}

/** Skips rewards that another process has paid meanwhile. */
export async function payRewards(tx: Tx, ids: Id<"reward">[]) {
  await lockSharedOrders(tx, ids);
  const isWaiting = and(inArray(rewards.id, ids), eq(rewards.status, "waiting"));
  const owners = await tx.select({ id: rewards.userId }).from(rewards).where(isWaiting);
  await lockWallets(
    tx,
    owners.map(({ id }) => id),
  );
  const waiting = await tx
    .select({ reward: rewards, standing: standingOf })
    .from(rewards)
    .innerJoin(users, eq(users.id, rewards.userId))
    .where(isWaiting)
    .orderBy(asc(rewards.id))
    .for("no key update", { of: rewards });
  for (const { reward, standing } of waiting) {
    if (standing === "suspended") continue;
    const { orderId } = reward.detail;
    if (standing !== "active" || (orderId && (await isRefunded(tx, orderId)))) {
      await changeReward(tx, reward, { status: "rejected" });
      continue;
    }
    await credit(tx, reward);
    // Commissions come all day long: the wallet lists them.
    if (reward.type === "invite") continue;
    const body = `${reward.detail.reason} ¥${yuanText(reward.amountCents)} 已存入收益钱包。`;
    await tellOfReward(tx, { userId: reward.userId, type: "paid" }, { title: "奖励已到账", body });
  }
}

/** A refund of the membership fee locks the order too, so whichever comes second sees what the first has done. */
async function lockSharedOrders(tx: Tx, ids: Id<"reward">[]) {
  const orderIds = tx
    .select({ id: sql`(${rewards.detail} ->> 'orderId')::uuid` })
    .from(rewards)
    .where(inArray(rewards.id, ids));
  await tx
    .select({ id: productOrders.id })
    .from(productOrders)
    .where(inArray(productOrders.id, orderIds))
    .orderBy(asc(productOrders.id))
    .for("no key update");
}

/** What nobody has claimed in time lapses, unless a hold or a suspension has taken that time from its owner. */
export async function endClaimWindows(db: Database, userId?: Id<"user">) {
  const now = clock.now();
  const isOpen = or(eq(rewards.status, "pending"), eq(rewards.status, "claimable"));
  const isKept = sql`${rewards.detail} ->> 'creditsItself' = 'true'
    OR (SELECT ${standingOf} FROM users WHERE users.id = ${rewards.userId}) = 'suspended'`;
  const ended = db
    .select({ id: rewards.id })
    .from(rewards)
    .where(and(isOpen, lte(rewards.expiresAt, now), userId && eq(rewards.userId, userId)))
    .for("no key update", { skipLocked: true });
  await db
    .update(rewards)
    .set({
      status: sql`CASE WHEN ${isKept} THEN 'waiting' ELSE 'expired' END`,
      availableAt: now,
      updatedAt: sql`${rewards.expiresAt}`,
    })
    .where(inArray(rewards.id, ended));
}
