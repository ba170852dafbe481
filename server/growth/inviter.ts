import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { inviteRelations, users } from "../database/schema";
import { isDuplicateDevice, openDeviceCase } from "./duplicate-devices";
import { updateEligibility } from "./eligibility";
import { makeRelation } from "./relation";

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
