/*
 * Shows the user who holds a membership or stock, and locks that user's holdings before an
 * adjustment.
 */
import { eq } from "drizzle-orm";
import type { Id } from "../../../contract/common";
import { conflict, notFound } from "../../base/refusal";
import type { Tx } from "../../database/connection";
import { users } from "../../database/schema";
import { lockMembership } from "../../holdings/memberships";
import { adminUserColumns, adminUserRef } from "../list-parts";

export const holderColumns = { user: adminUserColumns, userStatus: users.status };

interface Holder {
  user: Parameters<typeof adminUserRef>[0];
  userStatus: typeof users.$inferSelect.status;
}

/**
 * Every status but "active" is shown as "disabled", a deleted account included.
 */
export function holderReply({ user, userStatus }: Holder) {
  return {
    user: adminUserRef(user),
    userStatus: userStatus === "active" ? userStatus : ("disabled" as const),
  };
}

/** The membership's row is the lock of a user's stock too. */
export async function lockHolder(tx: Tx, userId: Id<"user">) {
  // An unknown or deleted user is refused before the lock is taken. The lock lasts until the
  // transaction ends, so the caller must make its change within the same `tx`.
  const [user] = await tx.select({ status: users.status }).from(users).where(eq(users.id, userId));
  if (!user) throw notFound("用户不存在");
  if (user.status === "deleted") throw conflict("该账号已注销，不能调整");
  return lockMembership(tx, userId);
}
