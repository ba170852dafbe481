import type { Id } from "../contract/common";
import type { Tx } from "./database/connection";
import { audit } from "./database/schema";

type Entry = typeof audit.$inferInsert;

/** Keeps what people and the clock decided. Never put a secret, a full phone number or an account into `detail`. */
export async function record(tx: Tx, ...entries: Entry[]) {
  await tx.insert(audit).values(entries);
}

/** A line of a task's operation log; without an actor it was the system. */
export function taskOperation(taskId: Id<"task">, action: string, text: string, actorId?: Id<"user">): Entry {
  return {
    source: "task_operation",
    action,
    entityType: "task",
    entityId: taskId,
    actorId: actorId ?? null,
    detail: { text },
  };
}

export function recordTaskOperation(tx: Tx, ...line: Parameters<typeof taskOperation>) {
  return record(tx, taskOperation(...line));
}
