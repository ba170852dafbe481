/*
 * Binds the publisher's promotion controls to their handlers. Buttons that confirm a write are
 * handed over in `actions`, while `startPromotion` attaches click listeners for those that open a
 * dialog, the planner or the shop. Handlers that need a task are wrapped in `withTask`, which
 * finds it from the pressed control. `./basic-server` is imported for its effect alone: it
 * registers supplements for plan replies.
 */
import "./basic-server";
import "./promotion.css";
import type { OwnTask } from "../../contract/tasks";
import type { Area } from "../client/area";
import { openCommercePage } from "../commerce/commerce-screen";
import { byId, onInside } from "../common/dom";
import { ownTask, taskOf } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { closeDialog } from "../shell/dialog";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";
import { openRefreshDialog, openTopDialog, refreshTask, topTask, typedHours } from "./boost-dialogs";
import { promotionForHosts } from "./for-hosts";
import { planActions } from "./plan-actions";
import { edit, openPlanner, shownPlanner } from "./planner";
import { askToEndQuickReview, chosenLimit, openQuickReviewDialog, setQuickReview } from "./quick-review";

/** How a publisher brings a task forward: by hand in a dialog, or by plan. */
export const promotion: Area = {
  start: startPromotion,
  actions: [
    confirming("refresh-confirm", refreshTask),
    confirming("manual-top-confirm", (task) => topTask(task, typedHours())),
    confirming("quick-review-save", (task) => setQuickReview(task, true, chosenLimit())),
    confirming("quick-review-disable-confirm", (task) => setQuickReview(task, false)),
    ...planActions,
  ],
  // Plans run while the user watches them.
  readNews: async () => shownPlanner()?.view.read?.(),
  host: promotionForHosts,
};

function confirming(name: string, write: (task: OwnTask) => Promise<void>) {
  return { control: `[data-publisher-dialog="${name}"]`, run: withTask(write) };
}

/** In the view of one task a control need not name it. */
function withTask(handle: (task: OwnTask) => unknown) {
  // The task is looked up at the press, not when the listener is attached, so the handler gets it
  // as the app knows it then.
  return (control: HTMLElement) => {
    const task = taskOf(control) ?? ownTask(publisherPage.shown()?.id);
    return task ? handle(task) : notify("未找到当前真实任务，请刷新后重试");
  };
}

function startPromotion() {
  // Hosts find the way out of a planner by a mark on the page's back button.
  drawsItself(byId("publisherPage"), () =>
    byId("publisherPageBack").toggleAttribute("data-schedule-planner-back", shownPlanner() !== undefined),
  );
  // The same control may stand on the page or in a dialog above it, so both containers listen.
  function pressed(selector: string, handle: (control: HTMLElement) => unknown) {
    for (const id of ["publisherPage", "publisherDialog"]) onInside(byId(id), "click", selector, handle);
  }

  pressed('[data-task-action="refresh"]', withTask(openRefreshDialog));
  pressed('[data-task-action="top"]', withTask(openTopDialog));
  pressed('[data-task-action="quick-review"]', withTask(openQuickReviewDialog));
  pressed('[data-publisher-dialog="quick-review-disable"]', withTask(askToEndQuickReview));

  // For "top" the loop binds `schedule-top` to the planner, and `top-pack` and `manual-top-buy` to
  // the shop. `as const` keeps `type` a literal, as `openPlanner` is given it.
  for (const [type, plans, buy] of [
    ["top", "schedule-top", "manual-top-buy"],
    ["refresh", "auto-refresh", "refresh-buy-pack"],
  ] as const) {
    pressed(
      `[data-task-action="${plans}"], [data-schedule-planner-open="${type}"]`,
      withTask(({ id }) => openPlanner(id, type)),
    );
    pressed(
      `[data-task-action="${type}-pack"], [data-publisher-dialog="${buy}"], [data-plan-buy="${type}"]`,
      () => {
        // The buy link sits in a boost dialog, which would otherwise stay open over the shop.
        closeDialog();
        openCommercePage(type);
      },
    );
  }

  pressed('[data-plan-action="edit"], [data-plan-action="cancel-edit"]', ({ dataset }) => {
    const planner = shownPlanner();
    // The cancel button carries no plan id, so it passes an empty one, which turns the form back
    // to a new plan.
    if (planner) edit(planner, dataset.planId ?? "");
    byId("publisherPlanForm").scrollIntoView({ block: "nearest" });
  });
}
