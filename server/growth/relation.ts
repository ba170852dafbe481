import { and, desc, eq } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import type { InviteProgramState, InviteRelation } from "../../contract/invites";
import type { Database } from "../database/connection";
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
