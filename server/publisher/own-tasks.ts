/*
 * Lists a publisher's own tasks page by page, with counts over all of them beside the page. A rank
 * chosen by the status filter sorts the tasks, and their ids, newest first, settle ties. The same
 * rank expression is selected, sorted by and compared with the cursor, so a change to one use
 * without the others would skip or repeat tasks between pages. The page query finds only ids and
 * ranks, and the full replies are then built for the ids that remain.
 */
import { and, asc, count, desc, eq, exists, or, type SQL, sql, sum } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListOwnTasks } from "../../contract/publisher";
import type { TaskStatus } from "../../contract/tasks";
import type { Database } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { applications, cases, taskNumber, tasks } from "../database/schema";
import { contains } from "../database/search";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";
import { ownedBy } from "../tasks/own-task";
import { openCounts, ownTaskReplies, withApproved } from "../tasks/own-task-reply";
import { ownDeadlinesFirst } from "./deadlines";

export const ownTaskRoutes: Routes = async (app) => {
  answer(app, ListOwnTasks, read(listTasks), ownDeadlinesFirst);
};

async function listTasks(db: Database, { user, query, origin }: Asked<typeof ListOwnTasks>) {
  const { status, search, before } = query;
  const limit = limitOf(query);
  // A cursor holds a rank, whose meaning depends on this choice, so it is valid only for a list
  // with the same kind of filter.
  const rank = status === "active" || status === "paused" ? urgency(db) : stage;
  // One row more than the page holds is read, which lets cutPage tell whether another page
  // follows. Filters that were not sent are undefined and drop out of the condition.
  const [rows, counts] = await Promise.all([
    db
      .select({ id: tasks.id, rank })
      .from(tasks)
      .where(
        and(
          ownedBy(user.id),
          status && eq(tasks.status, status),
          search ? matches(db, search) : undefined,
          before ? comesAfter(rank, before) : undefined,
        ),
      )
      .orderBy(asc(rank), desc(tasks.id))
      .limit(limit + 1),
    countAll(db, user.id),
  ]);
  const page = cutPage(rows, limit, ({ rank, id }) => [rank, id]);
  const ids = page.rows.map(({ id }) => id);
  return { items: await ownTaskReplies(db, ids, origin), nextBefore: page.nextBefore, ...counts };
}

/** Drafts last: however many a form leaves behind, they push no running task off the first page. */
const stage = sql<number>`CASE ${tasks.status} WHEN 'draft' THEN 2 WHEN 'ended' THEN 1 ELSE 0 END`;

/** Among running tasks those come first that want something of their publisher: more slots, or a review. */
function urgency(db: Database) {
  // Refers to the task of the outer query, so it is evaluated for each task and does not run on
  // its own.
  const waiting = db
    .select({ id: applications.id })
    .from(applications)
    .where(and(eq(applications.taskId, tasks.id), eq(applications.status, "pending")));
  // The first match wins: a task without free slots ranks 0 even if submissions wait for review as
  // well.
  return sql<number>`CASE WHEN ${tasks.availableSlots} = 0 THEN 0 WHEN ${exists(waiting)} THEN 1 ELSE 2 END`;
}

function comesAfter(rank: SQL, before: string) {
  const last = keysBefore(before, "rank");
  // Ranks rise while ids fall, so one plain comparison of the pair would not do. After rank 1 and
  // some id come the tasks of rank 1 with a smaller id, then those of rank 2. The outer brackets
  // keep the OR together when other conditions are joined to it.
  return sql`(${rank} > ${last.rank}::bigint OR ${rank} = ${last.rank}::bigint AND ${tasks.id} < ${last.id})`;
}

function matches(db: Database, search: string) {
  // Lets a task be found by the number or reason of a violation case against it. Cases of other
  // types are not searched.
  const takedown = db
    .select({ id: cases.id })
    .from(cases)
    .where(
      and(
        eq(cases.taskId, tasks.id),
        eq(cases.type, "task_violation"),
        or(contains(cases.caseNo, search), contains(cases.reason, search)),
      ),
    );
  // One matching field is enough. A task without a private note gives null there, which does not
  // stop the other fields from matching.
  return or(
    contains(tasks.title, search),
    contains(tasks.bountyName, search),
    contains(tasks.category, search),
    contains(sql`${tasks.settings} ->> 'privateNote'`, search),
    contains(taskNumber(tasks), search),
    exists(takedown),
  );
}

async function countAll(db: Database, publisherId: Id<"user">) {
  // The open counts depend on the publisher alone and not on the status, so each group repeats the
  // same figures.
  const rows = await db
    .select({
      status: tasks.status,
      tasks: count(),
      approved: sum(tasks.completedCount).mapWith(Number),
      open: openCounts(eq(applications.publisherId, publisherId)),
    })
    .from(tasks)
    .where(ownedBy(publisherId))
    .groupBy(tasks.status);
  // Grouping returns no row for a status without tasks, so each one starts at 0.
  const taskCounts: Record<TaskStatus, number> = {
    draft: 0,
    platform_review: 0,
    rejected: 0,
    active: 0,
    paused: 0,
    ended: 0,
    violated: 0,
  };
  for (const row of rows) taskCounts[row.status] = row.tasks;
  const approved = rows.reduce((total, row) => total + row.approved, 0);
  // Any row would do for the open counts, so the first is taken. A publisher without tasks has no
  // rows, and null is passed on instead.
  return { taskCounts, applicationCounts: withApproved(rows[0]?.open ?? null, approved) };
}
