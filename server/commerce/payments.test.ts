/*
 * Runs wallet top-ups through a test server, from refused amounts to payments that are paid,
 * abandoned, late or left without an answer. The helpers act through the HTTP routes as a user
 * would, while the clock is moved by hand and sweeps are started on demand, so that expiry needs
 * no waiting. Spies on the provider record what it was told or make it fail. The tests share one
 * server, so each creates users of its own.
 */
import { eq, inArray } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import { advanceClock } from "../base/clock";
import { payments, users } from "../database/schema";
import { runSweeps } from "../database/sweep";
import { paymentProvider } from "../outside/payment";
import { openTestServer, type TestUser } from "../testing/server";
import { settleExpiredPayments } from "./settlement";

const server = await openTestServer();

/**
 * The key follows from the amount, so a user who asks twice for the same amount repeats one
 * request and gets the same payment back.
 */
const topUp = (user: TestUser, amount: string, idempotencyKey = `topup-${amount}`) =>
  user.ask("POST", "/wallet/topups", { amount, idempotencyKey });
/**
 * For somebody else's payment the reply holds no payment, and the status comes out undefined.
 */
const statusOf = async (user: TestUser, id: string) =>
  (await user.ask("POST", `/payments/${id}/reconcile`)).json().payment?.status;
const bounty = async (user: TestUser) =>
  (await user.ask("GET", "/wallet")).json().account.bounty_balance_cents;
const sweep = () => runSweeps(server.db, [settleExpiredPayments(server.settings)]);

// Text that cannot be read as an amount counts as 0 cents and gets the message for the minimum, as
// 1e3 does. 50000.01 is 5,000,001 cents, one more than allowed.
test.each([
  ["9.99", "悬赏钱包最低10元起充"],
  ["10.999", "悬赏钱包最低10元起充"],
  ["1e3", "悬赏钱包最低10元起充"],
  ["50000.01", "单次最多充值50000元"],
])("a top-up of %s is refused", async (amount, message) => {
  const reply = await topUp(await server.newUser(), amount);
  expect(reply.json().error).toMatchObject({ code: "AMOUNT_INVALID", message });
});

test("a payment is credited once, whoever hears of it first and however often", async () => {
  const user = await server.newUser();
  const opened = vi.spyOn(paymentProvider(server.settings), "open");
  const { payment } = (await topUp(user, "12.30")).json();
  expect((await topUp(user, "12.30")).json().payment).toEqual(payment);
  const page = new URL(payment.paymentUrl).pathname.replace("/api/v1", "");
  const { body } = await server.ask("GET", page);
  expect(body).toContain("取消支付");
  // Whoever was sent the link reads there, and at the provider, that the money is not for him.
  const whose = `充值到榕帆集账号 ${user.publicId}（139****`;
  expect([opened.mock.lastCall?.[0].subject, body]).toEqual(Array(2).fill(expect.stringContaining(whose)));
  expect(await statusOf(user, payment.id)).toBe("pending");
  expect(await statusOf(await server.newUser(), payment.id)).toBeUndefined();

  // Eleven callers race for one payment. The row lock taken when an outcome is applied lets one of
  // them credit it; the others find it paid, so the wallet holds 1,230 cents and not a multiple.
  await Promise.all([
    ...Array.from({ length: 5 }, () => server.ask("GET", `${page}?result=paid`)),
    ...Array.from({ length: 5 }, () => statusOf(user, payment.id)),
    sweep(),
  ]);
  expect(await statusOf(user, payment.id)).toBe("paid");
  // A payment once credited is returned as it stands, so a later "closed" changes nothing.
  expect((await server.ask("GET", `${page}?result=closed`)).body).toContain("支付成功");
  expect(await bounty(user)).toBe(1_230);
});

test("an abandoned payment is closed after 30 minutes; money that arrives later is credited all the same", async () => {
  const user = await server.newUser();
  const { payment } = (await topUp(user, "20")).json();
  advanceClock(29 * 60_000);
  await sweep();
  expect(await statusOf(user, payment.id)).toBe("pending");
  advanceClock(60_000);
  await sweep();
  expect(await statusOf(user, payment.id)).toBe("closed");
  // Closed is not final where money is concerned: an outcome of "paid" is applied before the
  // closed status is looked at.
  await server.ask("GET", `/payments/${payment.id}/return?result=paid`);
  expect(await bounty(user)).toBe(2_000);
});

test("a payment that cannot be settled holds up no other, and is tried again, less and less often, but each hour", async () => {
  const user = await server.newUser();
  const ids: Id<"payment">[] = [];
  for (const amount of ["30", "40"]) ids.push((await topUp(user, amount)).json().payment.id);
  const stored = async () => {
    const rows = await server.db.select().from(payments).where(inArray(payments.id, ids));
    return rows.map(({ status }) => status).sort();
  };
  advanceClock(30 * 60_000);
  // Of the two due payments, the first one asked about hears "pending" and is closed, being past
  // its time. The other is refused an answer and gets postponed.
  const outcome = vi.spyOn(paymentProvider(server.settings), "outcome").mockResolvedValueOnce("pending");
  // mockClear forgets the recorded calls but keeps the prepared answers, so the count below starts
  // from the first sweep.
  outcome.mockRejectedValue(new Error("no answer")).mockClear();
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  await sweep();
  expect(await stored()).toEqual(["closed", "pending"]);
  for (let minute = 0; minute < 60; minute++) {
    advanceClock(60_000);
    await sweep();
  }
  // Each wait is as long as the time already waited, so the tries fall near minutes 0, 1, 2, 4, 8,
  // 16 and 32: about seven in sixty sweeps.
  expect(outcome.mock.calls.length).toBeLessThan(10);
  // Doubling alone would soon put the next try many hours off; the wait is capped at one hour.
  for (let hour = 0; hour < 24; hour++) {
    advanceClock(3_600_000);
    await sweep();
  }
  log.mockRestore();
  outcome.mockRestore();
  // With the real provider back, one more hour makes the postponed payment due whatever its last
  // wait was.
  advanceClock(3_600_000);
  await sweep();
  expect(await stored()).toEqual(["closed", "closed"]);
});

test("who comes back from paying gets a page that leads to the app, also where he is refused", async () => {
  const { payment } = (await topUp(await server.newUser(), "20")).json();
  vi.spyOn(paymentProvider(server.settings), "outcome").mockRejectedValueOnce(new Error("no answer"));
  // A plain Error is neither a service fault nor a rate limit, so it is passed on and ends as 500.
  // The second id has its last four characters replaced and matches no payment.
  for (const [id, status] of [
    [payment.id, 500],
    [payment.id.replace(/.{4}$/, "0000"), 404],
  ]) {
    const url = `/api/v1/payments/${id}/return`;
    const page = await server.app.inject({ url, headers: { Accept: "text/html,*/*;q=0.8" } });
    expect([page.statusCode, page.headers["content-type"]]).toEqual([status, "text/html; charset=utf-8"]);
    expect(page.body).toContain("返回榕帆集</a>");
  }
});

test("who pays after his account was closed reads that it is closed, and whom to ask", async () => {
  const user = await server.newUser();
  const { payment } = (await topUp(user, "20")).json();
  // Written straight to the table, so the payment is still open when the money comes.
  await server.db.update(users).set({ status: "deleted" }).where(eq(users.id, user.id));
  const { body } = await server.ask("GET", `/payments/${payment.id}/return?result=paid`);
  expect(body).toContain("账号已注销");
  expect(body).toContain(`联系客服退款，并提供原用户号 ${user.publicId}`);
});
