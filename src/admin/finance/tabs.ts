/*
 * Reads the content of one finance tab and turns it into markup. readTab picks the request by the
 * tab, passes on only the filters that request takes and hands the reply to the matching drawing
 * function. The four lists give a table with their total, while reconciliation gives markup alone.
 * No state is kept here: all input comes from the filters.
 */
import type { Period } from "../../../contract/admin/lists";
import { taskDisplayNo } from "../../../rules/task-number";
import { api, type ReplyOf } from "../../client/api";
import { html, type Markup } from "../../common/markup";
import { dotted } from "../../shell/dotted";
import { exactCents, exactMicros, periodOf, userLine } from "../frame/exact-texts";
import { amount, cardHead, coded, rowButton, table, twoLines } from "../frame/parts";
import { json, warning } from "../frame/records";
import { channelLabels, codesOf, labelOf, timeText } from "../frame/texts";

/**
 * These codes are the keys of the page's tab names and the cases of readTab, so a new tab needs an
 * entry in both.
 */
export type FinanceTab = "ledger" | "products" | "payments" | "revenue" | "reconciliation";

/**
 * One flat shape serves all tabs, so a value can stay in it while a tab that does not use it is
 * open. The texts are optional, whereas tab, limit and offset must be given.
 */
export interface Filters
  extends Period,
    Partial<Record<"q" | "kind" | "status" | "type" | "taskId" | "applicationId", string>> {
  tab: FinanceTab;
  limit: number;
  offset: number;
}

/** Each tab sends only its own filters. */
export async function readTab(filters: Filters): Promise<{ content: Markup; total?: number }> {
  const { tab, limit, offset, q, status, type, taskId, applicationId } = filters;
  // An empty or missing kind skips the conversion and is passed on as it is.
  const kind = filters.kind && codesOf(filters.kind);
  // Shared by the four lists. The period goes through periodOf, as it does for the summary, so
  // both cover the same span.
  const page = { limit, offset, ...periodOf(filters) };
  // There is no default case: under strict null checks a tab added to FinanceTab without a case
  // here fails to compile, because the function could end without a return.
  switch (tab) {
    case "ledger":
      return ledger(await api("GET /admin/finance/ledger", { query: { ...page, q, kind } }));
    case "products":
      return orders(await api("GET /admin/finance/product-orders", { query: { ...page, q, status, type } }));
    case "payments": {
      // This request calls the filter orderType, while the page state keeps it as type.
      const query = { ...page, q, status, orderType: type };
      return payments(await api("GET /admin/finance/payment-orders", { query }));
    }
    case "revenue": {
      // The search text q is not passed on, in line with the revenue tab offering no such field.
      const query = { ...page, kind, taskId, applicationId };
      return revenue(await api("GET /admin/finance/platform-revenue", { query }));
    }
    case "reconciliation":
      // Takes neither period nor paging, and leaves total out so that no pager is drawn.
      return { content: reconciliation(await api("GET /admin/finance/reconciliation")) };
  }
}

function ledger({ items, total }: ReplyOf<"GET /admin/finance/ledger">) {
  // Cells are matched to the headings by position only, so a column added here needs its heading
  // at the same place below.
  const rows = items.map((entry) => [
    timeText(entry.createdAt),
    userLine(entry.user),
    coded(entry.kind),
    amount(exactCents(entry.amountCents)),
    amount(exactCents(entry.frozenDeltaCents)),
    twoLines(
      entry.taskId ? `任务 ${taskDisplayNo(entry.taskId)}` : "-",
      entry.orderNo && `报名 ${entry.orderNo}`,
    ),
    rowButton("详情", "data-phase6-ledger-detail", entry.id),
  ]);
  const columns = ["时间", "用户", "类型", "可用变动", "冻结变动", "引用", "操作"];
  return { content: table(columns, rows, "暂无匹配流水"), total };
}

/** The general words would mislead: a pending order waits for its payment, and no provider has refunded anything. */
const orderWords: Partial<Record<string, string>> = { pending: "待支付", refunded: "已存入悬赏钱包" };

