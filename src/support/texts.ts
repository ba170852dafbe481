/*
 * Holds the labels and pill colours that the ticket list, the ticket page and the forms share.
 */
import type { SupportTicket, TicketCategory } from "../../contract/support";
import { ticketStatusTexts } from "../../rules/tickets";
import { html, type Markup } from "../common/markup";

/**
 * The order here is also the order of the options in the new ticket form.
 */
export const categoryTexts: Record<TicketCategory, string> = {
  account: "账号问题",
  task: "任务问题",
  payment: "支付问题",
  withdrawal: "提现问题",
  real_name: "实名认证",
  violation: "违规申诉",
  technical: "技术问题",
  other: "其他问题",
};

export const priorityTexts = { low: "低", normal: "普通", high: "高", urgent: "紧急" };

/**
 * Style classes by status. "closed" adds none, and so keeps the plain pill.
 */
const tones = {
  open: "reviewing",
  in_progress: "reviewing",
  waiting_user: "doing",
  resolved: "ok",
  closed: "",
};

export function ticketPill({ status }: SupportTicket): Markup {
  return html`<i class="pill ${tones[status]}">${ticketStatusTexts[status]}</i>`;
}
