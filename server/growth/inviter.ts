import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { InviteRelation } from "../../contract/invites";
import { clock } from "../clock";
import { only, type Tx } from "../database/connection";
import { inviteRelations, users } from "../database/schema";
import { isDuplicateDevice, openDeviceCase } from "./duplicate-devices";
import { updateEligibility } from "./eligibility";

type User = Pick<typeof users.$inferSelect, "id" | "deviceId">;

export async function findInviter(tx: Tx, publicId: string): Promise<User | undefined> {
  const [inviter] = await tx
    .select()
    .from(users)
    .where(and(eq(users.publicId, publicId), eq(users.status, "active")));
  return inviter;
}

/**
 * Binds a user to who invited them. On a duplicate device the relation waits for a review: the inviter wanted is
 * kept in its case.
 */
export async function bindInviter(
  tx: Tx,
  user: User,
  inviterId: Id<"user">,
  askedBy: "registration" | "manual",
) {
  const isDuplicate = await isDuplicateDevice(tx, user, inviterId);
  await tx
    .update(inviteRelations)
    .set({ askedBy, ...(isDuplicate && { status: "pending_review" }) })
    .where(eq(inviteRelations.userId, user.id));
  await (isDuplicate
    ? openDeviceCase(tx, user.id, inviterId)
    : makeRelation(tx, user.id, inviterId, askedBy));
  await updateEligibility(tx, user.id);
}

/** The friends that the user has already become the inviter's second level. */
export async function makeRelation(
  tx: Tx,
  userId: Id<"user">,
  inviterId: Id<"user">,
  source: NonNullable<InviteRelation["relationBindingSource"]>,
) {
  // The inviter may be getting an inviter at this moment.
  const above = await only(
    tx.select().from(inviteRelations).where(eq(inviteRelations.userId, inviterId)).for("share"),
  );
  await tx
    .update(inviteRelations)
    .set({ status: "bound", inviterId, level2Id: above.inviterId, source, boundAt: clock.now() })
    .where(eq(inviteRelations.userId, userId));
  await tx.update(inviteRelations).set({ level2Id: inviterId }).where(eq(inviteRelations.inviterId, userId));
}

/** The user's place in the programme, which every change of it waits for. */
export function lockRelation(tx: Tx, userId: Id<"user">) {
  return only(tx.select().from(inviteRelations).where(eq(inviteRelations.userId, userId)).for("update"));
}

/**
 * Whether a user has been invited by another, directly or through others. The whole line stays locked: two
 * people who bind each other at the same moment would otherwise close a circle.
 */
export async function isInvitedBy(tx: Tx, userId: Id<"user">, inviterId: Id<"user">): Promise<boolean> {
  for (let next: Id<"user"> | null = userId; next; ) {
    const relation: Awaited<ReturnType<typeof lockRelation>> = await lockRelation(tx, next);
    if (relation.inviterId === inviterId) return true;
    next = relation.inviterId;
  }
  return false;
}
