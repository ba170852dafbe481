/*
 * Moves money from a user's income wallet to the same user's bounty wallet. Both movements share
 * the transaction that `transact` opens, so neither is stored without the other.
 */
import { eq } from "drizzle-orm";
import { TransferIncome } from "../../contract/wallet";
import { centsOfYuanText } from "../../rules/money";
import { newId } from "../base/ids";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { wallets } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { move } from "../ledger/move";
import { accountReply } from "./wallet";

export const transferRoutes: Routes = async (app) => {
  answer(app, TransferIncome, transact(transferIncome));
};

async function transferIncome(tx: Tx, { user, body }: Asked<typeof TransferIncome>) {
  const amountCents = centsOfYuanText(body.amount);
  // Refuses zero as well as a text that yields no amount.
  if (!amountCents) throw new Refusal("AMOUNT_INVALID", "请输入正确的划转金额");
  // One id links the two movements, and the prefixes keep their source keys apart.
  const transferId = newId();
  await move(tx, user.id, {
    wallet: "income",
    kind: "income_to_bounty",
    amountCents: -amountCents,
    sourceKey: `transfer-out:${transferId}`,
    refusal: "请输入不超过收益钱包余额的金额",
  });
  await move(tx, user.id, {
    wallet: "bounty",
    kind: "income_to_bounty",
    amountCents,
    sourceKey: `transfer-in:${transferId}`,
  });
  // Read after both movements, so the reply shows the new balances.
  const wallet = await only(tx.select().from(wallets).where(eq(wallets.userId, user.id)));
  return { account: accountReply(wallet) };
}
