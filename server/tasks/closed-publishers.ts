import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { tasks, users } from "../database/schema";
import { inChunks } from "../database/sweep";
import { recordTaskOperation } from "../records/audit";
import { lockAnyTask } from "./own-task";
import { leaveOffer } from "./task-status";

/**
 * Nobody reviews the tasks of a suspended or banned publisher, so that they would pay whoever sends anything. Found
 * by a sweep, because a review or an appeal can also put a task on offer while its publisher is away. Once he is
 * back he opens them again himself.
 */
export async function pauseTasksOfClosedAccounts(db: Database) {
  const due = await db.select({ id: tasks.id }).from(tasks).innerJoin(users, isClosed).where(isActive);
  await inChunks(db, due, (tx, [id]) => id && pause(tx, id), 1);
}

const isClosed = and(eq(users.id, tasks.publisherId), eq(users.status, "disabled"));
const isActive = eq(tasks.status, "active");

async function pause(tx: Tx, id: Id<"task">) {
  const task = await lockAnyTask(tx, id);
  const stillDue = await tx
    .select({ id: tasks.id })
    .from(tasks)
    .innerJoin(users, isClosed)
    .where(and(isActive, eq(tasks.id, id)));
  if (stillDue.length === 0) return;
  await leaveOffer(tx, task, { status: "paused", pausedAt: clock.now() });
  await recordTaskOperation(tx, id, "task-pause", `${task.title} · 账号停用，自动暂停`);
}
