/*
 * Draws the planner of one task: the task line, the cards of its plans and the form that adds or
 * edits one. It holds no state and writes nothing; what it shows comes from the `Planner` and the
 * edited plan passed in. Buttons carry `data-plan-action` and `data-plan-id`, by which `area.ts`
 * and `plan-actions.ts` recognise them. The form's field ids are fixed, so one such form can stand
 * on the page at a time.
 */
import { planIntervals } from "../../contract/choices";
import type { SchedulePlan } from "../../contract/promotion";
import { planRuleText } from "../../rules/plans";
import { TOP_TIME_RUNS_ON } from "../../rules/promotion";
import type { Remote } from "../client/remote";
import { packWords, stockOf, usableText } from "../commerce/holdings";
import { html } from "../common/markup";
import { dateTimeText, fieldTimeText, hoursText, shortTimeText } from "../common/time-text";
import { ownTask } from "../publisher/own-tasks";
import { whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { hoursField } from "./boost-dialogs";
import { taskLine } from "./parts";

/** The plans of one type on one task, and the form beneath them. What is typed stays in the form's fields. */
export interface Planner {
  taskId: string;
  type: SchedulePlan["type"];
  plans: Remote<SchedulePlan[]>;
  /**
   * Empty while the form is for a new plan.
   */
  editedId: string;
  /** When the form was last filled: the times that it proposes must not move under the finger. */
  filledAt: number;
  /**
   * Refreshed after each plan action, and read while the user watches the planner.
   */
  view: View;
}

export function plannerBody(planner: Planner, edited: SchedulePlan | undefined) {
  const { plans } = planner;
  // If the app does not hold the task, its section is left out, while plans and form are still
  // drawn.
  const task = ownTask(planner.taskId);
  // Stays empty until the plans are read, as a count of 0 would be taken for a fact.
  const enabled = plans.isRead ? `${plans.value.filter((plan) => plan.enabled).length} 个生效计划` : "";
  const list = () =>
    plans.value.length > 0
      ? html`<div class="stack">${plans.value.map(planCard)}</div>`
      : html`<p class="fine">暂未添加计划，可同时添加多个互不冲突的计划。</p>`;
  return html`${task && html`<section class="card" data-planner="task">${taskLine(task, enabled)}</section>`}
<section class="card" data-planner="plans"><header class="head"><h2>已添加计划</h2><small>同类计划不可占用同一时段</small></header>${whenRead(plans, list)}</section>
${form(planner, edited)}`;
}

function planCard(plan: SchedulePlan, position: number) {
  const { id, enabled, nextRunAt, lastStatus, lastMessage } = plan;
  const button = (action: string, label: string) =>
    html`<button type="button" class="btn small" data-plan-action="${action}" data-plan-id="${id}">${label}</button>`;
  const [status, tone] = statusOf(plan);
  // The seconds are cut from the ISO text: `T08:05:30` has them at 17 and 18. They can be taken as
  // they stand, because a time zone of whole minutes does not shift them. A waiting plan tells its
  // last message beside the next run.
  return html`<article class="publisher-plan ${enabled && "on"}" data-plan="${id}"><div class="row">${[
    html`<i class="badge">${position + 1}</i>`,
    html`<span><b>${planRuleText(plan)}</b>${[
      enabled && usage(plan),
      enabled && html`<small>下次 ${dateTimeText(nextRunAt)}:${nextRunAt.slice(17, 19)}</small>`,
      (!enabled || lastStatus === "waiting") && html`<small>${lastMessage || status}</small>`,
    ]}</span>`,
    html`<i class="pill ${tone}">${status}</i>`,
  ]}</div>
<div class="actions even">${button("edit", "编辑")}${button("toggle", enabled ? "暂停" : "启用")}${button("delete", "删除")}</div></article>`;
}

/** What is still to come. The refresh at the end takes place too; that of a whole day is the first of the next. */
function usage({ startsAt, nextRunAt, endsAt, intervalMinutes, repeatMode }: SchedulePlan) {
  // Top plans have no interval, and so no estimate of refreshes.
  if (!endsAt || !intervalMinutes) return;
  const isDaily = repeatMode === "daily";
  // A daily plan is counted over its whole slot, a single one from its next run, so that its
  // figure falls as it proceeds.
  const from = isDaily ? startsAt : nextRunAt;
  // Both ends count: 10:00 to 11:00 every 30 minutes is 60 / 30 + 1 = 3 refreshes.
  const count = Math.floor((Date.parse(endsAt) - Date.parse(from)) / (intervalMinutes * 60_000)) + 1;
  // A daily slot of 24 hours at 30 minutes would give 49, so it is held to 48.
  const most = isDaily ? Math.min(count, (24 * 60) / intervalMinutes) : count;
  // When the next run lies past the end the count is 0 or less, and nothing is shown.
  return (
    most > 0 &&
    html`<small>${isDaily ? "每天" : `至 ${shortTimeText(endsAt)}，`}最多用 ${most} 次刷新包</small>`
  );
}

function statusOf({ enabled, lastStatus }: SchedulePlan): [text: string, tone: string] {
  // Comes before the check of `enabled`, so that a failure shows even on a plan that goes on
  // running. Success, in contrast, shows once the plan is no longer enabled.
  if (lastStatus === "failed") return ["执行失败", "bad"];
  if (enabled) return ["等待执行", "active"];
  return lastStatus === "success" ? ["最近执行成功", "ok"] : ["已暂停", ""];
}

function form({ type, filledAt }: Planner, plan: SchedulePlan | undefined) {
  // Counted from `filledAt`, not from now, so a redraw proposes the same times. Filled at 14:00, a
  // new refresh plan runs from 14:05 to 15:05.
  const inMinutes = (minutes: number) => filledAt + minutes * 60_000;
  const time = (label: string, id: string, value: string | number) =>
    html`<label class="field">${label}<input type="datetime-local" id="${id}" value="${fieldTimeText(value)}"></label>`;
  // The comparison is strict: intervals must be numbers on both sides, or no option is selected.
  const option = (value: string | number, label: string, chosen: string | number) =>
    html`<option value="${value}" ${value === chosen && html`selected`}>${label}</option>`;
  // Put into the form for refresh plans alone; a top plan has a duration instead of an end.
  const refreshFields = html`${time("结束时间", "publisherPlanEnd", plan?.endsAt ?? inMinutes(65))}
<label class="field">刷新频率<select id="publisherPlanFrequency">${planIntervals.map((minutes) => option(minutes, `每${hoursText(minutes)}`, plan?.intervalMinutes ?? 30))}</select></label>`;
  const repeatMode = plan?.repeatMode ?? "once";
  // Plans never take the day's free refresh.
  const [stock, amount] =
    type === "top" ? ["置顶库存", `${usableText("top")} 小时`] : ["刷新包", `${stockOf("refresh")} 次`];
  // `novalidate` keeps the browser from holding back the submit button over a field's limits. That
  // button carries the save action, so Enter in a field presses it too, whereas the others are
  // plain buttons and submit nothing.
  return html`<form class="card stack publisher-plan-form" id="publisherPlanForm" novalidate>
<header class="head"><h2>${plan ? "编辑计划" : "添加新计划"}</h2><small>${type === "top" ? "到点后才扣除置顶资源" : "自动刷新仅使用刷新包"}</small></header>
${time("开始时间", "publisherPlanStart", plan?.startsAt ?? inMinutes(5))}
${type === "top" ? hoursField("publisherPlanDuration", plan?.durationHours ?? 1) : refreshFields}
<label class="field">重复方式<select id="publisherPlanRepeat">${option("once", "仅执行一次", repeatMode)}${option("daily", "每天同一时段", repeatMode)}</select></label>
<div class="row boxed publisher-plan-balance">${[
    html`<span><small>${stock}</small><b>${amount}</b></span>`,
    html`<button type="button" class="btn soft small" data-plan-buy="${type}">购买${packWords[type].pack}</button>`,
  ]}</div>
<p class="note">保存计划不会扣除资源。只有任务处于展示中且到达执行时间时才会执行；资源不足或任务状态不符均不会误扣。${type === "top" && `到点时任务未展示或名额已满的，恢复后立即执行。${TOP_TIME_RUNS_ON}`}</p>
<div class="actions even">${[
    plan && html`<button type="button" class="btn" data-plan-action="cancel-edit">取消编辑</button>`,
    html`<button type="submit" class="btn primary" data-plan-action="save">${plan ? "保存修改" : "添加计划"}</button>`,
  ]}</div></form>`;
}
