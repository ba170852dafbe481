import type { LedgerEntry, WalletSums } from "../contract/wallet";
import { startOfChinaDay } from "./china-time";

/** What was credited, by what it was earned with. The first that fits counts: an "invite_reward" is no task's. */
const groups = [
  ["inviteCents", /invite/i],
  ["benefitCents", /benefit|activity/],
  ["taskCents", /task|reward/],
] as const;

/** Of the positive entries; some belong to no group. */
export function creditSumsOf(ledger: LedgerEntry[], now: Date): WalletSums {
  const sums = { totalCents: 0, todayCents: 0, taskCents: 0, benefitCents: 0, inviteCents: 0 };
  for (const { kind, amount_cents: cents, created_at: at } of ledger) {
    if (cents <= 0) continue;
    const group = groups.find(([, words]) => words.test(kind));
    sums.totalCents += cents;
    if (group) sums[group[0]] += cents;
    if (new Date(at) >= startOfChinaDay(now)) sums.todayCents += cents;
  }
  return sums;
}
