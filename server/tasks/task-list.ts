import { and, desc, eq, gt, inArray, isNull, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListTasks, ReadTask } from "../../contract/tasks";
import { openStatuses } from "../../rules/applications";
import { chinaClock } from "../../rules/china-time";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import { type Asked, limitOf, type SignedInUser, type Visitor } from "../asked";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { applications, tasks, users } from "../database/schema";
import { ownTaskReply } from "../publisher/own-task-reply";
import { notFound } from "../refusal";
import { read } from "../transact";
import { deadlinesFirst } from "./deadlines";
import { taskColumns, taskReply } from "./task-reply";

export const taskListRoutes: Routes = async (app) => {
  answer(app, ListTasks, read(listTasks), { ...anyone, ...deadlinesFirst });
  answer(app, ReadTask, read(readTask), deadlinesFirst);
};

async function listTasks(db: Database, { user, query, origin }: Asked<typeof ListTasks, Visitor>) {
  const now = clock.now();
  const rows = await db
    .select({ ...taskColumns, seesQrPictures: seesQrPictures(user) })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(isOnOffer(now))
    .orderBy(desc(hallScore(now)), desc(newSince), desc(tasks.id))
    .limit(limitOf(query));
  return { items: rows.map((task) => taskReply(task, origin, task.seesQrPictures ? "shown" : "hidden")) };
}

/** From when a task counts as new. */
const newSince = sql`coalesce(${tasks.refreshedAt}, ${tasks.approvedAt}, ${tasks.createdAt})`;

/** The score of `rules/hall.ts`, worked out where the tasks lie: of thousands only the best leave the database. */
function hallScore(now: Date) {
  const at = sql`${now}::timestamptz`;
  return sql`CASE WHEN ${tasks.toppedUntil} > ${at} THEN 1000000 ELSE 0 END
    + CASE WHEN ${tasks.recommendationUntil} > ${at} THEN 1000000 ELSE 100000 END
    + (1000 - least(999, greatest(0, extract(epoch FROM ${at} - ${newSince}) / 60))) * 10
    + CASE WHEN ${tasks.quickReview} THEN 250 ELSE 0 END`;
}

/** Open for sign-up. */
export function isOnOffer(now: Date) {
  return and(eq(tasks.status, "active"), gt(tasks.availableSlots, 0), isDisplayedAt(now));
}

/** Publishers may show a task at certain hours only, which may run past midnight. The last minute counts. */
export function isDisplayedAt(now: Date) {
  const time = sql`${chinaClock(now)}::time`;
  const { displayFrom: from, displayTo: to } = tasks;
  return or(
    isNull(from),
    sql`CASE WHEN ${from} <= ${to} THEN ${time} BETWEEN ${from} AND ${to} ELSE ${time} >= ${from} OR ${time} <= ${to} END`,
  );
}

async function readTask(db: Database, { user, params, origin }: Asked<typeof ReadTask>) {
  const task = await findTask(db, user, params.id);
  if (task.publisherId === user.id) return { task: await ownTaskReply(db, task.id, origin) };
  return { task: taskReply(task, origin, task.seesQrPictures ? "shown" : "hidden") };
}

/** A task that the user may know of: one that is or was on offer, an own one, one signed up for. */
export async function findTask(db: Database | Tx, user: SignedInUser, id: Id<"task">) {
  const [task] = await db
    .select({ ...taskColumns, seesQrPictures: seesQrPictures(user) })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(eq(tasks.id, id));
  // A rejected task can be ended too, and the platform has never let anybody see that.
  const isPublic = task?.approvedAt && ["active", "paused", "ended"].includes(task.status);
  if (!isPublic && !task?.seesQrPictures) throw notFound("任务不存在");
  return task;
}

/** Column of a task query. QR pictures are for its publisher, members who are signed up, and administrators. */
export function seesQrPictures(user: Visitor) {
  if (!user || user.role === "admin") return sql<boolean>`${user !== null}::boolean`;
  const ownSignUp = and(
    eq(applications.taskId, tasks.id),
    eq(applications.memberId, user.id),
    inArray(applications.status, [...liveStatuses]),
  );
  return sql<boolean>`(${tasks.publisherId} = ${user.id} OR EXISTS (SELECT FROM ${applications} WHERE ${ownSignUp}))`;
}

/** A sign-up that runs or was paid. */
export const liveStatuses = [...openStatuses, "approved"] as const;
