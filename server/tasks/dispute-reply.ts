/*
 * Reads order disputes and shapes them for one viewer. readDisputes joins each case with its
 * sign-up, task and both parties and attaches the statements; disputeReply then turns such a row
 * into the answer, with sides named from the viewer's place. The small conditions on cases are
 * shared with the list and the deadline code, so that they agree on who is a party.
 */
import { and, asc, desc, eq, inArray, or, type SQL, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import type { DisputeStatus, OrderDispute } from "../../contract/disputes";
import { payoutCents, yuanText } from "../../rules/money";
import type { Database, Tx } from "../database/connection";
import { applications, caseStatements, cases, tasks, users } from "../database/schema";
import { absoluteAddress } from "../http/picture-address";

/**
 * Both parties are rows of users, so one query needs the table under two names.
 */
const members = alias(users, "members");
const publishers = alias(users, "publishers");

/** Order disputes with both parties and everything they said, newest first. */
export async function readDisputes(db: Database | Tx, which: SQL | undefined) {
  const rows = await db
    .select({
      dispute: cases,
      application: applications,
      task: { id: tasks.id, title: tasks.title },
      member: { id: members.id, publicId: members.publicId, displayName: members.displayName },
      publisher: { id: publishers.id, publicId: publishers.publicId, displayName: publishers.displayName },
    })
    .from(cases)
    .innerJoin(applications, eq(applications.id, cases.applicationId))
    .innerJoin(tasks, eq(tasks.id, cases.taskId))
    .innerJoin(members, eq(members.id, cases.userId))
    .innerJoin(publishers, eq(publishers.id, tasks.publisherId))
    .where(and(eq(cases.type, "order_dispute"), which))
    .orderBy(desc(cases.id));
  // One query fetches the statements of all cases found, and each case picks out its own below.
  const statements = await readStatements(
    db,
    rows.map(({ dispute }) => dispute.id),
  );
  return rows.map((row) => ({
    ...row,
    statements: statements.filter(({ caseId }) => caseId === row.dispute.id),
  }));
}

/**
 * Only arguments are read, in the order of their ids, which the reply keeps.
 */
export function readStatements(db: Database | Tx, caseIds: Id<"case">[]) {
  return db
    .select()
    .from(caseStatements)
    .where(and(inArray(caseStatements.caseId, caseIds), eq(caseStatements.type, "argument")))
    .orderBy(asc(caseStatements.id));
}

/** Of these sign-ups, those for which the platform has accepted an appeal before */
export async function acceptedBefore(db: Database | Tx, applicationIds: Id<"application">[]) {
  // The decision lies in the JSON detail. A case without one yields null there and is left out.
  const { applicationId, type, detail } = cases;
  const rows = await db
    .select({ applicationId })
    .from(cases)
    .where(
      and(
        inArray(applicationId, applicationIds),
        eq(type, "order_dispute"),
        sql`${detail} ->> 'decision' = 'approve'`,
      ),
    );
  // A set, as one sign-up can have several such cases and callers only ask whether it is in.
  return new Set(rows.map((row) => row.applicationId));
}

export function isParty(userId: Id<"user">) {
  return or(eq(cases.userId, userId), isAccused(userId));
}

export const isAccused = (userId: Id<"user">) => eq(cases.targetId, userId);

type Row = Awaited<ReturnType<typeof readDisputes>>[number];

/** The same case reads differently for each party. */
export function disputeReply(row: Row, viewerId: Id<"user">, origin: string): OrderDispute {
  const { dispute, application, task, member, publisher, statements } = row;
  // Whoever is not the publisher is treated as the member, so callers must first make sure that
  // the viewer is a party.
  const mySide = publisher.id === viewerId ? "publisher" : "member";
  const pictures = (addresses: string[]) => addresses.map((address) => absoluteAddress(origin, address));
  // The rest of the statements count as the other side's turns: of 5 with 2 by the viewer, 3 are
  // the other's.
  const mine = statements.filter(({ side }) => side === mySide);
  // A case without a deadline gives its creation time instead, so that field is never null. An
  // approved appeal reads as returned to review unless the detail says that it was paid.
  return {
    id: dispute.id,
    applicationId: application.id,
    orderNo: application.orderNo,
    taskId: task.id,
    taskTitle: task.title,
    reason: dispute.reason,
    evidence: pictures(dispute.evidence),
    status: dispute.status as DisputeStatus,
    createdAt: dispute.createdAt.toISOString(),
    updatedAt: dispute.updatedAt.toISOString(),
    defenseDeadline: (dispute.deadline ?? dispute.createdAt).toISOString(),
    currentRole: mySide,
    accusedRole: "publisher",
    direction: mySide === "member" ? "sent" : "involved",
    myTurnsUsed: mine.length,
    otherTurnsUsed: statements.length - mine.length,
    reward: `¥${yuanText(payoutCents(application.unitRewardMicros, application.payoutBps))}`,
    memberName: member.displayName,
    publisherName: publisher.displayName,
    arguments: statements.map(({ side, turn, text, evidence, createdAt }) => ({
      side: side === mySide ? "mine" : "other",
      turnNumber: turn,
      statement: text,
      evidence: pictures(evidence),
      createdAt: createdAt.toISOString(),
    })),
    resolution: dispute.resolution,
    returnedToReview: dispute.detail.decision === "approve" && !dispute.detail.isPaid,
  };
}
