/*
 * Computes the figures of the finance summary and compares the stored balances with the entries
 * behind them. The summary mixes two kinds of figures: wallets and pending withdrawals as they are
 * now, whatever the period, and sales, payments, ledger, revenue and payouts within the period.
 * The last three come from the sums kept by day, while the reconciliation reads the entries
 * afresh. Sums arrive from the database as text and become numbers only where no digit is lost.
 */
import { type AnyColumn, and, count, eq, inArray, type SQL, sql } from "drizzle-orm";
import { ReadFinanceSummary, Reconcile } from "../../../contract/admin/finance";
import type { Period } from "../../../contract/admin/lists";
import { chinaDay } from "../../../rules/china-time";
import { clock } from "../../base/clock";
import { type Database, only } from "../../database/connection";
import { payments, productOrders, wallets, withdrawals } from "../../database/schema";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read } from "../../http/transact";
import {
  balancesAgainstLedger,
  differencesIn,
  MOST_DIFFERENCES,
  ordersAgainstPayments,
} from "../../ledger/invariants";
import { instantOf, within } from "../list-parts";
import { sumsOf } from "./day-sums";

export const financeSummaryRoutes: Routes = async (app) => {
  answer(app, ReadFinanceSummary, read(readSummary), administrator);
  answer(app, Reconcile, read(reconcile), administrator);
};

/**
 * "500" becomes 500, but "9007199254740993" stays text, because as a number it would be rounded to
 * 9007199254740992.
 */
const exact = (digits: string) => (Number.isSafeInteger(Number(digits)) ? Number(digits) : digits);
/**
 * The sum over no rows is null in SQL; `coalesce` makes it 0.
 */
const sumOf = (cents: AnyColumn | SQL) => sql`coalesce(sum(${cents}), 0)`.mapWith(exact);

async function readSummary(db: Database, { query: period }: Asked<typeof ReadFinanceSummary>) {
  const [[balances, waiting], [sales, outside], entries, revenue, payouts] = await Promise.all([
    readPresentState(db),
    readPurchases(db, period),
    sumsOf(db, "ledger", period),
    sumsOf(db, "revenue", period),
    sumsOf(db, "payouts", period),
  ]);
  // A bound that was not given is shown as an empty string, a given one as the day it falls on in
  // China.
  const dayOf = (bound?: string) => (bound ? chinaDay(instantOf(bound)) : "");
  return {
    metrics: {
      ...{ ...balances, ...waiting, ...sales, ...outside },
      ledgerNetCents: exact(entries.amount),
      ledgerCount: entries.count,
      platformRevenueMicros: revenue.amount,
      paidWithdrawalCents: exact(payouts.amount),
    },
    period: { from: dayOf(period.from), to: dayOf(period.to) },
    generatedAt: clock.now().toISOString(),
  };
}

// These two run one query after another, which leaves the other database connections to the users.
export async function readPresentState(db: Database) {
  const balances = db
    .select({
      walletBalanceCents: sumOf(sql`${wallets.incomeCents} + ${wallets.bountyCents}`),
      walletFrozenCents: sumOf(wallets.frozenCents),
    })
    .from(wallets);
  const waiting = db
    .select({ pendingWithdrawalCents: sumOf(withdrawals.amountCents) })
    .from(withdrawals)
    .where(eq(withdrawals.status, "pending"));
  // A query is sent when it is awaited, not when it is built, and the elements of the array are
  // evaluated in turn, so the second starts after the first has ended.
  return [await only(balances), await only(waiting)] as const;
}

/**
 * Sales count by the time of payment, unlike the payment orders below, which count by the time
 * they were created. An order can therefore fall in the period for one figure and outside it for
 * the other.
 */
export function readSales(db: Database, period: Period) {
  const sales = db
    .select({ paidProductSalesCents: sumOf(productOrders.amountCents), paidProductOrders: count() })
    .from(productOrders)
    .where(and(eq(productOrders.status, "paid"), within(productOrders.paidAt, period)));
  return only(sales);
}

async function readPurchases(db: Database, period: Period) {
  // One pass gives both counts. A refunded payment still counts as paid, since the money did come
  // in.
  const outside = db
    .select({
      paidPaymentOrders: sql<number>`count(*) FILTER (WHERE ${inArray(payments.status, ["paid", "refunded"])})`,
      paymentOrderCount: count(),
    })
    .from(payments)
    .where(within(payments.createdAt, period));
  return [await readSales(db, period), await only(outside)] as const;
}

/** Reads every entry itself: sums kept by day would hide what was changed by hand afterwards. */
async function reconcile(db: Database, _asked: Asked<typeof Reconcile>) {
  async function check(figures: SQL) {
    const { differences, total } = await differencesIn(db, figures);
    const items = differences.map(({ subject, stored, counted }) => ({
      subject,
      storedCents: stored,
      countedCents: counted,
    }));
    // Success is judged by the total, not by the listed items, whose number is limited: the count
    // can be higher than the length of the list.
    return { ok: total === 0, mismatchCount: total, items };
  }
  return {
    checks: {
      walletLedgerBalance: await check(balancesAgainstLedger),
      paidProductOrders: await check(ordersAgainstPayments),
    },
    note: `每项最多列出${MOST_DIFFERENCES}条差异：subject 为用户及其钱包，或商品订单；storedCents 为账面金额，countedCents 为流水累计，单位为分。`,
  };
}
