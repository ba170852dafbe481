import { expect, test } from "vitest";
import { centsOfYuanText, payoutCents, serviceFeeCents } from "./money";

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
  ["12.30", 1230],
  ["0.5", 50],
  ["10.999", null],
  ["1e3", null],
  ["-1", null],
  ["", null],
])("the typed amount %j reads as %j cents", (text, cents) => {
  expect(centsOfYuanText(text)).toBe(cents);
});
