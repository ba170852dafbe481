import { TOP_HOURS_FAULT } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import { reviewDeadline } from "../../rules/deadlines";
import { areTopHours, TOP_TIME_SHORT } from "../../rules/promotion";
import { ownCommerce } from "../client/account";
import { boostTask, isShortOfStock } from "../commerce/boosts";
import { openCommercePage } from "../commerce/commerce-screen";
import { usable } from "../commerce/holdings";
import { statusMessage } from "../common/problem";
import { serverNow } from "../common/server-time";
import { ownTask, readOwnTask, taskOf } from "../publisher/own-tasks";
import { notify } from "../shell/toast";
import { openTopDialog, typedHours } from "./boost-dialogs";
import { editedPlan, openPlanner, shownPlanner } from "./planner";
import { openQuickReviewDialog, setQuickReview } from "./quick-review";

/** What the page or phone shell that holds the app may open, read and ask for. */
export const promotionForHosts = {
  korvelOpenTaskTopDialog: openTopDialog,
  korvelOpenQuickReviewDialog: openQuickReviewDialog,
  korvelOpenPublisherSchedulePlanner(taskId: string, kind = "top"): boolean {
    if (ownTask(taskId)) openPlanner(taskId, kind === "refresh" ? kind : "top");
    return ownTask(taskId) !== undefined;
  },
  korvelGetPublisherScheduleContext() {
    const planner = shownPlanner();
    return {
      taskId: planner?.taskId ?? "",
      kind: planner?.type ?? "top",
      editingPlanId: (planner && editedPlan(planner)?.id) ?? "",
    };
  },
  korvelRefreshPublisherSchedulePlanner: () => shownPlanner()?.view.read?.(),
  korvelCalculatePublisherReviewDeadline({
    reviewMode = "standard",
    submittedAt = serverNow(),
    reviewLimitMinutes = 60,
  } = {}): number {
    const quickReview = reviewMode === "quick";
    const reviewMinutes = quickReview ? 5 : reviewLimitMinutes || 60;
    return reviewDeadline(new Date(Number(submittedAt)), { quickReview, reviewMinutes }).getTime();
  },
  korvelHandlePublisherBoost: handleBoost,
};

interface BoostOptions {
  confirmed?: boolean;
  durationHours?: number;
  enabled?: boolean;
  quickReviewLimitMinutes?: number;
  /** Whether the packs are shown to whoever has too little top time */
  openPurchase?: boolean;
}

/** Tells the user every outcome itself, and never fails. */
async function handleBoost(
  target: HTMLElement | string,
  type: string,
  options: BoostOptions = {},
): Promise<boolean> {
  const { enabled = true, quickReviewLimitMinutes } = options;
  try {
    const task: OwnTask | undefined = typeof target === "string" ? await readOwnTask(target) : taskOf(target);
    if (!task) throw new Error("未找到当前真实任务，请刷新后重试");
    const isActive = task.status === "active";
    if (type !== "expedite") {
      if (!isActive) throw new Error("只有展示中的任务可以使用置顶");
      return await pin(task, options);
    }
    if (!isActive && enabled) throw new Error("只有展示中的任务可以使用快审");
    await setQuickReview(task, enabled, quickReviewLimitMinutes);
    return true;
  } catch (error) {
    notify(statusMessage(error));
    return false;
  }
}

async function pin(
  task: OwnTask,
  { confirmed, durationHours = typedHours(), openPurchase = true }: BoostOptions,
) {
  const hours = Math.trunc(durationHours);
  if (!areTopHours(hours)) throw new Error(TOP_HOURS_FAULT);
  // Plans and other phones use the same stock.
  await ownCommerce.read();
  const stock = usable("top");
  const lacks = (what: string) => {
    if (openPurchase) openCommercePage("top");
    return new Error(`${what}，请缩短时长或先购买置顶包`);
  };
  if (stock < hours) throw lacks(`可用置顶仅 ${stock} 小时`);
  if (!confirmed && !confirm(`当前可用置顶 ${stock} 小时，确认使用 ${hours} 小时？`)) return false;
  try {
    await boostTask(task, { type: "top", durationHours: hours });
  } catch (error) {
    throw isShortOfStock(error) ? lacks(TOP_TIME_SHORT) : error;
  }
  notify(`任务已真实置顶 ${hours} 小时`);
  return true;
}
