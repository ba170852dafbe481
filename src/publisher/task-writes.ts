import type { OwnTask } from "../../contract/tasks";
import { ownCommerce } from "../client/account";
import type { Sent } from "../client/api";
import { isRefusal } from "../client/api-error";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { closeDialog, shownDialog } from "../shell/dialog";
import { readShownViews } from "../shell/views";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { syncPublicTasks } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { ownTaskSource, takeOwnTask } from "./own-tasks";

interface Operation {
  prefix: string;
  key?: string | undefined;
  /** What tells two of its kind on one task apart. Without it, the version of the task does. */
  scope?: unknown[];
  /** These as in `keyedWrite`. The publisher's own dialog is closed anyway. */
  name: string;
  draft?: string;
  tidyUp?: () => void;
}

/**
 * A keyed write on a task as the user sees it. Its dialog closes when it has succeeded. After a refusal,
 * which is told at once, the task is read anew: the next press rests on what holds then.
 */
export async function operateTask<Reply extends object>(
  { id, version }: OwnTask,
  { prefix, key, scope = [version], name, draft, tidyUp }: Operation,
  send: (asSeen: { idempotencyKey: string; expectedVersion: number }) => Sent<Reply & { task?: OwnTask }>,
): Promise<Reply> {
  const dialog = shownDialog();
  const close = () => dialog && closeDialog(dialog);
  const closeAll = () => {
    close();
    tidyUp?.();
  };
  try {
    const reply = await keyedWrite(
      { prefix, key, scope: [id, ...scope], version, name, draft, tidyUp: closeAll },
      (idempotencyKey, expectedVersion) => send({ idempotencyKey, expectedVersion }),
    );
    if (reply.task) takeOwnTask(reply.task);
    close();
    void readAfterWrite();
    return reply;
  } catch (error) {
    if (isRefusal(error)) void Promise.all([refresh(ownTaskSource(id)), readAfterWrite()]);
    throw error;
  }
}

let lastReading: Promise<void> | undefined;

/** For hosts, who read balance and stock when their call ends */
export const whenReadAfterWrite = () => lastReading;

/**
 * What a publisher's write may have changed: the open views, his balance and stock, the count of what waits, and the
 * offers on the tabs below. Never fails.
 */
export function readAfterWrite() {
  const offers = { read: syncPublicTasks };
  lastReading = refresh({ read: readShownViews }, wallet, ownCommerce, ownTaskCounts, offers);
  return lastReading;
}
