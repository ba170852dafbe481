/*
 * Takes a withdrawal from the income wallet through its two stages, request and payment. withdraw
 * stores the row and freezes the amount; payOut needs what withdraw returned, marks that row paid
 * and takes the amount out of the frozen part. Both use the caller's transaction, so row and
 * wallet change together.
 */
import { eq } from "drizzle-orm";
import type { Id } from "../../../contract/common";
import { clock } from "../../clock";
import type { Tx } from "../../database/connection";
import { withdrawals } from "../../database/schema";
import { newId } from "../../ids";
import { move } from "../../money/move";
import type { Payee } from "../../money/withdrawals";
import { encrypt } from "../../secrets";
import type { Settings } from "../../settings";

type Payout = { userId: Id<"user">; bindingId: Id<"binding">; payee: Payee };

/** Asks for a payout from the income wallet. */
export async function withdraw(tx: Tx, settings: Settings, payout: Payout, amountCents: number) {
  const { userId, bindingId, payee } = payout;
  const id = newId<"withdrawal">();
  await tx.insert(withdrawals).values({
    id,
    userId,
    wallet: "income",
    amountCents,
    bindingId,
    payeeEnc: encrypt(JSON.stringify(payee), settings),
  });
  // Freezing 5000 cents changes the balance by -5000 and the frozen part by +5000, so their sum
  // stays the same.
  await move(tx, userId, {
    wallet: "income",
    kind: "withdrawal_freeze",
    amountCents: -amountCents,
    frozenDeltaCents: amountCents,
    sourceKey: `freeze:${id}`,
    refId: id,
    detail: { walletType: "income" },
  });
  return { id, userId, amountCents };
}

export async function payOut(
  tx: Tx,
  { id, userId, amountCents }: Awaited<ReturnType<typeof withdraw>>,
  administratorId: Id<"user">,
) {
  const providerReference = "样例流水0001";
  await tx
    .update(withdrawals)
    .set({ status: "paid", providerReference, decidedBy: administratorId, decidedAt: clock.now() })
    .where(eq(withdrawals.id, id));
  // The balance already fell at the freeze, so it moves by 0 here; only the frozen part goes down.
  await move(tx, userId, {
    wallet: "income",
    kind: "withdrawal_paid",
    amountCents: 0,
    frozenDeltaCents: -amountCents,
    sourceKey: `paid:${id}`,
    refId: id,
    detail: { walletType: "income", providerReference },
  });
}
