import type { OwnTask } from "../../contract/tasks";
import { reviewDeadline } from "../../rules/deadlines";
import { statusMessage } from "../common/problem";
import { serverNow } from "../common/server-time";
import { ownTask, readOwnTask, taskOf } from "../publisher/own-tasks";
import { notify } from "../shell/toast";
import { openTopDialog, topTask, typedHours } from "./boost-dialogs";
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
}

/** Tells the user every outcome itself, and never fails. */
async function handleBoost(
  target: HTMLElement | string,
  type: string,
  options: BoostOptions = {},
): Promise<boolean> {
  const { confirmed, durationHours = typedHours(), enabled = true, quickReviewLimitMinutes } = options;
  try {
    const task: OwnTask | undefined = typeof target === "string" ? await readOwnTask(target) : taskOf(target);
    if (!task) throw new Error("未找到当前真实任务，请刷新后重试");
    if (type === "expedite") await setQuickReview(task, enabled, quickReviewLimitMinutes);
    else if (confirmed || confirm(`确认使用 ${durationHours} 小时置顶？`)) await topTask(task, durationHours);
    else return false;
    return true;
  } catch (error) {
    notify(statusMessage(error));
    return false;
  }
}
