import { and, eq, lt } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { InviteRelation } from "../../contract/invites";
import { clock } from "../clock";
import { only, type Tx } from "../database/connection";
import { cases, inviteRelations, users } from "../database/schema";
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
 * Binds a user to who invited them. On a device that an earlier account was registered with, the relation waits
 * for a review: the inviter wanted is kept in its case.
 */
export async function bindInviter(
  tx: Tx,
  user: User,
  inviterId: Id<"user">,
  source: NonNullable<InviteRelation["relationBindingSource"]>,
) {
  const isSecondHand = await hasOtherAccount(tx, user);
  await tx
    .update(inviteRelations)
    .set(
      isSecondHand
        ? { status: "pending_review", reason: "DUPLICATE_REGISTRATION_DEVICE" }
        : { status: "bound", inviterId, source, boundAt: clock.now() },
    )
    .where(eq(inviteRelations.userId, user.id));
  if (!isSecondHand) return updateEligibility(tx, user.id);
  await tx.insert(cases).values({
    type: "device",
    status: "pending",
    userId: user.id,
    targetId: inviterId,
    category: "DUPLICATE_REGISTRATION_DEVICE",
  });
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

async function hasOtherAccount(tx: Tx, { id, deviceId }: User): Promise<boolean> {
  if (!deviceId) return false;
  const earlier = await tx.query.users.findFirst({
    columns: { id: true },
    // Ids follow the time of registration: only the later account is affected.
    where: and(eq(users.deviceId, deviceId), lt(users.id, id)),
  });
  return earlier !== undefined;
}
