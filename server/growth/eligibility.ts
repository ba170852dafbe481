import { eq, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { CommissionReason } from "../../contract/invites";
import { clock } from "../clock";
import type { Tx } from "../database/connection";
import { inviteRelations, users } from "../database/schema";

/**
 * Works out anew whether the user's inviter earns commission. Whatever changes identity, payout accounts or the
 * relation calls it in its own transaction, because nothing earned before that moment ever counts.
 */
export async function updateEligibility(tx: Tx, userId: Id<"user">) {
  const reason = await reasonAgainst(tx, userId);
  const eligibleFrom = sql`case when ${reason === null} then coalesce(${inviteRelations.eligibleFrom}, ${clock.now()}) end`;
  await tx.update(inviteRelations).set({ reason, eligibleFrom }).where(eq(inviteRelations.userId, userId));
}

/** The first condition that is not met. */
async function reasonAgainst(tx: Tx, userId: Id<"user">): Promise<CommissionReason | null> {
  const [facts] = await tx
    .select({
      isBound: sql<boolean>`${inviteRelations.status} = 'bound'`,
      hasDevice: sql<boolean>`${users.deviceId} is not null`,
      isSecondHand: sql<boolean>`exists (select from cases where type = 'device' and user_id = ${userId} and status <> 'resolved')`,
      isVerified: sql<boolean>`${users.identityStatus} = 'verified'`,
      hasWechat: sql<boolean>`exists (select from payout_bindings where type = 'wechat' and user_id = ${userId} and status = 'verified' and name_checked)`,
      hasAlipay: sql<boolean>`exists (select from payout_bindings where type = 'alipay' and user_id = ${userId} and status = 'verified')`,
    })
    .from(inviteRelations)
    .innerJoin(users, eq(users.id, inviteRelations.userId))
    .where(eq(inviteRelations.userId, userId));
  if (!facts?.isBound) return "INVITE_RELATION_REQUIRED";
  if (!facts.hasDevice) return "DEVICE_FINGERPRINT_REQUIRED";
  if (facts.isSecondHand) return "DUPLICATE_REGISTRATION_DEVICE";
  if (!facts.isVerified) return "PLATFORM_IDENTITY_NOT_VERIFIED";
  if (!facts.hasWechat) return "WECHAT_REAL_NAME_NOT_VERIFIED";
  if (!facts.hasAlipay) return "ALIPAY_IDENTITY_NOT_VERIFIED";
  // The payment provider and the administrator have compared both accounts with the verified name.
  return null;
}
