/*
 * Draws the management center of one task: its facts and money, the counters of its submissions,
 * the tools and actions its status permits, and a button at the foot. The view keeps only the
 * task's id and looks the task up at every draw, so a fresh read shows without reopening. The
 * markup carries no handlers; buttons state what they do in data attributes, which listeners
 * elsewhere act on. The rules for taking a task down are drawn separately, as the content of a
 * dialog.
 */
import type { OwnTask } from "../../contract/tasks";
import { HOURS_WITHOUT_SIGN_UPS, QUICK_REVIEW_TIME } from "../../rules/deadlines";
import { unusedFunds, yuan } from "../../rules/money";
import { taskDisplayNo } from "../../rules/task-number";
import { allows, endObstacles } from "../../rules/task-states";
import { icon } from "../common/dom";
import { html, type Markup, type MarkupValue } from "../common/markup";
import { stampText } from "../common/time-text";
import { hiddenText, isHidden, ownTask, ownTaskSource, statusText } from "../publisher/own-tasks";
import { figure, taskButton, taskPill } from "../publisher/parts";
import { promotionButton } from "../publisher/promotion-buttons";
import { publisherPage } from "../publisher/publisher-page";
import { countOf, type Group, groupNames, groups } from "../publisher/submissions";
import { answerText, violationButtons, violationFacts } from "../publisher/violation";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { isQuick } from "../tasks/tasks";

/** One task's management center */
export function openWorkspace(id: string) {
  // Gives undefined while the task is not known, so that drawHome and dock can rely on having one.
  const withTask = (draw: (task: OwnTask) => Markup) => {
    const task = ownTask(id);
    return task && draw(task);
  };
  publisherPage.open({
    kind: "workspace",
    id,
    title: "管理中心",
    headButton: () =>
      html`<button type="button" class="publisher-workspace-link" data-workspace-link="查看任务" data-task-id="${id}">查看任务</button>`,
    draw: () => whenRead(ownTaskSource(id), () => html`${withTask(drawHome)}`),
    // Unlike the body, the foot does not pass through whenRead; withTask alone covers the time
    // before the task is there.
    foot: () => withTask(dock),
    read: ownTaskSource(id).read,
  });
}

function drawHome(task: OwnTask): Markup {
  // Only the pending counter is highlighted, and only above zero, as it is the one that waits for
  // the publisher. The group name goes into data-workspace-view, by which the press opens that
  // group.
  const counter = (group: Group) => {
    const count = countOf(task.applicationCounts, group);
    return html`<button type="button" class="${group} ${group === "pending" && count > 0 && "on"}" data-workspace-view="${group}" data-task-id="${task.id}">${[
      html`<b>${count}</b>`,
      html`<small>${group === "failed" ? "失败次数" : groups[group].label} ›</small>`,
    ]}</button>`;
  };
  // An ended task keeps its facts and counters but loses both the tools and the actions, since
  // nothing about it can be changed any more.
  return html`${summary(task)}
<nav class="card stats workspace-counters" aria-label="报名记录">${groupNames.map(counter)}</nav>
${
  task.status !== "ended" &&
  html`<section class="card publisher-center-section" data-task-id="${task.id}">
  <header class="head publisher-center-section-head"><h2>管理</h2><small>操作即时写入记录</small></header>
  <div class="entries publisher-center-tools ${task.status}">${tools(task)}</div>
</section>
<section class="card publisher-center-section"><div class="tools publisher-center-actions">${actions(task)}</div></section>`
}`;
}

function summary(task: OwnTask): Markup {
  const { id, status, bountyName, category, viewCount, createdAt, violation } = task;
  // After the end the figure is what was actually refunded; before it, what would come back from
  // funds not yet used.
  const refund =
    status === "ended"
      ? figure("已退金额", yuan(task.refundedCents))
      : figure("可退余额", yuan(unusedFunds(task).totalCents));
  return html`<section class="card publisher-center-summary">
  <div class="summary"><div class="publisher-center-title"><h2>${bountyName || "未填写名称"}</h2><p>${dotted(`悬赏ID ${taskDisplayNo(id)}`, category, `浏览 ${viewCount} 次`)}</p></div>${taskPill(task)}</div>
  <div class="boxed publisher-center-finance">${[
    figure("总名额", `${task.totalSlots} 个`),
    html`<span data-workspace-completed="true"><small>已完成</small><b>${task.completedCount} 个</b></span>`,
    figure("剩余名额", `${task.availableSlots} 个`),
    refund,
  ]}</div>
  <p class="publisher-center-state">${[
    html`<small>${dotted(`发布于 ${stampText(createdAt)}`, standing(task))}</small>`,
    html`<span class="flag ${isQuick(task) && "fast"}">${isQuick(task) ? `快审 ${QUICK_REVIEW_TIME}` : "普通审核"}</span>`,
  ]}</p>
  ${status === "violated" && violation && html`<div class="stack publisher-center-violation">${violationFacts(task, answerText)}<p class="note">${violation.case.reason}</p></div>`}
</section>`;
}

/**
 * Being hidden outranks the status. The platform's review gets its own short wording here; every
 * other status uses the common text.
 */
function standing(task: OwnTask): string {
  if (isHidden(task)) return hiddenText(task);
  return task.status === "platform_review" ? "待审核" : statusText(task);
}

