/*
 * Shows a user their balances together with the ledger behind them. One joined query yields a row
 * for each shown entry with the wallet repeated on it; the account is taken from the first row and
 * the ledger from all of them. The reply functions then turn the rows into the snake_case fields
 * of the contract.
 */
import { and, desc, eq, ne, or, sql } from "drizzle-orm";
import { type LedgerEntry, ReadWallet, type WalletAccount } from "../../contract/wallet";
import { bountyWithdrawalFee } from "../../rules/money";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import type { Database } from "../database/connection";
import { ledger, wallets, withdrawals } from "../database/schema";
import { notFound } from "../refusal";
import { deadlinesFirst } from "../tasks/deadlines";
import { read } from "../transact";

export const walletRoutes: Routes = async (app) => {
  answer(app, ReadWallet, read(readWallet), deadlinesFirst);
};

/** What the user is shown: each transfer once, and of a paid withdrawal the payout instead of the freeze. */
const isShown = and(
  or(ne(ledger.kind, "income_to_bounty"), eq(ledger.wallet, "bounty")),
  or(
    ne(ledger.kind, "withdrawal_freeze"),
    sql`NOT EXISTS (SELECT FROM ${withdrawals} WHERE ${withdrawals.id} = ${ledger.refId} AND ${withdrawals.status} = 'paid')`,
  ),
);

async function readWallet(db: Database, { user }: Asked<typeof ReadWallet>) {
  // One query, so that the balances and the entries are of the same moment.
  const rows = await db
    .select({
      wallet: wallets,
      entry: {
        kind: ledger.kind,
        amountCents: ledger.amountCents,
        frozenDeltaCents: ledger.frozenDeltaCents,
        taskId: ledger.taskId,
        detail: ledger.detail,
        createdAt: ledger.createdAt,
      },
    })
    .from(wallets)
    .leftJoin(ledger, and(eq(ledger.userId, wallets.userId), isShown))
    .where(eq(wallets.userId, user.id))
    .orderBy(desc(ledger.id));
  // isShown is part of the join and not of the where clause, so a wallet without any visible entry
  // still gives one row, with a null entry. No row at all means that there is no wallet.
  const [first] = rows;
  if (!first) throw notFound("钱包不存在");
  return {
    account: accountReply(first.wallet),
    ledger: rows.flatMap(({ entry }) => (entry ? [entryReply(entry)] : [])),
  };
}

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
 * Only the columns that readWallet selects, so the query and this type have to change together.
 */
type Entry = Pick<
  typeof ledger.$inferSelect,
  "kind" | "amountCents" | "frozenDeltaCents" | "taskId" | "detail" | "createdAt"
>;

/**
 * For a paid withdrawal the sum shown is the change of the frozen money. The task fields are left
 * out entirely, not sent as null, when an entry has no task.
 */
function entryReply({ kind, taskId, detail, createdAt, ...entry }: Entry): LedgerEntry {
  return {
    kind,
    amount_cents: kind === "withdrawal_paid" ? entry.frozenDeltaCents : entry.amountCents,
    created_at: createdAt.toISOString(),
    detail: kind === "income_to_bounty" ? "由收益钱包转入 · 免手续费" : detail,
    ...(taskId && { task_id: taskId }),
    ...(detail.taskTitle && { task_title: detail.taskTitle }),
  };
}
