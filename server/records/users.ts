import { and, eq, ne, sql } from "drizzle-orm";
import type { Id, UserRef } from "../../contract/common";
import { notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { users } from "../database/schema";
import { avatarAddress } from "../http/picture-address";

/** The columns of a `Who`: user number and name. */
export const whoColumns = { publicId: users.publicId, displayName: users.displayName };

const isShutOut = eq(users.status, "disabled");

/** To others. The name and the picture for which somebody was shut out are gone until he is back. */
export const shownName = sql<string>`CASE WHEN ${isShutOut} THEN '用户' || ${users.publicId} ELSE ${users.displayName} END`;
export const shownAvatarId = sql<string | null>`CASE WHEN NOT ${isShutOut} THEN ${users.avatarId} END`;

/** What a user is to others. Select these columns, then pass the row to `userReference`. */
export const userReferenceColumns = {
  id: users.id,
  publicId: users.publicId,
  displayName: shownName,
  avatarId: shownAvatarId,
};

type Row = Omit<UserRef, "avatarUrl"> & { avatarId: string | null };

export function userReference({ id, publicId, displayName, avatarId }: Row, origin: string): UserRef {
  return { id, publicId, displayName, avatarUrl: avatarAddress(origin, avatarId) };
}

/**
 * Locks the user's row, which serialises all changes of identity and payout accounts. `update` also waits for
 * whatever is being stored for the user: his own writes, and records that name him.
 */
export function lockUser(tx: Tx, id: Id<"user">, strength: "no key update" | "update" = "no key update") {
  return only(tx.select().from(users).where(eq(users.id, id)).for(strength));
}

/** Another user by id, as long as the account exists. */
export async function findUser(db: Database | Tx, id: Id<"user">) {
  const [user] = await db
    .select()
    .from(users)
    .where(and(eq(users.id, id), ne(users.status, "deleted")));
  if (!user) throw notFound("用户不存在");
  return user;
}
