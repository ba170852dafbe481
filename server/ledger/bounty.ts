import { and, eq, gte, inArray, sum } from "drizzle-orm";
import { startOfChinaDay } from "../../rules/china-time";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { idsSince } from "../base/ids";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { ledger, wallets } from "../database/schema";
import type { SignedInUser } from "../http/asked";
import { checkRecentSignIn, HALF_DAY } from "../http/recent-sign-in";
import { move } from "./move";

/** How the question for the password calls them */
const purchases = {
  task_publish_payment: "发布任务",
  task_adjust: "为任务追加费用",
  product_purchase: "购买商品",
} as const;

type Purchase = Omit<Parameters<typeof move>[2], "wallet" | "amountCents"> & {
  kind: keyof typeof purchases;
};

/** What all old sessions together may spend on a day: a task can carry the money to an accomplice. */
const UNASKED_CENTS = 100_00;

/** Pays for a task or a product. Who has too little is told how much is missing. */
export async function payFromBounty(tx: Tx, user: SignedInUser, requiredCents: number, purchase: Purchase) {
  const { bountyCents } = await only(
    tx.select().from(wallets).where(eq(wallets.userId, user.id)).for("no key update"),
  );
  if (bountyCents < requiredCents) {
    const missing = yuanText(requiredCents - bountyCents);
    throw new Refusal("BALANCE_INSUFFICIENT", `悬赏钱包余额不足，还差 ¥${missing}`, {
      details: { requiredCents },
    });
  }
  if ((await spentToday(tx, user)) + requiredCents > UNASKED_CENTS) {
    const operation = `${purchases[purchase.kind]}，从悬赏钱包支付 ${yuanText(requiredCents)} 元`;
    checkRecentSignIn(user, HALF_DAY, operation);
  }
  await move(tx, user.id, { ...purchase, wallet: "bounty", amountCents: -requiredCents });
}

/** What came back from a task that has ended still counts: it could go out again and again. */
async function spentToday(tx: Tx, { id }: SignedInUser): Promise<number> {
  const today = startOfChinaDay(clock.now());
  const { cents } = await only(
    tx
      .select({ cents: sum(ledger.amountCents) })
      .from(ledger)
      .where(
        and(
          eq(ledger.userId, id),
          eq(ledger.wallet, "bounty"),
          // Only so that an index leads to them
          gte(ledger.id, idsSince<"ledgerEntry">(today)),
          gte(ledger.createdAt, today),
          inArray(ledger.kind, Object.keys(purchases) as (keyof typeof purchases)[]),
        ),
      ),
  );
  return -Number(cents);
}
