/*
 * Lets a publisher approve or reject submitted proofs, alone or in a batch, and open a proof
 * picture through a short-lived link. A decision locks its orders, checks that they belong to the
 * publisher and compares the revision he saw, and then pays or records the rejection. Approving
 * what is already approved succeeds without a second payment, while rejecting it is refused. After
 * a decision, the notices that had asked for it are marked as read. All of this happens in one
 * transaction, so a failing step leaves neither payment nor rejection behind.
 */
import { and, eq, gte, inArray, isNull } from "drizzle-orm";
import { ApproveSubmissions, CreateProofLink, ReviewSubmission } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { standingAfter } from "../../rules/applications";
import { beijingTime } from "../../rules/china-time";
import { clock } from "../base/clock";
import { idsSince } from "../base/ids";
import { conflict, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { applications, notices, type Order, tasks } from "../database/schema";
import { createLimitedLink } from "../files/downloads";
import { keepPictures, picturesIn, transactWithPictures } from "../files/pictures";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { absoluteAddress } from "../http/picture-address";
import { transact } from "../http/transact";
import { checkLastRejection, checkPayout } from "../ledger/bounty";
import { recordTaskOperation } from "../records/audit";
import { notifyUser, quoted } from "../records/notices";
import { deadlinesFirst } from "../tasks/deadlines";
import { checkRevision, lockOrder, lockOrders } from "../tasks/locks";
import { approveAndPay } from "../tasks/order-endings";
import { latestSubmissions, submissionReplies } from "./submission-reply";

export const reviewRoutes: Routes = async (app) => {
  // Ownership is checked here before the transaction begins, and review repeats the check on the
  // locked order.
  answer(app, ReviewSubmission, transactWithPictures(checkPublisher, evidenceIn, review), deadlinesFirst);
  answer(app, ApproveSubmissions, transact(approveMany), deadlinesFirst);
  answer(app, CreateProofLink, transact(linkProof));
};

async function checkPublisher(db: Database, { user, params }: Asked<typeof ReviewSubmission>) {
  if ((await publisherOf(db, params.id)) !== user.id) throw notFound("提交记录不存在");
}

async function publisherOf(db: Database | Tx, id: Id<"application">) {
  const [application] = await db
    .select({ publisherId: tasks.publisherId })
    .from(applications)
    .innerJoin(tasks, eq(tasks.id, applications.taskId))
    .where(eq(applications.id, id));
  // Undefined for an unknown id. It equals no user's id, so the callers answer as they do for
  // someone else's order.
  return application?.publisherId;
}

/**
 * Only a rejection carries evidence; for an approval the list of pictures is empty.
 */
const evidenceIn = (body: Asked<typeof ReviewSubmission>["body"]) =>
  picturesIn(body.decision === "reject" ? body.evidence : []);

export async function review(tx: Tx, asked: Asked<typeof ReviewSubmission>, pictures: Id<"file">[] = []) {
  const { user, params, body, origin } = asked;
  const order = await lockOrder(tx, params.id);
  if (order.task.publisherId !== user.id) throw notFound("提交记录不存在");
  // The test on the decision narrows the type of body but not of asked, so the narrowed body is
  // put back into the copy.
  if (body.decision === "approve") await approve(tx, order, { ...asked, body });
  else await reject(tx, order, { ...asked, body }, pictures);
  await markRequestsRead(tx, user.id, [order]);
  // Read again, because the locked order still holds the values from before the decision.
  const rows = await tx.select().from(applications).where(eq(applications.id, params.id));
  return { application: await only(submissionReplies(tx, rows, origin)) };
}

/**
 * The part of a request that one kind of decision needs, with the body limited to that kind.
 */
type To<Decide extends "approve" | "reject"> = Pick<Asked, "user" | "settings"> & {
  body: Extract<Asked<typeof ReviewSubmission>["body"], { decision: Decide }>;
};

/** What the clock or another window has approved while the publisher looked at it has come out as he wants it. */
async function approve(tx: Tx, order: Order, { user, body, settings }: To<"approve">) {
  const { application } = order;
  const isDone = application.status === "approved";
  if (!isDone && !standingAfter("approve", application, clock.now())) throw conflict("当前提交不能审核通过");
  // Comes before the early return on purpose: an approval that names an earlier proof than the
  // approved one is a conflict and not a success.
  checkRevision(application, body.expectedRevision);
  if (isDone) return;
  // Without this flag, an order that is no longer pending can still be approved if standingAfter
  // permits it. With it, a rejection made in another window stands.
  if (body.onlyIfPending && application.status !== "pending") throw conflict("该提交已被驳回，未发放赏金");
  // The payout is checked before any money moves, and a refusal here leaves the order as it was.
  await checkPayout(tx, { user, settings }, [order]);
  await approveAndPay(tx, [order], user.id);
}

async function reject(tx: Tx, order: Order, { user, body, settings }: To<"reject">, pictures: Id<"file">[]) {
  const { task, application } = order;
  const now = clock.now();
  const next = standingAfter("reject", application, now);
  if (!next) {
    // An order can still be pending here when its time has run out but the clock has not approved
    // it yet. The publisher gets the same answer as after that approval.
    const isLate = application.autoApproved || application.status === "pending";
    throw conflict(isLate ? "已超过审核时限，该提交已自动通过并付款" : "只有待审核提交可以驳回");
  }
  checkRevision(application, body.expectedRevision);
  // A rejection that locks the order takes away the worker's next attempt, so it has a check of
  // its own.
  if (next.locked) await checkLastRejection(tx, { user, settings }, order);
  // The next standing is written as a whole, together with the reason and the evidence. The
  // pictures are kept in the same transaction as the rejection that refers to them.
  await tx
    .update(applications)
    .set({
      ...next,
      reviewedAt: now,
      rejectionReason: body.reason,
      rejectionEvidence: await keepPictures(tx, pictures),
    })
    .where(eq(applications.id, application.id));
  await recordTaskOperation(tx, task.id, "submission-rejected", `${task.title} · ${body.reason}`, user.id);
  const until = next.dueAt && beijingTime(next.dueAt);
  // After the last rejection the worker can only appeal by the date; before that he can correct
  // his proof and submit again.
  const whatNow = next.locked ? `如有异议，请在${until} 前申诉。` : `请在${until} 前修改后重新提交。`;
  await notifyUser(tx, application.memberId, {
    type: "application",
    severity: "warning",
    title: "任务审核未通过",
    // His words last: a list shows three lines, and they may fill them.
    body: `${whatNow}任务${quoted(task.title)}被驳回，悬赏主的理由：${quoted(body.reason)}`,
    deadlineSms: "提交未通过审核，请按时修改或申诉",
    entityType: "application",
    entityId: application.id,
  });
}

async function approveMany(tx: Tx, { user, body, settings }: Asked<typeof ApproveSubmissions>) {
  // An id that is sent twice becomes one entry with the revision named last, so the counts below
  // are of different orders.
  const expected = new Map(body.items.map(({ id, expectedRevision }) => [id, expectedRevision]));
  const orders = await lockOrders(tx, [...expected.keys()]);
  const own = orders.filter(({ task }) => task.publisherId === user.id);
  // Unknown orders and those of other publishers both make the list shorter, and one of them is
  // enough to refuse the whole batch.
  if (own.length < expected.size) throw notFound("提交记录不存在");
  // As when he approves one alone, what is already approved counts as done.
  const isAsSeen = ({ application: { id, revision, status } }: Order) =>
    revision === expected.get(id) && (status === "pending" || status === "approved");
  // One changed order refuses all of them, before anything is paid.
  if (!own.every(isAsSeen)) throw conflict("部分审核记录已变化，请刷新后重试");
  // Approved orders are left out, so a repeated batch pays nothing and logs no new approvals.
  const waiting = own.filter(({ application }) => application.status === "pending");
  await checkPayout(tx, { user, settings }, waiting);
  await approveAndPay(tx, waiting, user.id);
  // Passes all orders and not just the waiting ones, since a request may still be unread for an
  // order approved earlier.
  await markRequestsRead(tx, user.id, own);
  return { updatedCount: own.length };
}

/**
 * Each proof has asked for a review in a notice. Left unread after the decision, thirty of them hide the appeal that must
 * be answered. A notice that another write is marking just now is not waited for.
 */
async function markRequestsRead(tx: Tx, publisherId: Id<"user">, decided: Order[]) {
  const signUps = decided.map(({ application }) => application);
  const ids = signUps.map(({ id }) => id);
  // A request cannot be older than the order it is about, so the search starts at the oldest
  // order's time. At least one order is needed, as the smallest of no times is not a valid date.
  const oldest = new Date(Math.min(...signUps.map(({ createdAt }) => createdAt.getTime())));
  // Matches by entity type too, so an appeal about the same order stays unread. Rows locked
  // elsewhere are skipped, and the update below touches just the ones this query has locked.
  const requests = tx
    .select({ id: notices.id })
    .from(notices)
    .where(
      and(
        eq(notices.userId, publisherId),
        eq(notices.channel, "user"),
        isNull(notices.readAt),
        gte(notices.id, idsSince(oldest)),
        eq(notices.entityType, "submission"),
        inArray(notices.entityId, ids),
      ),
    )
    .for("no key update", { skipLocked: true });
  await tx.update(notices).set({ readAt: clock.now() }).where(inArray(notices.id, requests));
}

async function linkProof(tx: Tx, { user, params, origin }: Asked<typeof CreateProofLink>) {
  const publisherId = await publisherOf(tx, params.id);
  const handedIn = await latestSubmissions(tx, [params.id]);
  // Picks from the latest submission by position. A position beyond its pictures gives undefined,
  // which is answered like a missing picture.
  const fileId = handedIn.get(params.id)?.proofFiles[params.n];
  if (publisherId !== user.id || !fileId) throw notFound("验证图不存在");
  // The link is good for one download within five minutes, so opening the picture again takes a
  // new request.
  const path = await createLimitedLink(tx, fileId, { seconds: 300, downloads: 1 });
  return { singleUse: true as const, url: absoluteAddress(origin, path) };
}
