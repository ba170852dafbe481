import type { Body } from "../../contract/endpoint";
import type { BoostTask } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
import { ownCommerce } from "../client/account";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import { refresh } from "../client/remote";
import { operateTask } from "../publisher/task-writes";
import { syncPublicTasks } from "../tasks/tasks";
import { freeRefreshesLeft } from "./holdings";
import { closeDialogAbout } from "./purchases";

type Wish = Omit<Body<typeof BoostTask>, "expectedVersion" | "idempotencyKey">;

/** Refreshes or pins a task, or sets its quick review. */
export async function boostTask(task: OwnTask, { isFree, ...wish }: Wish, key?: string) {
  const tidyUp = () => closeDialogAbout(task.id);
  // What it costs is no part of the wish: after a lost answer the free one may be gone, and used for this very refresh.
  const operation = { prefix: "task-boosts", key, scope: [wish], name: nameOf(wish), tidyUp };
  await operateTask(task, operation, (asSeen) =>
    api("POST /publisher/tasks/:id/boosts", { id: task.id, body: { ...wish, isFree, ...asSeen } }),
  );
  if (wish.type === "refresh") countFreeRefresh();
  void refresh({ read: syncPublicTasks });
}

/** The next dialog may open before the stock has been read, and would offer the free refresh again. */
function countFreeRefresh() {
  const { value } = ownCommerce;
  if (!value || freeRefreshesLeft() === 0) return;
  const { dailyBenefits } = value;
  ownCommerce.set({
    ...value,
    dailyBenefits: {
      ...dailyBenefits,
      freeRefreshUsed: dailyBenefits.freeRefreshUsed + 1,
      freeRefreshRemaining: dailyBenefits.freeRefreshRemaining - 1,
    },
  });
  void refresh(ownCommerce);
}

function nameOf({ type, durationHours, enabled, quickReviewLimitMinutes }: Wish): string {
  if (type === "refresh") return "刷新";
  if (type === "top") return `置顶（${durationHours}小时）`;
  return enabled ? `开启快审（${quickReviewLimitMinutes}分钟）` : "关闭快审";
}

export const isShortOfStock = (error: unknown) =>
  error instanceof ApiError && error.code === "INVENTORY_INSUFFICIENT";
