/*
 * Draws the console's overview for the last 7, 14 or 30 days: key figures, a bar chart by day, the
 * waiting queues and recent activity. A single reply feeds all the blocks, so their figures belong
 * to the same reading. Choosing a period opens the page again with other `days`, which brings a
 * new reply; nothing is recalculated here. The helper functions only turn their part of the reply
 * into markup.
 */
import { yuan } from "../../../rules/money";
import { api, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { onConsole } from "../frame/console";
import { actorText } from "../frame/exact-texts";
import { consolePage } from "../frame/page";
import { card, listOr, pageLink, row, stat, stats, tabs } from "../frame/parts";
import { activitySummary, timeText, yuanOfMicros } from "../frame/texts";

type Overview = ReplyOf<"GET /admin/dashboard/overview">;

export const overviewPage = consolePage({
  mode: "overview",
  loading: "正在读取管理总览的真实数据…",
  failure: "管理总览读取失败",
  first: { days: 7 },
  ask: (query: { days: number }) => api("GET /admin/dashboard/overview", { query }),
  controls: periods,
  draw: (overview, state) => [
    periods(state),
    figures(overview),
    html`<div class="kvl-admin-split">${trend(overview)}${queues(overview)}</div>`,
    activity(overview),
  ],
});

export function startOverview() {
  // The tab's value arrives as text, so "14" has to become the number 14 before it is used as the
  // page's state.
  onConsole("click", "[data-admin-overview-days]", ({ dataset }) =>
    overviewPage.open({ days: Number(dataset.adminOverviewDays) }),
  );
}

function periods({ days }: { days: number }) {
  return tabs("data-admin-overview-days", { 7: "近7天", 14: "近14天", 30: "近30天" }, days);
}

/**
 * Amounts come in two units: fields with `Cents` in their name go through `yuan`, the one with
 * `Micros` through `yuanOfMicros`. Mixing them up would show amounts wrong by orders of magnitude.
 */
function figures({ metrics: { users, tasks, applications, finance, commerce }, queues, period }: Overview) {
  const tile = (caption: string, value: string | number, note: string, tone?: "pending") =>
    stat(caption, value, html`<i>真实统计</i>${note}`, tone);
  return stats(
    tile("总用户", users.total, `今日新增 ${users.newToday}`),
    tile("展示中任务", tasks.active, `待审核 ${tasks.reviewPending}`, "pending"),
    tile("待复核报名", applications.pendingReview, `周期通过 ${applications.approvedInPeriod}`, "pending"),
    tile("周期商品销售", yuan(finance.productSalesCentsInPeriod), `${period.days}天口径`),
    tile("平台钱包余额", yuan(finance.walletBalanceCents), `冻结 ${yuan(finance.walletFrozenCents)}`),
    tile("待提现金额", yuan(finance.pendingWithdrawalCents), `${queues.withdrawals} 笔待办`, "pending"),
    tile("周期平台收入", yuanOfMicros(finance.platformRevenueMicrosInPeriod), "按真实微元汇总"),
    tile("有效会员", commerce.activeMemberships, `周期支付订单 ${commerce.paidOrdersInPeriod}`),
  );
}

/**
 * The order here sets both the bars within a day and the legend, so the two agree. `as const`
 * keeps the names as literal types, which lets TypeScript check `day[name]`.
 */
const series = [
  ["newUsers", "新增用户"],
  ["newTasks", "新增任务"],
  ["approvedApplications", "通过报名"],
] as const;

function trend({ trends, period }: Overview) {
  // One peak for all days and all three series, so bars can be compared across the whole chart.
  // The 1 avoids a division by zero when every value is 0, and gives a usable number when there
  // are no days.
  const peak = Math.max(1, ...trends.flatMap((day) => series.map(([name]) => day[name])));
  // Heights are percentages of the peak: with a peak of 50, a value of 25 gives 50%. A value of 0
  // would give no bar at all, so it is raised to 2%. The caption drops the first five characters
  // of the date, which are the year and its hyphen in a year-month-day text.
  const column = (day: Overview["trends"][number]) =>
    html`<div><p>${series.map(
      ([name, label]) =>
        html`<i title="${label} ${day[name]}" style="height: ${Math.max(2, (100 * day[name]) / peak)}%"></i>`,
    )}</p>${day.date.slice(5)}</div>`;
  return card(
    {
      title: "业务趋势",
      note: `${period.from} 至 ${period.to} · 逐自然日真实聚合`,
      tag: `${period.days} 天`,
    },
    html`<p class="kvl-admin-legend">${series.map(([, label]) => html`<span><i></i>${label}</span>`)}</p>
<div class="kvl-admin-chart-window" tabindex="0" role="group" aria-label="业务趋势图"><div class="kvl-admin-chart">${trends.map(column)}</div></div>`,
  );
}

/**
 * The first entry of each row is a key of the reply's `queues`, so a new counter needs a field of
 * that name. Payout bindings and tickets are not listed here; they appear in the links below the
 * counters.
 */
const counters = [
  ["taskReviews", "任务审核", "待上架复核"],
  ["withdrawals", "提现复核", "资金出账"],
  ["reports", "举报处理", "用户举报"],
  ["appeals", "申诉复核", "任务争议"],
  ["violationSubmissions", "违规资料", "整改 / 申诉"],
  ["identityVerifications", "实名核验", "身份认证"],
] as const;

/**
 * Inside the function `queues` means the counts from the reply, not the function itself.
 */
function queues({ queues }: Overview) {
  return card(
    { title: "风险与待办队列", note: "来自真实队列，不计算模拟风险分" },
    html`<div class="kvl-admin-counters">${counters.map(
      ([name, caption, note]) =>
        html`<p class="boxed">${caption}<small>${note}</small><b>${queues[name]}</b></p>`,
    )}${[
      pageLink("appeals", "任务、提现、申诉等"),
      pageLink("users", html`实名 ${queues.identityVerifications} · 收款绑定 ${queues.payoutBindings}`),
      pageLink("support", html`客服工单待回复 ${queues.tickets}`),
    ]}</div>`,
  );
}

/**
 * The tag counts the entries received with this reply, not all activity there has been.
 */
function activity({ recentActivity, generatedAt }: Overview) {
  return card(
    { title: "最近平台动态", note: "配置变更、用户处置和任务运营操作", tag: `${recentActivity.length} 条` },
    listOr(
      recentActivity,
      (entry) =>
        row(
          entry.title,
          `${activitySummary(entry)} · ${actorText(entry.actor)}`,
          html`<small>${timeText(entry.createdAt)}</small>`,
        ),
      "暂无最近平台动态",
    ),
    html`<p class="fine">数据生成于 ${timeText(generatedAt)}。页面不缓存后台业务真值，刷新时重新读取真实接口。</p>`,
  );
}
