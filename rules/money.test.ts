/*
 * Checks the money rules with worked amounts, above all where a fraction of a cent has to go one
 * way. Payouts round down, fees round halves up, and text that is no plain amount reads as null.
 * The refund cases also feed their result back in as already refunded, after which nothing more
 * may come back.
 */
import { expect, test } from "vitest";
import { centsOfYuanText, payoutCents, serviceFeeCents, unusedFunds, withdrawalFeeCents } from "./money";

// 1234567 × 9000 / 100,000,000 is 111.1, so 111 cents. The last row's product is far beyond what a
// number holds exactly.
test.each([
  { unitRewardMicros: "1234567", payoutBps: 9000, cents: 111 },
  { unitRewardMicros: "1005000", payoutBps: 9000, cents: 90 },
  { unitRewardMicros: "1990000", payoutBps: 10_000, cents: 199 },
  { unitRewardMicros: "9007199254740993000", payoutBps: 10_000, cents: 900_719_925_474_099 },
])(
  "$unitRewardMicros micros at $payoutBps bps pay $cents cents",
  ({ unitRewardMicros, payoutBps, cents }) => {
    expect(payoutCents(unitRewardMicros, payoutBps)).toBe(cents);
  },
);

test("half a cent of the service fee is rounded up", () => {
  expect(serviceFeeCents(150, 1500)).toBe(23);
});

test.each([
  { wallet: "bounty", amountCents: 100, feeCents: 100 },
  { wallet: "bounty", amountCents: 5_000, feeCents: 100 },
  { wallet: "bounty", amountCents: 25_000, feeCents: 250 },
  { wallet: "income", amountCents: 25_000, feeCents: 0 },
] as const)(
  "withdrawing $amountCents cents from the $wallet balance costs $feeCents",
  ({ wallet, amountCents, feeCents }) => {
    // One percent of 5,000 is 50, which the minimum lifts to 100; of 25,000 it is 250.
    expect(withdrawalFeeCents(wallet, amountCents)).toBe(feeCents);
  },
);

test.each([
  ["12.30", 1230],
  ["0.5", 50],
  ["10.999", null],
  ["1e3", null],
  ["-1", null],
  ["", null],
])("the typed amount %j reads as %j cents", (text, cents) => {
  expect(centsOfYuanText(text)).toBe(cents);
});

test.each([
  { title: "10 at 2.00, 4 done", budget: 2000, fee: 300, used: 800, rewardCents: 1200, feeCents: 180 },
  {
    title: "then 0.50 more, 2 more done",
    budget: 2300,
    fee: 345,
    used: 1300,
    rewardCents: 1000,
    feeCents: 150,
  },
  { title: "all done", budget: 2000, fee: 300, used: 2000, rewardCents: 0, feeCents: 0 },
])("$title: $rewardCents + $feeCents cents come back", ({ budget, fee, used, rewardCents, feeCents }) => {
  const funds = {
    rewardBudgetCents: budget,
    serviceFeeCents: fee,
    usedRewardCents: used,
    refundedCents: 0,
  };
  // Second row: 345 × 1300 / 2300 makes 195 of the fee used, and 2645 − 1300 − 195 leaves 1150, of
  // which 1000 is reward.
  expect(unusedFunds(funds)).toEqual({ rewardCents, feeCents, totalCents: rewardCents + feeCents });
  const refundedCents = rewardCents + feeCents;
  expect(unusedFunds({ ...funds, refundedCents }).totalCents).toBe(0);
});
