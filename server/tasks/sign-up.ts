/*
 * Serves the sign-up endpoint: a member takes one slot of a task and gets an application that
 * freezes the terms he agreed to. A request waits for its turn at the task and then runs in a
 * transaction that locks the task's row, checks the member's earlier sign-ups and limits, and only
 * after that takes the slot and inserts the application. The order matters, since what the checks
 * have seen of the task must still hold when the slot is taken. A member whose application for the
 * task is still open gets that one back instead of a second.
 */
import { and, count, eq, getTableColumns, gte, inArray, ne, sql } from "drizzle-orm";
import { type ApplicationStatus, SignUp } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { isOpenStatus, openStatuses, repeatFault } from "../../rules/applications";
import { addHours, addMinutes, BARRED_DAYS } from "../../rules/deadlines";
import { payoutCents } from "../../rules/money";
import { clock } from "../base/clock";
import { conflict, notFound, Refusal } from "../base/refusal";
import { ownTurns } from "../base/turns";
import { only, prepared, type Tx } from "../database/connection";
import { newOrderNo } from "../database/order-numbers";
import { applications, marks, tasks } from "../database/schema";
import { benefitsInForce } from "../holdings/benefits-in-force";
import { answer, type Handler, type RequestFor, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { barredAt } from "../records/marks";
import { applicationReply } from "./application-reply";
import { deadlinesFirst, freeSlots } from "./deadlines";
import { isDisplayedAt } from "./on-offer";
import { publicTerms } from "./task-reply";

export const signUpRoutes: Routes = async (app) => {
  // The turn wraps the transaction, not the other way round, so a request that is still waiting
  // for its turn has not begun a transaction.
  answer(app, SignUp, inTurnAtTask(transact(signUp)), deadlinesFirst);
};

const inTaskTurn = ownTurns("报名的人较多，请稍后再试", { atOnce: 2, mostWaiting: 1000 });

/** Whoever waits for a task's lock holds a connection: of a crowd that wants one new task, two do at a time. */
function inTurnAtTask(signUp: Handler): Handler {
  return (request, reply) =>
    inTaskTurn(
      (request as RequestFor<typeof SignUp>).params.id,
      () =>
        signUp(request, reply).catch(async (error) => {
          // The slots that were free before his turn are taken, but more sign-ups may have run out.
          const isFull = error instanceof Refusal && error.code === "TASK_FULL";
          // There is one retry at most: the second call has no catch of its own, so a task that is
          // full again is reported to the member. Errors other than TASK_FULL are rethrown without
          // asking for slots.
          if (!isFull || !(await freeSlots(request))) throw error;
          return signUp(request, reply);
        }),
      () => !request.socket.destroyed,
    );
}

/** Whoever was barred before then may sign up again. */
export const barredSince = (now: Date) => addHours(now, -24 * BARRED_DAYS);

/**
 * Nobody takes the slots of all tasks from the others. Counted without a lock, so that a few which arrive at once may
 * exceed it: a lock on the member, held up by another write of his, would keep everybody from the task.
 */
const MOST_DOING = 50;
/**
 * Counts all the open statuses, while the limit above counts "doing" alone. Both are compared with
 * >=, so a member with 49 in "doing" may add the 50th and is then refused.
 */
const MOST_RUNNING = 500;

/**
 * The checks run from the task itself to the member and then to the terms. An open application is
 * answered before limits, repeat rules and slots are looked at, so repeating the request succeeds
 * even when that very sign-up took the last slot.
 */
export async function signUp(tx: Tx, { user, params, body, origin }: Asked<typeof SignUp>) {
  // One reading serves the display hours, the barring period, the repeat rule and the deadline, so
  // they cannot disagree about the time.
  const now = clock.now();
  const task = await lockTask(tx, params.id, user.id, now);
  if (task.status !== "active" || !task.isDisplayed) throw conflict("任务未展示或已暂停");
  if (task.publisherId === user.id) throw conflict("不能报名自己发布的任务");
  if (task.isBarred && task.category !== "后续回收") throw conflict("该会员已被当前悬赏主限制报名");
  // Asked in a statement of its own once the task's row is locked. Two requests of one member for
  // this task therefore cannot both find nothing open and insert an application each.
  const earlier = await earlierSignUps(tx).execute({ id: task.id, memberId: user.id });
  const open = earlier.find(({ status }) => isOpenStatus(status));
  if (open) {
    const application = await only(tx.select().from(applications).where(eq(applications.id, open.id)));
    return { application: await applicationReply(tx, application, origin) };
  }

  if (task.doingByMember >= MOST_DOING)
    throw conflict(`您已有${MOST_DOING}个任务等待提交，请先提交或取消一些，再报名新任务`);
  if (task.runningByMember >= MOST_RUNNING)
    throw conflict(`您已有${MOST_RUNNING}个报名尚未结束，请等待其中一些审核完成，再报名新任务`);
  // The extra query runs only for tasks that hide the same project.
  if (task.hideSameProject && (await hasDoneProject(tx, user.id, task.projectKey))) {
    throw conflict("已完成过同类任务");
  }
  const fault = repeatFault(task, earlier, now);
  if (fault) throw conflict(fault);
  // The row is locked, so a slot seen here is still there for takeSlot below. The code TASK_FULL
  // is what inTurnAtTask looks for when it decides on a second attempt.
  if (task.availableSlots === 0) throw new Refusal("TASK_FULL", "任务名额已满");
  const benefits = await benefitsInForce(tx, user.id);
  const payout = payoutCents(task.unitRewardMicros, benefits.memberPayoutRateBps);
  // A body without expectedPayoutCents accepts the current payout. The version need not be the
  // latest, only as new as the terms: with termsVersion 3 and version 5, an expected 3 or 4 passes
  // and 2 is refused.
  const { expectedTaskVersion, expectedPayoutCents = payout } = body;
  if (expectedTaskVersion < task.termsVersion || expectedPayoutCents !== payout) {
    throw new Refusal("VERSION_CONFLICT", "赏金或任务要求刚有更新，请核对后再报名");
  }

  await takeSlot(tx).execute({ id: task.id });
  const submitDeadline = addMinutes(now, task.submitLimitMinutes);
  // This only builds the statement; it runs when it is awaited in the return below. Reward, payout
  // rate, benefits and review time are copied, so later changes to the task or the membership
  // leave this application's columns alone. The occurrence counts approved sign-ups only: after
  // two approved and one with another status, this one is number 3.
  const inserted = tx
    .insert(applications)
    .values({
      orderNo: newOrderNo(now),
      taskId: task.id,
      memberId: user.id,
      publisherId: task.publisherId,
      projectKey: task.projectKey,
      taskVersion: task.version,
      // Addresses are stored without the host that this request happened to use.
      taskSnapshot: { ...publicTerms(task, "", "shown"), taskUrl: task.content.taskUrl },
      unitRewardMicros: task.unitRewardMicros,
      quickReview: task.quickReview,
      reviewMinutes: task.quickReview ? task.quickLimitMinutes : task.reviewLimitMinutes,
      payoutBps: benefits.memberPayoutRateBps,
      memberBenefits: benefits,
      occurrence: 1 + earlier.filter(({ status }) => status === "approved").length,
      featured: task.recommendationUntil !== null && task.recommendationUntil > now,
      submitDeadline,
      dueAt: submitDeadline,
    })
    .returning();
  return { application: await applicationReply(tx, await only(inserted), origin) };
}

/**
 * The prepared statements below share these placeholders. Each execute call must supply the names
 * its statement uses: takeSlot needs only the id, lockedTask needs barredSince besides these
 * three.
 */
const blank = {
  id: sql.placeholder("id"),
  memberId: sql.placeholder("memberId"),
  now: sql.placeholder("now"),
};

/** The row that every change of a task's slots waits for. */
async function lockTask(tx: Tx, id: Id<"task">, memberId: Id<"user">, now: Date) {
  const [task] = await lockedTask(tx).execute({ id, memberId, now, barredSince: barredSince(now) });
  if (!task) throw notFound("任务不存在");
  return task;
}

const lockedTask = prepared((db) => {
  // Matches a blacklist mark that the task's publisher set on this member. One dated exactly at
  // the cut-off still bars, an older one does not.
  const barring = and(
    eq(marks.userId, tasks.publisherId),
    eq(marks.type, "blacklist"),
    eq(marks.targetId, blank.memberId),
    gte(barredAt, sql.placeholder("barredSince")),
  );
  // Has no condition on the task, so it counts the member's applications across all tasks.
  const signUpsIn = (...statuses: ApplicationStatus[]) =>
    sql<number>`${db
      .select({ total: count() })
      .from(applications)
      .where(and(eq(applications.memberId, blank.memberId), inArray(applications.status, statuses)))}`;
  // Only the task's row is locked, not the applications or marks that the subqueries read. In
  // PostgreSQL this lock mode makes other writers of the row wait, yet still admits inserts
  // elsewhere that merely refer to it by foreign key.
  return db
    .select({
      ...getTableColumns(tasks),
      doingByMember: signUpsIn("doing"),
      runningByMember: signUpsIn(...openStatuses),
      isDisplayed: sql<boolean>`${isDisplayedAt(blank.now)}`,
      isBarred: sql<boolean>`EXISTS (SELECT FROM ${marks} WHERE ${barring})`,
    })
    .from(tasks)
    .where(eq(tasks.id, blank.id))
    .for("no key update", { of: tasks })
    .prepare("task_to_sign_up_for");
});

/** Without those he has cancelled: they count for nothing, and there may be thousands. */
const earlierSignUps = prepared((db) =>
  db
    .select({ id: applications.id, status: applications.status, createdAt: applications.createdAt })
    .from(applications)
    .where(
      and(
        eq(applications.taskId, blank.id),
        eq(applications.memberId, blank.memberId),
        ne(applications.status, "cancelled"),
      ),
    )
    .prepare("earlier_sign_ups"),
);

/**
 * Subtracts without a condition of its own, so the caller must hold the row's lock and have seen a
 * slot left.
 */
const takeSlot = prepared((db) =>
  db
    .update(tasks)
    .set({ availableSlots: sql`${tasks.availableSlots} - 1` })
    .where(eq(tasks.id, blank.id))
    .prepare("take_slot"),
);

/**
 * Looks at approved applications for whatever task has the same project key. One row is enough to
 * answer, hence the limit.
 */
async function hasDoneProject(tx: Tx, memberId: Id<"user">, projectKey: string) {
  const [done] = await tx
    .select({ id: applications.id })
    .from(applications)
    .where(
      and(
        eq(applications.memberId, memberId),
        eq(applications.status, "approved"),
        eq(applications.projectKey, projectKey),
      ),
    )
    .limit(1);
  return done !== undefined;
}
