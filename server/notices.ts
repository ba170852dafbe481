import { and, eq, inArray } from "drizzle-orm";
import type { Id } from "../contract/common";
import type { MessageType, Severity } from "../contract/notifications";
import type { Tx } from "./database/connection";
import { notices, users } from "./database/schema";

interface Notice {
  type: MessageType;
  severity?: Severity;
  title: string;
  body: string;
  entityType?: string;
  entityId?: string;
  /** The reader loses something unless they act in time. */
  startsDeadline?: boolean;
  /** Event, record and time of what the clock causes: a second notice with it is not written. */
  key?: string;
}

/** Tells a user of an event, in the event's own transaction. Security and deadlines cannot be switched off. */
export function notifyUser(tx: Tx, userId: Id<"user">, notice: Notice) {
  return notifyUsers(tx, [{ userId, ...notice }]);
}

export async function notifyUsers(tx: Tx, events: (Notice & { userId: Id<"user"> })[]) {
  const ids = events.map(({ userId }) => userId);
  const readers = await tx
    .select({ id: users.id, preferences: users.preferences })
    .from(users)
    .where(inArray(users.id, ids));
  const silent = new Set(
    readers.filter((user) => user.preferences.inAppEnabled === false).map(({ id }) => id),
  );
  const wanted = events.filter(
    ({ userId, type, startsDeadline }) => type === "security" || startsDeadline || !silent.has(userId),
  );
  if (wanted.length === 0) return;
  await tx.insert(notices).values(wanted).onConflictDoNothing({ target: notices.key });
}

/** Tells every administrator, each with a read mark of their own. */
export async function notifyAdministrators(tx: Tx, notice: Omit<Notice, "key">) {
  const administrators = await tx
    .select({ id: users.id })
    .from(users)
    .where(and(eq(users.role, "admin"), eq(users.status, "active")));
  if (administrators.length === 0) return;
  await tx
    .insert(notices)
    .values(administrators.map(({ id }) => ({ userId: id, channel: "admin" as const, ...notice })));
}
