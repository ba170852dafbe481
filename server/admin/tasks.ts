/*
 * Gives administrators a directory of all tasks: a page of them by text and status, and a single
 * one with its money, sign-ups and history. The list settles in one query which tasks stand on the
 * page, then fetches these with their publishers, and counts the sign-ups of the whole page at
 * once. `taskFits` decides what a search text means; the general search builds on it too, so a
 * change there shows in both places.
 */
import { and, count, desc, eq, inArray, type SQL, sql } from "drizzle-orm";
import { union } from "drizzle-orm/pg-core";
import { type AdminTask, ListAllTasks, ReadAnyTask } from "../../contract/admin/tasks";
import type { Id } from "../../contract/common";
import { unusedFunds } from "../../rules/money";
import { isId } from "../base/ids";
import { notFound } from "../base/refusal";
import type { Database } from "../database/connection";
import { applications, tasks, users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { whoColumns } from "../records/users";
import { taskMatches } from "../tasks/hall-order";
import { ownTaskReply } from "../tasks/own-task-reply";
import { changesOf, latestEntries } from "./audit-timeline";
import { isOrderNo, newestPage } from "./list-parts";

/** Every task in every state, to look at. What is decided about one stands in the queues. */
export const taskDirectoryRoutes: Routes = async (app) => {
  answer(app, ListAllTasks, read(listTasks), administrator);
  answer(app, ReadAnyTask, read(readTask), administrator);
};

/**
 * Tries the narrowest meaning first: a task's id, then the number of an order, then free text. It
 * returns a bare condition on `tasks`, so the query that takes it has to read from that table.
 */
export function taskFits(text: string) {
  if (isId(text)) return sql`${tasks.id} = ${text}`;
  if (!isOrderNo(text)) return taskMatches(text);
  // An order number leads to the task its application belongs to. If no application has it, the
  // subquery is null, the comparison is not true and no task fits.
  return sql`${tasks.id} = (SELECT task_id FROM ${applications} WHERE order_no = ${text})`;
}

/** Six digits may also be a publisher's user number. Two queries, as in the search, so that each uses an index. */
function taskOrPublisherFits(db: Database, text: string) {
  // A text such as 048213 passes on to the union; 48213 or one with a letter is handled by
  // `taskFits` alone.
  if (!/^\d{6}$/.test(text)) return taskFits(text);
  const ids = (wanted: SQL | undefined) => db.select({ id: tasks.id }).from(tasks).where(wanted);
  const publisher = db.select({ id: users.id }).from(users).where(eq(users.publicId, text));
  // `union` removes duplicates, and the outer query reads each task once, even if it fits both
  // ways.
  return inArray(tasks.id, union(ids(taskFits(text)), ids(inArray(tasks.publisherId, publisher))));
}

async function listTasks(db: Database, { query: { q, status, ...paging } }: Asked<typeof ListAllTasks>) {
  // `and` skips what is undefined. Without a text and a status nothing is left of it, and every
  // task is wanted.
  const wanted = and(q ? taskOrPublisherFits(db, q) : undefined, status && eq(tasks.status, status));
  const { onPage, total } = await newestPage(db, tasks, wanted, paging);
  // `onPage` already confines the rows to the page, so no limit is set here. The order has to be
  // given again, as a condition carries none.
  const rows = await withPublishers(db).where(onPage).orderBy(desc(tasks.id));
  const counts = await countSignUps(
    db,
    rows.map(({ task }) => task.id),
  );
  const items = rows.map(({ task, publisher }): AdminTask => {
    // One entry per status: 3 pending and 2 in another state make 5 applications, 3 of them
    // pending. A task without sign-ups has no entry and gets 0 for both.
    const own = counts.filter(({ taskId }) => taskId === task.id);
    return {
      ...task,
      publisher,
      applicationCount: own.reduce((sum, { count }) => sum + count, 0),
      pendingApplicationCount: own.find(({ status }) => status === "pending")?.count ?? 0,
    };
  });
  return { items, total };
}

function withPublishers(db: Database) {
  return db
    .select({ task: tasks, publisher: whoColumns })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId));
}

/**
 * Grouping yields no row for a status that nobody is in, so callers must take a missing row as 0.
 */
function countSignUps(db: Database, taskIds: Id<"task">[]) {
  const { taskId, status } = applications;
  return db
    .select({ taskId, status, count: count() })
    .from(applications)
    .where(inArray(taskId, taskIds))
    .groupBy(taskId, status);
}

/**
 * Caps the sign-ups and the operations, each on its own. The counts by status still cover all
 * sign-ups.
 */
const RECENT = 20;

async function readTask(db: Database, { params: { id }, origin }: Asked<typeof ReadAnyTask>) {
  const [found] = await withPublishers(db).where(eq(tasks.id, id));
  if (!found) throw notFound("任务不存在");
  const { task, publisher } = found;
  const { status, createdAt, payoutCents } = applications;
  const signUps = await db
    .select({ member: whoColumns, status, createdAt, payoutCents })
    .from(applications)
    .innerJoin(users, eq(users.id, applications.memberId))
    .where(eq(applications.taskId, id))
    .orderBy(desc(createdAt))
    .limit(RECENT);
  const counts = await countSignUps(db, [id]);
  const entries = await latestEntries(db, changesOf("task_operation", "task", task.id), RECENT);
  // `applicationStats` is keyed by status, as in `{ pending: 3 }`, and lacks a status without
  // sign-ups. The task's columns are passed on whole, with only the date turned into text.
  return {
    task: { ...task, createdAt: task.createdAt.toISOString() },
    terms: await ownTaskReply(db, id, origin),
    funding: {
      rewardBudgetCents: task.rewardBudgetCents,
      remainingRewardCents: unusedFunds(task).rewardCents,
      serviceFeeCents: task.serviceFeeCents,
      publisherServiceFeeBps: task.feeBps,
    },
    publisher,
    applicationStats: Object.fromEntries(counts.map(({ status, count }) => [status, count])),
    recentApplications: signUps.map((row) => ({ ...row, registeredAt: row.createdAt.toISOString() })),
    operations: entries.map((entry) => ({ ...entry, operation: entry.action })),
  };
}
