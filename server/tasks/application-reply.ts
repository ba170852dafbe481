/*
 * Turns sign-up rows into the replies sent to members and publishers. What lies in other tables,
 * the latest dispute and the publisher, is fetched first for all rows together; the rows are then
 * mapped without further queries, so a long list costs no more round trips than a single sign-up.
 * The viewer decides about QR pictures and the rating, the row's status about which deadline is
 * shown.
 */
import assert from "node:assert";
import { and, desc, eq, inArray, sql } from "drizzle-orm";
import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { OrderDispute } from "../../contract/disputes";
import { MOST_REJECTIONS } from "../../rules/applications";
import { isoOrNull } from "../base/clock";
import { type Database, only, prepared, type Tx } from "../database/connection";
import { type Application, cases, users } from "../database/schema";
import { absoluteAddress } from "../http/picture-address";
import { userReference, userReferenceColumns } from "../records/users";
import { liveStatuses } from "./viewed-tasks";

/** Sign-ups as their member sees them, or the publisher, who always knows the task's QR pictures. */
export async function applicationReplies(
  db: Database | Tx,
  rows: Application[],
  origin: string,
  viewer: "member" | "publisher" = "member",
): Promise<ServerApplication[]> {
  // Only who was rejected for good can have appealed.
  const appealable = rows.filter(({ rejectionCount }) => rejectionCount === MOST_REJECTIONS);
  // Rows with fewer rejections are not looked up and get a null appeal; if no row qualifies, no
  // query is made.
  const disputes = await latestDisputes(
    db,
    appealable.map(({ id }) => id),
  );
  const publisherOf = await peopleAmong(
    db,
    rows.map(({ publisherId }) => publisherId),
    origin,
  );
  return rows.map((row) => {
    const publisher = publisherOf(row.publisherId);
    const { memberBenefits, taskSnapshot } = row;
    // A member gets the QR pictures only while the sign-up has a live status. Otherwise the step
    // stays in the list with an empty asset, so the steps keep their number and order.
    const seesQrPictures = viewer === "publisher" || liveStatuses.some((status) => status === row.status);
    // One column holds whichever deadline is running, and the status tells which: the review while
    // pending, the new submission after a rejection, the appeal once the rejected row is locked.
    // At most one of the three fields is filled; in other statuses all are null.
    const dueAt = isoOrNull(row.dueAt);
    // The snapshot is spread first, so the reward from the row and the publisher's present name
    // and picture replace whatever it holds under those keys. For a publisher the rating is left
    // out altogether, not sent as null.
    return {
      id: row.id,
      orderNo: row.orderNo,
      taskId: row.taskId,
      taskVersion: row.taskVersion,
      taskSnapshot: {
        ...taskSnapshot,
        unitRewardMicros: String(row.unitRewardMicros),
        publisherPublicId: publisher.publicId,
        publisherDisplayName: publisher.displayName,
        publisherAvatarUrl: publisher.avatarUrl,
        stepDetails: taskSnapshot.stepDetails.map((step) => ({
          ...step,
          asset: step.type === "qr" && !seesQrPictures ? "" : absoluteAddress(origin, step.asset),
        })),
      },
      status: row.status,
      revision: row.revision,
      registeredAt: row.createdAt.toISOString(),
      submitDeadline: row.submitDeadline.toISOString(),
      submittedAt: isoOrNull(row.submittedAt),
      reviewDeadline: row.status === "pending" ? dueAt : null,
      reviewedAt: isoOrNull(row.reviewedAt),
      resubmitDeadline: row.status === "member_rejected" && !row.locked ? dueAt : null,
      rejectionCount: row.rejectionCount,
      rejectionReason: row.rejectionReason,
      rejectionEvidence: row.rejectionEvidence.map((address) => absoluteAddress(origin, address)),
      locked: row.locked,
      memberBenefitPlanId: memberBenefits.planId,
      memberBenefitVersion: memberBenefits.configVersion,
      memberPayoutRateBps: row.payoutBps,
      memberBenefitSnapshot: memberBenefits,
      payoutCents: row.payoutCents,
      autoApproved: row.autoApproved,
      occurrence: row.occurrence,
      appeal: disputes.get(row.id) ?? null,
      appealDeadline: row.status === "member_rejected" && row.locked ? dueAt : null,
      ...(viewer === "member" && { rating: row.rating }),
    };
  });
}

/**
 * Leaves the viewer at its default, so the reply is the member's view, with the rating and without
 * QR pictures once the sign-up is no longer live.
 */
export function applicationReply(db: Database | Tx, row: Application, origin: string) {
  return only(applicationReplies(db, [row], origin));
}

/**
 * Many sign-ups may share a publisher, so each id is asked for once. A missing user fails when
 * looked up, which spares callers an undefined.
 */
async function peopleAmong(db: Database | Tx, ids: Id<"user">[], origin: string) {
  const rows = await usersAmong(db).execute({ ids: [...new Set(ids)] });
  const people = new Map(rows.map((row) => [row.id, userReference(row, origin)]));
  return (id: Id<"user">) => people.get(id) ?? assert.fail("a sign-up without a publisher");
}

/**
 * All ids travel as one array parameter, so the statement reads the same for one publisher as for
 * fifty and can be prepared under a fixed name.
 */
const usersAmong = prepared((db) =>
  db
    .select(userReferenceColumns)
    .from(users)
    // Hidden in a query of their own, the ids let PostgreSQL keep its plan.
    .where(sql`${users.id} = ANY((SELECT ${sql.placeholder("ids")}::uuid[])::uuid[])`)
    .prepare("users_among"),
);

/**
 * DISTINCT ON keeps the first row of each application, so the sort must begin with applicationId;
 * the descending id after it makes that row the one with the highest id. Of two disputes on one
 * sign-up, the one with the greater id is returned.
 */
async function latestDisputes(db: Database | Tx, ids: Id<"application">[]) {
  if (ids.length === 0) return new Map<string, NonNullable<ServerApplication["appeal"]>>();
  const rows = await db
    .selectDistinctOn([cases.applicationId])
    .from(cases)
    .where(and(eq(cases.type, "order_dispute"), inArray(cases.applicationId, ids)))
    .orderBy(cases.applicationId, desc(cases.id));
  // The cast is sound because inArray lets no row without an applicationId through.
  return new Map(
    rows.map((row) => [
      row.applicationId as string,
      {
        id: row.id,
        status: row.status as OrderDispute["status"],
        reason: row.reason,
        createdAt: row.createdAt.toISOString(),
        reviewedAt: isoOrNull(row.decidedAt),
      },
    ]),
  );
}
