/*
 * Shows the user's tickets by status, twenty to a page, above the form for a new one. The filter
 * and the offset live in `chosen`, from which the remote `tickets` builds its query; a click goes
 * through `turnTo`, which changes `chosen` and reads again. Leaving the page puts both back to the
 * beginning.
 */
import type { SupportTicket } from "../../contract/support";
import type { TicketStatus } from "../../rules/tickets";
import { api } from "../client/api";
import { refresh, remote } from "../client/remote";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { openService, servicePage } from "../shell/service-page";
import type { View } from "../shell/views";
import { newTicketForm } from "./new-ticket";
import { categoryTexts, priorityTexts, ticketPill } from "./texts";
import { openTicket } from "./ticket-view";

const A_PAGE = 20;

const tabs: [TicketStatus | undefined, string][] = [
  [undefined, "全部"],
  ["open", "待受理"],
  ["in_progress", "处理中"],
  ["waiting_user", "待回复"],
  ["resolved", "已解决"],
  ["closed", "已关闭"],
];

/**
 * Shared as the starting value, so `chosen` is replaced by a new object and not changed in place;
 * otherwise the reset in `left` would restore nothing.
 */
const beginning: { status: TicketStatus | undefined; offset: number } = { status: undefined, offset: 0 };
let chosen = beginning;

/**
 * The query is built when the request is made, so `chosen` has to be set before a read.
 */
const tickets = remote(() => api("GET /support/tickets", { query: { ...chosen, limit: A_PAGE } }), {
  items: [],
  total: 0,
});

const list: View = {
  kind: "support",
  title: "在线客服",
  draw: drawList,
  read: tickets.read,
  // The next opening starts with all statuses and the first page, without the tickets of this
  // visit.
  left() {
    chosen = beginning;
    tickets.forget();
  },
};

export const openTicketList = () => openService(list);

/** What was sent in another tab, or answered, shows while he looks at the list. */
export const readTicketNews = async () => servicePage.shown()?.kind === list.kind && refresh(tickets);

export function startTicketList() {
  const page = byId("kvlRealServicePage");
  // The tab for all tickets has undefined as its status, which no attribute string equals. `find`
  // then gives nothing, and the result is again undefined: no filter. Changing the filter also
  // returns to the first page, as the old offset may lie beyond the new result.
  onInside(page, "click", "[data-phase6-support-status]", ({ dataset }) =>
    turnTo({ status: tabs.find(([status]) => status === dataset.phase6SupportStatus)?.[0], offset: 0 }),
  );
  onInside(page, "click", "[data-phase6-support-page]", ({ dataset }) => {
    // Keeps the status filter while the page changes.
    turnTo({ ...chosen, offset: Number(dataset.phase6SupportPage) });
    // The buttons stand below the rows, so without this the new page would be met at its end.
    byId("kvlRealServiceBody").scrollTop = 0;
  });
  onInside(page, "click", "[data-phase6-support-ticket]", ({ dataset }) =>
    openTicket(dataset.phase6SupportTicket ?? ""),
  );
  // The list takes the place of the ticket, so going back and forth does not pile up pages.
  onInside(page, "click", "[data-phase6-support-back]", () => openService(list, { replaces: true }));
}

/**
 * The order counts: the new choice first, then the old result dropped, then the read that uses the
 * choice.
 */
function turnTo(next: typeof chosen) {
  chosen = next;
  tickets.forget();
  void refresh(tickets);
}

function drawList(): Markup {
  return html`<section class="card support-list">
  <header class="head"><h2>我的客服工单</h2></header>
  <p class="fine">客服消息全程保存在站内；任务举报和申诉仍应从对应任务入口提交。</p>
  <nav class="chips wrap" aria-label="工单状态">${tabs.map(
    ([status, text]) =>
      html`<button type="button" class="chip ${status === chosen.status && "on"}" aria-pressed="${String(status === chosen.status)}" data-phase6-support-status="${status}">${text}</button>`,
  )}</nav>
  ${whenRead(tickets, drawTickets, "正在读取真实客服工单…")}
</section>
${newTicketForm()}`;
}

function drawTickets(): Markup {
  const { items, total } = tickets.value;
  const { offset } = chosen;
  // `to` is an offset, not a page number. On the first page the previous one would be -20, which
  // is raised to 0 while the button is disabled.
  const turn = (text: string, to: number, isPossible: boolean) =>
    html`<button type="button" class="btn small" data-phase6-support-page="${Math.max(0, to)}" ${!isPossible && "disabled"}>${text}</button>`;
  // With 45 tickets and offset 20, the buttons lead to 0 and 40; at offset 40 the next one is
  // disabled, since 60 is not below 45. They also stay when a later page has turned out empty with
  // a total of 0, so there is a way back.
  return html`${items.length > 0 ? items.map(ticketRow) : html`<p class="kvl-real-empty">暂无客服工单</p>`}
${(total > 0 || offset > 0) && html`<p class="actions even">${turn("上一页", offset - A_PAGE, offset > 0)}${turn("下一页", offset + A_PAGE, offset + A_PAGE < total)}</p>`}`;
}

/**
 * The "unread" look follows the status `open`; it does not count messages.
 */
function ticketRow(ticket: SupportTicket): Markup {
  return html`<button type="button" class="row ${ticket.status === "open" && "unread"}" data-phase6-support-ticket="${ticket.id}">
  <span>
    <b class="support-subject">${ticket.subject || "客服工单"}</b>
    <small>${categoryTexts[ticket.category]} · ${secondText(ticket.latestMessageAt)}</small>
    <small>${dotted(`工单 ${ticket.ticketNo}`, priorityTexts[ticket.priority])}</small>
  </span>
  ${ticketPill(ticket)}
</button>`;
}
