/*
 * Gives a publisher the totals over his tasks, a page of figures per task and the latest
 * operations written to the audit log. The figures come from one query over his tasks, joined to a
 * grouped count of the running sign-ups, and are then summed in memory. Log lines are read in two
 * steps: lastLines builds a query for the newest ids about one entity, and readLog loads the
 * entries behind whatever id query it is handed. The dashboard and the list of a single task's
 * operations share that second step.
 */
import { and, between, desc, eq, inArray, type SQL, type SQLWrapper, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListTaskOperations, ReadPublisherFigures, type TaskOperation } from "../../contract/publisher";
import { openStatuses } from "../../rules/applications";
import { unusedFunds, usedFeeCents } from "../../rules/money";
import type { Database } from "../database/connection";
import { cutPage } from "../database/pages";
import { applications, audit, tasks, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";
import { whoColumns } from "../records/users";
import { findOwnTask, ownedBy } from "../tasks/own-task";
import { hiddenUntil } from "../tasks/own-task-reply";
import { ownDeadlinesFirst } from "./deadlines";

export const figureRoutes: Routes = async (app) => {
  answer(app, ReadPublisherFigures, read(readFigures), ownDeadlinesFirst);
  answer(app, ListTaskOperations, read(listOperations));
};

const TASKS_A_PAGE = 100;
const LAST_OPERATIONS = 20;

/**
 * The cursor touches only the task list: totals and operations are computed in full on each
 * request, so they do not depend on the page asked for.
 */
async function readFigures(db: Database, { user, query: { before } }: Asked<typeof ReadPublisherFigures>) {
  const [all, operations] = await Promise.all([figuresByTask(db, user.id), lastOperations(db, user.id)]);
  const total = (of: (task: (typeof all)[number]) => number) => all.reduce((sum, task) => sum + of(task), 0);
  // Tasks in other statuses add 0 to refundableCents, whatever unusedFunds would make of their
  // budget.
  const refundable = ["platform_review", "active", "paused"];
  // Rows arrive with the highest id first, so the next page is what lies below the cursor. Without
  // a cursor the whole list stays.
  const rest = all.filter(({ id }) => !before || id < before);
  const { rows, nextBefore } = cutPage(rest, TASKS_A_PAGE, ({ id }) => [id]);
  return {
    totals: {
      signUpCount: total((task) => task.signUpCount),
      submissionCount: total((task) => task.submissionCount),
      approvedCount: total((task) => task.approvedCount),
      autoApprovedCount: total((task) => task.autoApprovedCount),
      refundableCents: total((task) => (refundable.includes(task.status) ? unusedFunds(task).totalCents : 0)),
      settledCents: total((task) => task.usedRewardCents + usedFeeCents(task)),
    },
    tasks: rows.map((task) => ({ ...task, ...hiddenUntil(task) })),
    nextBefore,
    operations,
  };
}

/** The task's own columns count the sign-ups that are over, so only the running ones are read. */
function figuresByTask(db: Database, publisherId: Id<"user">) {
  // One row per task that has running sign-ups. Adding up the revisions counts submissions: two
  // orders at revision 1 and one at 0 make 2.
  const running = db
    .select({
      taskId: applications.taskId,
      signUps: sql`count(*)`.as("sign_ups"),
      submissions: sql`sum(${applications.revision})`.as("submissions"),
    })
    .from(applications)
    .where(and(eq(applications.publisherId, publisherId), inArray(applications.status, [...openStatuses])))
    .groupBy(applications.taskId)
    .as("running");
  // A left join keeps tasks with no running sign-up, and coalesce turns their missing counts into
  // 0, since adding null would make the whole sum null. Two completed, none closed and two running
  // give a signUpCount of 4.
  return db
    .select({
      id: tasks.id,
      title: tasks.title,
      status: tasks.status,
      displayFrom: tasks.displayFrom,
      displayTo: tasks.displayTo,
      viewCount: tasks.viewCount,
      signUpCount: sql<number>`${tasks.completedCount} + ${tasks.closedCount} + coalesce(${running.signUps}, 0)`,
      submissionCount: sql<number>`${tasks.pastSubmissionCount} + coalesce(${running.submissions}, 0)`,
      approvedCount: tasks.completedCount,
      autoApprovedCount: tasks.autoApprovedCount,
      rewardBudgetCents: tasks.rewardBudgetCents,
      serviceFeeCents: tasks.serviceFeeCents,
      usedRewardCents: tasks.usedRewardCents,
      refundedCents: tasks.refundedCents,
    })
    .from(tasks)
    .leftJoin(running, eq(running.taskId, tasks.id))
    .where(ownedBy(publisherId))
    .orderBy(desc(tasks.id));
}

/** Reads the newest lines of each task, and those of no task, from the index, and keeps the newest of them all. */
function lastOperations(db: Database, publisherId: Id<"user">) {
  // Twenty lines per task are enough: a task's 21st line already has 20 newer ones before it and
  // cannot be among the newest 20 overall. The id is cast to text because it is compared with
  // entityId, which also holds publisher ids.
  const ofTask = lastLines(db, "task", sql`${tasks.id}::text`, LAST_OPERATIONS).as("of_task");
  // Not awaited: it goes into readLog as a subquery. The order and limit after unionAll apply to
  // the combined ids, not to the publisher's half alone.
  const ids = db
    .select({ id: ofTask.id })
    .from(tasks)
    .crossJoinLateral(ofTask)
    .where(ownedBy(publisherId))
    .unionAll(lastLines(db, "publisher", publisherId, LAST_OPERATIONS))
    .orderBy(desc(sql`id`))
    .limit(LAST_OPERATIONS);
  return readLog(db, publisherId, ids);
}

async function listOperations(db: Database, { user, params, query }: Asked<typeof ListTaskOperations>) {
  // Goes first because the log query below filters by the task's id and not by its owner.
  const task = await findOwnTask(db, params.id, user.id);
  return { items: await readLog(db, user.id, lastLines(db, "task", task.id, limitOf(query))) };
}

/**
 * Asked for as a range, so that only the task's own index gives the order. With "=" the planner may read the whole
 * history backwards instead, once a few tasks have written most of it.
 */
function lastLines(db: Database, about: "task" | "publisher", itsId: string | SQL, limit: number) {
  const { entityType, entityId, source, id } = audit;
  // Both bounds are the same id, so sorting by entityId changes nothing in the result and id alone
  // decides which lines are newest.
  return db
    .select({ id })
    .from(audit)
    .where(and(eq(entityType, about), between(entityId, itsId, itsId), eq(source, "task_operation")))
    .orderBy(desc(entityId), desc(id))
    .limit(limit);
}

/** The publisher is named, but never the administrator who refused his task. */
async function readLog(db: Database, publisherId: Id<"user">, ids: SQLWrapper): Promise<TaskOperation[]> {
  // The publisher's id stands in the join condition, not in the where clause: a line by another
  // actor stays in the list with a null actor instead of dropping out. The order is repeated
  // because an IN subquery passes none on.
  const rows = await db
    .select({ entry: audit, actor: whoColumns })
    .from(audit)
    .leftJoin(users, and(eq(users.id, audit.actorId), eq(users.id, publisherId)))
    .where(inArray(audit.id, ids))
    .orderBy(desc(audit.id));
  // A line about the publisher himself gets an empty taskId, and an entry without a text gets an
  // empty detail.
  return rows.map(({ entry, actor }) => ({
    id: entry.id,
    taskId: entry.entityType === "task" ? entry.entityId : "",
    operation: entry.action,
    detail: String(entry.detail.text ?? ""),
    actor,
    createdAt: entry.createdAt.toISOString(),
  }));
}
