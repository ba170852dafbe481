/*
 * Draws the dialogs in which a publisher turns quick review on, changes its time limit or turns it
 * off, and sends the wish to the server. The buttons carry an action name and the task's id as
 * data attributes. The chosen limit lives only in the radio buttons, so chosenLimit has to be
 * called while the dialog is still in the document. One object built by quickReview serves both
 * the request and the message after it.
 */
import { quickReviewLimits } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import { QUICK_REVIEW_TIME } from "../../rules/deadlines";
import { boostTask } from "../commerce/boosts";
import { html } from "../common/markup";
import { hoursText } from "../common/time-text";
import { confirmButton } from "../publisher/parts";
import { dialogButtons } from "../shell/dialog";
import { notify } from "../shell/toast";
import { openBoostDialog, rule, taskLine, tip } from "./parts";

export function openQuickReviewDialog(task: OwnTask) {
  // A paused task is let in too, though settings offers saving only for an active one; its dialog
  // can still show the state and the button for turning off.
  if (task.status !== "active" && task.status !== "paused")
    return notify("只有展示中或已暂停任务可以设置快审");
  openBoostDialog(task, task.expeditedReview ? "快审设置" : "开启快审", settings);
}

const effects = [
  ["大厅与店铺", "显示“快审”标识"],
  ["任务详情", "显示快审承诺与时限"],
  ["审核订单", "按报名时规则计算截止时间"],
];

function settings(task: OwnTask) {
  const isOn = task.expeditedReview;
  const isActive = task.status === "active";
  // If the task's limit is none of those offered, no radio button is checked, and chosenLimit
  // gives NaN until the user picks one.
  const limit = (minutes: number) =>
    html`<label class="row compact">${[
      html`<input type="radio" class="radio" name="publisherQuickReviewLimit" value="${minutes}" ${minutes === task.quickReviewLimitMinutes && html`checked`}>`,
      html`<span><b>${hoursText(minutes)}</b><small>有效时段内未审核自动通过并结算</small></span>`,
    ]}</label>`;
  const save = confirmButton(
    task,
    "quick-review-save",
    isActive ? (isOn ? "保存设置" : "确认开启") : "请先开启任务",
    isActive,
  );
  return html`${taskLine(task, isOn ? "已开启" : "未开启")}
${rule("审", `每日 ${QUICK_REVIEW_TIME} 生效`, "仅对开启或调整后新报名的订单应用；旧订单继续按报名时已确定的审核规则执行。")}
<fieldset><legend class="fine">快审核时限</legend>${quickReviewLimits.map(limit)}</fieldset>
<div class="stats boxed">${effects.map(([where, what]) => html`<div><b>${where}</b><small>${what}</small></div>`)}</div>
${tip("发布任务时只设置普通审核时限，不提供快审选项。未开启快审时，订单按发布时填写的普通审核时限连续计时。")}
${dialogButtons(html`${isOn && dangerButton("quick-review-disable", task, "关闭快审")}${save}`)}`;
}

const dangerButton = (name: string, { id }: OwnTask, label: string) =>
  html`<button type="button" class="btn danger" data-publisher-dialog="${name}" data-task-id="${id}">${label}</button>`;

export function askToEndQuickReview(task: OwnTask) {
  openBoostDialog(
    task,
    "关闭快审",
    () => html`<p>关闭后，新报名订单恢复使用发布任务时设置的普通审核时限；此前已报名订单仍按报名时记录的快审规则执行。</p>
${dialogButtons(dangerButton("quick-review-disable-confirm", task, "确认关闭"))}`,
  );
}

/**
 * With nothing checked this is Number(undefined), which is NaN and not 0.
 */
export const chosenLimit = () =>
  Number(document.querySelector<HTMLInputElement>('[name="publisherQuickReviewLimit"]:checked')?.value);

/**
 * Only an offered limit gets through. NaN equals nothing and a missing value matches no entry, so
 * both end as 60, which is also what goes along when quick review is turned off without a limit.
 */
export const quickReview = (enabled: boolean, minutes?: number) => ({
  type: "expedite" as const,
  enabled,
  quickReviewLimitMinutes: quickReviewLimits.find((offered) => offered === minutes) ?? 60,
});

export const quickReviewText = ({ enabled, quickReviewLimitMinutes }: ReturnType<typeof quickReview>) =>
  enabled
    ? `快审已开启：每日${QUICK_REVIEW_TIME}，${quickReviewLimitMinutes}分钟内审核`
    : "快审已关闭，新报名订单恢复普通审核";

/**
 * The message comes only after the write has succeeded; a failure goes to the caller. It is worded
 * from the wish, so it names the limit actually sent, including the fallback.
 */
export async function setQuickReview(task: OwnTask, enabled: boolean, minutes?: number) {
  const wish = quickReview(enabled, minutes);
  await boostTask(task, wish);
  notify(quickReviewText(wish));
}
