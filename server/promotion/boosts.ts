/*
 * Spends a publisher's stock on showing a task more prominently, and switches its quick review.
 * Every route locks the task before it checks anything, and does all its work in one transaction,
 * so a refusal thrown late also undoes what was already taken. The three kinds of boost only
 * return their changes and log line; `boost` writes both. Recommendations take a path of their
 * own, with the expected end time in place of the version.
 */
import { and, eq } from "drizzle-orm";
import { TOP_HOURS_FAULT } from "../../contract/choices";
import { BoostTask, RecommendTask, StopRecommendation } from "../../contract/promotion";
import { QUICK_REVIEW_TIME } from "../../rules/deadlines";
import {
  areTopHours,
  HOUR_SECONDS,
  NO_FREE_REFRESH,
  ONLY_ACTIVE_TASKS,
  prolonged,
  promotionObstacle,
  TOP_TIME_SHORT,
} from "../../rules/promotion";
import { clock } from "../base/clock";
import { conflict, invalid, Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { type Task, tasks } from "../database/schema";
import { takeFreeRefresh } from "../holdings/free-refreshes";
import { changeStock, type Stock } from "../holdings/stock";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, HALF_DAY } from "../http/recent-sign-in";
import { transact } from "../http/transact";
import { ownDeadlinesFirst } from "../publisher/deadlines";
import { recordTaskOperation } from "../records/audit";
import { isDisplayedAt } from "../tasks/on-offer";
import { changeTask, checkVersion, lockOwnTask } from "../tasks/own-task";
import { ownTaskReply } from "../tasks/own-task-reply";
import { causeOf, pin } from "../tasks/promotion-effects";

export const boostRoutes: Routes = async (app) => {
  answer(app, BoostTask, transact(boost), ownDeadlinesFirst);
  answer(app, RecommendTask, transact(recommend), ownDeadlinesFirst);
  answer(app, StopRecommendation, transact(stopRecommendation));
};

type Wish = Asked<typeof BoostTask>["body"];

/** What a boost changes in its task, and its line in the log */
interface Boost {
  changes: Partial<Task>;
  operation: string;
  detail: string;
}

export async function boost(tx: Tx, { user, params, body, origin }: Asked<typeof BoostTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // Compared with `false` itself, because a missing `enabled` means switching on.
  const endsQuickReviewInPause = body.enabled === false && task.status === "paused";
  // Refreshes and pins need a task that people can see now; quick review only an active one. At
  // noon, a task shown from 10:00 to 10:59 is refused a pin but can still get quick review.
  if (body.type !== "expedite") checkOnOffer(task, await isInDisplayHours(tx, task));
  else if (task.status !== "active" && !endsQuickReviewInPause) throw conflict(ONLY_ACTIVE_TASKS);
  checkVersion(task, body.expectedVersion);
  // It pays whoever signs up within minutes, and so counts like an approval.
  if (body.type === "expedite" && body.enabled !== false) {
    // New minutes for a quick review that is already on pass through here too; only switching off
    // does not.
    checkRecentSignIn(user, HALF_DAY, "开启快审，到时未审核的订单自动通过并付款");
    await checkNotJustReset(tx, user.id, "开启快审");
  }
  // `expedite` returns its result directly and the others a promise; the `await` takes both.
  const { changes, operation, detail } = await { refresh, top, expedite }[body.type](tx, task, body);
  await changeTask(tx, task, changes);
  await recordTaskOperation(tx, task.id, operation, `${task.title} · ${detail}`, user.id);
  return { task: await ownTaskReply(tx, task.id, origin) };
}

async function refresh(tx: Tx, task: Task, { isFree: wasOfferedFree }: Wish): Promise<Boost> {
  // The free one is tried first, whatever the publisher was shown. `wasOfferedFree` matters only
  // when there is none.
  const isFree = await takeFreeRefresh(tx, task.publisherId, task.id);
  if (!isFree) {
    await spend(tx, task, "刷新次数不足，请购买刷新包", ({ take }) =>
      take(causeOf(task, "refresh", "use"), 1),
    );
    // Only now: whoever has none at all has to buy some.
    if (wasOfferedFree) throw conflict(NO_FREE_REFRESH);
  }
  const detail = isFree ? "会员每日免费刷新" : "使用刷新包";
  return { changes: { refreshedAt: clock.now() }, operation: "task-refresh", detail };
}

