/*
 * Gathers the figures of the overview in one reply: totals, waiting work, money, a trend by day
 * and the latest activity. A single `now` fixes the start of the period, the check of expiries and
 * the time of the reply. Trends and queues are read before the metrics because several metrics are
 * taken from them instead of being queried again.
 */
import { and, count, eq, gt, gte, inArray, ne, type SQL, sql } from "drizzle-orm";
import type { PgColumn } from "drizzle-orm/pg-core";
import { ReadOverview } from "../../contract/admin/overview";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Database } from "../database/connection";
import { applications, audit, memberships, tasks, users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { latestEntries } from "./audit-timeline";
import { sumsOf } from "./finance/day-sums";
import { readPresentState, readSales } from "./finance/summary";
import { waitingIn } from "./waiting";

export const overviewRoutes: Routes = async (app) => {
  answer(app, ReadOverview, read(readOverview), administrator);
};

/** Runs one query after another, which leaves the other database connections to the users. */
async function readOverview(db: Database, { query: { days = 7 } }: Asked<typeof ReadOverview>) {
  const now = clock.now();
  // Today counts as one of the days: 7 days start at midnight in China six days ago, 144 hours
  // back, and 1 day starts today.
  const start = addHours(startOfChinaDay(now), -24 * (days - 1));
  const period = { from: start.toISOString() };
  const trends = await readTrends(db, start, days);
  const queues = await countQueues(db);
  const [balances, waiting] = await readPresentState(db);
  const sales = await readSales(db, period);
  const isActivity = inArray(audit.source, ["configuration", "user_violation", "task_operation"]);
  const activity = await latestEntries(db, isActivity, 20);
  // The last trend entry is today's, which gives the new users of today; with no entries it is 0.
  // Active memberships leave out the free plan, even where it has a later expiry.
  return {
    metrics: {
      users: { total: await db.$count(users), newToday: trends.at(-1)?.newUsers ?? 0 },
      tasks: {
        active: await db.$count(tasks, eq(tasks.status, "active")),
        reviewPending: queues.taskReviews,
      },
      applications: {
        pendingReview: await db.$count(applications, eq(applications.status, "pending")),
        approvedInPeriod: trends.reduce((sum, day) => sum + day.approvedApplications, 0),
      },
      finance: {
        productSalesCentsInPeriod: Number(sales.paidProductSalesCents),
        walletBalanceCents: Number(balances.walletBalanceCents),
        walletFrozenCents: Number(balances.walletFrozenCents),
        pendingWithdrawalCents: Number(waiting.pendingWithdrawalCents),
        platformRevenueMicrosInPeriod: (await sumsOf(db, "revenue", period)).amount,
      },
      commerce: {
        activeMemberships: await db.$count(
          memberships,
          and(gt(memberships.expiresAt, now), ne(memberships.planId, "free")),
        ),
        paidOrdersInPeriod: sales.paidProductOrders,
      },
    },
    queues,
    trends,
    period: { days, from: chinaDay(start), to: chinaDay(now) },
    recentActivity: activity.map((entry) => ({ ...entry, type: entry.source, title: entry.action })),
    generatedAt: now.toISOString(),
  };
}

/**
 * Runs one query for each time column and turns its rows into a lookup by day number, so that days
 * on which nothing happened, and which have no row, come out as 0.
 */
async function readTrends(db: Database, start: Date, days: number) {
  async function byDay(time: PgColumn, among?: SQL) {
    // Counts full days of 24 hours since the start: a time 50 hours later is 2 days and 2 hours,
    // hence day 2. As the start is midnight in China, the days change there too, whatever zone the
    // database session uses.
    const day = sql<number>`extract(day FROM ${time} - ${start}::timestamptz)::int`;
    // Groups by position: repeating the expression would bind the start as another parameter, and
    // PostgreSQL would not see the two as the same.
    const rows = await db
      .select({ day, count: count() })
      .from(time.table)
      .where(and(among, gte(time, start)))
      .groupBy(sql`1`);
    return (wanted: number) => rows.find(({ day }) => day === wanted)?.count ?? 0;
  }
  const newUsers = await byDay(users.createdAt);
  // Drafts are left out, but a task counts on the day it was created, not on the day it was
  // submitted.
  const newTasks = await byDay(tasks.createdAt, ne(tasks.status, "draft"));
  // Counted by the time of review, so an application handed in before the period still counts if
  // it was approved within it.
  const approved = await byDay(applications.reviewedAt, sql`${applications.status} = 'approved'`);
  return Array.from({ length: days }, (_, day) => ({
    date: chinaDay(addHours(start, 24 * day)),
    newUsers: newUsers(day),
    newTasks: newTasks(day),
    approvedApplications: approved(day),
  }));
}

async function countQueues(db: Database) {
  // Awaits inside the literal run in the order written, so here too there is one query at a time.
  return {
    taskReviews: await waitingIn.taskReviews(db),
    withdrawals: await waitingIn.withdrawals(db),
    reports: await waitingIn.reports(db),
    appeals: await waitingIn.appeals(db),
    violationSubmissions: await waitingIn.violationSubmissions(db),
    identityVerifications: await waitingIn.identityVerifications(db),
    payoutBindings: await waitingIn.payoutBindings(db),
    tickets: await waitingIn.tickets(db),
  };
}
