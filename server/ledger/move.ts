import { and, eq, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { LedgerDetail } from "../../contract/wallet";
import { Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { ledger, wallets } from "../database/schema";
import { addCredit } from "./credit-sums";

type Entry = typeof ledger.$inferInsert;

interface Movement
  extends Pick<
    Entry,
    | "taskId"
    | "applicationId"
    | "refId"
    | "calculationMicros"
    | "roundingMicros"
    | "countsForGrowth"
    | "createdAt"
  > {
  wallet: "income" | "bounty";
  /** The app picks the ledger row's title by it. */
  kind: string;
  /** Change of the available balance */
  amountCents: number;
  /** Change of the amount that is frozen for withdrawals */
  frozenDeltaCents?: number;
  /** What caused it, "payout:<application>": the same cause is never booked twice. */
  sourceKey: string;
  detail?: LedgerDetail;
  /** What the user is told when the money does not suffice. */
  refusal?: string;
}

/**
 * Changes a balance and writes its ledger entry. No balance changes in any other way, and none falls below zero.
 */
export async function move(tx: Tx, userId: Id<"user">, movement: Movement) {
  const { wallet, amountCents, frozenDeltaCents = 0, refusal = "余额不足", detail = {}, ...entry } = movement;
  const balance = wallet === "income" ? wallets.incomeCents : wallets.bountyCents;
  const changed = await tx
    .update(wallets)
    .set({
      [wallet === "income" ? "incomeCents" : "bountyCents"]: sql`${balance} + ${amountCents}`,
      frozenCents: sql`${wallets.frozenCents} + ${frozenDeltaCents}`,
    })
    .where(
      and(
        eq(wallets.userId, userId),
        sql`${balance} + ${amountCents} >= 0`,
        sql`${wallets.frozenCents} + ${frozenDeltaCents} >= 0`,
      ),
    )
    .returning({ userId: wallets.userId });
  if (changed.length === 0) throw new Refusal("BALANCE_INSUFFICIENT", refusal);
  await tx.insert(ledger).values({ ...entry, userId, wallet, amountCents, frozenDeltaCents, detail });
  if (amountCents > 0) await addCredit(tx, userId, entry.kind, amountCents);
}
