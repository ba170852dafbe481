// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import type { Payment } from "../../contract/wallet";
import { payOutside, trustedAddress } from "./payments";

// Runs `payOutside` from the opening of the window to its result, and the address check by itself.
// The mocked `api` answers each reconciliation with "paid", while what a new order returns comes
// from the callback that a test passes in. Open payments live in the state of the steps module,
// which these tests share, so a payment kept by one call is found by the next one for the same
// kind and product.
vi.mock("./api", async (original) => ({
  ...(await original<object>()),
  api: async () => ({ payment: { status: "paid" } }),
}));

// Plain http passes only for this device, and a host that merely begins with "localhost" is
// another one. A pattern stands for the message of the error expected.
test.each([
  ["https://pay.example/order/1", "https://pay.example/order/1"],
  ["http://localhost:3100/order/1", "http://localhost:3100/order/1"],
  ["http://pay.example/order/1", /不安全/],
  ["http://localhost.thief.example/", /不安全/],
  ["javascript:alert(1)", /不安全/],
  [undefined, /未返回可用地址/],
])("the payer is sent to %j: %s", (address, expected) => {
  const send = () => trustedAddress(address, "支付宝", "https://shop.example/");
  if (typeof expected === "string") expect(send()).toBe(expected);
  else expect(send).toThrow(expected);
});

test("the provider's window stands ready before the request, and goes when there is nothing to pay", async () => {
  // `opener` starts out filled so that its clearing can be seen.
  const opened = { closed: false, opener: window, close: vi.fn(), location: { replace: vi.fn() } };
  const open = vi.spyOn(window, "open").mockReturnValue(opened as unknown as Window);
  const id = "p1" as Id<"payment">;
  const pay = (payment: Omit<Payment, "id">) =>
    payOutside(
      async () => {
        expect(open).toHaveBeenCalled();
        return { payment: { id, ...payment } };
      },
      "topup",
      { what: "充值¥1.00" },
    );
  expect(await pay({ status: "paid" })).toBe("paid");
  // The address is refused before the step is added, so the window closes a second time and
  // storage stays empty.
  await expect(pay({ status: "pending", paymentUrl: "http://pay.example/" })).rejects.toThrow("不安全");
  expect(opened.close).toHaveBeenCalledTimes(2);
  expect(sessionStorage.getItem("korvel-pending-external-actions-v1")).toBeNull();

  expect(await pay({ status: "pending", paymentUrl: "https://pay.example/" })).toBe("opened");
  expect(opened.location.replace).toHaveBeenCalledWith("https://pay.example/");
  expect(opened.opener).toBeNull();
  expect(sessionStorage.getItem("korvel-pending-external-actions-v1")).toContain("p1");

  // It was paid there, and the answer about it was lost.
  const order = vi.fn();
  // The step for p1 is still open, so it is reconciled first, found paid and dropped, and no
  // second order is made.
  expect(await payOutside(order, "topup", { what: "充值¥1.00" })).toBe("paid");
  expect(order).not.toHaveBeenCalled();
});

test.each([
  "Mozilla/5.0 (Linux; Android 13; wv) AppleWebKit/537.36 (KHTML, like Gecko) Version/4.0 Chrome/116.0 Mobile Safari/537.36",
  "Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148",
  "Mozilla/5.0 (Phone; OpenHarmony 5.0) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/114.0.0.0 Safari/537.36  ArkWeb/4.1.6.1 Mobile MicroMessenger/8.0.6",
])("in a web view no blank window takes the app's place: %s", async (userAgent) => {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue(userAgent);
  // `spyOn` may hand back the spy of the test before, whose recorded calls would fail the last
  // expectation.
  const open = vi.spyOn(window, "open").mockClear();
  const order = async () => ({ payment: { id: "p3" as Id<"payment">, status: "paid" } as Payment });
  expect(await payOutside(order, "topup", { what: "充值¥1.00" })).toBe("paid");
  expect(open).not.toHaveBeenCalled();
});

// Without a payment only a paid order will do. A payment without an id is refused even with a good
// address, as its outcome could not be asked for later. Statuses are compared in lower case, so
// "SUCCEEDED" counts as paid.
test.each([
  { told: {}, expected: "支付服务未返回支付订单" },
  { told: { order: { status: "pending" } }, expected: "支付服务未返回支付订单" },
  {
    told: { payment: { status: "pending", paymentUrl: "https://pay.example/" } },
    expected: "支付服务未返回可追踪订单",
  },
  { told: { order: { status: "paid" } }, expected: "paid" },
  { told: { payment: { id: "p2", status: "SUCCEEDED" } }, expected: "paid" },
])("an order that is answered with $told: $expected", async ({ told, expected }) => {
  const paying = payOutside(async () => told as never, "product", { what: "会员", productId: "yearly" });
  if (expected === "paid") expect(await paying).toBe(expected);
  else await expect(paying).rejects.toThrow(expected);
});
