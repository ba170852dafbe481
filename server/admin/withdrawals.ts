import { and, asc, desc, eq, inArray, ne, not } from "drizzle-orm";
import { type AdminWithdrawal, ListWithdrawalRequests, ReviewWithdrawal } from "../../contract/admin/queues";
import type { Id } from "../../contract/common";
import { maskAccount } from "../../rules/masks";
import { MICROS_PER_CENT, yuanText } from "../../rules/money";
import { accountDigest } from "../account/payout-bindings";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import { decrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import type { Database, Tx } from "../database/connection";
import { type Payee, payoutBindings, revenue, users, withdrawals } from "../database/schema";
import { earnByWithdrawal } from "../growth/earnings";
import { updateEligibility } from "../growth/eligibility";
import { finishNewcomer } from "../growth/missions";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { move } from "../ledger/move";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import { notifyUser } from "../records/notices";
import { lockUser, whoColumns } from "../records/users";
import { disabledLast } from "./list-parts";
import { waitingIn } from "./waiting";

export const withdrawalReviewRoutes: Routes = async (app) => {
  answer(app, ListWithdrawalRequests, read(listRequests), administrator);
  answer(app, ReviewWithdrawal, transact(reviewWithdrawal), administrator);
};

const MOST_SHOWN = 200;
/** Shown however many wait: who has just sent the money has to see that a colleague was faster. */
const LAST_DECIDED = 50;

type Withdrawal = typeof withdrawals.$inferSelect;

/** What waits comes first, the oldest at the top; then what was decided last. */
async function listRequests(db: Database, { settings }: Asked<typeof ListWithdrawalRequests>) {
  const requests = () =>
    db
      .select({ row: withdrawals, user: whoColumns, userStatus: users.status })
      .from(withdrawals)
      .innerJoin(users, eq(users.id, withdrawals.userId))
      .limit(MOST_SHOWN);
  const [waiting, decided] = await Promise.all([
    requests().where(eq(withdrawals.status, "pending")).orderBy(disabledLast, asc(withdrawals.id)),
    requests().where(ne(withdrawals.status, "pending")).orderBy(desc(withdrawals.decidedAt)),
  ]);
  const isBound = await boundAccounts(
    db,
    waiting.map(({ row }) => row.userId),
    settings,
  );
  const items = [...waiting, ...decided]
    .slice(0, Math.max(MOST_SHOWN, waiting.length + LAST_DECIDED))
    .map(({ row, user, userStatus }): AdminWithdrawal => {
      const payee = payeeOf(row, settings);
      const isReplaced = row.status === "pending" && payee !== null && !isBound(row.userId, payee);
      return {
        id: row.id,
        walletType: row.wallet,
        amountCents: row.amountCents,
        feeCents: row.feeCents,
        payoutCents: row.amountCents - row.feeCents,
        status: row.status,
        createdAt: row.createdAt.toISOString(),
        user,
        userPublicId: user.publicId,
        isUserDisabled: userStatus === "disabled",
        isPayeeReplaced: isReplaced,
        payee,
        providerReference: row.providerReference,
      };
    });
  return { items, waiting: await waitingIn.withdrawals(db) };
}

/** Tells whether a payee is still one of his user's payout accounts. Bound anew, it is another record. */
async function boundAccounts(db: Database, userIds: Id<"user">[], settings: Settings) {
  const { userId, type, accountDigest: digest } = payoutBindings;
  const bound = await db
    .select({ userId, type, digest })
    .from(payoutBindings)
    .where(inArray(userId, userIds));
  return (owner: Id<"user">, payee: Payee) => {
    const wanted = accountDigest(payee.account, settings);
    return bound.some((one) => one.userId === owner && one.type === payee.type && one.digest.equals(wanted));
  };
}

/** Null once the account is deleted */
function payeeOf({ payeeEnc }: Withdrawal, settings: Settings): Payee | null {
  return payeeEnc.length > 0 ? JSON.parse(decrypt(payeeEnc, settings)) : null;
}

/** Whoever marks a withdrawal as paid has already sent the money. */
const toRecover = {
  rejected: "这笔提现已退回用户钱包：您刚才打出的款项未被登记，必须向收款人追回。",
  paid: "若您也已打款，则是重复支付，必须向收款人追回。",
};

type Decision = Asked<typeof ReviewWithdrawal>["body"];

/** A digit as wide as a Chinese character is the same digit. */
const withPlainReference = (body: Decision): Decision =>
  body.decision === "mark_paid"
    ? { ...body, providerReference: body.providerReference.normalize("NFKC") }
    : body;

export async function reviewWithdrawal(tx: Tx, { user, params, ...asked }: Asked<typeof ReviewWithdrawal>) {
  const body = withPlainReference(asked.body);
  const [row] = await tx.select().from(withdrawals).where(eq(withdrawals.id, params.id)).for("update");
  if (!row) throw notFound("提现申请不存在");
  if (row.status !== "pending") {
    // An administrator repeats his decision when its reply was lost. A colleague's decision is refused, as both may
    // have paid.
    if (row.decidedBy === user.id && isSameDecision(row, body)) return {};
    const refusal = await alreadyDecided(tx, "withdrawal", row.id);
    throw body.decision === "mark_paid" ? conflict(`${refusal.message}。${toRecover[row.status]}`) : refusal;
  }
  const isPaid = body.decision === "mark_paid";
  if (isPaid) await checkReference(tx, body.providerReference);
  await tx
    .update(withdrawals)
    .set({
      ...(isPaid
        ? { status: "paid" as const, providerReference: body.providerReference }
        : { status: "rejected" as const, reason: body.reason }),
      decidedBy: user.id,
      decidedAt: clock.now(),
    })
    .where(eq(withdrawals.id, row.id));
  if (isPaid) await bookPayout(tx, row, body.providerReference, asked.settings);
  else await giveBack(tx, row, body.reason);
  await recordDecision(tx, user.id, {
    entityType: "withdrawal",
    entityId: row.id,
    decision: body.decision,
    from: row.status,
    to: isPaid ? "paid" : "rejected",
    reason: isPaid ? "" : body.reason,
    detail: { amountCents: row.amountCents, ...(isPaid && { providerReference: body.providerReference }) },
  });
  return {};
}

function isSameDecision(row: Withdrawal, body: Decision) {
  return body.decision === "mark_paid"
    ? row.status === "paid" && row.providerReference === body.providerReference
    : row.status === "rejected";
}

/** Pressed twice, the button may have closed the next withdrawal with the payment of the first. */
async function checkReference(tx: Tx, reference: string) {
  const [other] = await tx
    .select({ row: withdrawals, user: whoColumns })
    .from(withdrawals)
    .innerJoin(users, eq(users.id, withdrawals.userId))
    .where(and(eq(withdrawals.providerReference, reference), not(withdrawals.repeatsReference)));
  if (!other) return;
  const { row, user } = other;
  const paid = `用户 ${user.publicId} 的提现 ¥${yuanText(row.amountCents - row.feeCents)}`;
  throw conflict(
    `该凭据编号已登记在${paid} 上，一笔付款只能对应一笔提现。当前这笔仍待处理，请填写它自己的凭据编号。若上次点错了行、${paid} 其实没有收到款，请补打给他，并用补打的凭据编号登记当前这笔。`,
  );
}

/** A notice leads its reader to the wallet that the money was taken from. */
const noticeSubjects = { income: "withdrawal", bounty: "bounty_withdrawal" } as const;

async function bookPayout(tx: Tx, row: Withdrawal, providerReference: string, settings: Settings) {
  const { id, userId, wallet, amountCents, feeCents } = row;
  // The user's lock also guards the payout account, whose name check is stored below.
  const user = await lockUser(tx, userId);
  await move(tx, userId, {
    wallet,
    kind: "withdrawal_paid",
    amountCents: 0,
    frozenDeltaCents: -amountCents,
    sourceKey: `withdrawal-paid:${id}`,
    refId: id,
    detail: { walletType: wallet, ...(feeCents > 0 && { feeCents }), providerReference },
  });
  if (feeCents > 0) {
    const feeMicros = feeCents * MICROS_PER_CENT;
    await tx.insert(revenue).values({
      kind: "withdrawal_fee",
      sourceId: id,
      grossMicros: feeMicros,
      commissionMicros: feeMicros,
    });
  }
  if (wallet === "income") {
    await earnByWithdrawal(tx, userId);
    // Who was shut out meanwhile has the buttons to press when he is back.
    if (user.status === "active") await finishNewcomer(tx, { user, settings });
  }
  await rememberNameCheck(tx, row, settings);
  await notifyUser(tx, userId, {
    type: "wallet",
    severity: "success",
    title: "提现已到账",
    alsoBySms: "提现已到账",
    body: `您申请的提现已打款${goalOf(payeeOf(row, settings))}，到账金额 ¥${yuanText(amountCents - feeCents)}。`,
    entityType: noticeSubjects[wallet],
    entityId: id,
  });
}

function goalOf(payee: Payee | null): string {
  if (!payee) return "";
  return payee.type === "alipay" ? `到支付宝账户 ${maskAccount(payee.account)}` : "到微信";
}

/**
 * WeChat pays out only when the account's name fits: a payment that arrived proves it for this account. Where none can
 * go there, any payout has to do, also an earlier one (`server/account/wechat-payee.ts`).
 */
async function rememberNameCheck(tx: Tx, { userId, bindingId }: Withdrawal, { wechatPayouts }: Settings) {
  const isProved = wechatPayouts ? eq(payoutBindings.id, bindingId) : eq(payoutBindings.userId, userId);
  await tx
    .update(payoutBindings)
    .set({ nameChecked: true })
    .where(and(isProved, eq(payoutBindings.type, "wechat")));
  await updateEligibility(tx, userId);
}

async function giveBack(tx: Tx, { id, userId, wallet, amountCents }: Withdrawal, reason: string) {
  await move(tx, userId, {
    wallet,
    kind: "withdrawal_rejected",
    amountCents,
    frozenDeltaCents: -amountCents,
    sourceKey: `withdrawal-rejected:${id}`,
    refId: id,
    detail: { walletType: wallet, reason },
  });
  await notifyUser(tx, userId, {
    type: "wallet",
    severity: "warning",
    title: "提现已退回",
    alsoBySms: "提现已退回",
    body: `提现 ¥${yuanText(amountCents)} 已退回${wallet === "income" ? "收益钱包" : "悬赏钱包"}，原因：${reason}`,
    entityType: noticeSubjects[wallet],
    entityId: id,
  });
}
