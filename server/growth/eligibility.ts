import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { only, type Tx } from "../database/connection";
import { inviteRelations } from "../database/schema";
import { releaseEarnings } from "./earnings";
import { commissionObstacle, missingProof, readFriends } from "./friend-facts";
import { updateQualification } from "./qualified-friends";
import { offerRedPacket } from "./red-packets";
import { lockRelation } from "./relation";

/**
 * Works out anew what the user is worth to their inviter: commission, a red packet, a qualified friend. Whatever
 * changes identity, payout accounts or the relation calls it in its own transaction, because no commission from
 * before that moment ever counts.
 */
export async function updateEligibility(tx: Tx, userId: Id<"user">) {
  const before = await lockRelation(tx, userId);
  const facts = await only(readFriends(tx, [userId]));
  const now = clock.now();
  const reason = commissionObstacle(facts);
  const changes = {
    reason,
    eligibleFrom: reason ? null : (before.eligibleFrom ?? now),
    provedAt: missingProof(facts) ? null : (before.provedAt ?? now),
  };
  await tx.update(inviteRelations).set(changes).where(eq(inviteRelations.userId, userId));
  const { inviterId } = before;
  if (!inviterId) return;

  const friend = { ...facts, relation: { ...before, ...changes } };
  if (!reason && !before.eligibleFrom) await releaseEarnings(tx, userId, friend.personId);
  await offerRedPacket(tx, friend, inviterId);
  await updateQualification(tx, friend, inviterId);
}
