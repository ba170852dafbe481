import type { dispositions } from "../../../contract/choices";
import { decisionTexts } from "../../../rules/decisions";
import { inThousands, yuan } from "../../../rules/money";
import { taskDisplayNo } from "../../../rules/task-number";
import { secondText } from "../../common/time-text";
import { operationTexts } from "../../publisher/operation-texts";
import { ledgerKinds } from "../../wallet/ledger";

const statusLabels: Partial<Record<string, string>> = {
  active: "正常",
  disabled: "停用",
  draft: "草稿",
  platform_review: "待审核",
  paused: "已暂停",
  rejected: "审核失败",
  ended: "已下架",
  violated: "违规下架",
  pending: "待复核",
  verified: "已通过",
  failed: "失败",
  scheduled: "定时发布",
  published: "已发布",
  unpublished: "已下架",
  blocked: "暂缓执行",
  cancelled: "已撤销",
  executed: "已注销",
  ready: "可读取",
};

export const statusLabel = (code: string) => statusLabels[code] ?? (code || "未知");

export const membershipChanges = { extend: "延长会员", set_plan: "纠正档位", expire: "立即到期" };

export const dispositionWords: Record<(typeof dispositions)[number], string> = {
  warn: "警告",
  suspend: "停用",
  ban: "封禁",
  restore: "恢复",
  score_adjust: "调整信誉分",
};

/** What the codes of books and audit mean, beside those that users see too */
const codeWords: Partial<Record<string, string>> = {
  ...ledgerKinds,
  ...operationTexts,
  ...membershipChanges,
  membership_refund: "会员返还",
  task_commission: "任务佣金",
  withdrawal_fee: "提现手续费",
  membership: "会员套餐",
  refresh_pack: "刷新包",
  top_pack: "置顶包",
  expedite_pack: "快审包",
  recommend_pack: "推荐包",
  wallet_topup: "钱包充值",
  wallet: "悬赏钱包",
  external: "支付宝",
  created: "已创建",
  paid: "已支付",
  closed: "已关闭",
  refunded: "已退款",
  ...dispositionWords,
};

export const wordOf = (code: string) =>
  codeWords[code] ?? statusLabels[code] ?? decisionTexts[code.replace(/^\w+-/, "")] ?? "";

/** The codes that are shown with this word, for a filter in which either may be typed */
export function codesOf(typed: string): string {
  const codes = Object.keys(codeWords).filter((code) => codeWords[code] === typed);
  return codes.join() || typed;
}

export const channelLabels = { wechat: "微信", alipay: "支付宝", bank_card: "银行卡" };

/** In the device's time zone */
export const timeText = (iso: string | null | undefined) => secondText(iso ?? "") || "--";

/** Cut to two decimals, from the digits alone */
export function yuanOfMicros(micros: string): string {
  const digits = micros.replace("-", "").padStart(7, "0");
  return inThousands(`¥${micros.startsWith("-") ? "-" : ""}${digits.slice(0, -6)}.${digits.slice(-6, -4)}`);
}

/** A code's word; further codes of other servers are shown themselves. */
export const labelOf = (labels: Partial<Record<string, string>>, code: string) => labels[code] ?? code;

/** A sum that money depends on: what the server does not tell is not ¥0.00. */
export const toldYuan = (cents = Number.NaN) => (Number.isNaN(cents) ? "未知" : yuan(cents));

/** "整理旧书清单 · 10293847", and the title alone where its task is not told */
export const taskText = (title: string, id?: string) => joined(title, id && taskDisplayNo(id));

/** "提交 2小时 · 审核 48小时", of what is told */
export const joined = (...facts: (string | number | false | undefined)[]) =>
  facts.filter(Boolean).join(" · ");

/** "陈予安 · 100286" */
export const whoText = ({ displayName, publicId }: { displayName: string; publicId: string }) =>
  `${displayName} · ${publicId}`;

/** All that a summary may show. What is not listed, such as a phone number or evidence, stays out. */
const detailLabels = {
  operation: "操作",
  taskId: "任务",
  entityId: "对象",
  action: "处置",
  reason: "原因",
  status: "状态",
  code: "代码",
  configVersion: "配置版本",
  productId: "商品",
  planId: "权益档位",
};

const isPlain = (value: unknown) =>
  ["string", "number", "boolean"].includes(typeof value) && String(value).trim() !== "";

/** An entry of the audit in one line: "操作 暂停任务 · 任务 0198…". Other servers also tell a text or a list. */
export function activitySummary({ type, detail }: { type?: string; detail: unknown }): string {
  const labels = Object.entries(detailLabels).slice(0, type === "task_operation" ? 2 : undefined);
  const ofRecord = () =>
    labels.flatMap(([key, label]) => {
      const value = Object(detail)[key];
      return isPlain(value) ? `${label} ${wordOf(String(value)) || value}` : [];
    });
  const parts = Array.isArray(detail) ? detail.filter(isPlain) : isPlain(detail) ? [detail] : ofRecord();
  return parts.slice(0, 4).join(" · ") || "结构化活动记录";
}
