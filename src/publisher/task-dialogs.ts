/*
 * Builds the dialogs that explain a step on a task before it is taken, and opens them so that they
 * follow the task while they are open. `openTaskDialog` draws from the task as it is in the store
 * and starts a fresh read, so the contents must be plain functions of the task that can be drawn
 * again. The confirming buttons only name an action; the write behind it happens elsewhere.
 * `onTask` links a control on the page to the task it names.
 */
import type { OwnTask } from "../../contract/tasks";
import { addHours, HOURS_WITHOUT_SIGN_UPS, isAhead, QUICK_REVIEW_TIME } from "../../rules/deadlines";
import { unusedFunds, yuan } from "../../rules/money";
import { taskDisplayNo } from "../../rules/task-number";
import { endObstacles, undecidedCount } from "../../rules/task-states";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { shortTimeText } from "../common/time-text";
import { dialogButtons, openDialog } from "../shell/dialog";
import { readTogether, type Source } from "../shell/lists";
import { readOrTell } from "../shell/views";
import { isQuick, isTopped } from "../tasks/tasks";
import { ownTask, ownTaskSource, statusText, taskOf } from "./own-tasks";
import { confirmButton } from "./parts";

/** For a control that names a task; nothing happens when that is gone. */
export function onTask(run: (task: OwnTask) => unknown) {
  // The task is looked up at each press, not when the handler is made. What `run` returns is
  // passed on, so a caller can wait for its promise.
  return (control: HTMLElement) => {
    const task = taskOf(control);
    return task && run(task);
  };
}

/** Opens with what is known of the task and of `others`, and follows what the server says of them now. */
export function openTaskDialog(
  task: OwnTask,
  title: string,
  content: (task: OwnTask) => Markup,
  ...others: Source[]
) {
  // The store is asked at each drawing; the task handed in serves only while the store has none
  // under this id.
  openDialog({ title, draw: () => content(ownTask(task.id) ?? task) });
  // Not awaited: the dialog stands at once with what is known.
  void readOrTell({ read: () => readTogether(ownTaskSource(task.id), ...others) });
}

export const isRecommended = (task: OwnTask) => isAhead(task.recommendationUntil, serverNow());

export function pauseDialog(task: OwnTask): Markup {
  // The two notes are independent. A task both recommended and pinned shows both, as the
  // recommendation's days are lost while the pin's time goes back to the pack.
  return html`<p>暂停后任务将不再对外展示，也不会接收新的报名；当前进行中和待审核订单不受影响，仍需按原规则处理。</p>
${isRecommended(task) && html`<p class="note">该任务正在推荐展示（至 ${shortTimeText(task.recommendationUntil)}）。暂停会同时结束推荐，剩余天数不退回。</p>`}
${isTopped(task) && html`<p class="note">该任务正在置顶（至 ${shortTimeText(task.toppedUntil)}）。暂停会同时结束置顶，未过期的剩余时长退回置顶包；库存满1小时才能再次使用。</p>`}
${dialogButtons(confirmButton(task, "confirm-pause-task", "确认暂停"))}`;
}

/** For what cannot be undone: tasks of one project differ in little else. */
export const fullName = ({ id, bountyName, title }: OwnTask) =>
  [bountyName, title, `任务编号 ${taskDisplayNo(id)}`].filter(Boolean).join(" · ");

/**
 * `null` as long as nobody has signed up, since there is then no time to count from.
 */
export const delistableAt = ({ lastSignUpAt }: OwnTask) =>
  lastSignUpAt ? addHours(new Date(lastSignUpAt), HOURS_WITHOUT_SIGN_UPS) : null;

