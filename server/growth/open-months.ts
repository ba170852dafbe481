import { eq, sql } from "drizzle-orm";
import { chinaMonth } from "../../rules/china-time";
import { clock } from "../base/clock";
import { advisoryLocks } from "../database/advisory-locks";
import { type Database, only, type Tx } from "../database/connection";
import { closedMonths } from "../database/schema";

/*
 * Every write that adds to a month's figures shares that month's lock, and the closing needs it alone: a credit
 * from 23:59:59 is on the board, however long its transaction takes.
 */

const lockOf = (month: string) => sql`${advisoryLocks.month}::int, ${Number(month.replace("-", ""))}::int`;

/** Keeps the month from being closed until the transaction ends. False where it is too late. */
export async function keepMonthOpen(tx: Tx, month: string): Promise<boolean> {
  await tx.execute(sql`SELECT pg_advisory_xact_lock_shared(${lockOf(month)})`);
  return month >= chinaMonth(clock.now()) || !(await isClosed(tx, month));
}

/** False while a write of the month, or another process with the same wish, is still at work. */
export async function takeMonth(tx: Tx, month: string): Promise<boolean> {
  const tried = tx.execute<{ taken: boolean }>(
    sql`SELECT pg_try_advisory_xact_lock(${lockOf(month)}) AS taken`,
  );
  return (await only(tried.then(({ rows }) => rows))).taken;
}

export async function isClosed(db: Database | Tx, month: string): Promise<boolean> {
  return (await db.$count(closedMonths, eq(closedMonths.period, month))) > 0;
}
