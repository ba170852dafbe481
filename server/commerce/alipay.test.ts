/*
 * Tests payments through Alipay with fetch replaced, so that the provider's answers are made up
 * here and signed with a key pair that plays its part. topUp opens a payment and returns its page,
 * the trade that would match it and a function that sends the notification. A test first sets the
 * answer, then notifies; the server asks back and decides by what it is told, not by the
 * notification. The mock is shared and reset after each test, so an answer has to be set before
 * the server asks.
 */
import { generateKeyPairSync, type KeyObject, randomBytes, sign, verify } from "node:crypto";
import { afterEach, expect, test, vi } from "vitest";
import { advanceClock } from "../base/clock";
import { runSweeps } from "../database/sweep";
import { openTestServer, type TestUser } from "../testing/server";
import { settleExpiredPayments } from "./settlement";

const app = generateKeyPairSync("rsa", { modulusLength: 2048 });
const provider = generateKeyPairSync("rsa", { modulusLength: 2048 });
/**
 * The settings take keys as bare base64 of the DER bytes, without PEM lines. The cast concerns the
 * compiler alone: at run time either type is passed through.
 */
const textOf = (key: KeyObject, type: "pkcs8" | "spki") =>
  key.export({ format: "der", type } as { format: "der"; type: "spki" }).toString("base64");

/**
 * The server gets the private half of its own pair and the public half of the provider's, so it
 * can sign its requests and check answers, but could not forge one.
 */
const server = await openTestServer({
  environment: {
    NODE_ENV: "production",
    ENCRYPTION_KEY: randomBytes(32).toString("hex"),
    DIGEST_KEY: randomBytes(32).toString("hex"),
    PUBLIC_URL: "https://shop.example",
    ALIPAY_APP_ID: "2021",
    ALIPAY_PRIVATE_KEY: textOf(app.privateKey, "pkcs8"),
    ALIPAY_PUBLIC_KEY: textOf(provider.publicKey, "spki"),
  },
});

/** Answers in the place of Alipay. */
const asked = vi.spyOn(globalThis, "fetch");
afterEach(() => void asked.mockReset());

/**
 * A new Response is made for each call, because a body can be read only once.
 */
const answer = (text: string) => asked.mockImplementation(async () => new Response(text));

/**
 * The signature covers the exact text of the inner object, with its slashes escaped, and that same
 * text is put into the envelope. Parsing it and writing it out again would turn "a\/b" into "a/b"
 * and spoil the signature, so the server has to check the text as it came. The slash in
 * buyer_logon_id makes sure that this is tried.
 */
function signedAnswer(values: object, key = provider.privateKey) {
  const part = JSON.stringify(values).replaceAll("/", "\\/");
  const signature = sign("sha256", Buffer.from(part), key).toString("base64");
  return `{"alipay_trade_query_response":${part},"sign":"${signature}"}`;
}

async function topUp(user: TestUser, amount = "20.5") {
  const reply = await user.ask("POST", "/wallet/topups", {
    amount,
    idempotencyKey: `topup-${Math.random()}`,
  });
  const { id, paymentUrl } = reply.json().payment;
  // The provider knows the payment by its id without the hyphens.
  const number = id.replaceAll("-", "");
  return {
    id,
    page: new URL(paymentUrl),
    trade: {
      code: "10000",
      buyer_logon_id: "a/b***@example.com",
      out_trade_no: number,
      total_amount: "20.50",
      trade_status: "TRADE_SUCCESS",
    },
    /** As Alipay sends it: with a content type that is none */
    notify: async () => {
      const { statusCode, body } = await server.app.inject({
        method: "POST",
        url: `/api/v1/payments/${id}/notification`,
        headers: { "Content-Type": "application/x-www-form-urlencoded; text/html; charset=UTF-8" },
        payload: `out_trade_no=${number}&trade_status=TRADE_SUCCESS`,
      });
      // The notification counts as accepted only with status 200 and the bare word "success".
      return statusCode === 200 && body === "success";
    },
  };
}

const bounty = async (user: TestUser) => (await user.read("/wallet")).account.bounty_balance_cents;

test("the payment's page is signed, and says whose the money is in letters that are allowed there", async () => {
  const user = await server.newUser();
  const { page, trade } = await topUp(user);
  const { sign: signature = "", ...fields } = Object.fromEntries(page.searchParams);
  // This rebuilds the signed text: the fields except the signature, as name=value, sorted and
  // joined with "&".
  const text = Object.entries(fields)
    .map((field) => field.join("="))
    .sort()
    .join("&");
  expect(page.host).toBe("openapi.alipay.com");
  expect(verify("sha256", Buffer.from(text), app.publicKey, Buffer.from(signature, "base64"))).toBe(true);
  const { subject, ...content } = JSON.parse(fields.biz_content ?? "");
  expect(content).toMatchObject({ out_trade_no: trade.out_trade_no, total_amount: "20.50" });
  expect(subject).toMatch(new RegExp(`^充值到榕帆集账号 ${user.publicId}（139xxxx\\d{4}）$`));
  // Opening a payment only signs an address; the provider is not asked yet.
  expect(asked).not.toHaveBeenCalled();
});

