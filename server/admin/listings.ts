/*
 * Shows the tasks waiting for platform review and carries out approvals and rejections, singly or
 * in bulk. Both ways check the reason first and then go through the same function, which locks the
 * task, recognises a repeated decision, checks state and version, changes the task and records the
 * decision. Approval puts the task online, and rejection also refunds what was not used. Status,
 * refund and record share one transaction, so they hold or fail together.
 */
import { and, asc, desc, eq, inArray, lte, sql } from "drizzle-orm";
import { ListListingsToReview, ReviewListing, ReviewListings } from "../../contract/admin/tasks";
import { REJECTION_TOO_SHORT, SHORTEST_REASON } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { Body } from "../../contract/endpoint";
import { yuanText } from "../../rules/money";
import { allows } from "../../rules/task-states";
import { clock } from "../base/clock";
import { invalid, Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { type Task, tasks, users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact, writeInSteps } from "../http/transact";
import { alreadyDecided, lastDecision } from "../records/already-decided";
import { recordDecision, recordTaskOperation } from "../records/audit";
import { whoColumns } from "../records/users";
import { changeTask, checkVersion, lockAnyTask } from "../tasks/own-task";
import { ownTaskReplies } from "../tasks/own-task-reply";
import { approveName } from "../tasks/project-names";
import { refundUnused } from "../tasks/task-funds";
import { tellPublisher } from "../tasks/task-status";
import { disabledLast } from "./list-parts";
import { waitingIn } from "./waiting";

export const listingRoutes: Routes = async (app) => {
  answer(app, ListListingsToReview, read(listQueue), administrator);
  answer(app, ReviewListing, transact(reviewOne), administrator);
  // Gets the database and not a transaction, because the bulk review opens one for each task.
  answer(app, ReviewListings, writeInSteps(reviewMany), administrator);
};

/**
 * The limit for the whole list; the next one is for a single publisher. Someone with 300 waiting
 * tasks takes up 20 of the 200 places.
 */
const SHOWN = 200;
const SHOWN_OF_ONE = 20;

async function listQueue(db: Database, { origin }: Asked<typeof ListListingsToReview>) {
  // Used both for numbering and for the final list, so the tasks kept of a publisher are the ones
  // that would have come first anyway. The id settles ties.
  const order = [desc(tasks.priority), asc(tasks.submittedAt), asc(tasks.id)];
  // A window function cannot stand in a WHERE clause, hence the subquery. The status is filtered
  // only here: the inner join on the id carries it over to the outer query.
  const numbered = db
    .select({
      id: tasks.id,
      numberOfHis:
        sql<number>`row_number() OVER (PARTITION BY ${tasks.publisherId} ORDER BY ${sql.join(order, sql`, `)})`.as(
          "number_of_his",
        ),
    })
    .from(tasks)
    .where(eq(tasks.status, "platform_review"))
    .as("numbered");
  const waiting = await db
    .select({ id: tasks.id, publisher: whoColumns, publisherStatus: users.status })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    // Only the first of each publisher are shown: one can submit hundreds in a minute and push all others out.
    .innerJoin(numbered, and(eq(numbered.id, tasks.id), lte(numbered.numberOfHis, SHOWN_OF_ONE)))
    .orderBy(disabledLast, ...order)
    .limit(SHOWN);
  const ids = waiting.map(({ id }) => id);
  const replies = await ownTaskReplies(db, ids, origin);
  // Goes by the queue and looks up each reply by id, which keeps the order whatever order the
  // replies came in.
  const items = waiting.flatMap(({ id, publisher, publisherStatus }) => {
    const task = replies.find((reply) => reply.id === id);
    return task ? { ...task, publisher, isPublisherDisabled: publisherStatus === "disabled" } : [];
  });
  // Counted separately, as the items are cut short by both limits and their number says little
  // about the queue.
  return { items, waiting: await waitingIn.taskReviews(db) };
}

type Verdict = Body<typeof ReviewListing>;

async function reviewOne(tx: Tx, { user, params, body }: Asked<typeof ReviewListing>) {
  checkReason(body);
  await reviewListing(tx, params.id, body, user.id);
  return {};
}

/** Each in a transaction of its own: one that has changed since the page was drawn holds up no other. */
async function reviewMany(db: Database, { user, body }: Asked<typeof ReviewListings>) {
  const { taskIds, expectedVersions } = body;
  checkReason(body);
  if (expectedVersions && expectedVersions.length !== taskIds.length) throw invalid("任务与版本数量不一致");
  // Ids that match no task drop out here without an error, and an id given twice is handled once.
  const known = await db.select({ id: tasks.id }).from(tasks).where(inArray(tasks.id, taskIds));
  let updatedCount = 0;
  for (const { id } of known) {
    // Versions belong to tasks by position: with tasks 7 and 9 and versions 3 and 5, task 9 is at
    // index 1 and gets 5. Without versions it is undefined, and the version is not checked.
    const verdict = { ...body, expectedVersion: expectedVersions?.[taskIds.indexOf(id)] };
    try {
      // A repeated decision gives false and is not counted. Of three tasks, one approved now, one
      // repeated and one refused, the count is 1.
      if (await inTransaction(db, (tx) => reviewListing(tx, id, verdict, user.id))) updatedCount++;
    } catch (error) {
      // A refusal concerns this task alone. Any other error ends the loop, while the tasks already
      // committed stay decided.
      if (!(error instanceof Refusal)) throw error;
    }
  }
  return { updatedCount };
}

function checkReason({ decision, reason = "" }: Verdict) {
  if (decision === "reject" && reason.length < SHORTEST_REASON) throw invalid(REJECTION_TOO_SHORT);
}

/** False when it only repeats the last decision, whose reply was lost: a listing corrected since stays undecided. */
export async function reviewListing(tx: Tx, id: Id<"task">, verdict: Verdict, actorId: Id<"user">) {
  const { decision, expectedVersion } = verdict;
  const task = await lockAnyTask(tx, id);
  const last = await lastDecision(tx, "task", id);
  const waits = allows(task, "review");
  // An approval has no reason, whatever was sent along; emptied here, it is recorded so and
  // compares equal when the approval is repeated.
  const reason = decision === "reject" ? (verdict.reason ?? "") : "";
  const isRepeated = last?.action === `task-${decision}` && last.reason === reason;
  // A task that no longer waits has nothing left to decide. One that waits again was resubmitted,
  // and then the version tells: after a rejection at version 3 and a resubmission as 5, a request
  // naming 3 is the old one, while one naming 5 is a new decision, even with the same reason.
  if (isRepeated && (!waits || last.detail.version === expectedVersion)) return false;
  // Comes before the version check, so that a decided task is answered with its decision and not
  // with a version conflict.
  if (!waits) throw await alreadyDecided(tx, "task", id, "该任务不在待审核状态");
  if (expectedVersion !== undefined) checkVersion(task, expectedVersion);

  if (decision === "approve") await approve(tx, task, actorId);
  else await reject(tx, task, reason, actorId);
  // The version is the one that was decided on, before the change. The check for repeats above
  // compares against it.
  await recordDecision(tx, actorId, {
    entityType: "task",
    entityId: id,
    decision,
    from: task.status,
    to: decision === "approve" ? "active" : "rejected",
    reason,
    detail: { taskId: id, version: task.version },
  });
  return true;
}

async function approve(tx: Tx, task: Task, actorId: Id<"user">) {
  const bountyName = await approveName(tx, task.bountyName);
  // Clears the reason of an earlier rejection and stores the name as approveName returned it.
  await changeTask(tx, task, { status: "active", approvedAt: clock.now(), platformReason: "", bountyName });
  await recordTaskOperation(tx, task.id, "platform-approved", task.title, actorId);
  await tellPublisher(tx, task, "success", "任务已上架", "已通过平台审核，正在任务大厅展示。");
}

async function reject(tx: Tx, task: Task, reason: string, actorId: Id<"user">) {
  const rejected = await changeTask(tx, task, { status: "rejected", platformReason: reason });
  // Works on the row returned by the change, not on the one read before it. It must precede the
  // notice, which names the refunded amount.
  const refundedCents = await refundUnused(tx, rejected, "task_unused_refund", `平台审核未通过：${reason}`);
  await recordTaskOperation(tx, task.id, "platform-rejected", `${task.title} · ${reason}`, actorId);
  const refund = `¥${yuanText(refundedCents)} 已退回悬赏钱包，修改后可重新提交。`;
  await tellPublisher(tx, task, "warning", "任务未通过平台审核", `未通过平台审核：${reason}。${refund}`);
}
