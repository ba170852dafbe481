import { TOP_HOURS_FAULT } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import { reviewDeadline } from "../../rules/deadlines";
import { areTopHours, TOP_TIME_SHORT } from "../../rules/promotion";
import { ownCommerce } from "../client/account";
import { settleDoubts, wasCarriedOut } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { boostTask, isShortOfStock } from "../commerce/boosts";
import { openCommercePage } from "../commerce/commerce-screen";
import { usable } from "../commerce/holdings";
import { closest } from "../common/dom";
import { statusMessage } from "../common/problem";
import { serverNow } from "../common/server-time";
import { ownTask, readOwnTask, taskOf } from "../publisher/own-tasks";
import { whenReadAfterWrite } from "../publisher/task-writes";
import { setOut } from "../shell/place";
import { notify } from "../shell/toast";
import { wallet } from "../wallet/wallet";
import { openTopDialog, typedHours } from "./boost-dialogs";
import { editedPlan, openPlanner, shownPlanner } from "./planner";
import { openQuickReviewDialog, quickReview, quickReviewText } from "./quick-review";

/** What the page or phone shell that holds the app may open, read and ask for. */
export const promotionForHosts = {
  /** Of the task, its id is enough. */
  async korvelOpenTaskTopDialog({ id }: { id: string }) {
    const isStillWanted = setOut();
    try {
      const known = ownTask(id);
      const task = known?.status === "active" ? known : await readOwnTask(id);
      if (isStillWanted()) openTopDialog(task);
    } catch (error) {
      notify(statusMessage(error));
    }
  },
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
  korvelRefreshPublisherSchedulePlanner: () => refresh(shownPlanner()?.view ?? {}),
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
  /** A boost that is asked for again with its key is paid once. */
  idempotencyKey?: string;
}

type Wish = { type: "top"; durationHours: number } | ReturnType<typeof quickReview>;

/** Those with a key: of two calls at once, the second would find the stock used up by the first. */
const running = new Map<string, Promise<boolean>>();

/** Tells the user every outcome itself, and never fails. */
async function handleBoost(target: HTMLElement | string, type: string, options: BoostOptions = {}) {
  const { idempotencyKey, durationHours = typedHours(), enabled = true, quickReviewLimitMinutes } = options;
  const wish: Wish =
    type === "expedite"
      ? quickReview(enabled, quickReviewLimitMinutes)
      : { type: "top", durationHours: Math.trunc(durationHours) };
  if (!idempotencyKey) return boost(target, wish, options);

  const taskId = typeof target === "string" ? target : closest(target, "[data-task-id]")?.dataset.taskId;
  // With the host's key alone, another wish or another task would pass for done.
  const key = [idempotencyKey, taskId, ...Object.values(wish)].join(":");
  const outcome = running.get(key) ?? boost(target, wish, options, key).finally(() => running.delete(key));
  running.set(key, outcome);
  return outcome;
}

async function boost(target: HTMLElement | string, wish: Wish, options: BoostOptions, key?: string) {
  try {
    const wasDone = key ? await isDoneBefore(key) : false;
    const isDone = wasDone || (await carryOut(target, wish, options, key, wasDone === undefined));
    if (isDone)
      notify(wish.type === "top" ? `任务已真实置顶 ${wish.durationHours} 小时` : quickReviewText(wish));
    return isDone;
  } catch (error) {
    notify(statusMessage(error));
    return false;
  } finally {
    await whenReadAfterWrite();
  }
}

/** Asked before anything is checked: the first time may have used up the stock, and the task may have ended since. */
async function isDoneBefore(key: string) {
  const isDone = !__DEMONSTRATION__ && (await wasCarriedOut(key));
  // What else is in doubt stays so until `boostTask` asks about it: the next may be paid on top of that.
  if (isDone) await Promise.all([settleDoubts(key), refresh(wallet, ownCommerce)]);
  return isDone;
}

async function carryOut(
  target: HTMLElement | string,
  wish: Wish,
  { confirmed, openPurchase = true }: BoostOptions,
  key?: string,
  mayBeDone = false,
) {
  const task: OwnTask | undefined = typeof target === "string" ? await readOwnTask(target) : taskOf(target);
  if (!task) throw new Error("未找到当前真实任务，请刷新后重试");
  const isActive = task.status === "active";
  if (wish.type === "expedite") {
    if (!isActive && wish.enabled) throw new Error("只有展示中的任务可以使用快审");
    await boostTask(task, wish, key);
    return true;
  }
  if (!isActive) throw new Error("只有展示中的任务可以使用置顶");
  const hours = wish.durationHours;
  if (!areTopHours(hours)) throw new Error(TOP_HOURS_FAULT);
  // Plans and other phones use the same stock.
  await ownCommerce.read();
  const stock = usable("top");
  const lacks = (what: string) => {
    if (openPurchase) openCommercePage("top");
    return new Error(`${what}，请缩短时长或先购买置顶包`);
  };
  // The first time may have used it up: then the server knows the key, and takes nothing more.
  if (stock < hours && !mayBeDone) throw lacks(`可用置顶仅 ${stock} 小时`);
  if (!confirmed && !confirm(`当前可用置顶 ${stock} 小时，确认使用 ${hours} 小时？`)) return false;
  try {
    await boostTask(task, wish, key);
  } catch (error) {
    throw isShortOfStock(error) ? lacks(TOP_TIME_SHORT) : error;
  }
  return true;
}
