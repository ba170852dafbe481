import type { NoticeSubject, Notification } from "../../contract/notifications";

/** The page where the reader of a notification can act: its entry, and what the way there is called. */
interface Destination {
  entry: string;
  text: string;
}

const membership = { entry: "membership", text: "查看会员与权益" };

/** Stock by its kind, as only two have a page; and the warnings about the account itself, which name no subject. */
type Subject = Exclude<NoticeSubject, "inventory"> | "refresh" | "top" | "security";

/** Null where the notification says it all. */
export const destinations: Record<Subject, Destination | null> = {
  application: { entry: "application", text: "查看报名" },
  submission: { entry: "submission", text: "去审核" },
  task: { entry: "own-task", text: "查看任务" },
  task_violation: null,
  order_dispute: { entry: "order-dispute", text: "查看申诉" },
  support_ticket: { entry: "support-ticket", text: "查看工单" },
  device_case: { entry: "device-case", text: "查看邀请关系" },
  identity_verification: { entry: "real-name", text: "查看实名认证" },
  binding: { entry: "bind-alipay", text: "查看收款账户" },
  withdrawal: { entry: "income-wallet", text: "查看钱包" },
  bounty_withdrawal: { entry: "bounty-wallet", text: "查看钱包" },
  payment: { entry: "bounty-wallet", text: "查看钱包" },
  refund: { entry: "bounty-wallet", text: "查看钱包" },
  product_order: membership,
  membership,
  refresh: { entry: "refresh-pack", text: "查看库存" },
  top: { entry: "top-pack", text: "查看库存" },
  reward: { entry: "reward", text: "查看奖励" },
  report: null,
  user: null,
  security: { entry: "account-security", text: "查看账户安全" },
};

export function destinationOf({ type, data }: Notification): Destination | null {
  if (!data) return type === "security" ? destinations.security : null;
  const { entityType, entityId } = data;
  if (entityType !== "inventory") return destinations[entityType];
  return entityId === "refresh" || entityId === "top" ? destinations[entityId] : null;
}
