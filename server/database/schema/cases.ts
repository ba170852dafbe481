import { sql } from "drizzle-orm";
import { index, integer, jsonb, pgSequence, pgTable, text, unique, uniqueIndex } from "drizzle-orm/pg-core";
import type { OrderDispute } from "../../../contract/disputes";
import type { ViolationCase } from "../../../contract/violations";
import { ofUser, users } from "./accounts";
import { at, choice, createdAt, id, list, primaryId, updatedAt, valueChecks, words } from "./columns";
import { applications, tasks } from "./tasks";

/** The first four are for reports and duplicate devices, then come those of order disputes and of takedowns. */
export type CaseStatus =
  "pending" | "resolved" | "rejected" | "closed" | OrderDispute["status"] | ViolationCase["status"];

/** The first three belong to takedowns, the others to order disputes. */
export type CaseDetail = Partial<Pick<ViolationCase, "penalty" | "canRectify" | "fundStatus">> & {
  decision?: "approve" | "reject";
  /** The ruling has approved the order, which did not go back to its publisher. */
  isPaid?: boolean;
};

/** The running part of the numbers of takedowns. */
export const caseNumbers = pgSequence("case_numbers", { maxValue: 99_999, cycle: true });

/** Somebody or something accused, evidence, statements and a ruling. */
export const cases = pgTable(
  "cases",
  {
    id: primaryId<"case">(),
    type: choice(["report", "order_dispute", "task_violation", "device"]),
    caseNo: text().unique(),
    status: text().$type<CaseStatus>().notNull(),
    /** The reporter, the appealing member, the publisher taken down or the user with the second-hand device. */
    userId: ofUser(),
    taskId: id<"task">().references(() => tasks.id),
    applicationId: id<"application">().references(() => applications.id),
    /** The reported record, the inviter wanted or the publisher of a disputed order. */
    targetId: id<"task" | "conversation" | "user">(),
    category: words(),
    reason: words(),
    evidence: list<string>(),
    detail: jsonb().$type<CaseDetail>().notNull().default({}),
    deadline: at(),
    resolution: words(),
    decidedBy: id<"user">().references(() => users.id),
    decidedAt: at(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("cases_one_open_dispute")
      .on(table.applicationId)
      .where(sql`${table.type} = 'order_dispute' and ${table.decidedAt} is null`),
    uniqueIndex("cases_one_open_violation")
      .on(table.taskId)
      .where(sql`${table.type} = 'task_violation' and ${table.decidedAt} is null`),
    uniqueIndex("cases_one_open_device")
      .on(table.userId)
      .where(sql`${table.type} = 'device' and ${table.decidedAt} is null`),
    index().on(table.type, table.status, table.id),
    index().on(table.userId, table.type),
    index().on(table.targetId, table.type),
    index().on(table.taskId),
    index().on(table.applicationId),
    index("cases_due").on(table.deadline).where(sql`${table.decidedAt} is null`),
  ],
);

export const caseStatements = pgTable(
  "case_statements",
  {
    id: primaryId<"statement">(),
    caseId: id<"case">()
      .notNull()
      .references(() => cases.id),
    type: choice(["argument", "remediation", "appeal"]),
    side: choice(["member", "publisher"]),
    turn: integer().notNull().default(1),
    text: text().notNull(),
    evidence: list<string>(),
    status: choice(["filed", "pending", "approved", "rejected"]).default("filed"),
    resolution: words(),
    decidedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    unique().on(table.caseId, table.type, table.side, table.turn),
    uniqueIndex("case_statements_one_pending")
      .on(table.caseId, table.type)
      .where(sql`${table.status} = 'pending'`),
  ],
);
