import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Database, Tx } from "../database/connection";
import { ledger } from "../database/schema";

/** Of the ledger entry with which an activity pays a membership's fee back. */
export const refundKey = (orderId: Id<"order">) => `membership-refund:${orderId}`;

export async function isRefunded(db: Database | Tx, orderId: Id<"order">) {
  return (await db.$count(ledger, eq(ledger.sourceKey, refundKey(orderId)))) > 0;
}
