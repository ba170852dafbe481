import { and, asc, desc, eq, isNull, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import {
  ListExports,
  ListOwnTasks,
  ListSchedulePlans,
  ListTaskApplications,
  ListTaskOperations,
  ReadTaskSettings,
  type SchedulePlan,
  type TaskSettings,
} from "../../contract/publisher";
import { whoColumns } from "../account/user-reference";
import { answer, type Routes } from "../answer";
import { type Asked, limitOf } from "../asked";
import { clock } from "../clock";
import type { Database } from "../database/connection";
import { applications, audit, dataExports, schedulePlans, tasks, users } from "../database/schema";
import { notFound } from "../refusal";
import { deadlinesFirst } from "../tasks/deadlines";
import type { Task } from "../tasks/locks";
import { isoOrNull, ownTaskReply, taskColumns } from "../tasks/task-reply";
import { read } from "../transact";
import { submissionReplies } from "./submission-reply";

export const ownTaskRoutes: Routes = async (app) => {
  answer(app, ListOwnTasks, read(listTasks), deadlinesFirst);
  answer(app, ListTaskApplications, read(listApplications), deadlinesFirst);
  answer(app, ReadTaskSettings, read(readSettings));
  answer(app, ListTaskOperations, read(listOperations));
  answer(app, ListSchedulePlans, read(listPlans));
  answer(app, ListExports, read(listExports));
};

async function listTasks(db: Database, { user, query, origin }: Asked<typeof ListOwnTasks>) {
  const rows = await db
    .select(taskColumns)
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(and(eq(tasks.publisherId, user.id), isNull(tasks.removedAt)))
    // Ended ones last, so that the limit drops only those.
    .orderBy(sql`${tasks.status} = 'ended'`, desc(tasks.id))
    .limit(limitOf(query));
  return { items: rows.map((task) => ownTaskReply(task, origin)) };
}

async function listApplications(db: Database, { user, params, origin }: Asked<typeof ListTaskApplications>) {
  await readOwnTask(db, params.id, user.id);
  const rows = await db
    .select()
    .from(applications)
    .where(eq(applications.taskId, params.id))
    .orderBy(desc(applications.id));
  return { items: await submissionReplies(db, rows, origin) };
}

async function readSettings(db: Database, { user, params }: Asked<typeof ReadTaskSettings>) {
  return { settings: settingsReply(await readOwnTask(db, params.id, user.id)) };
}

function settingsReply({ settings, expiryPauseAt, recommendationUntil }: Task): TaskSettings {
  return {
    ...settings,
    expiryPauseAt: isoOrNull(expiryPauseAt),
    recommendationUntil: isoOrNull(recommendationUntil),
    autoReview: { enabled: false, rule: "evidence_count_gte_1", action: "manual" },
  };
}

async function listOperations(db: Database, { user, params, query }: Asked<typeof ListTaskOperations>) {
  await readOwnTask(db, params.id, user.id);
  const rows = await db
    .select({ entry: audit, actor: whoColumns })
    .from(audit)
    .leftJoin(users, eq(users.id, audit.actorId))
    .where(
      and(eq(audit.entityType, "task"), eq(audit.entityId, params.id), eq(audit.source, "task_operation")),
    )
    .orderBy(desc(audit.id))
    .limit(limitOf(query));
  return {
    items: rows.map(({ entry, actor }) => ({
      id: entry.id,
      operation: entry.action,
      detail: String(entry.detail.text ?? ""),
      actor,
      createdAt: entry.createdAt.toISOString(),
    })),
  };
}

async function listPlans(db: Database, { user, params }: Asked<typeof ListSchedulePlans>) {
  await readOwnTask(db, params.id, user.id);
  const rows = await db
    .select()
    .from(schedulePlans)
    .where(eq(schedulePlans.taskId, params.id))
    .orderBy(asc(schedulePlans.id));
  return { items: rows.map(planReply) };
}

function planReply(plan: typeof schedulePlans.$inferSelect): SchedulePlan {
  const { taskId, createdAt, ...rest } = plan;
  return {
    ...rest,
    startsAt: plan.startsAt.toISOString(),
    nextRunAt: plan.nextRunAt.toISOString(),
    endsAt: isoOrNull(plan.endsAt),
    intervalMinutes: plan.intervalMinutes as SchedulePlan["intervalMinutes"],
  };
}

async function listExports(db: Database, { user, query }: Asked<typeof ListExports>) {
  const rows = await db
    .select()
    .from(dataExports)
    .where(and(eq(dataExports.userId, user.id), eq(dataExports.type, "applications")))
    .orderBy(desc(dataExports.id))
    .limit(limitOf(query));
  const now = clock.now();
  return {
    items: rows.map(({ id, taskId, fileName, createdAt, rowCount, expiresAt }) => ({
      id,
      taskId: taskId as Id<"task">,
      fileName,
      createdAt: createdAt.toISOString(),
      rowCount,
      downloadable: expiresAt > now,
      expiresAt: expiresAt.toISOString(),
    })),
  };
}

/** Somebody else's task answers as if it did not exist. */
async function readOwnTask(db: Database, id: Id<"task">, userId: Id<"user">): Promise<Task> {
  const [task] = await db
    .select()
    .from(tasks)
    .where(and(eq(tasks.id, id), eq(tasks.publisherId, userId)));
  if (!task) throw notFound("任务不存在");
  return task;
}
