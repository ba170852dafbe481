import type { WalletType } from "../contract/wallet";
import { centsOfYuanText, withdrawalFeeCents } from "./money";

const NOT_WHOLE_YUAN = { income: "收益钱包1元起提，请输入整数金额", bounty: "悬赏钱包提现仅支持整数金额" };

export const OVER_BALANCE = { income: "提现金额不能超过可提现余额", bounty: "提现金额不能超过悬赏钱包余额" };

/** Amount and fee of a withdrawal as it was typed, or why nobody can withdraw that. */
export function askedWithdrawal(
  wallet: WalletType,
  typed: string,
): { amountCents: number; feeCents: number } | { fault: string } {
  const amountCents = /^\d+$/.test(typed) && centsOfYuanText(typed);
  if (!amountCents) return { fault: NOT_WHOLE_YUAN[wallet] };
  const feeCents = withdrawalFeeCents(wallet, amountCents);
  return feeCents < amountCents ? { amountCents, feeCents } : { fault: "提现金额需大于手续费" };
}
