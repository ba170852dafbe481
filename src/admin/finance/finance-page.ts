/*
 * Shows the finance page: a summary of totals above one of five tabs, with filters that depend on
 * the tab. Each read asks for the summary and the open tab's content together, and the drawing
 * joins the two. Page state holds the tab, its filters and the paging, and a click on a tab opens
 * the page again with a changed state. A ledger row opens its entry in the drawer with a request
 * of its own.
 */
import { api, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { onConsole } from "../frame/console";
import { openDetailDrawer } from "../frame/drawer";
import { choiceOf } from "../frame/editors";
import { exactCents, exactMicros, periodOf, userText } from "../frame/exact-texts";
import { choiceFilter, textFilter } from "../frame/forms";
import { consolePage } from "../frame/page";
import { amount, card, coded, firstPage, pageLink, recordPager, stat, tabs } from "../frame/parts";
import { codes, json, periodForm } from "../frame/records";
import { timeText } from "../frame/texts";
import { type Filters, type FinanceTab, readTab } from "./tabs";

/**
 * Also serves as the list of valid tab codes when a click is read. The Record type demands a name
 * for each FinanceTab.
 */
const tabNames: Record<FinanceTab, string> = {
  ledger: "钱包流水",
  products: "商品订单",
  payments: "支付订单",
  revenue: "平台收入",
  reconciliation: "只读对账",
};

/**
 * A tab missing here has no status or type select. The same lists decide which filter values
 * survive a change of tab.
 */
const choices: Partial<Record<FinanceTab, { statuses: string[]; allTypes: string; types: string[] }>> = {
  products: {
    statuses: ["pending", "paid", "failed", "refunded"],
    allTypes: "全部商品类型",
    types: ["membership", "refresh_pack", "top_pack", "expedite_pack", "recommend_pack"],
  },
  payments: {
    statuses: ["created", "pending", "paid", "failed", "closed", "refunded"],
    allTypes: "全部订单类型",
    types: ["wallet_topup", "product_purchase"],
  },
};

/**
 * The first state names the ledger tab and takes the paging start from firstPage.
 */
export const financePage = consolePage({
  mode: "finance",
  loading: "正在读取财务总账的真实数据…",
  first: { tab: "ledger" as const, ...firstPage },
  // The summary receives only the period, so a search text or status narrows the list but leaves
  // the totals alone. If either request fails, Promise.all rejects and neither half is drawn.
  ask: (filters: Filters) =>
    Promise.all([api("GET /admin/finance/summary", { query: periodOf(filters) }), readTab(filters)]),
  controls,
  // The pager depends on total being defined, not on its being above zero: an empty list still
  // passes 0, while reconciliation gives no total and gets no pager.
  draw: ([{ metrics, period, generatedAt }, { content, total }], filters) => [
    pageLink("appeals", "提现在“报名与申诉”处理"),
    summary(metrics),
    card(
      {
        title: "资金与提现 · 财务数据",
        note: `${period.from || "最早"} 至 ${period.to || "现在"} · 生成 ${timeText(generatedAt)} · 筛选日期按北京时间（UTC+8）当天起止`,
        tag: "真实账本",
      },
      controls(filters),
      content,
      total !== undefined && recordPager("finance", filters, total),
    ),
  ],
});

/**
 * Fields named in cents go through exactCents and those in micros through exactMicros; swapping
 * the two would misstate the amount. The last tile reads paid over all, so 3 paid of 5 orders
 * shows as 3/5.
 */
function summary(metrics: ReplyOf<"GET /admin/finance/summary">["metrics"]) {
  const { walletBalanceCents, walletFrozenCents, pendingWithdrawalCents, paidWithdrawalCents } = metrics;
  return html`<div class="kvl-admin-status-grid kvl-ops-summary">${[
    stat("用户钱包余额", exactCents(walletBalanceCents), `冻结 ${exactCents(walletFrozenCents)}`),
    stat("流水净变动", exactCents(metrics.ledgerNetCents), `${metrics.ledgerCount} 笔`),
    stat("已付商品销售", exactCents(metrics.paidProductSalesCents), `${metrics.paidProductOrders} 单`),
    stat("平台收入", exactMicros(metrics.platformRevenueMicros), "微元精度"),
    stat(
      "待处理提现",
      exactCents(pendingWithdrawalCents),
      `已支付 ${exactCents(paidWithdrawalCents)}`,
      "pending",
    ),
    stat("支付订单", `${metrics.paidPaymentOrders}/${metrics.paymentOrderCount}`, "已支付 / 全部"),
  ]}</div>`;
}

function controls(filters: Filters) {
  // Reconciliation is read without any query, so a filter form there would have no effect. The
  // tabs themselves remain.
  const form =
    filters.tab !== "reconciliation" &&
    periodForm("data-phase6-finance-filter", "查询真实记录", filters, filterFields(filters));
  return html`${tabs("data-phase6-finance-tab", tabNames, filters.tab)}${form}`;
}

/** The other tabs' fields are submitted hidden and empty: a search clears their filters too. */
function filterFields({ tab, q, kind, status, type, taskId, applicationId }: Filters) {
  // Undefined for ledger, revenue and reconciliation. This one lookup switches both selects on and
  // the kind field off.
  const offered = choices[tab];
  const isRevenue = tab === "revenue";
  // Each entry is either a visible field or a falsy value, and its key is the name under which the
  // field is submitted.
  const fields = {
    q: !isRevenue && textFilter("q", `流水/订单${offered ? "" : "/任务"}、用户短号、手机号或昵称`, q),
    kind: !offered && textFilter("kind", isRevenue ? "收入类型" : "流水类型", kind),
    status: offered && choiceFilter("status", "全部状态", codes(...offered.statuses), status),
    type: offered && choiceFilter("type", offered.allTypes, codes(...offered.types), type),
    taskId: isRevenue && textFilter("taskId", "任务编号", taskId),
    applicationId: isRevenue && textFilter("applicationId", "订单编号", applicationId),
  };
  // On the revenue tab kind, taskId and applicationId are visible, while q, status and type become
  // hidden empty inputs.
  return Object.entries(fields).map(([name, field]) => field || html`<input type="hidden" name="${name}">`);
}

export function startFinance() {
  onConsole("click", "[data-phase6-finance-tab]", ({ dataset }) => {
    // An unknown or missing code falls back to the ledger.
    const tab = choiceOf(tabNames, dataset.phase6FinanceTab) ?? "ledger";
    // Empty defaults let the includes checks below run on plain strings. An empty value is in
    // neither list, so it is set to undefined, which changes nothing.
    const { status = "", type = "" } = financePage.state;
    // Going from payments to products, "created" is dropped because products do not offer it,
    // while "paid" stays. A tab without choices drops nothing here, and readTab leaves status and
    // type out of its request.
    const offered = choices[tab];
    // A filter value that this tab does not offer is dropped: it would narrow the list without being shown.
    financePage.open({
      tab,
      offset: 0,
      ...(offered && !offered.statuses.includes(status) && { status: undefined }),
      ...(offered && !offered.types.includes(type) && { type: undefined }),
    });
  });
  // The row button carries the entry's id, and the full entry is asked for only on this click.
  onConsole("click", "[data-phase6-ledger-detail]", ({ dataset }) => openEntry(dataset.phase6LedgerDetail));
}

/**
 * Opens the drawer at once and fills it when the entry arrives.
 */
function openEntry(id = "") {
  openDetailDrawer({
    title: "钱包流水详情",
    // Unwraps the reply, so the drawing below receives the entry itself.
    ask: async () => (await api("GET /admin/finance/ledger/:id", { id })).entry,
    // The first card sets the booked amount beside the frozen change, the calculation in micros
    // and the rounding. The second shows the entry's detail as raw JSON.
    draw: (entry) => [
      card(
        { title: html`${coded(entry.kind)} · ${amount(exactCents(entry.amountCents))}` },
        html`<p>${[
          html`${userText(entry.user)}<br>`,
          html`冻结变动 ${amount(exactCents(entry.frozenDeltaCents))} · `,
          html`微元计算 ${amount(exactMicros(entry.calculationMicros))} · `,
          html`舍入 ${amount(exactMicros(entry.roundingMicros))}<br>`,
          timeText(entry.createdAt),
        ]}</p>`,
      ),
      card({ title: "业务详情" }, json(entry.detail)),
    ],
  });
}
