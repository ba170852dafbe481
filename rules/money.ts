/** Amounts are whole cents, unit rewards whole micros (1,000,000 = 1 yuan), rates basis points. */

export const MICROS_PER_CENT = 10_000;

/** The worker's share of a unit reward, always rounded down to whole cents. */
export function payoutCents(unitRewardMicros: number | string, payoutBps: number): number {
  const rate = BigInt(Math.min(Math.max(Math.trunc(payoutBps) || 0, 0), 10_000));
  return Number((BigInt(unitRewardMicros) * rate) / BigInt(100_000_000));
}

/** The platform's fee on what a publisher pays, half a cent rounded up. */
export function serviceFeeCents(rewardCents: number, feeBps: number): number {
  return Math.floor((rewardCents * feeBps + 5_000) / 10_000);
}

/** 1999 → "19.99" */
export function yuanText(cents: number): string {
  const sign = cents < 0 ? "-" : "";
  const whole = Math.abs(Math.trunc(cents));
  return `${sign}${Math.floor(whole / 100)}.${String(whole % 100).padStart(2, "0")}`;
}

/** "12.30" → 1230; null for anything but digits with at most two decimals. */
export function centsOfYuanText(text: string): number | null {
  const [, yuan, decimals = ""] = /^(\d{1,9})(?:\.(\d{1,2}))?$/.exec(text.trim()) ?? [];
  return yuan === undefined ? null : Number(yuan) * 100 + Number(decimals.padEnd(2, "0"));
}
