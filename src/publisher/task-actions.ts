/*
 * Carries out what a publisher does to his own task: pause, resume, delist, note, delete. Controls
 * that ask first open a dialog through `startTaskDialogs`; the dialog's confirming button is then
 * matched by an entry of `taskActions`, which does the write. Writes on the task's state go
 * through `operateTask`, while the note and the deletion call the API directly and start
 * `readAfterWrite` themselves. Success is told only after the awaited write, so a failed one skips
 * the message.
 */
import type { OwnTask } from "../../contract/tasks";
import { yuan } from "../../rules/money";
import { HOUR_SECONDS, secondsLeft } from "../../rules/promotion";
import { undecidedCount } from "../../rules/task-states";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { holds, writeOrCheck } from "../client/unkeyed-writes";
import { byId, onInside } from "../common/dom";
import { serverNow } from "../common/server-time";
import { closeDialog, shownDialog, typedInDialog } from "../shell/dialog";
import { notify, showToast } from "../shell/toast";
import { openHigherPrice, openMoreSlots } from "./increase-dialogs";
import { dropOwnTask, ownTask, ownTaskSource, takeOwnTask } from "./own-tasks";
import {
  delistDialog,
  fullName,
  isRecommended,
  noteDialog,
  onTask,
  openTaskDialog,
  pauseDialog,
  settlementDialog,
} from "./task-dialogs";
import { operateTask, readAfterWrite } from "./task-writes";

/** The controls that ask first, wherever on the page they stand */
export function startTaskDialogs() {
  const openers: Record<string, (task: OwnTask) => void> = {
    increase: openMoreSlots,
    "increase-price": openHigherPrice,
    end: (task) => openTaskDialog(task, "下架任务并退款", delistDialog),
    note: (task) => openTaskDialog(task, "私有备注", noteDialog),
    detail: (task) => openTaskDialog(task, task.title, settlementDialog),
  };
  // One listener for each action sits on the page, and `onTask` finds the task at the time of the
  // click.
  for (const [action, open] of Object.entries(openers)) {
    onInside(byId("publisherPage"), "click", `[data-task-action="${action}"]`, onTask(open));
  }
}

export const taskActions: Action[] = [
  { control: '[data-task-action="pause"]', run: onTask(pauseOrAsk) },
  { control: '[data-publisher-dialog="confirm-pause-task"]', run: onTask(pause) },
  { control: '[data-task-action="resume"]', run: onTask(resume) },
  { control: '[data-publisher-dialog="end-task"]', run: onTask(delist) },
  { control: '[data-publisher-dialog="save-note"]', run: onTask(saveNote) },
];

/**
 * The operation is part of the prefix and of the path, so a pause and a resume of one task never
 * share a prefix.
 */
export function changeStatus(task: OwnTask, operation: "pause" | "resume") {
  return operateTask(
    task,
    { prefix: `task-${operation}`, name: operation === "pause" ? "暂停任务" : "开启任务" },
    (body) => api(`POST /publisher/tasks/:id/${operation}`, { id: task.id, body }),
  );
}

/** Asks where something is lost: a recommendation, or less than an hour of a pin, which goes back but lies idle. */
function pauseOrAsk(task: OwnTask) {
  // A task without a pin counts from 1970, so nothing is left of it. With 40 minutes left (2400
  // seconds) the user is asked; with 90 minutes and no recommendation the task is paused at once.
  const topSeconds = secondsLeft(new Date(task.toppedUntil ?? 0), new Date(serverNow()));
  const losesSomething = isRecommended(task) || (topSeconds > 0 && topSeconds < HOUR_SECONDS);
  return losesSomething ? openTaskDialog(task, "暂停任务", pauseDialog) : pause(task);
}

async function pause(task: OwnTask) {
  await changeStatus(task, "pause");
  // Read after the write, because `operateTask` may have put a newer task in place; the pressed
  // one serves if it is gone from the store.
  const { applicationCounts } = ownTask(task.id) ?? task;
  const done = "任务已在真实后端暂停";
  // With 2 in progress and 3 undecided, the message speaks of 5 orders; with none it is the short
  // one.
  const running = applicationCounts.doing + undecidedCount(applicationCounts);
  if (running === 0) return notify(done);
  showToast(`${done}。已报名的 ${running} 单照常进行，逾期未审核将自动付款`, { ms: 6000 });
}

async function resume(task: OwnTask) {
  await changeStatus(task, "resume");
  notify("任务已在真实后端恢复展示");
}

async function delist(task: OwnTask) {
  notify(`任务已下架，真实退款 ${yuan(await endTask(task))}`);
}

/** Gives what came back to the wallet. */
export async function endTask(task: OwnTask): Promise<number> {
  const { refundedCents } = await operateTask(task, { prefix: "task-end", name: "下架退款" }, (body) =>
    api("POST /publisher/tasks/:id/end", { id: task.id, body }),
  );
  return refundedCents;
}

async function saveNote({ id }: OwnTask) {
  // Dialog and text are taken before the wait, so that what is closed later is the dialog the note
  // was typed in.
  const dialog = shownDialog();
  const privateNote = typedInDialog("publisherPrivateNote").trim();
  const write = api("PUT /publisher/tasks/:id/settings", { id, body: { privateNote } });
  // This write carries no idempotency key. `writeOrCheck` is therefore also given the task's
  // source and a test of whether the note already stands there.
  await writeOrCheck(write, ownTaskSource(id), () => holds(ownTask(id), { privateNote }));
  const task = ownTask(id);
  if (task) takeOwnTask({ ...task, privateNote });
  closeDialog(dialog);
  notify("私有备注已保存到真实后端");
  void readAfterWrite();
}

export async function deleteRecord(task: OwnTask, result = "仅移除这条已下架任务记录") {
  const { id } = task;
  // `result` is put into the middle of the question, so a caller's wording must fit after "删除后".
  if (!confirm(`${fullName(task)}\n\n删除后${result}，其订单不能再导出，且无法恢复。确认删除吗？`)) return;
  try {
    await api("DELETE /publisher/tasks/:id", { id });
    dropOwnTask(id);
    notify("已下架任务记录已从后端删除");
  } finally {
    // Also after a failure, since the record may be gone although the answer was lost. The error
    // still reaches the caller, and the record is dropped from the store only on success.
    void readAfterWrite();
  }
}
