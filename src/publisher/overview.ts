/*
 * Draws the publisher's entry view: the bounty wallet balance, counts and money totals, and cards
 * for up to three listed tasks that are not drafts. Reading fills shared models (`wallet`,
 * `ownTaskCounts`, `figures` and the store of own tasks), and drawing only takes from them.
 * `figures` supplies just the ids for the cards, while their contents come from the store, so a
 * card shows what a later write has told.
 */
import type { OwnTask, TaskStatus } from "../../contract/tasks";
import { isQuickReviewTime } from "../../rules/deadlines";
import { unusedFunds, yuan } from "../../rules/money";
import { unitRewardCents } from "../../rules/task-charges";
import { taskDisplayNo } from "../../rules/task-number";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { shortTimeText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { readTogether, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { isQuick } from "../tasks/tasks";
import { balanceText, wallet } from "../wallet/wallet";
import { createButton, figures, modeTabs } from "./figures";
import { ownTask, ownTaskSource } from "./own-tasks";
import { emptyState, figure, taskButton, taskPill } from "./parts";
import { promotionButton } from "./promotion-buttons";

export const overview: View = {
  kind: "overview",
  title: "发布/管理任务",
  headButton: createButton,
  top: () => modeTabs("overview"),
  // The wallet card stands outside `whenRead`, so it does not wait for `figures` as the totals and
  // task cards do.
  draw: () => html`${walletCard()}${whenRead(figures, () => html`${sums()}${newest()}`)}`,
  read: () => readTogether(wallet, ownTaskCounts, { read: readNewest }),
};

/**
 * Wrapped in an object with a `read` of its own, so that `readTogether` can run this two-step read
 * beside the wallet and the counts.
 */
async function readNewest() {
  // Has to finish first: `newestIds` takes its ids from `figures.items`, and before the read they
  // would be missing or out of date.
  await figures.read();
  await readTogether(...newestIds().map(ownTaskSource));
}

function walletCard(): Markup {
  return html`<section class="card stack">${[
    html`<div><small>悬赏钱包可用余额</small><p class="money figure plain">¥<em>${balanceText("bounty")}</em></p><small>发布审核时支付赏金与服务费，未消耗资金按规则退回。</small></div>`,
    html`<button type="button" class="btn primary" data-publisher-action="create">＋ 发布新任务</button>`,
  ]}</section>`;
}

function sums(): Markup {
  // The defaults replace only undefined, so a count that is not known yet shows as "--" while a
  // real 0 stays 0.
  const { taskCounts, applicationCounts } = ownTaskCounts.value.listed ?? {};
  const { active = "--", paused = "--" } = taskCounts ?? {};
  const { pending = "--" } = applicationCounts ?? {};
  const { refundableCents = 0, approvedCount } = figures.first?.totals ?? {};
  const shortcut = (mode: string, glyph: string, name: string, text: string) =>
    html`<button type="button" class="row" data-publisher-mode="${mode}"><i class="glyph">${icon(glyph)}</i><span><b>${name}</b><small>${text}</small></span>${icon("next", "small")}</button>`;
  return html`<section class="card rows">${shortcut("tasks", "hall", "管理任务", `${active} 展示中 · ${paused} 已暂停`)}${shortcut("reviews", "check", "审核提交", `${pending} 条等待处理`)}</section>
<section class="card stats publisher-overview">${[
    figure("展示中任务", active, "仅展示状态可报名"),
    figure("待审核提交", pending, "超时将自动通过"),
    figure("任务支付金额", yuan(refundableCents), "未使用部分可退款"),
    figure("累计审核通过", approvedCount, "含系统自动通过"),
  ]}</section>`;
}

/**
 * Drafts are dropped before the cut, so they use up none of the three places: draft, A, B, draft,
 * C, D gives A, B, C. The order is that of `figures`.
 */
const newestIds = () =>
  figures.items
    .filter(({ status }) => status !== "draft")
    .slice(0, 3)
    .map(({ id }) => id);

function newest(): Markup {
  // Each card waits for its own task, so one that is still being read does not hold back its
  // neighbours.
  const cards = newestIds().map((id) => {
    const task = ownTask(id);
    return whenRead(ownTaskSource(id), () => html`${task && card(task)}`);
  });
  return html`<header class="head"><h2>最近发布</h2><button type="button" class="link" data-publisher-mode="tasks">查看全部 ›</button></header>
${cards.length > 0 ? cards : emptyState("plus", "还没有发布任务", "创建草稿不会扣款；提交平台审核时才支付赏金和服务费。", true)}`;
}

/**
 * The article carries the task's id, by which `taskOf` finds the task from a control inside the
 * card. An ended task shows 0 as refundable without asking `unusedFunds`.
 */
function card(task: OwnTask): Markup {
  const { doing, pending, member_rejected, appealed } = task.applicationCounts;
  // Both kinds share one line, which is left out at zero: 2 `member_rejected` and 1 `appealed`
  // give "3 条复审/申诉待处理".
  const disputed = member_rejected + appealed;
  return html`<article class="card stack" data-task-id="${task.id}">
  <header class="summary">${[
    html`<div>${[
      html`<h3>${task.title}</h3>`,
      html`<small>${dotted(`任务号 ${taskDisplayNo(task.id)}`, task.category, task.bountyName || "未填写名称", shortTimeText(task.createdAt))}</small>`,
    ]}</div>`,
    taskPill(task),
  ]}</header>
  ${task.platformReason && html`<p class="note">平台审核意见：${task.platformReason}</p>`}
  <p class="tags publisher-terms">${terms(task).map((term) => html`<span class="tag">${term}</span>`)}</p>
  ${task.privateNote && html`<p class="fine">内部备注：${task.privateNote}</p>`}
  <p class="stats boxed">${[
    figure("总量", task.totalSlots),
    figure("已完成", task.completedCount),
    figure("剩余", task.availableSlots),
    figure("进行中", doing),
    figure("待审核", pending),
    figure("浏览", task.viewCount),
  ]}</p>
  <p class="tags fine">${[
    html`<span>单价 ${yuan(unitRewardCents(task))}</span>`,
    html`<span>支付 ${yuan(task.rewardBudgetCents + task.serviceFeeCents)}</span>`,
    html`<span>可退 ${yuan(task.status === "ended" ? 0 : unusedFunds(task).totalCents)}</span>`,
    disputed > 0 && html`<span>${disputed} 条复审/申诉待处理</span>`,
  ]}</p>
  <p class="tools few">${tools(task)}${taskButton(task, "note", "私有备注")}</p>
</article>`;
}

/**
 * The tags follow the kind of review: a quick task with limits of 30 quick and 600 ordinary
 * minutes shows "30分钟超时自动通过", any other shows 600. Specified regions without a text fall back to
 * "指定地区".
 */
function terms(task: OwnTask): string[] {
  // Taken from the server's clock, so a wrong clock on the device does not change the tag. It is
  // used only for quick tasks.
  const quick = isQuickReviewTime(new Date(serverNow())) ? "快审 · 计时中" : "快审 · 暂停计时";
  return [
    { android: "仅安卓", ios: "仅苹果", all: "不限设备" }[task.device],
    task.regionMode === "specified" ? task.regions || "指定地区" : "不限地区",
    isQuick(task) ? quick : "普通审核",
    task.hideSameBountyAfterCompletion ? "屏蔽同类" : "不屏蔽同类",
    `${isQuick(task) ? task.quickReviewLimitMinutes : task.reviewLimitMinutes}分钟超时自动通过`,
  ];
}

/**
 * An active task has to be paused before "下架退款" is offered. Drafts and violated tasks have no
 * entry and give undefined, which leaves the card with the note button alone.
 */
function tools(task: OwnTask): Markup[] | undefined {
  const own = (action: string, label: string) => taskButton(task, action, label);
  // The buttons of every listed status are built on each call and one set is picked, so building
  // them must have no side effects.
  const byStatus: Partial<Record<TaskStatus, Markup[]>> = {
    rejected: [own("edit", "修改并重提")],
    active: [
      own("pause", "暂停任务"),
      own("increase", "加量"),
      promotionButton(task, "refresh"),
      promotionButton(task, "top"),
    ],
    paused: [own("resume", "恢复展示"), own("increase", "加量"), own("end", "下架退款")],
    platform_review: [own("task-detail", "查看任务")],
    ended: [own("detail", "查看结算")],
  };
  return byStatus[task.status];
}