/**
 * The tiles in the order they are shown. Each one carries the task's id, so a press finds its task
 * without relying on the view.
 */
function tools({ id, status }: OwnTask): Markup[] {
  const tile = (glyph: string, label: string, attributes: MarkupValue) =>
    html`<button type="button" ${attributes} data-task-id="${id}"><i class="glyph plain">${icon(glyph)}</i>${label}</button>`;
  // The name must match a selector that listens for data-workspace-tool, or the tile does nothing
  // when pressed.
  const tool = (name: string) => html`data-workspace-tool="${name}"`;
  // A violated task can no longer be edited, promoted or configured: what remains is the case, the
  // existing orders and a clone.
  if (status === "violated") {
    return [
      tile("scale", "查看处置", html`data-task-action="violation-detail"`),
      tile("download", "导出原订单", tool("export")),
      tile("copy", "克隆合规任务", tool("clone")),
    ];
  }
  return [
    tile("top", "定时置顶", html`${tool("schedule")} data-schedule-planner-open="top"`),
    tile("edit", "修改任务", html`data-task-action="edit"`),
    tile("check", "一键审核", tool("bulkApproveTask")),
    tile("star", "推荐悬赏", tool("recommend")),
    tile("download", "导出数据", tool("export")),
    tile("copy", "克隆任务", tool("clone")),
    tile("chat", "快捷回复", tool("replies")),
    tile("clock", "时间设置", tool("time")),
  ];
}

/**
 * For a violated task the case's own buttons replace the whole row. Otherwise pausing and resuming
 * appear only where the task's state allows them, while the rest are offered in any state that
 * reaches this point.
 */
function actions(task: OwnTask): MarkupValue {
  if (task.status === "violated") return violationButtons(task);
  return [
    allows(task, "pause") && taskButton(task, "pause", "暂停任务"),
    allows(task, "resume") && taskButton(task, "resume", "恢复展示"),
    taskButton(task, "increase", "加量"),
    taskButton(task, "increase-price", "加价"),
    promotionButton(task, "quick-review"),
    promotionButton(task, "refresh"),
    html`<span class="publisher-end-action">${[
      taskButton(task, "end", "下架退款"),
      html`<button type="button" class="publisher-delist-help" data-delist-rules="true" data-task-id="${task.id}" aria-label="查看下架退款规则">?</button>`,
    ]}</span>`,
  ];
}

/**
 * The foot offers the likeliest next step: publishing again once the task has ended, otherwise the
 * pending submissions. The review button is there with nothing pending too, but stands out only
 * from one upwards.
 */
function dock({ id, status, applicationCounts }: OwnTask): Markup {
  return status === "ended"
    ? html`<button type="button" class="btn wide publisher-workspace-review-dock publisher-ended-republish-dock"
  data-workspace-tool="clone" data-task-id="${id}">重新发布<small>复制原任务内容后重新提交</small>›</button>`
    : html`<button type="button"
  class="btn ${applicationCounts.pending > 0 && "primary"} wide publisher-workspace-review-dock"
  data-workspace-view="pending" data-task-id="${id}">任务审核<small>待审核 ${applicationCounts.pending} 条</small>›</button>`;
}

/**
 * Explains the conditions with this task's own figures, taken when the dialog is drawn. They can
 * be outdated by the time of the request, which is why the text says that they are checked again
 * then.
 */
export function delistRules(task: OwnTask): Markup {
  const obstacles = endObstacles(task);
  // The same calculation as the refundable balance in the summary, so the two amounts agree for
  // the same state of the task.
  const { totalCents, rewardCents, feeCents } = unusedFunds(task);
  // Pairs of heading and text. The numbers come from the position, so a rule can be inserted
  // without renumbering.
  const rules = [
    ["无需提前暂停", "展示中、已暂停和平台审核失败的任务均可直接申请下架，下架后不再接受报名。"],
    ["清空进行中与待处理记录", "不能有会员正在做单，也不能有待审核、复审或申诉中的记录。"],
    [
      `最近 ${HOURS_WITHOUT_SIGN_UPS} 小时无报名`,
      `距最后一次报名须满 ${HOURS_WITHOUT_SIGN_UPS} 小时。展示中的任务每有新报名都会重新计时，可先暂停。`,
    ],
    [
      "剩余资金合并退款",
      `预计可退 ${yuan(totalCents)}，其中剩余赏金 ${yuan(rewardCents)}、对应平台手续费 ${yuan(feeCents)}；两部分合并成一笔退回悬赏钱包。已审核通过并结算的赏金及手续费不退。`,
    ],
    ["下架不可撤销", "下架后的任务不能恢复，如需继续请重新发布。"],
  ];
  // An empty list of obstacles means that the conditions are met; otherwise they are named in one
  // line, joined by semicolons.
  return html`<p>${obstacles.length === 0 ? "当前已满足下架条件" : "当前暂不满足下架条件"}。系统会在确认下架时再次按实时数据校验。</p>
${obstacles.length > 0 && html`<p class="note">当前限制：${obstacles.join("；")}</p>`}
<ol class="stack workspace-rules">${rules.map(([heading, text], at) => html`<li><b>${at + 1}. ${heading}</b><small>${text}</small></li>`)}</ol>
<div class="actions"><button type="button" class="btn primary wide" data-publisher-dialog="close">知道了</button></div>`;
}
