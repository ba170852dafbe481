/*
 * Lets an administrator take a task down, see the takedowns with what their publishers answered,
 * and rule on such an answer. A ruling closes one statement, then moves the case on: approval
 * restores the task, a refused appeal upholds the takedown, and a refused remedy may leave the
 * publisher another try. Both changes lock the task before they look at its state, run in one
 * transaction and record the decision in it. The list first settles the takedowns whose time has
 * lapsed, then reads.
 */
import { and, asc, desc, eq, inArray, notInArray } from "drizzle-orm";
import type { FastifyRequest } from "fastify";
import { ListTaskViolations, RuleOnStatement, TakeTaskDown } from "../../contract/admin/tasks";
import type { Id } from "../../contract/common";
import { beijingTime } from "../../rules/china-time";
import { allows } from "../../rules/task-states";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { caseStatements, cases } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { restore, takeDown, uphold, upholdIfLapsed, upholdLapsedTakedowns } from "../publisher/takedown";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import { type Case, lockCase } from "../records/cases";
import { lockAnyTask } from "../tasks/own-task";
import { ownTaskReplies } from "../tasks/own-task-reply";
import { tellPublisher } from "../tasks/task-status";
import { statementsOn, violationReply } from "../tasks/violation-reply";

export const takedownRoutes: Routes = async (app) => {
  answer(app, TakeTaskDown, transact(takeTaskDown), { ...administrator, preHandler: dropServersPart });
  answer(app, ListTaskViolations, read(listViolations), administrator);
  answer(app, RuleOnStatement, transact(rule), administrator);
};

/**
 * Clients may send these two, but the server sets them itself. They go before the body is compared with that of an
 * earlier request: a repeated one names a later deadline.
 */
async function dropServersPart({ body }: FastifyRequest) {
  // `Object` turns a missing body into an empty object, on which the deletion does nothing;
  // `Reflect.deleteProperty` itself would throw on anything that is no object.
  for (const name of ["fundStatus", "appealDeadline"]) Reflect.deleteProperty(Object(body), name);
}

export async function takeTaskDown(tx: Tx, { user, params, body }: Asked<typeof TakeTaskDown>) {
  // The lock comes before the check of the state. Otherwise two requests could both find the task
  // fit to be taken down and both go on.
  const task = await lockAnyTask(tx, params.id);
  if (!allows(task, "take_down")) throw conflict("只有展示中、已暂停或待审核的任务可以违规下架");
  const { caseNo } = await takeDown(tx, task, body, user.id);
  await recordDecision(tx, user.id, {
    entityType: "task",
    entityId: task.id,
    decision: "take-down",
    from: task.status,
    to: "violated",
    reason: body.reason,
    detail: { taskId: task.id, caseNo, code: body.code },
  });
  return {};
}

/**
 * Shared by both parts of the list: 30 waiting cases leave room for 170 others, and 200 leave room
 * for none.
 */
const MOST_CASES = 200;

/** What waits for a ruling comes first, the oldest at the top; then the newest others. */
async function listViolations(db: Database, { origin }: Asked<typeof ListTaskViolations>) {
  // Has to run before the queries below, so that they read the cases as it leaves them.
  await upholdLapsedTakedowns(db);
  // Not awaited, so it is no list of ids but a subquery, built into both conditions below. A case
  // counts as waiting while at least one of its statements is pending.
  const answered = db
    .select({ id: caseStatements.caseId })
    .from(caseStatements)
    .where(eq(caseStatements.status, "pending"));
  const isTakedown = eq(cases.type, "task_violation");
  const isWaiting = and(isTakedown, inArray(cases.id, answered));
  const waiting = await db.select().from(cases).where(isWaiting).orderBy(asc(cases.id)).limit(MOST_CASES);
  const others = await db
    .select()
    .from(cases)
    .where(and(isTakedown, notInArray(cases.id, answered)))
    .orderBy(desc(cases.id))
    .limit(MOST_CASES - waiting.length);
  const takedowns = [...waiting, ...others];
  const statements = await statementsOn(db, takedowns);
  const taskIds = takedowns.flatMap(({ taskId }) => taskId ?? []);
  const tasks = await ownTaskReplies(db, taskIds, origin);
  // A takedown whose task has no reply is left out, also one without a task id. The list can
  // therefore be shorter than the number of cases read.
  const items = takedowns.flatMap((takedown) => {
    const task = tasks.find(({ id }) => id === takedown.taskId);
    if (!task) return [];
    const { case: shown, submissions } = violationReply(takedown, statements);
    const { id, category: code } = takedown;
    // `id` and `code` stand after the spread so that they win over fields of the same name in
    // `shown`. `id` is that of the case; the task's own is `taskId`.
    return { ...shown, id, code, submissions, taskId: task.id, title: task.title, task };
  });
  // Counted without the limit: with 230 cases waiting, the list holds at most 200 of them and this
  // says 230.
  return { items, waiting: await db.$count(cases, isWaiting) };
}

