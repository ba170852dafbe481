/** Amounts are whole cents, unit rewards whole micros (1,000,000 = 1 yuan), rates basis points. */

export const MICROS_PER_CENT = 10_000;

/** The worker's share of a unit reward, always rounded down to whole cents. What is no number pays nothing. */
export function payoutCents(unitRewardMicros: number | string, payoutBps: number): number {
  const rate = BigInt(Math.min(Math.max(Math.trunc(payoutBps) || 0, 0), 10_000));
  const micros = BigInt(Math.trunc(Number(unitRewardMicros)) || 0);
  return Number((micros * rate) / BigInt(100_000_000));
}

/** A rate's share of an amount in micros, rounded down. */
export function shareMicros(micros: number, bps: number): number {
  return Number((BigInt(micros) * BigInt(bps)) / BigInt(10_000));
}

/** The platform's fee on what a publisher pays, half a cent rounded up. */
export function serviceFeeCents(rewardCents: number, feeBps: number): number {
  return Math.floor((rewardCents * feeBps + 5_000) / 10_000);
}

interface TaskFunds {
  rewardBudgetCents: number;
  serviceFeeCents: number;
  usedRewardCents: number;
  refundedCents: number;
}

/** The part of the service fee that the approved orders have used up, half a cent rounded up. */
export function usedFeeCents(funds: Omit<TaskFunds, "refundedCents">): number {
  const budget = BigInt(funds.rewardBudgetCents);
  if (funds.rewardBudgetCents === 0) return 0;
  const used = BigInt(funds.serviceFeeCents) * BigInt(funds.usedRewardCents);
  return Number((used * BigInt(2) + budget) / (budget * BigInt(2)));
}

/** What comes back to the publisher when a task ends. */
export function unusedFunds(funds: TaskFunds) {
  const { rewardBudgetCents, serviceFeeCents, usedRewardCents, refundedCents } = funds;
  const unused = rewardBudgetCents + serviceFeeCents - usedRewardCents - usedFeeCents(funds);
  const totalCents = Math.max(0, unused - refundedCents);
  const rewardCents = Math.min(totalCents, rewardBudgetCents - usedRewardCents);
  return { totalCents, rewardCents, feeCents: totalCents - rewardCents };
}

/** What a withdrawal from the bounty balance costs. Income is paid out free of charge. */
export const bountyWithdrawalFee = { bps: 100, minimumCents: 100 };

/** The fee of a withdrawal, half a cent rounded up; never more than the amount itself. */
export function withdrawalFeeCents(
  wallet: "income" | "bounty",
  amountCents: number,
  { bps, minimumCents } = bountyWithdrawalFee,
): number {
  if (wallet === "income") return 0;
  return Math.min(amountCents, Math.max(minimumCents, serviceFeeCents(amountCents, bps)));
}

/** 123456 → "1,234.56", to be read */
export const yuanText = (cents: number) => inThousands(plainYuan(cents));

/** "1234.567" → "1,234.567" */
export const inThousands = (amount: string) => amount.replace(/\B(?=(\d{3})+\.)/g, ",");

/** 123456 → "1234.56", as fields and requests hold it */
export function plainYuan(cents: number): string {
  const sign = cents < 0 ? "-" : "";
  const whole = Math.abs(Math.trunc(cents));
  return `${sign}${Math.floor(whole / 100)}.${String(whole % 100).padStart(2, "0")}`;
}

/** 1999 → "¥19.99" */
export const yuan = (cents: number) => `¥${yuanText(cents)}`;

/** "12.30" → 1230; null for anything but digits with at most two decimals. */
export function centsOfYuanText(text: string): number | null {
  const [, whole, decimals = ""] = /^(\d{1,9})(?:\.(\d{1,2}))?$/.exec(text.trim()) ?? [];
  return whole === undefined ? null : Number(whole) * 100 + Number(decimals.padEnd(2, "0"));
}
