/*
 * Asks for confirmation and then spends one unit of stock on a task. `draw` and `confirm` share
 * `isSending` and `problem`: `confirm` sets them and calls `redraw`, and `draw` turns them into
 * the text and the buttons. With less than one unit in stock, the main button leads to buying a
 * pack instead.
 */
import type { OwnTask } from "../../contract/tasks";
import { TOP_TIME_RUNS_ON } from "../../rules/promotion";
import { taskDisplayNo } from "../../rules/task-number";
import { html } from "../common/markup";
import { statusMessage } from "../common/problem";
import { ownTask, promotionProblem } from "../publisher/own-tasks";
import { closeDialog, type Dialog, dialogButtons, openDialog } from "../shell/dialog";
import { redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { boostTask, isShortOfStock } from "./boosts";
import { type PackKind, packWords, usable, usableText } from "./holdings";
import { taskName } from "./pack-view";

/** Asks before one refresh or one hour is used on a task. */
export function askForUse(kind: PackKind, task: OwnTask) {
  const { verb, pack, unit } = packWords[kind];
  let isSending = false;
  let problem = "";
  const dialog: Dialog = { frame: "commerceDialog", about: task.id, title: `确认立即${verb}`, draw, confirm };
  openDialog(dialog);

  function draw() {
    // The task may have changed since the dialog opened, so its current state is asked for first.
    // While sending, obstacles are ignored, as the use itself may cause one.
    const obstacle = !isSending && promotionProblem(ownTask(task.id) ?? task);
    // If the last unit is booked off before the answer is handled, `usable` falls from 1 to 0.
    // Without `isSending` the dialog would then tell the member to buy a pack in the middle of a
    // use.
    const isServed = isSending || usable(kind) >= 1;
    const stock = isServed
      ? `当前可用：${usableText(kind)} ${unit}。确认后将立即生效，并写入与管理悬赏相同的操作记录。`
      : `当前可用：${usableText(kind)} ${unit}，请先购买${pack}后再使用。`;
    const main = isServed
      ? html`<button type="button" class="btn primary" data-commerce-dialog="use-task" data-kind="${kind}" data-task-id="${task.id}" ${obstacle && html`disabled`}>${isSending ? "处理中…" : dialog.title}</button>`
      : html`<button type="button" class="btn primary" data-commerce-dialog="buy-task-pack" data-kind="${kind}">先购买${pack}</button>`;
    return html`<p>当前任务：${taskName(task)}（任务编号 ${taskDisplayNo(task.id)}）</p>
<div class="bill"><div class="total">${isServed ? `本次消耗 1 ${unit}${verb}` : `当前${pack}库存不足`}</div></div>
<p class="${problem || obstacle ? "note" : "fine"}" id="commerceTaskUseStatus" aria-live="polite">${isSending ? `正在提交${verb}，请稍候…` : problem || obstacle || stock}</p>
${kind === "top" && html`<p class="fine">${TOP_TIME_RUNS_ON}</p>`}
${dialogButtons(main, "取消", "commerce")}`;
  }

  async function confirm() {
    // An earlier failure is cleared before the redraw, so it does not return when sending ends.
    [isSending, problem] = [true, ""];
    redraw();
    try {
      await boostTask(
        ownTask(task.id) ?? task,
        kind === "top" ? { type: kind, durationHours: 1 } : { type: kind },
      );
      closeDialog(dialog);
      notify(kind === "top" ? "置顶成功，已立即生效1小时" : "刷新成功，库存已扣减并重新参与排序");
    } catch (error) {
      // The dialog stays open on failure, since `closeDialog` was not reached, and shows this text
      // in its status line. The error is still thrown on to the caller.
      problem =
        kind === "top" && isShortOfStock(error)
          ? "当前置顶库存不足，请先购买置顶包后再试。"
          : statusMessage(error);
      throw error;
    } finally {
      // Runs after success and failure alike; otherwise the text about sending would stay after a
      // failure.
      isSending = false;
      redraw();
    }
  }
}
