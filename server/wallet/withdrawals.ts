/*
 * Lists a user's withdrawals and takes new requests. withdraw checks the switch, the payee, the
 * amount and the limits in this order, then writes the withdrawal, freezes its money in the ledger
 * and notifies the administrators, all on one transaction. Nothing is paid out here: the money
 * moves from the balance to the frozen part and waits there for a decision. A check that fails
 * throws a Refusal, which ends the request.
 */
import { and, desc, eq, gte, lt } from "drizzle-orm";
import { NO_WECHAT_PAYOUTS } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { ListWithdrawals, type WalletType, Withdraw, type Withdrawal } from "../../contract/wallet";
import { startOfChinaDay } from "../../rules/china-time";
import { yuanText } from "../../rules/money";
import { askedWithdrawal, OVER_BALANCE } from "../../rules/withdrawals";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { Refusal } from "../base/refusal";
import { decrypt, encrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import { lockWallets } from "../database/locks";
import { cutPage } from "../database/pages";
import { type Payee, payoutBindings, users, withdrawals } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { move } from "../ledger/move";
import { checkSwitch } from "../records/configuration";
import { notifyAdministrators } from "../records/notices";
import { ROWS_A_PAGE } from "./wallet";

export const withdrawalRoutes: Routes = async (app) => {
  answer(app, ListWithdrawals, read(listWithdrawals));
  answer(app, Withdraw, transact(withdraw));
};

const MOST_A_DAY = 3;
/**
 * In cents, thus 20,000 yuan; exactly this much still passes.
 */
const GREATEST_CENTS = 2_000_000;

async function listWithdrawals(db: Database, { user, query }: Asked<typeof ListWithdrawals>) {
  const rows = await db
    .select()
    .from(withdrawals)
    .where(
      and(
        eq(withdrawals.userId, user.id),
        query.walletType && eq(withdrawals.wallet, query.walletType),
        query.before ? lt(withdrawals.id, query.before as Id<"withdrawal">) : undefined,
      ),
    )
    .orderBy(desc(withdrawals.id))
    .limit(ROWS_A_PAGE + 1);
  const page = cutPage(rows, ROWS_A_PAGE, ({ id }) => [id]);
  return { items: page.rows.map(withdrawalReply), nextBefore: page.nextBefore };
}

export async function withdraw(tx: Tx, { user, body, settings }: Asked<typeof Withdraw>) {
  await checkSwitch(tx, "withdrawalsEnabled");
  const payee = await readPayee(tx, user.id, body.bindingId, settings);
  const { walletType: wallet } = body;
  // The result holds either a fault to show the user or the two amounts in cents, never both to be
  // used together.
  const asked = askedWithdrawal(wallet, body.amount);
  if ("fault" in asked) throw new Refusal("AMOUNT_INVALID", asked.fault);
  const { amountCents, feeCents } = asked;
  // Has to come before the insert. Afterwards the request would count itself, and the third of a
  // day would already be refused. The lock taken inside also makes the next request wait until
  // this one's row can be counted.
  await checkLimits(tx, user.id, wallet, amountCents);

  const id = newId<"withdrawal">();
  // The payee is stored as it is now, so a later change of binding does not alter this request,
  // and encrypted, so neither account nor name stands in the clear.
  const payeeEnc = encrypt(JSON.stringify(payee), settings);
  const row = await only(
    tx
      .insert(withdrawals)
      .values({ id, userId: user.id, wallet, amountCents, feeCents, bindingId: body.bindingId, payeeEnc })
      .returning(),
  );
  // The balance is checked here, by the move, which refuses with the wallet's own message. The
  // full amount is frozen, fee included: 250 yuan give -25,000 and +25,000. refId ties the entry
  // to the withdrawal, by which the wallet page hides the freeze once it is paid.
  await move(tx, user.id, {
    wallet,
    kind: "withdrawal_freeze",
    amountCents: -amountCents,
    frozenDeltaCents: amountCents,
    sourceKey: `freeze:${id}`,
    refId: id,
    detail: { walletType: wallet, ...(feeCents > 0 && { feeCents }) },
    refusal: OVER_BALANCE[wallet],
  });
  // The notice gives the sum to pay and not the sum frozen: 25,000 - 250 = 24,750 cents.
  await notifyAdministrators(tx, {
    type: "wallet",
    title: "新的提现申请",
    body: `用户 ${user.publicId} 申请提现，应打款 ¥${yuanText(amountCents - feeCents)}，请核对。`,
    entityType: "withdrawal",
    entityId: id,
  });
  return { withdrawal: withdrawalReply(row) };
}

/** Money only goes to the verified user's own, verified account. */
async function readPayee(
  tx: Tx,
  userId: Id<"user">,
  bindingId: Id<"binding">,
  settings: Settings,
): Promise<Payee> {
  const [person] = await tx
    .select({ identityStatus: users.identityStatus, realNameEnc: users.realNameEnc })
    .from(users)
    .where(eq(users.id, userId));
  // A user that is not found is treated as one not verified.
  if (person?.identityStatus !== "verified" || !person.realNameEnc) {
    throw new Refusal("REAL_NAME_REQUIRED", "请先完成实名认证");
  }
  // The owner is part of the condition, so somebody else's binding looks the same as one that does
  // not exist.
  const [binding] = await tx
    .select()
    .from(payoutBindings)
    .where(and(eq(payoutBindings.id, bindingId), eq(payoutBindings.userId, userId)));
  // Bank cards are refused even when verified.
  if (binding?.status !== "verified" || binding.type === "bank_card") {
    throw new Refusal("PAYOUT_BINDING_INVALID", "收款账户未通过核验");
  }
  if (binding.type === "wechat" && !settings.wechatPayouts)
    throw new Refusal("PAYOUT_BINDING_INVALID", NO_WECHAT_PAYOUTS);
  return {
    type: binding.type,
    account: decrypt(binding.accountEnc, settings),
    name: decrypt(person.realNameEnc, settings),
  };
}

async function checkLimits(tx: Tx, userId: Id<"user">, wallet: WalletType, amountCents: number) {
  // Needs no database, so an oversized request is turned away before it waits for the lock.
  if (amountCents > GREATEST_CENTS)
    throw new Refusal("WITHDRAWAL_LIMIT_REACHED", `单笔最多提现${GREATEST_CENTS / 100}元`);
  // Requests sent at once wait here, so that each counts the ones before it.
  await lockWallets(tx, [userId]);
  // Counted only after the lock: two requests at once could otherwise both find 2 and both pass,
  // which makes 4. The status plays no part, so a returned withdrawal still uses up its place for
  // the day.
  const askedToday = await tx.$count(
    withdrawals,
    and(
      eq(withdrawals.userId, userId),
      eq(withdrawals.wallet, wallet),
      gte(withdrawals.createdAt, startOfChinaDay(clock.now())),
    ),
  );
  if (askedToday >= MOST_A_DAY) {
    throw new Refusal("WITHDRAWAL_LIMIT_REACHED", "今日提现次数已用完，请明天再试");
  }
}

const statusWords = { pending: "处理中", paid: "已到账", rejected: "已退回" } as const;

/**
 * The fields are picked one by one, which keeps the encrypted payee and the binding out of the
 * reply.
 */
function withdrawalReply(row: typeof withdrawals.$inferSelect): Withdrawal {
  return {
    id: row.id,
    walletType: row.wallet,
    amountCents: row.amountCents,
    feeCents: row.feeCents,
    status: statusWords[row.status],
    reason: row.reason,
    createdAt: row.createdAt.toISOString(),
  };
}
