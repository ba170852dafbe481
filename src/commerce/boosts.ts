import type { Body } from "../../contract/endpoint";
import type { BoostTask } from "../../contract/promotion";
import type { OwnTask } from "../../contract/tasks";
import { ApiError, api } from "../backend/api";
import { whenCarriedOut } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { ownTaskSource } from "../publisher/own-tasks";
import { closeDialog, type Dialog, shownDialog } from "../publisher/publisher-dialog";
import { operateTask, readAfterWrite } from "../publisher/task-writes";
import { showToast } from "../shell/toast";
import { syncPublicTasks } from "../tasks/tasks";
import { closeDialogAbout } from "./commerce-dialog";

type Wish = Omit<Body<typeof BoostTask>, "expectedVersion" | "idempotencyKey">;

/** The publisher's dialog in which the last one was asked for */
let askedIn: Dialog | undefined;

/** Refreshes or pins a task, or sets its quick review. */
export async function boostTask(task: OwnTask, wish: Wish) {
  askedIn = shownDialog();
  await operateTask(task, { prefix: "task-boost", scope: [wish] }, (asSeen) =>
    api("POST /publisher/tasks/:id/boosts", { id: task.id, body: { ...wish, ...asSeen } }),
  );
  void refresh({ read: syncPublicTasks });
}

export const isShortOfStock = (error: unknown) =>
  error instanceof ApiError && error.code === "INVENTORY_INSUFFICIENT";

/** A boost whose reply was lost must not be bought a second time from the dialog that is still open. */
export function followBoosts() {
  whenCarriedOut("task-boost", (id) => {
    closeDialogAbout(id);
    if (askedIn) closeDialog(askedIn);
    showToast("刚才的操作已生效，无需重复操作", { ms: 5_000 });
    void refresh(ownTaskSource(id), { read: readAfterWrite });
  });
}
