import { asc, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "./connection";
import { memberships, wallets } from "./schema";

/*
 * Every write locks what it will change in the same order: tasks, applications, cases, memberships, wallets, and
 * each by id. "No key" leaves other writes free to store rows that only name the locked one.
 */

/** A user's membership row stands for the stock of promotion tools too. */
export function lockMemberships(tx: Tx, userIds: Id<"user">[]) {
  return tx
    .select()
    .from(memberships)
    .where(inArray(memberships.userId, userIds))
    .orderBy(asc(memberships.userId))
    .for("no key update");
}

export async function lockWallets(tx: Tx, userIds: Id<"user">[]) {
  await tx
    .select({ userId: wallets.userId })
    .from(wallets)
    .where(inArray(wallets.userId, userIds))
    .orderBy(asc(wallets.userId))
    .for("no key update");
}
