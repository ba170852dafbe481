import type { ticketStatuses } from "../contract/statuses";

export type TicketStatus = (typeof ticketStatuses)[number];

export const ticketStatusTexts: Record<TicketStatus, string> = {
  open: "待受理",
  in_progress: "处理中",
  waiting_user: "待用户回复",
  resolved: "已解决",
  closed: "已关闭",
};

export const runningStatuses: TicketStatus[] = ["open", "in_progress", "waiting_user"];

/** A running ticket may be closed by its user, any other rated. */
export const isRunning = (status: TicketStatus) => runningStatuses.includes(status);

/** So long a message opens a resolved ticket again; then it is closed. */
export const REOPEN_DAYS = 7;
