// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { ApiError } from "../client/api-error";
import { isShortOfMoney, requiredCents } from "./checks";

// The first sum is told outright, so the balance is not added. In the second, 0 counts as untold:
// 3000 + 101250 = 104250. The third names no sum and leaves the balance; the last is no lack of
// money.
test.each([
  { code: "BALANCE_INSUFFICIENT", message: "", details: { required_balance_cents: "4250" }, cents: 4250 },
  {
    code: "PAY_FAILED",
    message: "悬赏钱包余额不足，还差 ¥1,012.50",
    details: { requiredCents: 0 },
    cents: 104250,
  },
  { code: "PAY_FAILED", message: "悬赏钱包可用金额不足", cents: 3000 },
  { code: "SLOTS_INVALID", message: "名额不足", cents: undefined },
])("a publisher with ¥30.00 is refused: $code $message", ({ code, message, details, cents }) => {
  const error = new ApiError(message, code, 409, { error: { details } });
  expect(isShortOfMoney(error) ? requiredCents(error, 3000) : undefined).toBe(cents);
});
