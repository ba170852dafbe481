import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { audit } from "../database/schema";

type Entry = typeof audit.$inferInsert;

/** Writes audit records. Never put a secret, a full phone number or an account into `detail`. */
export async function record(tx: Tx, ...entries: Entry[]) {
  await tx.insert(audit).values(entries);
}

interface Decision extends Pick<Entry, "entityType" | "entityId" | "detail" | "reason"> {
  decision: string;
  /** The record's status before and after. */
  from: string;
  to: string;
}

/** Audits an administrator's decision on a queued record. */
export function recordDecision(tx: Tx, actorId: Id<"user">, { decision, from, to, ...entry }: Decision) {
  const action = `${entry.entityType}-${decision}`;
  const change = { before: { status: from }, after: { status: to } };
  return record(tx, { source: "admin_action", action, actorId, ...entry, ...change });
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
