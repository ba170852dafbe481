/*
 * Checks the amounts of red packets, with fixed draws in place of chance.
 */
import { expect, test } from "vitest";
import { redPacketCents } from "./growth";

const lowest = (least: number) => least;
const highest = (_least: number, above: number) => above - 1;
const luckiest = (least: number, above: number) => (least === 0 ? 0 : above - 1);

// At 990 `lowest` also draws the 0 that opens the rare range, so it gets 61, not 30; up to 60 that
// draw is skipped.
test.each([
  { maximum: 990, draw: highest, cents: 60 },
  { maximum: 990, draw: lowest, cents: 61 },
  { maximum: 990, draw: luckiest, cents: 990 },
  { maximum: 60, draw: lowest, cents: 30 },
  { maximum: 45, draw: luckiest, cents: 45 },
  { maximum: 0, draw: luckiest, cents: 0 },
])("a red packet of at most $maximum can hold $cents", ({ maximum, draw, cents }) => {
  expect(redPacketCents(maximum, draw)).toBe(cents);
});
