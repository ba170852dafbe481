import { and, eq, inArray, or, sql } from "drizzle-orm";
import type { ServerTask } from "../../contract/tasks";
import { openStatuses } from "../../rules/applications";
import { startOfChinaDay } from "../../rules/china-time";
import { clock } from "../base/clock";
import { type Database, prepared } from "../database/connection";
import { applications, tasks, users } from "../database/schema";
import type { Visitor } from "../http/asked";
import { slotsOnOffer } from "./on-offer";
import { type TaskRow, taskColumns, taskReply } from "./task-reply";

/** A sign-up that runs or was paid. */
export const liveStatuses = [...openStatuses, "approved"] as const;

/** Tasks for those who look for work: one that takes no sign-up now has no slots to them. */
export function selectTasks(db: Database, now = clock.now()) {
  return db
    .select({ ...taskColumns, availableSlots: slotsOnOffer(now) })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId));
}

/** A task as everybody sees it, beside its row */
export interface PublicTask {
  row: TaskRow;
  reply: ServerTask;
}

export function publicTask(row: TaskRow, origin: string): PublicTask {
  return { row, reply: taskReply(row, origin, "hidden") };
}

export async function viewedTasks(
  db: Database,
  rows: TaskRow[],
  user: Visitor,
  origin: string,
): Promise<ServerTask[]> {
  const viewed = await forViewer(
    db,
    rows.map((row) => publicTask(row, origin)),
    user,
    origin,
  );
  return viewed.map(({ reply, viewerDone }) => ({ ...reply, ...(viewerDone && { viewerDone }) }));
}

/**
 * Adds what a viewer has done of each task, and the QR pictures: they are for its publisher, members who are
 * signed up, and administrators.
 */
export async function forViewer(
  db: Database,
  list: PublicTask[],
  user: Visitor,
  origin: string,
): Promise<{ reply: ServerTask; viewerDone?: ServerTask["viewerDone"] }[]> {
  if (!user || list.length === 0) return list;
  const own = await signUpsAmong(db).execute({
    memberId: user.id,
    taskIds: list.map(({ row }) => row.id),
    projectKeys: list.map(({ row }) => row.projectKey),
    today: startOfChinaDay(clock.now()),
  });
  const doneProjects = new Set(own.filter(({ total }) => total > 0).map(({ projectKey }) => projectKey));
  return list.map(({ row, reply }) => {
    // Several rows if the task's project has been renamed: sign-ups are counted by project name.
    const signUps = own.filter(({ taskId }) => taskId === row.id);
    const sum = (figure: "total" | "today") => signUps.reduce((sum, counts) => sum + counts[figure], 0);
    const seesQrPictures = signUps.length > 0 || row.publisherId === user.id || user.role === "admin";
    return {
      reply: seesQrPictures ? taskReply(row, origin, "shown") : reply,
      viewerDone: { total: sum("total"), today: sum("today"), sameProject: doneProjects.has(row.projectKey) },
    };
  });
}

const signUpsAmong = prepared((db) => {
  const { memberId, taskId, projectKey, status, createdAt } = applications;
  const isPaid = sql`${status} = 'approved'`;
  return db
    .select({
      taskId,
      projectKey,
      total: sql<number>`(count(*) FILTER (WHERE ${isPaid}))::int`,
      today: sql<number>`(count(*) FILTER (WHERE ${isPaid} AND ${createdAt} >= ${sql.placeholder("today")}))::int`,
    })
    .from(applications)
    .where(
      and(
        eq(memberId, sql.placeholder("memberId")),
        or(
          sql`${taskId} = ANY(${sql.placeholder("taskIds")}) AND ${inArray(status, [...liveStatuses])}`,
          sql`${projectKey} = ANY(${sql.placeholder("projectKeys")}) AND ${isPaid}`,
        ),
      ),
    )
    .groupBy(taskId, projectKey)
    .prepare("sign_ups_among");
});