async function top(tx: Tx, task: Task, { durationHours: hours }: Wish): Promise<Boost> {
  // Refuses 0, 1.5 or a missing number before any stock is touched.
  if (!areTopHours(hours)) throw invalid(TOP_HOURS_FAULT);
  // `pin` takes the hours and gives the changes for the task in one go, or null if they do not
  // suffice.
  const changes = await spend(tx, task, TOP_TIME_SHORT, (stock) => pin(stock, task, hours, "use"));
  return { changes, operation: "task-top", detail: `${hours}小时` };
}

/**
 * Existing sign-ups keep the review time that they were promised. Workers who still see the old time have to confirm
 * the new one, hence the new `termsVersion`.
 */
function expedite(
  _tx: Tx,
  task: Task,
  { enabled = true, quickReviewLimitMinutes: minutes = 60 }: Wish,
): Boost {
  // A task at version 4 gets 5 here, above any version that workers have seen. Switching off
  // raises it as well.
  const changes = { quickReview: enabled, termsVersion: task.version + 1 };
  // Only this branch sets the minutes, so switching off keeps the last limit.
  if (enabled) {
    return {
      changes: { ...changes, quickLimitMinutes: minutes },
      operation: task.quickReview ? "task-quick-review-update" : "task-quick-review-enable",
      detail: `${QUICK_REVIEW_TIME} · ${minutes}分钟 · 仅新报名订单生效`,
    };
  }
  if (!task.quickReview) throw conflict("当前任务未开启快审");
  return { changes, operation: "task-quick-review-disable", detail: "后续新报名订单恢复普通审核" };
}

export async function recommend(tx: Tx, { user, params, body, origin }: Asked<typeof RecommendTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // Days of recommendation outlast the hours in which a task is not shown.
  checkOnOffer(task);
  // Before the spending, so that a press on an outdated page costs no days.
  checkUntil(task, body.expectedUntil);
  await spend(tx, task, "推荐时长不足", ({ take }) => take(causeOf(task, "recommend", "use"), body.days));
  const seconds = body.days * 24 * HOUR_SECONDS;
  // Days are added to a period that still runs: one day bought with three left ends in four.
  await recommendUntil(tx, task, prolonged(task.recommendationUntil, seconds, clock.now()));
  return { task: await ownTaskReply(tx, task.id, origin) };
}

/** The days that are left do not come back. */
async function stopRecommendation(tx: Tx, { user, params, query, origin }: Asked<typeof StopRecommendation>) {
  // There is no check of the status, so a recommendation can be given up even while the task is
  // paused.
  const task = await lockOwnTask(tx, params.id, user.id);
  checkUntil(task, query.expectedUntil);
  await recommendUntil(tx, task, null);
  return { task: await ownTaskReply(tx, task.id, origin) };
}

/** Days may have been spent, or given up, on another device. One that has run out is as good as none. */
function checkUntil({ recommendationUntil }: Task, expected: string | null | undefined) {
  const now = clock.now();
  // Lifts every past or missing time to now, so an end an hour ago equals none. Both sides must
  // use the same `now`, or two ended periods would differ by milliseconds. An `expected` left out
  // skips the check, while null says that none was shown.
  const running = (until: Date | null) => Math.max(until?.getTime() ?? 0, now.getTime());
  if (
    expected !== undefined &&
    running(recommendationUntil) !== running(expected ? new Date(expected) : null)
  )
    throw new Refusal("VERSION_CONFLICT", "推荐时间已变化，请核对后再操作");
}

/** The task's version stays, because nothing that a user confirms depends on the recommendation. */
function recommendUntil(tx: Tx, { id }: Task, recommendationUntil: Date | null) {
  return tx.update(tasks).set({ recommendationUntil }).where(eq(tasks.id, id));
}

/**
 * The answer about display hours may be left out, as `recommend` does; the hours then do not
 * count.
 */
function checkOnOffer(...task: Parameters<typeof promotionObstacle>) {
  const obstacle = promotionObstacle(...task);
  if (obstacle) throw conflict(obstacle);
}

/**
 * The database applies the same kind of condition to this one row, so the count is 1 or 0.
 */
async function isInDisplayHours(tx: Tx, { id }: Task) {
  return (await tx.$count(tasks, and(eq(tasks.id, id), isDisplayedAt(clock.now())))) > 0;
}

async function spend<Taken>(tx: Tx, task: Task, shortage: string, take: (stock: Stock) => Taken | null) {
  // `take` reports a shortage with null. Its result must never be another falsy value, such as 0,
  // which would be refused as a shortage too.
  const taken = await changeStock(tx, [task.publisherId], take);
  if (!taken) throw new Refusal("INVENTORY_INSUFFICIENT", shortage);
  return taken;
}
