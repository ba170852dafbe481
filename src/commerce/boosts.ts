import type { Body } from "../../contract/endpoint";
import type { BoostTask } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import { refresh } from "../client/remote";
import { operateTask } from "../publisher/task-writes";
import { syncPublicTasks } from "../tasks/tasks";
import { closeDialogAbout } from "./purchases";

type Wish = Omit<Body<typeof BoostTask>, "expectedVersion" | "idempotencyKey">;

/** Refreshes or pins a task, or sets its quick review. */
export async function boostTask(task: OwnTask, wish: Wish) {
  const tidyUp = () => closeDialogAbout(task.id);
  await operateTask(task, { prefix: "task-boost", scope: [wish], name: nameOf(wish), tidyUp }, (asSeen) =>
    api("POST /publisher/tasks/:id/boosts", { id: task.id, body: { ...wish, ...asSeen } }),
  );
  void refresh({ read: syncPublicTasks });
}

function nameOf({ type, durationHours, enabled, quickReviewLimitMinutes }: Wish): string {
  if (type === "refresh") return "刷新";
  if (type === "top") return `置顶（${durationHours}小时）`;
  return enabled ? `开启快审（${quickReviewLimitMinutes}分钟）` : "关闭快审";
}

export const isShortOfStock = (error: unknown) =>
  error instanceof ApiError && error.code === "INVENTORY_INSUFFICIENT";
