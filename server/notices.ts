import { and, eq } from "drizzle-orm";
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
}

/** Tells a user of an event, in the event's own transaction. Only security notices cannot be switched off. */
export async function notifyUser(tx: Tx, userId: Id<"user">, { severity = "info", ...notice }: Notice) {
  const user = await tx.query.users.findFirst({
    columns: { preferences: true },
    where: eq(users.id, userId),
  });
  if (notice.type !== "security" && user?.preferences.inAppEnabled === false) return;
  await tx.insert(notices).values({ userId, channel: "user", severity, ...notice });
}

/** Tells every administrator, each with a read mark of their own. */
export async function notifyAdministrators(tx: Tx, { severity = "info", ...notice }: Notice) {
  const administrators = await tx
    .select({ id: users.id })
    .from(users)
    .where(and(eq(users.role, "admin"), eq(users.status, "active")));
  if (administrators.length === 0) return;
  await tx
    .insert(notices)
    .values(administrators.map(({ id }) => ({ userId: id, channel: "admin" as const, severity, ...notice })));
}
