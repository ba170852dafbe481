/*
 * Keeps one row per user and credit type, with a lifetime total and the sum of a single day.
 * Nothing resets the day's sum at midnight: the next credit replaces it, and until then the
 * readers count a row with an older day as zero for today.
 */
import { and, eq, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { WalletSums } from "../../contract/wallet";
import { chinaDay } from "../../rules/china-time";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { creditSums } from "../database/schema";

type CreditType = typeof creditSums.$inferSelect.type;

/**
 * Refunds count as task credits, just like rewards. A kind that is not listed here is booked as
 * "other".
 */
const typeOfKind: Record<string, CreditType> = {
  task_reward_received: "task",
  task_unused_refund: "task",
  task_end_refund: "task",
  benefit_reward: "benefit",
  invite_reward: "invite",
};

/** Adds a credit to the user's running totals, so that no read has to sum years of entries. */
export async function addCredit(tx: Tx, userId: Id<"user">, kind: string, cents: number) {
  const today = chinaDay(clock.now());
  // These are columns, not values: in the SQL below they mean the row already stored, while
  // `excluded` is the one that was to be inserted.
  const { day, dayCents, totalCents } = creditSums;
  // A single statement, so simultaneous credits add up instead of overwriting each other. If a row
  // holds 300 cents for yesterday, a credit of 200 today makes the day's sum 200. A late one still
  // dated yesterday then raises only the total.
  await tx
    .insert(creditSums)
    .values({ userId, type: typeOfKind[kind] ?? "other", totalCents: cents, day: today, dayCents: cents })
    .onConflictDoUpdate({
      target: [creditSums.userId, creditSums.type],
      set: {
        totalCents: sql`${totalCents} + ${cents}`,
        // Around midnight another process may have begun the new day already.
        day: sql`greatest(${day}, excluded.day)`,
        dayCents: sql`CASE WHEN ${day} = excluded.day THEN ${dayCents} + ${cents}
          WHEN ${day} < excluded.day THEN ${cents} ELSE ${dayCents} END`,
      },
    });
}

export async function readCreditSum(db: Database, userId: Id<"user">, type: CreditType) {
  const sum = await db.query.creditSums.findFirst({
    where: and(eq(creditSums.userId, userId), eq(creditSums.type, type)),
  });
  // Without a row, both are zero.
  return {
    totalCents: sum?.totalCents ?? 0,
    todayCents: sum?.day === chinaDay(clock.now()) ? sum.dayCents : 0,
  };
}

export async function readCreditSums(db: Database | Tx, userId: Id<"user">): Promise<WalletSums> {
  const rows = await db.select().from(creditSums).where(eq(creditSums.userId, userId));
  const today = chinaDay(clock.now());
  const totalOf = (type: CreditType) => rows.find((row) => row.type === type)?.totalCents ?? 0;
  // The total includes "other", so it can exceed the three types listed after it.
  return {
    totalCents: rows.reduce((sum, { totalCents }) => sum + totalCents, 0),
    todayCents: rows.reduce((sum, { day, dayCents }) => sum + (day === today ? dayCents : 0), 0),
    taskCents: totalOf("task"),
    benefitCents: totalOf("benefit"),
    inviteCents: totalOf("invite"),
  };
}
