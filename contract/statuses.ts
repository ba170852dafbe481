/**
 * Where a task, a sign-up or a ticket can stand: the database and the contract take nothing else.
 * The app imports these values, so this file must never import the schema library.
 */

export const taskStatuses = [
  "draft",
  "platform_review",
  "rejected",
  "active",
  "paused",
  "ended",
  "violated",
] as const;

export const applicationStatuses = [
  "doing",
  "pending",
  "approved",
  "member_rejected",
  "appealed",
  "cancelled",
  "expired",
  "resubmit_expired",
  "final_rejected",
  "appeal_rejected",
] as const;

export const ticketStatuses = ["open", "in_progress", "waiting_user", "resolved", "closed"] as const;
