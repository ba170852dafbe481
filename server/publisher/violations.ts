/*
 * Lets a publisher read the latest violation on their own task and answer it with a remediation or
 * an appeal. Reading and answering both look the task up by its id and the user's, then take that
 * task's latest violation. An answer is stored as a pending statement on the violation's case and
 * announced to the administrators in the same transaction, so a failure at either step leaves
 * neither behind.
 */
import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import {
  AppealViolation,
  ReadViolation,
  SendRemediation,
  type ViolationSubmission,
} from "../../contract/violations";
import { statementObstacle } from "../../rules/task-states";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { caseStatements, cases } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { notifyAdministrators, quoted } from "../records/notices";
import { findOwnTask, lockOwnTask } from "../tasks/own-task";
import { latestViolations, statementReply } from "../tasks/violation-reply";
import { ownDeadlinesFirst } from "./deadlines";

export const violationRoutes: Routes = async (app) => {
  answer(app, ReadViolation, read(readViolation), ownDeadlinesFirst);
  answer(app, SendRemediation, transact(fileStatement("remediation")), ownDeadlinesFirst);
  answer(app, AppealViolation, transact(fileStatement("appeal")), ownDeadlinesFirst);
};

async function readViolation(db: Database, { user, params }: Asked<typeof ReadViolation>) {
  const task = await findOwnTask(db, params.id, user.id);
  return latestViolation(db, task.id);
}

async function latestViolation(db: Database | Tx, taskId: Id<"task">) {
  const violation = (await latestViolations(db, [taskId])).get(taskId);
  if (!violation) throw notFound("该任务没有违规处置记录");
  return violation;
}

/**
 * Builds the handler for one kind of statement. The kinds differ only in the obstacle check, the
 * stored type and the notice's title.
 */
function fileStatement(type: ViolationSubmission["submissionType"]) {
  return async (tx: Tx, { user, params, body }: Asked<typeof SendRemediation>) => {
    // Locked before the status and the submissions are read, so that two statements sent together
    // cannot take the same turn.
    const task = await lockOwnTask(tx, params.id, user.id);
    if (task.status !== "violated") throw conflict("任务已不在违规下架状态");
    const violation = await latestViolation(tx, task.id);
    const obstacle = statementObstacle(violation, type, clock.now());
    if (obstacle) throw conflict(obstacle);
    const { id: caseId } = await only(tx.select().from(cases).where(eq(cases.caseNo, violation.case.caseNo)));
    // With two submissions already there, the new one gets turn 3.
    const turn = violation.submissions.length + 1;
    const statement = await only(
      tx
        .insert(caseStatements)
        .values({ caseId, type, side: "publisher", turn, text: body.statement, status: "pending" })
        .returning(),
    );
    // The notice's type is "appeal" for a remediation too; the title tells them apart.
    await notifyAdministrators(tx, {
      type: "appeal",
      title: type === "appeal" ? "违规申诉待复核" : "违规整改待复核",
      body: `${violation.case.caseNo} · 任务${quoted(task.title)}`,
      entityType: "task_violation",
      entityId: caseId,
    });
    return { submission: statementReply(statement) };
  };
}
