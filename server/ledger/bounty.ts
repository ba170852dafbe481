import { and, eq, gte, inArray, sum } from "drizzle-orm";
import { REJECTIONS_IN_WORDS } from "../../rules/applications";
import { startOfChinaDay } from "../../rules/china-time";
import { MICROS_PER_CENT, yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { idsSince } from "../base/ids";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { ledger, type Order, wallets } from "../database/schema";
import type { Asked, SignedInUser } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { checkNotJustReset, phoneHeldUntil } from "../http/phone-hold";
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

/** Beyond that an old session needs the password, and one that was just set by SMS is not enough. */
async function checkSpender(tx: Tx, user: SignedInUser, centsToday: number, operation: string) {
  if (centsToday <= UNASKED_CENTS) return;
  checkRecentSignIn(user, HALF_DAY, operation);
  await checkNotJustReset(tx, user.id, `累计支付超过${UNASKED_CENTS / 100}元`);
}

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
  const operation = `${purchases[purchase.kind]}，从悬赏钱包支付 ${yuanText(requiredCents)} 元`;
  await checkSpender(tx, user, (await spentToday(tx, user)) + requiredCents, operation);
  await move(tx, user.id, { ...purchase, wallet: "bounty", amountCents: -requiredCents });
}

/**
 * Before a publisher approves, for all that he approves at once. It counts apart from what he puts into his tasks, as
 * the same money does both. No deadline calls it, and no ruling of the platform.
 */
export async function checkPayout(
  tx: Tx,
  { user, settings }: Paying,
  orders: Order[],
  doing = `审核通过 ${orders.length} 笔订单，支付赏金`,
) {
  if (orders.length === 0) return;
  const micros = orders.reduce((sum, { application }) => sum + application.unitRewardMicros, 0);
  const cents = Math.ceil(micros / MICROS_PER_CENT);
  const paidToday = await countAttempt(
    tx,
    `payout:${user.id}`,
    {
      count: MOST_COUNTED,
      weight: cents,
      until: endOfToday(),
      refusal: () => "今日支付的赏金过多，请明天再试",
    },
    settings,
  );
  await checkSpender(tx, user, paidToday, `${doing} ${yuanText(cents)} 元`);
}

/**
 * Before a publisher rejects for the last time. The worker can appeal then, and a day's silence pays him: an accomplice
 * of whoever has copied the publisher's token would hand in junk for that. Somebody who has just reset his own password
 * must be able to reject, so for him the platform decides such an appeal.
 */
export async function checkLastRejection(tx: Tx, { user, settings }: Paying, order: Order) {
  const heldUntil = await phoneHeldUntil(tx, user.id);
  if (heldUntil && heldUntil > clock.now()) return;
  await checkPayout(
    tx,
    { user, settings },
    [order],
    `第${REJECTIONS_IN_WORDS}驳回订单；对方申诉后如你未按时答辩，将支付赏金`,
  );
}

type Paying = Pick<Asked, "user" | "settings">;
/** Here it is no limit: all that a column holds. */
const MOST_COUNTED = 2 ** 31 - 1;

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
