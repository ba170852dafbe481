import { and, eq, gte, lt, max, or, sql } from "drizzle-orm";
import type { Period } from "../../../contract/admin/lists";
import { startOfChinaDay } from "../../../rules/china-time";
import { addHours } from "../../../rules/deadlines";
import { clock } from "../../base/clock";
import { type Database, only } from "../../database/connection";
import { daySums, ledger, revenue, withdrawals } from "../../database/schema";
import { amongIfGiven, instantOf, within } from "../list-parts";

/** Rows that never change once they count, so that a day that is over has to be added up only once. */
const books = {
  ledger: {
    table: ledger,
    at: ledger.createdAt,
    kind: ledger.kind,
    amount: ledger.amountCents,
    counts: undefined,
  },
  revenue: {
    table: revenue,
    at: revenue.createdAt,
    kind: revenue.kind,
    amount: sql`${revenue.commissionMicros} + ${revenue.roundingMicros}`,
    counts: undefined,
  },
  payouts: {
    table: withdrawals,
    at: withdrawals.decidedAt,
    kind: withdrawals.wallet,
    // What has left the bank: the fee stays, and is revenue.
    amount: sql`${withdrawals.amountCents} - ${withdrawals.feeCents}`,
    counts: eq(withdrawals.status, "paid"),
  },
};

type Book = keyof typeof books;

const LONG_AGO = new Date(0);

/** A sweep. It leaves an hour for the transactions, and the clocks, that are late at midnight. */
export async function addUpPastDays(db: Database) {
  const until = startOfChinaDay(addHours(clock.now(), -1));
  for (const book of daySums.book.enumValues) {
    const { table, at, kind, amount, counts } = books[book];
    const isNew = and(counts, gte(at, await addedUpUntil(db, book)), lt(at, until));
    await db.execute(sql`
      INSERT INTO ${daySums} (book, starts_at, kind, count, amount)
      SELECT ${book}, date_bin('24 hours', ${at}, ${startOfChinaDay(LONG_AGO)}), ${kind}, count(*), sum(${amount})
      FROM ${table} WHERE ${isNew} GROUP BY 2, 3
      ON CONFLICT DO NOTHING`);
  }
}

async function addedUpUntil(db: Database, book: Book): Promise<Date> {
  const { lastDay } = await only(
    db
      .select({ lastDay: max(daySums.startsAt) })
      .from(daySums)
      .where(eq(daySums.book, book)),
  );
  return lastDay ? addHours(lastDay, 24) : LONG_AGO;
}

/** How many rows a book has in a period, and their sum: whole past days from their sums, the rest row by row. */
export async function sumsOf(db: Database, book: Book, period: Period, kinds?: string) {
  const { table, at, kind, amount, counts } = books[book];
  const addedUp = await addedUpUntil(db, book);
  const { from, to } = period;
  const afterFrom = from ? addHours(startOfChinaDay(new Date(instantOf(from).getTime() - 1)), 24) : LONG_AGO;
  const afterTo = to ? startOfChinaDay(new Date(instantOf(to).getTime() + 1)) : addedUp;
  // Days after `addedUp` have no sum yet. Without the cap, a date in the year 10000 could not be sent to the
  // database.
  const capped = (day: Date) => (day < addedUp ? day : addedUp);
  const [first, end] = [capped(afterFrom), capped(afterTo)];
  const isWholeDay = and(gte(daySums.startsAt, first), lt(daySums.startsAt, end));
  const isRest = and(within(at, period), or(lt(at, first), gte(at, end)));
  const { rows } = await db.execute<{ count: number; amount: string }>(sql`
    SELECT sum(count)::bigint AS count, coalesce(sum(amount), 0)::text AS amount FROM (
      SELECT count, amount FROM ${daySums}
      WHERE ${and(eq(daySums.book, book), amongIfGiven(daySums.kind, kinds), isWholeDay)}
      UNION ALL
      SELECT count(*), sum(${amount}) FROM ${table} WHERE ${and(counts, amongIfGiven(kind, kinds), isRest)}
    ) parts`);
  return rows[0] ?? { count: 0, amount: "0" };
}
