/*
 * Runs the three actions of a task's menu against the server. Each takes the open task before its
 * first wait and works with that one to the end, since the worker may have moved on by the time a
 * reply comes. The lines after a write run only when it has succeeded, so a failure leaves the
 * marks and the report page as they were.
 */
import { api } from "../client/api";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { askToSignIn, session } from "../client/session";
import { writeOrCheck } from "../client/unkeyed-writes";
import { markPlace } from "../shell/place";
import { notify, showToast } from "../shell/toast";
import { favoriteMark, favorites, taskBlocks } from "../tasks/task-marks";
import { readOnIfNoneIsLeft } from "../tasks/tasks";
import { closeDetail } from "./detail-screen";
import { openTask } from "./open-task";
import { closeTaskBlockConfirm, closeTaskMenu, openReport, taskInfoPage } from "./task-menu";
import { reportDraft, reportToSend } from "./task-report";

/** What a worker does in a task's menu: keeping, hiding or reporting it. */
export const menuActions: Action[] = [
  { control: '[data-menu-action="favorite-task"]', run: toggleFavorite },
  { control: "#taskBlockOk", run: blockTask },
  { control: "#taskInfoAction", when: () => openReport() !== undefined, run: reportTask },
];

async function toggleFavorite() {
  closeTaskMenu();
  const task = openTask();
  if (!task) return notify("未找到真实任务");
  const mark = favoriteMark(task.id);
  // Read before the request: it picks the route, and the check compares the mark with it to see
  // whether the change took effect.
  const isKept = mark.value;
  const route = isKept ? "DELETE /tasks/:id/favorite" : "PUT /tasks/:id/favorite";
  await writeOrCheck(api(route, { id: task.id }), mark, () => mark.value !== isKept);
  mark.set(!isKept);
  notify(isKept ? "已取消收藏" : "任务已收藏到真实账号");
  void refresh(favorites);
}

const LEAVE_AFTER_MS = 700;

async function blockTask() {
  if (!session()) return askToSignIn("请先登录后再屏蔽任务");
  const task = openTask();
  if (!task) return notify("未找到可屏蔽的真实任务");
  const isStillAsked = markPlace();
  // Computed anew at each call, as the list may change during the request. With the task among
  // three blocked ones this gives two, and 2 < 3 means blocked.
  const others = () => taskBlocks.value.filter(({ taskId }) => taskId !== task.id);
  const isBlocked = () => others().length < taskBlocks.value.length;
  await writeOrCheck(api("PUT /tasks/:id/block", { id: task.id }), taskBlocks, isBlocked);
  taskBlocks.set([{ taskId: task.id, title: task.title }, ...others()]);
  void refresh(taskBlocks);
  void readOnIfNoneIsLeft();
  if (!isStillAsked()) return notify(`已屏蔽“${task.title}”`);
  closeTaskBlockConfirm();
  showToast(`已屏蔽“${task.title}”`);
  // Marked anew once the confirmation is closed, so the detail page closes after the delay only if
  // the worker has stayed there.
  const isStillHere = markPlace();
  setTimeout(() => isStillHere() && closeDetail(), LEAVE_AFTER_MS);
}

async function reportTask() {
  const task = openTask();
  const pictures = openReport();
  const report = pictures && (await reportToSend(pictures));
  if (!task || !report) return notify("请选择举报原因，填写说明并上传证据");
  const write = { prefix: "report", scope: [task.id, report], name: "举报", draft: reportDraft(task.id) };
  await keyedWrite(write, (idempotencyKey) =>
    api("POST /reports", { body: { targetType: "task", targetId: task.id, ...report, idempotencyKey } }),
  );
  // Compared by identity: a report page opened for something else in the meantime stays open.
  if (openReport() === pictures) taskInfoPage.close();
  notify("举报已提交到平台真实工单");
}
