import type { Id } from "../contract/common";
import type { Tx } from "./database/connection";
import { audit } from "./database/schema";

/** Keeps what people and the clock decided. Never put a secret, a full phone number or an account into `detail`. */
export async function record(tx: Tx, entry: typeof audit.$inferInsert) {
  await tx.insert(audit).values(entry);
}

/** A line of a task's operation log; without an actor it was the system. */
export function recordTaskOperation(
  tx: Tx,
  taskId: Id<"task">,
  action: string,
  text: string,
  actorId?: Id<"user">,
) {
  return record(tx, {
    source: "task_operation",
    action,
    entityType: "task",
    entityId: taskId,
    actorId: actorId ?? null,
    detail: { text },
  });
}
