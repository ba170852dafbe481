import { and, eq, gt, inArray, isNull, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListTasks, ReadTask } from "../../contract/tasks";
import { chinaClock } from "../../rules/china-time";
import { hallScore } from "../../rules/hall";
import { anyone } from "../access";
import type { Routes } from "../app";
import type { Asked, SignedInUser, Visitor } from "../asked";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { applications, tasks, users } from "../database/schema";
import { notFound } from "../refusal";
import { read } from "../transact";
import { isoOrNull, ownTaskReply, taskColumns, taskReply } from "./task-reply";

export const taskListRoutes: Routes = async (app) => {
  app.get("/tasks", { schema: ListTasks, ...anyone }, read(listTasks));
  app.get("/tasks/:id", { schema: ReadTask }, read(readTask));
};

async function listTasks(db: Database, { user, query, origin }: Asked<typeof ListTasks, Visitor>) {
  const best = await bestOnOffer(db, Math.min(query.limit ?? 100, 100));
  if (best.length === 0) return { items: [] };
  const [rows, seesQrPictures] = await Promise.all([
    db
      .select(taskColumns)
      .from(tasks)
      .innerJoin(users, eq(users.id, tasks.publisherId))
      .where(inArray(tasks.id, best)),
    qrPictureRight(db, user),
  ]);
  const byId = new Map(rows.map((task) => [task.id, task]));
  return {
    items: best.flatMap((id) => {
      const task = byId.get(id);
      return task ? [taskReply(task, origin, seesQrPictures(task) ? "shown" : "hidden")] : [];
    }),
  };
}

/** Ranks all tasks on offer by their few ranking columns; only the best are then read whole. */
async function bestOnOffer(db: Database, limit: number) {
  const now = clock.now();
  const onOffer = await db
    .select({
      id: tasks.id,
      createdAt: tasks.createdAt,
      approvedAt: tasks.approvedAt,
      refreshedAt: tasks.refreshedAt,
      toppedUntil: tasks.toppedUntil,
      recommendationUntil: tasks.recommendationUntil,
      expeditedReview: tasks.quickReview,
    })
    .from(tasks)
    .where(isOnOffer(now));
  return onOffer
    .map(({ id, expeditedReview, createdAt, ...times }) => {
      const ranked = {
        expeditedReview,
        createdAt: createdAt.toISOString(),
        approvedAt: isoOrNull(times.approvedAt),
        refreshedAt: isoOrNull(times.refreshedAt),
        toppedUntil: isoOrNull(times.toppedUntil),
        recommendationUntil: isoOrNull(times.recommendationUntil),
      };
      return { id, score: hallScore(ranked, now.getTime()) };
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .map(({ id }) => id);
}

/** Open for sign-up. */
export function isOnOffer(now: Date) {
  return and(eq(tasks.status, "active"), gt(tasks.availableSlots, 0), isDisplayedAt(now));
}

/** Publishers may show a task at certain hours only, which may run past midnight. */
export function isDisplayedAt(now: Date) {
  const time = sql`${chinaClock(now)}::time`;
  const { displayFrom: from, displayTo: to } = tasks;
  return or(
    isNull(from),
    sql`CASE WHEN ${from} <= ${to} THEN ${time} >= ${from} AND ${time} < ${to} ELSE ${time} >= ${from} OR ${time} < ${to} END`,
  );
}

async function readTask(db: Database, { user, params, origin }: Asked<typeof ReadTask>) {
  const { task, mayKnowAll } = await findTask(db, user, params.id);
  if (task.publisherId === user.id) return { task: ownTaskReply(task, origin) };
  return { task: taskReply(task, origin, mayKnowAll ? "shown" : "hidden") };
}

/** A task that the user may know of: one that is or was on offer, an own one, one signed up for. */
export async function findTask(db: Database | Tx, user: SignedInUser, id: Id<"task">) {
  const [task] = await db
    .select(taskColumns)
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(eq(tasks.id, id));
  if (!task) throw notFound("任务不存在");
  const mayKnowAll = (await qrPictureRight(db, user))(task);
  if (!mayKnowAll && !["active", "paused", "ended"].includes(task.status)) throw notFound("任务不存在");
  return { task, mayKnowAll };
}

/** Who may see a task's QR pictures: its publisher, members who are signed up, and administrators. */
export async function qrPictureRight(db: Database | Tx, user: Visitor) {
  if (!user) return () => false;
  if (user.role === "admin") return () => true;
  const signedUp = await db
    .selectDistinct({ taskId: applications.taskId })
    .from(applications)
    .where(and(eq(applications.memberId, user.id), inArray(applications.status, [...liveStatuses])));
  const taskIds = new Set(signedUp.map(({ taskId }) => taskId));
  return (task: { id: (typeof signedUp)[number]["taskId"]; publisherId: string }) =>
    task.publisherId === user.id || taskIds.has(task.id);
}

/** A sign-up that runs or was paid. */
export const liveStatuses = ["doing", "pending", "approved", "member_rejected", "appealed"] as const;
