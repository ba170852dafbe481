import { and, eq, ne, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import { marks } from "../database/schema";
import { lockUser } from "./users";

type Mark = typeof marks.$inferSelect;

/** Sets a mark (favourite, block, follow, like…) on a task, a user or a post. Set again, it moves to the front. */
export async function mark(
  tx: Tx,
  userId: Id<"user">,
  type: Mark["type"],
  targetId: Mark["targetId"],
  values: Partial<Pick<Mark, "detail" | "barredAt">> = {},
) {
  const latest = { ...values, updatedAt: clock.now() };
  await tx
    .insert(marks)
    .values({ userId, type, targetId, ...latest })
    .onConflictDoUpdate({ target: [marks.userId, marks.type, marks.targetId], set: latest });
}

/** Since when a publisher has barred a member */
export const barredAt = sql`coalesce(${marks.barredAt}, ${marks.updatedAt})`.mapWith(marks.updatedAt);

export const MOST_MARKS = 1000;

/** Caps the marks whose list is not paged. An existing mark may always be set again. */
export async function hasRoomFor(
  tx: Tx,
  userId: Id<"user">,
  type: Mark["type"],
  targetId: Mark["targetId"],
  among?: SQL,
) {
  await lockUser(tx, userId);
  const others = and(markedBy(userId, type), ne(marks.targetId, targetId), among);
  return (await tx.$count(marks, others)) < MOST_MARKS;
}

/** False when there was no such mark. */
export async function unmark(tx: Tx, userId: Id<"user">, type: Mark["type"], targetId: Mark["targetId"]) {
  const { rowCount } = await tx
    .delete(marks)
    .where(and(markedBy(userId, type), eq(marks.targetId, targetId)));
  return Boolean(rowCount);
}

export function markedBy(userId: Id<"user">, type: Mark["type"]) {
  return and(eq(marks.userId, userId), eq(marks.type, type));
}
