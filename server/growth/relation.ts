import { and, asc, desc, eq, inArray, or, type SQL, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import type { InviteProgramState, InviteRelation } from "../../contract/invites";
import { clock } from "../base/clock";
import { advisoryLocks } from "../database/advisory-locks";
import type { Database } from "../database/connection";
import { only, type Tx } from "../database/connection";
import { caseStatements, cases, inviteRelations, users } from "../database/schema";

type AsFriend = Pick<InviteProgramState, "invitation" | "commissionEligibility" | "inviter">;

/** The user as an invited friend: by whom, whether that person earns commission, and what stands against it. */
export async function readRelation(db: Database, userId: Id<"user">): Promise<AsFriend> {
  const inviters = alias(users, "inviters");
  const [found] = await db
    .select({
      relation: inviteRelations,
      inviter: { publicId: inviters.publicId, displayName: inviters.displayName },
    })
    .from(inviteRelations)
    .leftJoin(inviters, eq(inviters.id, inviteRelations.inviterId))
    .where(eq(inviteRelations.userId, userId));
  const { status = "unbound", source = null, eligibleFrom = null, reason = null } = found?.relation ?? {};
  const inviter = found?.inviter ?? null;
  return {
    invitation: {
      relationStatus: status,
      relationBindingSource: source,
      inviterId: inviter?.publicId ?? null,
      displayInviterType: inviter ? "user" : "official",
      displayInviterName: inviter?.displayName ?? null,
      ...(await readDeviceCase(db, userId)),
    },
    commissionEligibility: {
      eligible: eligibleFrom !== null,
      reasonCode: eligibleFrom ? null : (reason ?? "INVITE_RELATION_REQUIRED"),
      eligibleFrom: eligibleFrom?.toISOString() ?? null,
    },
    inviter,
  };
}

type DeviceCase = Pick<InviteRelation, "reasonCode" | "riskCaseId" | "appealAvailable" | "appealStatus">;

const appealStatuses = { filed: "", pending: "pending", approved: "resolved", rejected: "closed" } as const;

/** The case of a second-hand device, with its latest appeal. */
async function readDeviceCase(db: Database, userId: Id<"user">): Promise<DeviceCase> {
  const [latest] = await db
    .select({ id: cases.id, status: cases.status, appeal: caseStatements.status })
    .from(cases)
    .leftJoin(caseStatements, and(eq(caseStatements.caseId, cases.id), eq(caseStatements.type, "appeal")))
    .where(and(eq(cases.userId, userId), eq(cases.type, "device")))
    .orderBy(desc(cases.id), desc(caseStatements.turn))
    .limit(1);
  if (!latest) return { reasonCode: null, riskCaseId: null, appealAvailable: false, appealStatus: "" };
  return {
    reasonCode: latest.status === "resolved" ? null : "DUPLICATE_REGISTRATION_DEVICE",
    riskCaseId: latest.id,
    appealAvailable: latest.status === "pending" && latest.appeal !== "pending",
    appealStatus: appealStatuses[latest.appeal ?? "filed"],
  };
}

/** Binds the user to an inviter. Friends whom the user already has become the inviter's second level. */
export async function makeRelation(
  tx: Tx,
  userId: Id<"user">,
  inviterId: Id<"user">,
  source: NonNullable<InviteRelation["relationBindingSource"]>,
) {
  // The inviter's relation is locked, because he may be getting an inviter of his own at this moment.
  const above = await lockRelation(tx, inviterId);
  await tx
    .update(inviteRelations)
    .set({ status: "bound", inviterId, level2Id: above.inviterId, source, boundAt: clock.now() })
    .where(eq(inviteRelations.userId, userId));
  await tx.update(inviteRelations).set({ level2Id: inviterId }).where(eq(inviteRelations.inviterId, userId));
}

/** With their inviters', whose rows guard all that is counted for an inviter. */
function lockWithInviters(tx: Tx, which: SQL | undefined) {
  const { userId, inviterId } = inviteRelations;
  const ids = tx
    .select({ id: sql`unnest(ARRAY[${userId}, ${inviterId}])` })
    .from(inviteRelations)
    .where(which);
  return tx
    .select()
    .from(inviteRelations)
    .where(inArray(userId, ids))
    .orderBy(asc(userId))
    .for("no key update");
}

/** A write that will change several users' places in the programme locks them all at once. */
export async function lockRelations(tx: Tx, userIds: Id<"user">[]) {
  return userIds.length > 0 ? lockWithInviters(tx, inArray(inviteRelations.userId, userIds)) : [];
}

/** The user's place in the programme, which every change of it waits for. */
export function lockRelation(tx: Tx, userId: Id<"user">) {
  return only(lockRelations(tx, [userId]).then((rows) => rows.filter((row) => row.userId === userId)));
}

/**
 * All that changes when an existing user gets an inviter, his friends' second level too. One binding at a time:
 * people who bind each other at the same moment would otherwise close a circle.
 */
export async function lockForBinding(tx: Tx, userId: Id<"user">, inviterId: Id<"user">) {
  await tx.execute(sql`SELECT pg_advisory_xact_lock(${advisoryLocks.bindingInviter})`);
  const isFriend = eq(inviteRelations.inviterId, userId);
  await lockWithInviters(tx, or(inArray(inviteRelations.userId, [userId, inviterId]), isFriend));
  return lockRelation(tx, userId);
}

/** Whether a user has been invited by another, directly or through others. Ask after `lockForBinding`. */
export async function isInvitedBy(tx: Tx, userId: Id<"user">, inviterId: Id<"user">): Promise<boolean> {
  const { inviterId: above } = await only(
    tx.select().from(inviteRelations).where(eq(inviteRelations.userId, userId)),
  );
  return above !== null && (above === inviterId || isInvitedBy(tx, above, inviterId));
}
