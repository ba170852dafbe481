import type { Body } from "../../contract/endpoint";
import type { BoostTask } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
import { ownCommerce } from "../backend/account";
import { ApiError, api } from "../backend/api";
import { keyedWrite, whenCarriedOut } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { showToast } from "../shell/toast";
import { syncPublicTasks } from "../tasks/tasks";
import { closeDialogAbout } from "./commerce-dialog";
import { activeTasks } from "./pack-view";

export type Wish = Omit<Body<typeof BoostTask>, "expectedVersion" | "idempotencyKey">;

/** Refreshes or pins a task, or sets its quick review. Each raises its version, which the next one has to know. */
export async function boostTask({ id, version }: OwnTask, wish: Wish) {
  try {
    const { task } = await keyedWrite(
      { prefix: "task-boost", scope: [id, wish], version, note: id },
      (idempotencyKey, expectedVersion) =>
        api("POST /publisher/tasks/:id/boosts", { id, body: { ...wish, expectedVersion, idempotencyKey } }),
    );
    activeTasks.change((known) => known.map((other) => (other.id === id ? task : other)));
    void refresh(ownCommerce, { read: syncPublicTasks });
  } catch (error) {
    void refresh(ownCommerce, activeTasks);
    throw error;
  }
}

export const isShortOfStock = (error: unknown) =>
  error instanceof ApiError && error.code === "INVENTORY_INSUFFICIENT";

export function followBoosts() {
  whenCarriedOut("task-boost", (id) => {
    closeDialogAbout(id);
    showToast("刚才的操作已生效，无需重复操作", { ms: 5_000 });
    void refresh(ownCommerce, activeTasks);
  });
}
