import { expect, test } from "vitest";
import { roundedCents } from "./task-charges";

// The charges themselves are tested against the wallet, in server/publisher/operations.test.ts.
test.each([
  ["0.095", 10],
  ["0.0949", 9],
  ["1.005", 101], // 1.005 * 100 is 100.49999999999999
  [" .5 ", 50],
  ["2.", 200],
  [".", null],
  ["-1", null],
])("a price typed as %j is %j cents", (text, cents) => {
  expect(roundedCents(text)).toBe(cents);
});
