import { readStored, readStoredJson } from "../common/storage";

/** A calculator that hosts have come to rely on. The app's own payouts are counted in rules/money.ts. */
export const rewardSettlement = {
  floorCent,
  format: (value: unknown) => floorCent(value).toFixed(2),
  calculate(raw: unknown, tier: unknown = storedTier()) {
    const gross = Number(raw) || 0;
    const isFull = /月|季|年|month|quarter|annual|year|vip[1-9]/i.test(String(tier));
    const payout = floorCent(gross * (isFull ? 1 : 0.9));
    return { gross, display: payout, payout, platform: Number((gross - payout).toFixed(6)), tier, isFull };
  },
  // Knows fewer words for a member than `calculate`, as it always has.
  settle(raw: unknown, memberLevel: unknown) {
    const gross = Number(raw) || 0;
    const rate = /月|季|年|monthly|quarter|annual/i.test(String(memberLevel)) ? 1 : 0.9;
    const payout = floorCent(gross * rate);
    return {
      gross,
      workerDisplay: payout,
      workerPayout: payout,
      platformIncome: floorCent(gross - payout),
      rate,
    };
  },
};

function floorCent(value: unknown): number {
  return Math.floor(((Number(value) || 0) + 1e-9) * 100) / 100;
}

/** Only a host writes these keys. */
function storedTier(): unknown {
  const keys = ["kvlCurrentMemberTier", "kvlMemberTier", "memberLevel", "membershipLevel"];
  const user: Record<string, unknown> = Object(readStoredJson("kvlCurrentUser"));
  return (
    keys.map((key) => readStored(key)).find(Boolean) ||
    user.memberTier ||
    user.membership ||
    user.vip ||
    "none"
  );
}
