/*
 * Gives the Chinese words for the type and severity of a message, and the title of a notification,
 * which falls back to its type label.
 */
import type { MessageType, Notification, Severity } from "../../contract/notifications";

/** Hosts give official messages of older types too. */
type OlderType = `${"application" | "wallet" | "report" | "appeal"}_status` | "conversation";

const typeLabels: Record<MessageType | OlderType, string> = {
  security: "账号安全",
  identity: "实名认证",
  binding: "账户绑定",
  task: "任务动态",
  task_status: "任务状态",
  application: "报名进度",
  wallet: "资金变动",
  report: "举报处理",
  appeal: "申诉进度",
  system: "系统通知",
  product_order: "商品订单",
  membership: "会员权益",
  application_status: "报名进度",
  wallet_status: "资金变动",
  report_status: "举报处理",
  appeal_status: "申诉进度",
  conversation: "任务会话",
};

/** A newer server may know more types than an installed app. */
export const typeLabel = (type: MessageType) => typeLabels[type] ?? "消息通知";

/**
 * The detail page takes the info label for a severity that has no entry here.
 */
export const severityLabels: Record<Severity | "error", string> = {
  info: "普通",
  success: "已完成",
  warning: "请留意",
  error: "异常",
  critical: "重要",
};

/**
 * An empty title counts as missing too: "" with type wallet gives 资金变动.
 */
export const titleOf = ({ title, type }: Notification) => title || typeLabel(type);
