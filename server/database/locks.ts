import { asc, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "./connection";
import { memberships, wallets } from "./schema";

/*
 * Every write takes its locks in this order, and rows of one table by ascending id, so that no two writes deadlock.
 * An UPDATE, a DELETE and an upsert are locks too. What leads to a row and never changes (a sign-up's task, a
 * reward's owner) is looked up first, without a lock.
 *
 *    1. the request's idempotency key; the captcha, SMS code or phone proof that it uses
 *    2. tasks                 also for the task's plans and its takedown case
 *    3. applications
 *    4. cases, withdrawals, tickets, conversations (never two of these kinds); payments, then product orders
 *    5. users                 also for the user's identity checks, payout accounts and WeChat requests
 *    6. memberships           also for the user's stock and free refreshes
 *    7. wallets               also for the user's ledger sums, and scores on the task and game boards
 *    8. the advisory lock for binding an existing user to an inviter
 *    9. invite relations      a user's and the inviter's together; the inviter's also for his qualified friends,
 *                             promotion score and leader assessment
 *   10. rewards
 *   11. notices
 *
 * Outside the order, because they cannot close a circle:
 *  - A month's advisory lock. Writes share it; the closing only tries for it, and then takes none of the above.
 *  - Sweeps that change many rewards, scores or assessments in one statement. They skip locked rows.
 *  - The asker's own account, which every write holds first. Only an erasure and a change of phone wait for it.
 *  - Attempt counters. Each belongs to one kind of request, which always takes it at the same point. That of a network's
 *    SMS codes is taken before any user, also where a code is used.
 *
 * One write cannot keep the order: erasing an account locks the user against every new reference, and then visits
 * all tables. Where it crosses another write, `inTransaction` tries the loser again.
 *
 * "No key update" leaves other writes free to store rows that only refer to the locked one.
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
