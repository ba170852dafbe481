/*
 * Builds the replies about tasks that were taken down: the case itself and what was stated on it.
 * latestViolations reads the cases and all their statements in two queries, then violationReply
 * picks out the statements of each case.
 */
import { and, desc, eq, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Violation, ViolationSubmission } from "../../contract/violations";
import type { Database, Tx } from "../database/connection";
import { caseStatements, cases } from "../database/schema";
import type { Case } from "../records/cases";

type Statement = typeof caseStatements.$inferSelect;

/** The latest takedown, for those of the tasks that ever had one. */
export async function latestViolations(db: Database | Tx, taskIds: Id<"task">[]) {
  // DISTINCT ON keeps the first row of each task, so the order must begin with the task and then
  // put the highest case id first: of cases 7 and 12 on one task, 12 is kept.
  const takedowns = await db
    .selectDistinctOn([cases.taskId])
    .from(cases)
    .where(and(eq(cases.type, "task_violation"), inArray(cases.taskId, taskIds)))
    .orderBy(cases.taskId, desc(cases.id));
  const statements = await statementsOn(db, takedowns);
  return new Map(takedowns.map((takedown) => [takedown.taskId, violationReply(takedown, statements)]));
}

/** Newest first */
export async function statementsOn(db: Database | Tx, takedowns: Case[]): Promise<Statement[]> {
  // Without takedowns there is nothing to ask the database.
  if (takedowns.length === 0) return [];
  const ids = takedowns.map(({ id }) => id);
  return db
    .select()
    .from(caseStatements)
    .where(inArray(caseStatements.caseId, ids))
    .orderBy(desc(caseStatements.id));
}

export function violationReply(takedown: Case, statements: Statement[]): Violation {
  const own = statements.filter(({ caseId }) => caseId === takedown.id);
  const { penalty = "", canRectify = false, fundStatus = "platform_reviewing" } = takedown.detail;
  // Every status but these two is shown as open.
  const status = takedown.status === "restored" || takedown.status === "upheld" ? takedown.status : "open";
  // While a remediation is pending, canRectify is false, even if the case allows it and is open.
  const remediationWaits = own.some(({ type, status }) => type === "remediation" && status === "pending");
  return {
    case: {
      caseNo: takedown.caseNo ?? "",
      reason: takedown.reason,
      penalty,
      fundStatus,
      status,
      canRectify: canRectify && status === "open" && !remediationWaits,
      appealDeadline: (takedown.deadline ?? takedown.createdAt).toISOString(),
    },
    submissions: own.map(statementReply),
  };
}

/**
 * Every type but a remediation is reported as an appeal, and a filed statement as pending.
 */
export function statementReply({ id, type, status, text, resolution }: Statement): ViolationSubmission {
  return {
    id,
    submissionType: type === "remediation" ? type : "appeal",
    status: status === "filed" ? "pending" : status,
    statement: text,
    resolution,
  };
}
