/*
 * Supplies the sample user's starting wallet, with a ledger and withdrawals that add up to its
 * balances, and builds new withdrawals. sampleWallet makes its ledger entries with a small local
 * helper and its withdrawals with newWithdrawal, then adds wording or a final status where the
 * default does not fit. newWithdrawal only describes a withdrawal; taking the money from a balance
 * is left to its caller.
 */
import type { LedgerEntry, WalletAccount, WalletType, Withdrawal } from "../../contract/wallet";
import { bountyWithdrawalFee, withdrawalFeeCents, yuanText } from "../../rules/money";
import { newId } from "../client/demonstration";
import type { Worded } from "../wallet/ledger";
import { hoursAgo } from "./hours-ago";

/** Both lists have the newest first. All entries and withdrawals together make the balances. */
export interface Wallet {
  /**
   * Stored, not computed from the lists, so a new sample entry needs a matching change here.
   */
  account: WalletAccount;
  ledger: Worded<LedgerEntry>[];
  withdrawals: Worded<Withdrawal>[];
}

/**
 * A kind with "reward" in its name goes to the income wallet, any other to the bounty wallet:
 * "invite_reward" is income, "recharge_confirmed" is bounty. A new kind of income without that
 * word would land in the wrong wallet.
 */
export function sampleWallet(): Wallet {
  const entry = (
    hours: number,
    kind: string,
    amount_cents: number,
    detail: LedgerEntry["detail"],
  ): LedgerEntry => ({
    id: newId<"ledgerEntry">(),
    kind,
    wallet_type: kind.includes("reward") ? "income" : "bounty",
    amount_cents,
    created_at: hoursAgo(hours),
    detail,
  });
  // Income: the rewards make 94.40 yuan, and the two income withdrawals of 5 and 3 yuan, which
  // have no ledger entry, leave 86.40. Bounty: 20150 recharged, less 50 for purchases and 100
  // withdrawn, while the payment and refund of 115 cancel out, leaves 20000. The bounty withdrawal
  // is already in the ledger as a freeze, so it must not be subtracted again.
  return {
    account: {
      income_balance_cents: 86_40,
      bounty_balance_cents: 20_000_00,
      frozen_cents: 0,
      bounty_withdraw_fee_bps: bountyWithdrawalFee.bps,
      bounty_withdraw_minimum_fee_cents: bountyWithdrawalFee.minimumCents,
    },
    ledger: [
      entry(25, "task_reward_received", 45, { taskTitle: "其他体验任务", payoutRate: 90 }),
      entry(30, "invite_reward", 58_50, { reason: "好友完成任务" }),
      { ...entry(33, "product_purchase", -5_00, "10次"), wording: { title: "购买刷新包", status: "已支付" } },
      {
        ...entry(34, "product_purchase", -45_00, "10小时"),
        wording: { title: "购买置顶包", status: "已支付" },
      },
      entry(49, "task_reward_received", 45, { taskTitle: "其他体验任务", payoutRate: 90 }),
      entry(52, "benefit_reward", 35_00, { reason: "新人福利" }),
      {
        ...entry(74, "withdrawal_freeze", -100_00, "支付宝"),
        wording: { title: "悬赏钱包提现", status: "已到账" },
      },
      {
        ...entry(75, "task_end_refund", 115_00, { taskTitle: "问卷填写助力" }),
        wording: { status: "已退回" },
      },
      {
        ...entry(98, "task_publish_payment", -115_00, { taskTitle: "问卷填写助力", quantity: 100 }),
        wording: { status: "已支付" },
      },
      { ...entry(99, "recharge_confirmed", 20_150_00, "支付宝充值"), wording: { status: "充值成功" } },
    ],
    withdrawals: [
      newWithdrawal("income", 5_00, "支付宝", hoursAgo(20)),
      { ...newWithdrawal("income", 3_00, "微信", hoursAgo(50)), status: "已到账" },
      { ...newWithdrawal("bounty", 100_00, "支付宝", hoursAgo(74)), status: "已到账" },
    ],
  };
}

/**
 * Starts as being processed; the samples that are already paid out replace the status afterwards.
 */
export function newWithdrawal(
  walletType: WalletType,
  amountCents: number,
  methodName: string,
  createdAt = new Date().toISOString(),
): Worded<Withdrawal> {
  const feeCents = withdrawalFeeCents(walletType, amountCents);
  // The income text says in fixed words that there is no fee, without looking at feeCents, so a
  // change to that rule needs a change here. The bounty text shows the fee and what arrives after
  // it, since the fee is taken out of the amount.
  const wording =
    walletType === "income"
      ? { title: `${methodName}提现`, meta: ["收益钱包提现", "免手续费", "整数金额"] }
      : {
          title: "悬赏钱包提现",
          meta: [`手续费${yuanText(feeCents)}元`, `预计到账${yuanText(amountCents - feeCents)}元`],
        };
  return {
    id: newId<"withdrawal">(),
    walletType,
    amountCents,
    feeCents,
    status: "处理中",
    reason: "",
    createdAt,
    wording,
  };
}
