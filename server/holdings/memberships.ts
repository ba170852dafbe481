/*
 * Stores changes to memberships, compares a product with the plan a member holds, and sends a
 * notice once a membership has run out. A change builds on a row read under its lock, because the
 * next revision is computed from that row. Expiry itself writes nothing to the membership: the
 * code compares its time with the clock, and the sweep only adds notices.
 */
import { and, eq, gt, inArray, lte, notExists, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { isLower, planIdOf, productIdOf } from "../../rules/memberships";
import { clock } from "../base/clock";
import { type Database, only, type Tx } from "../database/connection";
import { lockMemberships } from "../database/locks";
import { memberships, notices } from "../database/schema";
import { inChunks } from "../database/sweep";
import { configuration } from "../records/configuration";
import { notifyUsers } from "../records/notices";
import type { ConfiguredProduct } from "./configured-product";

type Membership = typeof memberships.$inferSelect;

export const lockMembership = (tx: Tx, userId: Id<"user">) => only(lockMemberships(tx, [userId]));

/** Stores the next revision of a locked membership. */
export async function changeMembership(
  tx: Tx,
  { userId, revision }: Membership,
  changes: Partial<Membership>,
) {
  // The row is matched by user alone. One read before the lock could overwrite a newer one: read
  // at revision 4, it stores 5 even if 5 exists already.
  await tx
    .update(memberships)
    .set({ ...changes, revision: revision + 1 })
    .where(eq(memberships.userId, userId));
}

export async function isDowngrade(
  tx: Tx,
  { planId, expiresAt }: Membership,
  product: Pick<ConfiguredProduct, "durationDays" | "priceCents"> & { id: string },
): Promise<boolean> {
  // Without a running membership nothing can be lowered. One that ends exactly now counts as over,
  // as in the sweep below.
  if (!expiresAt || expiresAt <= clock.now()) return false;
  const live = await configuration<ConfiguredProduct>(tx, "product", productIdOf(planId));
  return live !== null && isLower({ ...product, planId: planIdOf(product.id) }, { ...live, planId });
}

/** Longer than any outage, and short enough to look at few rows. */
const TOLD_WITHIN_HOURS = 72;

/** A membership ends by its time alone. This only tells its holder, once. */
export async function tellExpiredMembers(db: Database) {
  const now = clock.now();
  const { userId, expiresAt } = memberships;
  // The end is part of the key, so a renewed membership that runs out later gets a notice of its
  // own.
  const key = sql<string>`'membership-expired:' || ${userId} || ':' || extract(epoch FROM ${expiresAt})`;
  const isUntold = and(
    lte(expiresAt, now),
    gt(expiresAt, addHours(now, -TOLD_WITHIN_HOURS)),
    notExists(db.select({ id: notices.id }).from(notices).where(eq(notices.key, key))),
  );
  await inChunks(
    db,
    await db.select({ id: userId }).from(memberships).where(isUntold),
    async (tx, userIds) => {
      // Asks the condition again inside the transaction, since a member may have renewed or been
      // told after the first query.
      const expired = await tx
        .select({ userId, key })
        .from(memberships)
        .where(and(inArray(userId, userIds), isUntold));
      const notice = {
        type: "membership" as const,
        title: "会员已到期",
        body: "已恢复普通用户权益，已购买的刷新和置顶库存不受影响；开通会员时赠送的置顶时长在原定会员期结束时失效。",
        entityType: "membership" as const,
      };
      await notifyUsers(
        tx,
        expired.map((member) => ({ ...member, ...notice, entityId: member.userId })),
      );
    },
  );
}
