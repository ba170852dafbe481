import { and, eq, isNull } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { type Task, tasks } from "../database/schema";

/** The tasks that their publisher has not removed. */
export const ownedBy = (publisherId: Id<"user">) =>
  and(eq(tasks.publisherId, publisherId), isNull(tasks.removedAt));

const selectOwn = (db: Database | Tx, id: Id<"task">, publisherId: Id<"user">) =>
  db
    .select()
    .from(tasks)
    .where(and(eq(tasks.id, id), ownedBy(publisherId)));

/** Somebody else's task answers as if it did not exist. */
export async function findOwnTask(db: Database | Tx, id: Id<"task">, publisherId: Id<"user">) {
  return found(await selectOwn(db, id, publisherId));
}

export async function lockOwnTask(tx: Tx, id: Id<"task">, publisherId: Id<"user">) {
  return found(await selectOwn(tx, id, publisherId).for("no key update"));
}

/** For the platform, whoever has published it. */
export async function lockAnyTask(tx: Tx, id: Id<"task">) {
  return found(await tx.select().from(tasks).where(eq(tasks.id, id)).for("no key update"));
}

function found([task]: Task[]): Task {
  if (!task) throw notFound("任务不存在");
  return task;
}

export function checkVersion({ version }: Task, expected: number) {
  if (version !== expected) throw new Refusal("VERSION_CONFLICT", "任务状态已变化，请刷新后重试");
}

/** Stores the next version of a locked task. */
export function changeTask(tx: Tx, task: Task, changes: Partial<Task>): Promise<Task> {
  return only(
    tx
      .update(tasks)
      .set({ ...changes, version: task.version + 1, updatedAt: clock.now() })
      .where(eq(tasks.id, task.id))
      .returning(),
  );
}
