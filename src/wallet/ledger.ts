/*
 * Turns ledger entries and withdrawals into records of one shape, so that the wallet's lists can
 * show both alike. Kinds and detail members are looked up in tables of labels: an unknown kind
 * gets a general title, an unknown member is not shown. Everything here is computed from the
 * arguments, without any state.
 */
import type { LedgerDetail, LedgerEntry, Withdrawal } from "../../contract/wallet";
import { yuanText } from "../../rules/money";
import { secondText } from "../common/time-text";

/** A line of one of the wallet's lists. */
export interface WalletRecord {
  kind: string;
  title: string;
  /** What it was for, in parts that belong together. */
  meta: string[];
  time: string;
  /** Signed: "+0.60" */
  amount: string;
  status: string;
}

/** The demonstration's records may bring their own words. */
export type Worded<Item> = Item & { wording?: Partial<WalletRecord> };

/**
 * Several kinds share a title, so a title does not lead back to its kind. Records therefore carry
 * the kind as well.
 */
export const ledgerKinds: Partial<Record<string, string>> = {
  verified_topup: "平台确认充值",
  recharge_confirmed: "充值到账",
  income_to_bounty: "收益划转",
  task_publish_payment: "发布任务支付",
  task_reward_freeze: "任务赏金冻结",
  task_service_fee: "任务服务费",
  task_reward_settled: "任务赏金结算",
  task_reward_received: "任务奖励到账",
  task_unused_refund: "任务下架退款",
  task_adjust: "任务运营支付",
  task_adjustment: "任务运营支付",
  task_end_refund: "任务下架退款",
  product_purchase: "权益购买",
  benefit_reward: "福利奖励",
  invite_reward: "推广奖励",
  withdrawal_freeze: "提现冻结",
  withdrawal_refund: "提现退回",
  withdrawal_rejected: "提现驳回退款",
  withdrawal_paid: "提现到账",
};

export function ledgerRecord(entry: Worded<LedgerEntry>): WalletRecord {
  // The wording is spread last so that it replaces the computed members. Outside the demonstration
  // undefined is spread, which adds nothing.
  return {
    kind: entry.kind,
    title: ledgerKinds[entry.kind] ?? "钱包流水",
    meta: ledgerMeta(entry),
    time: secondText(entry.created_at),
    amount: signedYuan(entry.amount_cents),
    status: "已入账",
    ...(__DEMONSTRATION__ ? entry.wording : undefined),
  };
}

export function withdrawalRecord(withdrawal: Worded<Withdrawal>): WalletRecord {
  const { amountCents, feeCents, status, reason, createdAt } = withdrawal;
  // The fee is named only when there is one and the withdrawal has not been returned. The status
  // is compared as the very text that is shown.
  const fee = feeCents > 0 && status !== "已退回" ? [`含手续费 ¥${yuanText(feeCents)}`] : [];
  // A withdrawal holds its amount without a sign, so the minus is put in front here. A ledger
  // entry brings its own.
  return {
    kind: "withdrawal",
    title: "账户提现",
    meta: ["真实提现申请", status, ...fee, ...(reason ? [`原因：${reason}`] : [])],
    time: secondText(createdAt),
    amount: `-${yuanText(amountCents)}`,
    status,
    ...(__DEMONSTRATION__ ? withdrawal.wording : undefined),
  };
}

/**
 * A negative amount already gets its minus from yuanText, so only the plus is added. Zero counts
 * as a credit and gets one too.
 */
const signedYuan = (cents: number) => (cents < 0 ? "" : "+") + yuanText(cents);

/** Hosts may give any value. One that is no number stands as it is. */
const numeric = (write: (value: number) => string) => (value: unknown) =>
  Number.isNaN(Number(value)) ? String(value) : write(Number(value));
/**
 * yuanText turns hundredths into units with two decimals, so the table below uses it for basis
 * points too: 1500 becomes "15.00" and, without ".00", "15%", while 1250 stays "12.50%".
 */
const yuan = numeric((cents) => `¥${yuanText(cents)}`);
const percent = numeric((value) => `${value}%`);
const pieces = (value: unknown) => `${value}份`;
const asItIs = (value: unknown) => String(value);
const walletNames: Record<string, string> = { income: "收益钱包", bounty: "悬赏钱包" };

/** How each member of an entry's detail is labelled and written. Others are not shown. */
const details: Partial<Record<string, [label: string, write: (value: unknown) => string]>> = {
  reason: ["原因", asItIs],
  quantity: ["份数", pieces],
  slots: ["份数", pieces],
  additionalSlots: ["新增份数", pieces],
  openApplications: ["进行中报名", pieces],
  targetCount: ["达标人数", (value) => `${value}人`],
  unitRewardCents: ["悬赏单价", yuan],
  rewardBudgetCents: ["赏金", yuan],
  extraRewardCents: ["新增赏金", yuan],
  extraFeeCents: ["服务费", yuan],
  feeCents: ["服务费", yuan],
  feeBasisPoints: ["服务费率", numeric((points) => `${yuanText(points).replace(".00", "")}%`)],
  feePercentage: ["服务费率", percent],
  payoutRate: ["结算比例", percent],
  totalPaymentCents: ["本次合并支付", yuan],
  refundRewardCents: ["退回赏金", yuan],
  refundFeeCents: ["退回服务费", yuan],
  refundTotalCents: ["本次合并退款", yuan],
  walletType: ["钱包", (value) => walletNames[String(value).toLowerCase()] ?? String(value)],
  orderId: ["订单", asItIs],
  productId: ["商品", asItIs],
  planId: ["权益档位", asItIs],
  campaignId: ["活动", asItIs],
  providerReference: ["支付流水", asItIs],
};

/** What an entry was for: its task, then the details in the order in which they were stored. */
export function ledgerMeta({ detail, task_id: taskId, task_title: taskTitle }: LedgerEntry): string[] {
  // A detail that is plain text is the whole explanation, and even the task is then left out.
  // Blank text falls through to the task.
  if (typeof detail === "string" && detail.trim()) return [detail.trim()];
  // The type of null is "object" too, so the second check is what turns it into an empty detail.
  const members: LedgerDetail = (typeof detail === "object" && detail) || {};
  const task = members.taskTitle || taskTitle;
  // The title in the detail goes before the entry's own, and the shortened id is used only when
  // both are missing or empty.
  const parts = task ? [`任务：${task}`] : taskId ? [`任务记录：${String(taskId).slice(0, 8)}`] : [];
  for (const [name, value] of Object.entries(members)) {
    const shown = details[name];
    // Zero is shown, as in "份数：0份", whereas undefined and empty text are not. The last check also
    // drops null, lists and nested objects, which have no readable text.
    if (shown && value !== undefined && value !== "" && typeof value !== "object")
      parts.push(`${shown[0]}：${shown[1](value)}`);
  }
  // The result has at least one part, so a record's explanation is not blank even for an entry
  // without detail or task.
  return parts.length ? parts : ["真实账户流水"];
}
