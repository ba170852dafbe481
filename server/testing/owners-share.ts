import assert from "node:assert";
import { readFileSync } from "node:fs";
import { sql } from "drizzle-orm";
import type { Database } from "../database/connection";

/** What OWNER.md tells the owner to ask every month. */
const statement = /^SELECT account,[^;]+/m.exec(readFileSync("OWNER.md", "utf8"))?.[0] ?? "";

/**
 * What the platform has earned, sold and given away, entry by entry. Top-ups that a test or the sample has booked without a
 * payment are money that the account lacks.
 */
const earned = sql`
  SELECT (SELECT coalesce(sum(commission_micros + rounding_micros), 0) / 10000 FROM revenue)
    + (SELECT coalesce(sum(amount_cents), 0) FROM payments
       WHERE status = 'paid' AND order_id IS NOT NULL)
    - (SELECT coalesce(sum(amount_cents), 0) FROM ledger
       WHERE kind IN ('product_purchase', 'membership_refund', 'invite_reward', 'benefit_reward'))
    - (SELECT coalesce(sum(amount_cents), 0) FROM ledger
       WHERE kind = 'recharge_confirmed' AND ref_id IS NULL) AS cents`;

/** The owner may take what the statement calls his: one cent too many would be a user's. */
export async function checkOwnersShare(db: Database) {
  const [share] = (await db.execute<{ yours: string }>(sql.raw(statement))).rows;
  const [counted] = (await db.execute<{ cents: string }>(earned)).rows;
  const difference = Number(share?.yours) * 100 - Number(counted?.cents);
  assert(Math.abs(difference) < 1, `the owner's share is off by ${difference} cents`);
}
