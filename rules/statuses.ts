/** Where a task or a sign-up can stand: the database and the contract take nothing else. */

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
