import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { yuanText } from "../../rules/money";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { wallets } from "../database/schema";
import { move } from "./move";

/** Pays for a task or a product. Who has too little is told how much is missing. */
export async function payFromBounty(
  tx: Tx,
  userId: Id<"user">,
  requiredCents: number,
  entry: Omit<Parameters<typeof move>[2], "wallet" | "amountCents">,
) {
  const { bountyCents } = await only(
    tx.select().from(wallets).where(eq(wallets.userId, userId)).for("no key update"),
  );
  if (bountyCents < requiredCents) {
    const missing = yuanText(requiredCents - bountyCents);
    throw new Refusal("BALANCE_INSUFFICIENT", `悬赏钱包余额不足，还差 ¥${missing}`, {
      details: { requiredCents },
    });
  }
  await move(tx, userId, { ...entry, wallet: "bounty", amountCents: -requiredCents });
}