async function rule(tx: Tx, { user, params, body }: Asked<typeof RuleOnStatement>) {
  const { decision, resolution } = body;
  // Everything below relies on the locks taken here: the statement's status cannot be changed by
  // another ruling that takes them too.
  const { task, takedown, statement } = await lockStatement(tx, params.id);
  const status = decision === "approve" ? "approved" : "rejected";
  // The console repeats a decision whose reply was lost.
  if (statement.status === status && statement.resolution === resolution) return {};
  // Stands after the check for a repeated decision, which would otherwise be refused as well. The
  // same decision with another resolution is no repetition and ends here.
  if (statement.status !== "pending") throw await alreadyDecided(tx, "task_violation", takedown.id);

  // Has to come before the case is moved on: `openAnswers` counts the pending statements of the
  // case, and would otherwise count the one just refused and offer no way on.
  await tx
    .update(caseStatements)
    .set({ status, resolution, decidedAt: clock.now() })
    .where(eq(caseStatements.id, statement.id));
  const ruling = { resolution, actorId: user.id };
  if (decision === "approve") await restore(tx, task, takedown, ruling);
  else if (statement.type === "appeal") await uphold(tx, task, takedown, ruling);
  else if (!(await upholdIfLapsed(tx, task.id, ruling))) {
    // With a way on, the publisher gets a critical notice that names the deadline, and `news`
    // besides. Without one, `wayOn` is empty: it drops out of the sentence, the notice is a mere
    // warning and `news` is undefined.
    const wayOn = await openAnswers(tx, takedown);
    const severity = wayOn ? "critical" : "warning";
    const news = wayOn ? "整改未通过，请按时处理" : undefined;
    await tellPublisher(tx, task, severity, "整改未通过", `的整改未通过${wayOn}：${resolution}`, news);
  }
  await recordDecision(tx, user.id, {
    entityType: "task_violation",
    entityId: takedown.id,
    decision,
    from: statement.status,
    to: status,
    reason: resolution,
    detail: { taskId: task.id, statementId: statement.id, submissionType: statement.type },
  });
  return {};
}

/** What is left after a refused remedy. Where an appeal waits, that decides the case, even after the deadline. */
async function openAnswers(tx: Tx, { id, deadline }: Case): Promise<string> {
  // Statements of every type count here, so a second remedy that still waits also makes the answer
  // empty.
  const isWaiting = and(eq(caseStatements.caseId, id), eq(caseStatements.status, "pending"));
  if (!deadline || (await tx.$count(caseStatements, isWaiting)) > 0) return "";
  return `（可在${beijingTime(deadline)} 前再次整改或提交申诉）`;
}

/**
 * The first read takes no lock; it only finds which task and case to lock. The task is locked
 * before the case, and other code that needs both should keep this order, or two transactions may
 * wait for each other.
 */
async function lockStatement(tx: Tx, id: Id<"statement">) {
  const [found] = await tx
    .select({ caseId: cases.id, taskId: cases.taskId })
    .from(caseStatements)
    .innerJoin(cases, eq(cases.id, caseStatements.caseId))
    .where(and(eq(caseStatements.id, id), eq(cases.type, "task_violation")));
  // A statement on a case of another type gets the same refusal as one that does not exist.
  if (!found?.taskId) throw notFound("整改或申诉记录不存在");
  const task = await lockAnyTask(tx, found.taskId);
  const takedown = await lockCase(tx, "task_violation", found.caseId);
  // Read only now, under the locks: a colleague may have ruled on it while this request waited for
  // them.
  const statement = await only(tx.select().from(caseStatements).where(eq(caseStatements.id, id)));
  return { task, takedown, statement };
}
