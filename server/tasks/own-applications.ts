/*
 * Serves a member's own sign-ups: listing them, reading one with its latest submission, cancelling
 * one and rating the publisher of an approved one. Each query or lock is tied to the asking user's
 * id, so somebody else's sign-up cannot be reached. Reads run on the database directly, while
 * cancelling and rating lock the row in a transaction before they judge its state.
 */
import { and, count, desc, eq, inArray, lt, sql } from "drizzle-orm";
import { unionAll } from "drizzle-orm/pg-core";
import {
  type ApplicationStatus,
  CancelApplication,
  ListOwnApplications,
  RatePublisher,
  ReadOwnApplication,
} from "../../contract/applications";
import type { ApplicationCounts, Id } from "../../contract/common";
import { applicationStatuses } from "../../contract/statuses";
import { isOpenStatus, mostUrgentFirst, openStatuses, standingAfter } from "../../rules/applications";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { applications, submissions, users } from "../database/schema";
import { createDownloadLinks } from "../files/downloads";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { absoluteAddress } from "../http/picture-address";
import { read, transact } from "../http/transact";
import { applicationReplies, applicationReply } from "./application-reply";
import { deadlinesFirst } from "./deadlines";
import { checkRevision, lockApplication, lockOrder } from "./locks";
import { closeUnpaid } from "./order-endings";

export const ownApplicationRoutes: Routes = async (app) => {
  answer(app, ListOwnApplications, read(listOwn), deadlinesFirst);
  answer(app, ReadOwnApplication, read(readOwn), deadlinesFirst);
  // Else one member could sign up and cancel a hundred thousand times a day. Each is a row, and looked at by the next.
  answer(app, CancelApplication, transact(cancel), { ...thirtyAMinute, ...deadlinesFirst });
  answer(app, RatePublisher, transact(rate), deadlinesFirst);
};

/**
 * Counts only sign-ups that are over; the running ones are added to the first page without a
 * limit.
 */
const A_PAGE = 100;

async function listOwn(db: Database, { user, query, origin }: Asked<typeof ListOwnApplications>) {
  const { status: wanted = applicationStatuses, taskId, before } = query;
  // Whoever sends a cursor has had the running ones on the first page, so later pages ask for
  // none. An empty list of statuses matches no row.
  const open = before ? [] : openStatuses.filter((status) => wanted.includes(status));
  const over = wanted.filter((status) => !isOpenStatus(status));
  const having = (statuses: ApplicationStatus[]) =>
    db
      .select()
      .from(applications)
      .where(
        and(
          eq(applications.memberId, user.id),
          inArray(applications.status, statuses),
          taskId && eq(applications.taskId, taskId),
          before ? lt(applications.id, sql`${keysBefore(before).id}`) : undefined,
        ),
      )
      .orderBy(desc(applications.id));
  // One statement, so that a sign-up that is being decided stands in the reply exactly once.
  const rows = await unionAll(having(open), having(over).limit(A_PAGE + 1));
  // The query asks for one row more than a page holds, which shows whether another page follows.
  // Of 105 that are over, 101 are read, 100 are shown and 5 are left for the next page.
  const past = cutPage(
    rows.filter(({ status }) => !isOpenStatus(status)),
    A_PAGE,
    ({ id }) => [id],
  );
  const running = mostUrgentFirst(
    rows.filter(({ status }) => isOpenStatus(status)),
    ({ dueAt }) => dueAt,
  );
  return {
    items: await applicationReplies(db, [...running, ...past.rows], origin),
    nextBefore: past.nextBefore,
    applicationCounts: await countOwn(db, user.id),
  };
}

async function countOwn(db: Database, memberId: Id<"user">): Promise<ApplicationCounts> {
  // Grouping yields no row for a status without sign-ups, so the zeros stand in and are
  // overwritten by what was found.
  const none = { doing: 0, pending: 0, approved: 0, member_rejected: 0, appealed: 0 };
  const rows = await db
    .select({ status: applications.status, total: count() })
    .from(applications)
    .where(
      and(eq(applications.memberId, memberId), inArray(applications.status, [...openStatuses, "approved"])),
    )
    .groupBy(applications.status);
  return { ...none, ...Object.fromEntries(rows.map(({ status, total }) => [status, total])) };
}

async function readOwn(db: Database, { user, params, origin, settings }: Asked<typeof ReadOwnApplication>) {
  // The join takes the submission of the current revision alone. Before anything is handed in
  // there is none, and the left join still returns the sign-up.
  const [row] = await db
    .select()
    .from(applications)
    .leftJoin(
      submissions,
      and(eq(submissions.applicationId, applications.id), eq(submissions.revision, applications.revision)),
    )
    .where(and(eq(applications.id, params.id), eq(applications.memberId, user.id)));
  if (!row) throw notFound("提交记录不存在");
  const application = await applicationReply(db, row.applications, origin);
  if (!row.submissions) return { application, submission: null };
  const { note, stepValues, proofFiles } = row.submissions;
  const linkTo = await createDownloadLinks(db, proofFiles, settings);
  const proofs = proofFiles.map((fileId) => ({ fileId, url: absoluteAddress(origin, linkTo(fileId)) }));
  return { application, submission: { note, stepValues, proofs } };
}

async function cancel(tx: Tx, { user, params, body }: Asked<typeof CancelApplication>) {
  const order = await lockOrder(tx, params.id, user.id);
  const { application } = order;
  // Judged under the lock, so a simultaneous approval cannot slip in between. The status comes
  // before the revision: a second cancel hears that the sign-up is no longer running, whatever
  // revision it names.
  const next = standingAfter("cancel", application, clock.now());
  if (!next) throw conflict("只有进行中的报名可以取消或超时");
  checkRevision(application, body.expectedRevision);
  await closeUnpaid(tx, order, next.status);
  return {};
}

async function rate(tx: Tx, { user, params, body }: Asked<typeof RatePublisher>) {
  // The lock makes two ratings sent at once follow each other, so the second finds the first and
  // is refused.
  const application = await lockApplication(tx, params.id, user.id);
  if (application.status !== "approved") throw conflict("只有审核通过的任务可以评价");
  if (application.rating !== null) throw conflict("该任务已经评价，不能重复提交");
  const { rating, tags } = body;
  await tx
    .update(applications)
    .set({ rating, ratingTags: [...new Set(tags)] })
    .where(eq(applications.id, application.id));
  // Added up by the database, because members with other sign-ups may rate the same publisher at
  // the same moment and only the sign-up is locked here. A rating of 4 raises both counters, a 2
  // only the first.
  await tx
    .update(users)
    .set({
      ratings: sql`${users.ratings} + 1`,
      goodRatings: sql`${users.goodRatings} + ${rating >= 4 ? 1 : 0}`,
    })
    .where(eq(users.id, application.publisherId));
  return {};
}