test("a notification credits what Alipay has signed, and nothing else", async () => {
  const user = await server.newUser();
  const { notify, trade } = await topUp(user);
  const other = await topUp(user);
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // Each answer fails in its own way. Among them are one signed with the wrong key, one altered
  // after signing although the amount means the same, one with another amount, and one that is
  // genuine but belongs to the user's other payment.
  for (const text of [
    signedAnswer(trade, app.privateKey),
    signedAnswer(trade).replace('"20.50"', '"20.5"'),
    signedAnswer({ ...trade, total_amount: "0.01" }),
    signedAnswer(other.trade),
    signedAnswer({ ...trade, trade_status: "WAIT_BUYER_PAY" }),
    signedAnswer({ ...trade, trade_status: "TRADE_UNHEARD_OF" }),
    signedAnswer({ code: "40004", sub_code: "ACQ.TRADE_NOT_EXIST" }),
    signedAnswer({ ...trade, code: "20000", sub_code: "isp.unknow-error" }),
    JSON.stringify({ alipay_trade_query_response: trade }),
    "<h1>502 Bad Gateway</h1>",
  ]) {
    answer(text);
    // The text stands on both sides so that a failure shows which answer caused it.
    expect([text, await notify()]).toEqual([text, false]);
  }
  expect(log.mock.calls.join()).toContain("not signed");
  log.mockRestore();
  expect(await bounty(user)).toBe(0);

  answer(signedAnswer(trade));
  // This forgets the calls counted so far but keeps the answer just set.
  asked.mockClear();
  // Fifty notifications at once are all accepted, yet they lead to one question and one credit of
  // 20.50 yuan.
  expect(await Promise.all(Array.from({ length: 50 }, notify))).toEqual(Array(50).fill(true));
  expect(asked).toHaveBeenCalledTimes(1);
  expect(await bounty(user)).toBe(2_050);
});

test("who has paid reads no error while Alipay is down, and what it has closed is over", async () => {
  const user = await server.newUser();
  const { id, notify, trade } = await topUp(user);
  const comeBack = async () => (await server.ask("GET", `/payments/${id}/return?result=paid`)).body;
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  asked.mockRejectedValue(new TypeError("fetch failed"));
  expect(await comeBack()).toContain("请勿重复支付");
  log.mockRestore();

  // Closed by time alone, it can still be paid.
  advanceClock(30 * 60_000);
  answer(signedAnswer({ code: "40004", sub_code: "ACQ.TRADE_NOT_EXIST" }));
  // The payment is due after 30 minutes, and the provider knows no such trade, so the sweep
  // cancels it. A signed payment that turns up afterwards is credited all the same.
  await runSweeps(server.db, [settleExpiredPayments(server.settings)]);
  expect(await comeBack()).toContain("支付已取消");
  expect(await notify()).toBe(false);
  answer(signedAnswer(trade));
  expect(await notify()).toBe(true);

  // A refund closes the trade, but not what was paid.
  asked.mockRejectedValue(new TypeError("fetch failed"));
  // The provider cannot be reached here, so both answers have to come from what is already stored
  // about the payment.
  expect([await notify(), await comeBack()]).toEqual([true, expect.stringContaining("支付成功")]);
  const { notify: notifyOfClosed, trade: closed } = await topUp(user);
  answer(signedAnswer({ ...closed, trade_status: "TRADE_CLOSED" }));
  expect(await notifyOfClosed()).toBe(true);
  // The balance is still that of the first top-up: the closed trade was acknowledged but brought
  // no money.
  expect(await bounty(user)).toBe(2_050);
});

test("who posts to his payments' addresses over and over makes the server ask only so often, and the payer may still ask", async () => {
  const user = await server.newUser();
  const opened = await Promise.all([topUp(user), topUp(user)]);
  answer(signedAnswer({ code: "40004", sub_code: "ACQ.TRADE_NOT_EXIST" }));
  for (let time = 0; time < 40; time++) await Promise.all(opened.map(({ notify }) => notify()));
  // Two payments with 40 notifications each make 80, of which 60 lead to a question. The limit is
  // therefore shared by the user's payments; counted for each payment, it would not have been
  // reached.
  expect(asked).toHaveBeenCalledTimes(60);
  const [{ id, trade }] = opened;
  expect((await server.ask("GET", `/payments/${id}/return`)).body).toContain("请勿重复支付");
  // Nor does a copied token use up the payer's questions.
  const { Authorization } = user.headers;
  const url = `/api/v1/payments/${id}/reconcile`;
  for (let time = 0; time < 61; time++)
    await server.app.inject({ method: "POST", url, headers: { Authorization } });
  // The 61 calls with nothing but the copied header add 60 questions to the earlier 60 and then
  // run dry. The payer's own request below still gets through.
  expect(asked).toHaveBeenCalledTimes(120);
  answer(signedAnswer(trade));
  expect((await user.ask("POST", `/payments/${id}/reconcile`)).json().payment.status).toBe("paid");
});