function orders({ items, total }: ReplyOf<"GET /admin/finance/product-orders">) {
  // The last column describes the product as it was bought, from the order's snapshot. A missing
  // duration or benefit version is shown as 0.
  const rows = items.map(({ productSnapshot: bought, ...order }) => [
    timeText(order.createdAt),
    userLine(order.user),
    [html`<b>${order.productName}</b><br>`, coded(order.productType)],
    amount(exactCents(order.amountCents)),
    dotted(coded(order.paymentMethod), coded(order.status, orderWords[order.status])),
    twoLines(
      `商品 v${bought.version}`,
      dotted(
        `数量 ${bought.quantity}`,
        `时长 ${bought.durationDays ?? 0} 天`,
        `权益 v${order.benefitVersion ?? 0}`,
      ),
    ),
  ]);
  const columns = ["时间", "用户", "商品", "金额", "支付/状态", "购买快照"];
  return { content: table(columns, rows, "暂无匹配商品订单"), total };
}

/**
 * Uses the same status words as product orders: "pending" gets its own wording, while "paid" finds
 * none and passes undefined to coded. An order without a provider number says so in its second
 * line.
 */
function payments({ items, total }: ReplyOf<"GET /admin/finance/payment-orders">) {
  const rows = items.map((payment) => [
    timeText(payment.createdAt),
    userLine(payment.user),
    coded(payment.orderType),
    amount(exactCents(payment.amountCents)),
    twoLines(labelOf(channelLabels, payment.provider), payment.providerOrderId ?? "未生成"),
    coded(payment.status, orderWords[payment.status]),
  ]);
  const columns = ["创建时间", "用户", "订单类型", "金额", "提供商", "状态"];
  return { content: table(columns, rows, "暂无匹配支付订单"), total };
}

function revenue({ items, total }: ReplyOf<"GET /admin/finance/platform-revenue">) {
  // Gross, commission and rounding are spread into three cells, which makes seven with the bold
  // total, as many as there are headings. All four are in micros, not cents.
  const rows = items.map((record) => [
    timeText(record.createdAt),
    coded(record.kind),
    twoLines(record.taskId ? taskDisplayNo(record.taskId) : "-", record.orderNo),
    ...[record.grossMicros, record.commissionMicros, record.roundingMicros].map((micros) =>
      amount(exactMicros(micros)),
    ),
    html`<b>${amount(exactMicros(record.totalMicros))}</b>`,
  ]);
  const columns = ["时间", "类型", "任务/报名", "毛额", "佣金", "舍入", "平台收入"];
  return { content: table(columns, rows, "暂无匹配收入记录"), total };
}

type Reconciliation = ReplyOf<"GET /admin/finance/reconciliation">;

/**
 * The checks arrive as a record by name, and Object.entries turns each into the pair that check
 * takes apart.
 */
function reconciliation({ checks, note }: Reconciliation) {
  return html`${warning(html`<b>只读对账：</b>本页面不会自动修账、退款或伪造支付成功。外部支付与退款仍必须走真实提供商闭环。`)}
${Object.entries(checks).map(check)}
<p><small>${note}</small></p>`;
}

/**
 * Draws one check. With ok false and a count of 3, the tag reads "3 项差异" and the finding repeats
 * it within its sentence.
 */
function check([name, { ok, mismatchCount, items }]: [string, Reconciliation["checks"][string]]) {
  // Any name other than walletLedgerBalance gets the second title.
  const title = name === "walletLedgerBalance" ? "钱包余额与流水累计" : "已付商品订单与购买流水";
  const tag = ok ? "一致" : `${mismatchCount} 项差异`;
  const finding = ok ? "本项对账一致。" : `发现 ${tag}，请由财务人工核查真实支付与业务凭证。`;
  // The items are listed whenever there are some, independently of ok.
  return html`<section class="kvl-ops-check stack">${cardHead({ title, note: "只读诊断，不会自动修改任何余额、订单或流水", tag })}
<p class="${ok ? "kvl-ops-ok" : "kvl-ops-risk"}">${finding}</p>${items.length > 0 && json(items)}</section>`;
}
