/*
 * Counts, for each queue, what an administrator still has to decide. Each entry of `waitingIn`
 * takes the database and runs its count only when called, so a caller pays just for the queues it
 * asks about. Two helpers build such entries from the type of a case: one counts cases in a given
 * status, the other pending statements.
 */
import { and, desc, eq, inArray, ne, sql } from "drizzle-orm";
import type { Database } from "../database/connection";
import {
  caseStatements,
  cases,
  identityChecks,
  messages,
  payoutBindings,
  tasks,
  tickets,
  withdrawals,
} from "../database/schema";
import type { Case } from "../records/cases";

const casesIn = (type: Case["type"], status: Case["status"]) => (db: Database) =>
  db.$count(cases, and(eq(cases.type, type), eq(cases.status, status)));

/**
 * Counts statements, not cases: two pending ones on the same case add 2.
 */
const statementsOn = (type: Case["type"]) => (db: Database) =>
  db.$count(
    caseStatements,
    and(
      eq(caseStatements.status, "pending"),
      inArray(caseStatements.caseId, db.select({ id: cases.id }).from(cases).where(eq(cases.type, type))),
    ),
  );

/** Counts what waits for an administrator's decision: a list shows only so many. */
export const waitingIn = {
  taskReviews: (db: Database) => db.$count(tasks, eq(tasks.status, "platform_review")),
  withdrawals: (db: Database) => db.$count(withdrawals, eq(withdrawals.status, "pending")),
  reports: casesIn("report", "pending"),
  // Two sources make one queue: 4 order disputes in service review and 2 pending statements on
  // device cases give 6.
  appeals: async (db: Database) =>
    (await casesIn("order_dispute", "service_review")(db)) + (await statementsOn("device")(db)),
  violationSubmissions: statementsOn("task_violation"),
  identityVerifications: (db: Database) => db.$count(identityChecks, eq(identityChecks.status, "pending")),
  payoutBindings: (db: Database) => db.$count(payoutBindings, eq(payoutBindings.status, "pending")),
  /** Those whose user has spoken last */
  tickets(db: Database) {
    // Refers to `tickets.id` of the outer query, so it runs for each ticket. Internal notes are
    // skipped: a colleague's note after the user's message does not make the ticket answered.
    const lastSaid = db
      .select({ type: messages.type })
      .from(messages)
      .where(and(eq(messages.threadId, tickets.id), ne(messages.type, "internal_note")))
      .orderBy(desc(messages.id))
      .limit(1);
    // `sql` sets the query in as a single value. A ticket without messages yields null there and
    // is not counted.
    const isUnanswered = eq(sql`${lastSaid}`, "user_message");
    return db.$count(tickets, and(inArray(tickets.status, ["open", "in_progress"]), isUnanswered));
  },
};
