/*
 * Spends stock on a task to top, refresh or recommend it, and switches its quick review. Requests
 * and host outcomes lead to the same helpers: the task is checked first, then the stock is taken,
 * and only then is the task changed and the operation logged. The two helpers that take the stock
 * for topping and refreshing are also used by scheduled plans; they neither log through changeTask
 * nor save, which is left to their callers.
 */
import { quickReviewLimits, TOP_HOURS_FAULT } from "../../contract/choices";
import type { BoostTask, RecommendTask } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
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
import type { SimulatedRequest } from "../client/demonstration";
import { taskForHost } from "../publisher/host-records";
import { hasFreeRefresh, moveStock } from "./commerce";
import { owned } from "./owned";
import { shown } from "./platform";
import { changeTask, ownTaskOf } from "./publisher";
import { refuse, taskFor } from "./publisher-center";

/** Promotion by hand without a server */
export const promotionAnswers = {
  "POST /publisher/tasks/:id/boosts"({ id, body }: SimulatedRequest<typeof BoostTask>) {
    if (body.type === "expedite") return setQuickReview(id, body.enabled, body.quickReviewLimitMinutes);
    return body.type === "top" ? topByHand(id, body.durationHours) : refreshByHand(id, body.isFree);
  },
  "POST /publisher/tasks/:id/recommendation"({ id, body: { days } }: SimulatedRequest<typeof RecommendTask>) {
    const task = taskOnOffer(id);
    // Taking the stock is the test itself: a shortage gives false and nothing is prolonged.
    // Recommendation is counted in days here but prolonged in hours, so 3 days become 72 hours.
    refuse(!moveStock(task, "recommend", -days, "") && "推荐时长不足");
    return changeTask(task, { recommendationUntil: longer(task.recommendationUntil, days * 24) });
  },
  "DELETE /publisher/tasks/:id/recommendation": ({ id }: SimulatedRequest<typeof RecommendTask>) =>
    changeTask(ownTaskOf(id), { recommendationUntil: null }),
};

/** What a host page may do in the publisher's place */
export const promotionOutcomes = {
  korvelUseTaskRefresh: shown(({ taskId = "", automation = false }) => {
    const task = taskOnOffer(taskId);
    // Read before refreshing, since the refresh may use up the free one and the answer would then
    // name the wrong source.
    const refreshSource = !automation && hasFreeRefresh() ? "membership-daily" : "refresh-package";
    if (automation) refuse(!renew(task, "自动刷新") && "自动刷新需要刷新包，请先购买刷新包");
    else refreshByHand(taskId);
    return { ...taskForHost(task), refreshSource, walletCost: 0 };
  }),
  korvelUseTaskTop: shown(({ taskId = "", hours = 1 }) => taskForHost(topByHand(taskId, hours).task)),
  korvelPublisherSetQuickReview: shown(({ taskId = "", enabled = true, minutes = 60 }) =>
    taskForHost(setQuickReview(taskId, enabled, minutes).task),
  ),
};

function taskOnOffer(id: string) {
  const task = ownTaskOf(id);
  refuse(promotionObstacle(task));
  return task;
}

/**
 * Without an end so far, the time starts from 1970, long past; the present is passed along so that
 * prolonged can compare the two.
 */
const longer = (until: string | null, hours: number) =>
  prolonged(new Date(until ?? 0), hours * HOUR_SECONDS, new Date()).toISOString();

/** False when the stock is short. `what` names it in the records. */
export function pin(task: OwnTask, hours: number, what: string): boolean {
  // Top time is kept in seconds, so the hours are converted before they are taken. The end of the
  // topping moves only when the stock covered all of them.
  const isCovered = moveStock(task, "top", -hours * HOUR_SECONDS, what);
  if (isCovered) task.toppedUntil = longer(task.toppedUntil, hours);
  return isCovered;
}

export function renew(task: OwnTask, what: string): boolean {
  const isCovered = moveStock(task, "refresh", -1, what);
  if (isCovered) task.refreshedAt = new Date().toISOString();
  return isCovered;
}

function refreshByHand(id: string, wasOfferedFree = false) {
  const task = taskOnOffer(id);
  // Someone who was offered a free refresh must not pay with a pack unasked. With no packs left
  // this is passed over, and the shortage below is reported instead.
  refuse(wasOfferedFree && !hasFreeRefresh() && owned().stock.refresh > 0 && NO_FREE_REFRESH);
  // Has to be settled before renew(), which may use up the free refresh.
  const source = hasFreeRefresh() ? "会员每日免费刷新" : "使用刷新包";
  refuse(!renew(task, "任务刷新") && "刷新次数不足，请购买刷新包");
  // No fields to change: renew() has already set the time, and this call is for the log entry.
  return changeTask(task, {}, "task-refresh", source);
}

function topByHand(id: string, hours = 0) {
  const task = taskOnOffer(id);
  refuse(!areTopHours(hours) && TOP_HOURS_FAULT);
  refuse(!pin(task, hours, "任务置顶") && TOP_TIME_SHORT);
  // As with refreshing, pin() has already moved the end of the topping, and the empty change only
  // records the hours.
  return changeTask(task, {}, "task-top", `${hours}小时`);
}

function setQuickReview(id: string, enabled = true, minutes = 60) {
  // Switching off needs quick review to be on, but not that the task is on display; switching on
  // below requires the latter.
  if (!enabled) {
    refuse(!ownTaskOf(id).expeditedReview && "当前任务未开启快审");
    return changeTask(
      ownTaskOf(id),
      { expeditedReview: false, reviewMode: "standard" },
      "task-quick-review-disable",
      "后续新报名订单恢复普通审核",
    );
  }
  const task = taskFor(id, "pause", ONLY_ACTIVE_TASKS);
  // A limit that is not among those offered becomes 60 minutes instead of being refused.
  const quickReviewLimitMinutes = quickReviewLimits.find((offered) => offered === minutes) ?? 60;
  // Chosen before the change, which sets expeditedReview and would make every switch look like an
  // update.
  const operation = task.expeditedReview ? "task-quick-review-update" : "task-quick-review-enable";
  return changeTask(
    task,
    { expeditedReview: true, reviewMode: "quick", quickReviewLimitMinutes },
    operation,
    `${QUICK_REVIEW_TIME} · ${quickReviewLimitMinutes}分钟 · 仅新报名订单生效`,
  );
}