export function delistDialog(task: OwnTask): Markup {
  // It may have been ended by a press whose answer was lost, or on another device.
  if (task.status === "ended") {
    // Nothing is left to confirm here, so the sheet offers only a closing button and the sum that
    // was really refunded, not an estimate.
    return html`<p>任务已下架，未使用的 ${yuan(task.refundedCents)} 已退回悬赏钱包。</p>
<div class="actions"><button type="button" class="btn wide" data-publisher-dialog="close">知道了</button></div>`;
  }
  const obstacles = endObstacles(task);
  // An estimate from the task as it is known here; the text below says that the server checks
  // again before it refunds.
  const { totalCents, rewardCents, feeCents } = unusedFunds(task);
  // The money for a rejected task was refunded when it was rejected.
  const isRefunded = task.status === "rejected" && task.refundedCents > 0;
  // `false` without sign-ups in the last day, which leaves the retry time out of the line.
  // Otherwise it is the last sign-up plus the required quiet hours, so each new sign-up pushes it
  // back.
  const retryAt = task.signUpsLastDay > 0 && shortTimeText(delistableAt(task)?.toISOString());
  // Each condition is met at zero: 进行中 0 人 gets a tick, 进行中 2 人 an exclamation mark.
  const check = (name: string, count: number, unit: string) =>
    html`<li class="pill ${count === 0 ? "ok" : "bad"}"><i>${count === 0 ? "✓" : "!"}</i>${name} ${count} ${unit}</li>`;
  // The last argument of the confirming button tells whether the obstacles are empty. An active
  // task with obstacles is also advised to pause first, since sign-ups would go on moving the
  // retry time.
  return html`<p><b>${fullName(task)}</b></p>
<p>下架是不可逆操作，系统会按实时状态再次校验后退回未完成份数对应资金。</p>
<div class="stack publisher-delist">
  <ul class="tags">${[
    check("进行中", task.applicationCounts.doing, "人"),
    check(`${HOURS_WITHOUT_SIGN_UPS}小时报名`, task.signUpsLastDay, "条"),
    check("待处理", undecidedCount(task.applicationCounts), "条"),
  ]}</ul>
  <div class="boxed">${[
    html`<b>预计退款 ${yuan(totalCents)}</b>`,
    html`<small>剩余赏金 ${yuan(rewardCents)} ＋ 对应平台手续费 ${yuan(feeCents)}，合并退回一笔流水${retryAt && ` · 最早重试 ${retryAt}`}</small>`,
    isRefunded && html`<small>审核未通过时已退回 ${yuan(task.refundedCents)}</small>`,
  ]}</div>
  ${obstacles.length > 0 && html`<div class="note">${obstacles.join("；")}</div>`}
  ${task.status === "active" && obstacles.length > 0 && html`<small>请先暂停任务：暂停后没有新报名，最早重试时间不再推迟</small>`}
</div>
${dialogButtons(confirmButton(task, "end-task", "确认下架退款", obstacles.length === 0))}`;
}

export function noteDialog(task: OwnTask): Markup {
  // `saveNote` reads the textarea by this id, so the two must be changed together.
  return html`<p>备注只在悬赏主自己的管理端显示，不会下发给接单会员。</p>
<label class="field"><textarea id="publisherPrivateNote" maxlength="200" aria-label="私有备注" placeholder="请输入内部备注">${task.privateNote}</textarea></label>
${dialogButtons(confirmButton(task, "save-note", "保存备注"))}`;
}

export function settlementDialog(task: OwnTask): Markup {
  const line = (name: string, value: string) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`;
  // Ends in the bare number of minutes, because the row below adds the unit: a limit of 30 reads
  // "30分钟未审自动通过". Quick and normal review have separate limits and count time differently.
  const review = isQuick(task)
    ? `快审（每日${QUICK_REVIEW_TIME}计时） · ${task.quickReviewLimitMinutes}`
    : `普通审核（自然时间计时） · ${task.reviewLimitMinutes}`;
  return html`<p>任务号 ${taskDisplayNo(task.id)} · ${statusText(task)}</p>
<dl class="bill publisher-facts">${[
    line("已支付", yuan(task.rewardBudgetCents + task.serviceFeeCents)),
    line("已结算赏金与服务费", yuan(task.usedRewardCents + task.usedServiceFeeCents)),
    line("已退款", yuan(task.refundedCents)),
    line("剩余/总量", `${task.availableSlots}/${task.totalSlots}`),
    line("审核规则", `${review}分钟未审自动通过`),
  ]}</dl>
${task.proofRequirements.length > 0 && html`<div class="boxed publisher-proofs"><b>验证资料要求</b><ul class="points">${task.proofRequirements.map((text) => html`<li>${text}</li>`)}</ul></div>`}
<div class="actions even"><button type="button" class="btn" data-publisher-dialog="close">关闭</button></div>`;
}
