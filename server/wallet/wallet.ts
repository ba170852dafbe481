/*
 * Answers a user's request for the wallet with the balances, the credit sums and one page of
 * ledger entries, newest first. The route hands the request to readWallet, which reads the three
 * in one read-only transaction and has accountReply and entryReply turn the rows into the
 * contract's fields. Paging goes by ledger id: the nextBefore of one reply serves as the before of
 * the next request.
 */
import { and, desc, eq, lt, ne, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type LedgerEntry, ReadWallet, type WalletAccount } from "../../contract/wallet";
import { bountyWithdrawalFee } from "../../rules/money";
import { type Database, only } from "../database/connection";
import { cutPage } from "../database/pages";
import { ledger, wallets, withdrawals } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { readCreditSums } from "../ledger/credit-sums";
import { deadlinesFirst } from "../tasks/deadlines";

export const walletRoutes: Routes = async (app) => {
  answer(app, ReadWallet, read(readWallet), deadlinesFirst);
};

/**
 * The list of withdrawals uses this page size too, so a change here alters both.
 */
export const ROWS_A_PAGE = 100;

/** Of a paid withdrawal the user is shown the payout instead of the freeze. */
const isShown = or(
  ne(ledger.kind, "withdrawal_freeze"),
  sql`NOT EXISTS (SELECT FROM ${withdrawals} WHERE ${withdrawals.id} = ${ledger.refId} AND ${withdrawals.status} = 'paid')`,
);

/** Balances, sums and entries are of the same moment. */
const oneMoment = { isolationLevel: "repeatable read", accessMode: "read only" } as const;

function readWallet(db: Database, { user, query: { walletType, before } }: Asked<typeof ReadWallet>) {
  return db.transaction(async (tx) => {
    // One row more than a page is asked for: a 101st row proves that another page follows. Hidden
    // freezes are dropped by the query itself; dropped afterwards, they would leave pages short.
    const rows = await tx
      .select()
      .from(ledger)
      .where(
        and(
          eq(ledger.userId, user.id),
          walletType && eq(ledger.wallet, walletType),
          before ? lt(ledger.id, before as Id<"ledgerEntry">) : undefined,
          isShown,
        ),
      )
      .orderBy(desc(ledger.id))
      .limit(ROWS_A_PAGE + 1);
    const page = cutPage(rows, ROWS_A_PAGE, ({ id }) => [id]);
    return {
      account: accountReply(await only(tx.select().from(wallets).where(eq(wallets.userId, user.id)))),
      sums: await readCreditSums(tx, user.id),
      ledger: page.rows.map(entryReply),
      nextBefore: page.nextBefore,
    };
  }, oneMoment);
}

/**
 * The fee terms come from the rules and not from the row, so they are the same for whichever
 * wallet is passed in.
 */
export function accountReply(wallet: typeof wallets.$inferSelect): WalletAccount {
  return {
    income_balance_cents: wallet.incomeCents,
    bounty_balance_cents: wallet.bountyCents,
    frozen_cents: wallet.frozenCents,
    bounty_withdraw_fee_bps: bountyWithdrawalFee.bps,
    bounty_withdraw_minimum_fee_cents: bountyWithdrawalFee.minimumCents,
  };
}

/**
 * Keyed by the wallet the entry stands in: the income side reads as money sent, the bounty side as
 * money received.
 */
const transferTexts = { income: "转入悬赏钱包 · 免手续费", bounty: "由收益钱包转入 · 免手续费" };

function entryReply({
  id,
  kind,
  wallet,
  taskId,
  detail,
  createdAt,
  ...entry
}: typeof ledger.$inferSelect): LedgerEntry {
  // A payout takes its money out of the frozen part, so its amount is the change there. For a
  // transfer, detail is one of the fixed texts instead of the stored object, and the task fields
  // are left out when they have no value.
  return {
    id,
    kind,
    wallet_type: wallet,
    amount_cents: kind === "withdrawal_paid" ? entry.frozenDeltaCents : entry.amountCents,
    created_at: createdAt.toISOString(),
    detail: kind === "income_to_bounty" ? transferTexts[wallet] : detail,
    ...(taskId && { task_id: taskId }),
    ...(detail.taskTitle && { task_title: detail.taskTitle }),
  };
}
