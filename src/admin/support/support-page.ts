/*
 * Fetches one page of support tickets together with a set of figures and draws them as tiles above
 * a card of filters, ticket rows and a pager. The filter state goes unchanged into the ticket
 * query and comes back to `draw`, which fills the same filter form again. The page's value is a
 * pair of tickets and figures, and the second half may be undefined. Each row carries its ticket's
 * id in a data attribute, which is what the click handler of the ticket drawer reads.
 */
import type { AdminTicket } from "../../../contract/support";
import { ticketStatusTexts } from "../../../rules/tickets";
import { api, type QueryOf, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { categoryTexts, priorityTexts } from "../../support/texts";
import { userText } from "../frame/exact-texts";
import { choiceFilter, filterForm, textFilter } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, firstPage, listOr, recordPager, stat, stats } from "../frame/parts";
import { recordRow } from "../frame/records";
import { labelOf, timeText } from "../frame/texts";

type Filters = QueryOf<"GET /admin/support/tickets">;

/**
 * Goes into both the query and the caption of the first tile, so the period named is the period
 * asked for.
 */
const FIGURES_DAYS = 30;

export const supportPage = consolePage({
  mode: "support",
  loading: "正在读取客服工作台的真实数据…",
  first: firstPage,
  // Both requests start together. A failed ticket request fails the whole reading, while failed
  // figures become undefined, which `draw` takes as a sign to leave the tiles out.
  ask: (query: Filters) =>
    Promise.all([
      api("GET /admin/support/tickets", { query }),
      // Without the figures there are the tickets all the same.
      api("GET /admin/support/stats", { query: { days: FIGURES_DAYS } }).catch(() => undefined),
    ]),
  controls: filters,
  // `total` comes from the reply and not from `items.length`, since `items` is only the page being
  // shown.
  draw: ([{ items, total }, figures], state) => [
    figures && tiles(figures),
    card(
      { title: "消息 / 客服", note: "正式回复通知用户；内部备注只在管理员详情展示", tag: `${total} 工单` },
      filters(state),
      listOr(items, ticketRow, "暂无匹配客服工单"),
      recordPager("admin-support", state, total),
    ),
  ],
});

const tiles = ({ metrics }: ReplyOf<"GET /admin/support/stats">) =>
  stats(
    stat("待处理", metrics.openCount, `${FIGURES_DAYS}天真实工单`, "pending"),
    stat("已解决", metrics.resolvedCount, `平均 ${metrics.averageResolutionMinutes} 分钟`),
    stat("升级中", metrics.escalatedOpenCount, "高/紧急优先级"),
    stat("平均评分", metrics.averageRating, "仅真实用户评价"),
  );

/**
 * Has to stay a function declaration: `consolePage` receives it while the module is still loading,
 * before this line is reached, and a `const` would throw there.
 */
function filters({ q, status, priority, assigneeId, category }: Filters) {
  return filterForm(
    "data-phase6-admin-support-filter",
    textFilter("q", "工单号、用户号、手机号或主题", q),
    choiceFilter("status", "全部状态", ticketStatusTexts, status),
    choiceFilter("priority", "全部优先级", priorityTexts, priority),
    textFilter("assigneeId", "指派管理员UUID", assigneeId),
    choiceFilter("category", "全部分类", categoryTexts, category),
  );
}

/**
 * The id in the attribute is the only link from a row to its drawer. The last argument is true for
 * status "open" alone, so the other statuses are drawn as ordinary rows.
 */
function ticketRow(ticket: AdminTicket) {
  const { id, subject, user, latestMessageAt, ticketNo, status, priority, version } = ticket;
  return recordRow(
    html`data-phase6-admin-support-ticket="${id}"`,
    subject || "客服工单",
    html`${userText(user)} · ${timeText(latestMessageAt)}<br>${ticket.dedicatedService && "专属客服 · "}工单 ${ticketNo} · ${labelOf(ticketStatusTexts, status)} · ${labelOf(priorityTexts, priority)}`,
    `v${version}`,
    status === "open",
  );
}
