/*
 * Checks how waiting text messages are sent, tried again or dropped, and how their wording fits
 * the templates. No real service is asked: fetch is replaced by functions that answer, fail or
 * stay silent, and time passes only through advanceClock. The sending tests write rows to the
 * table, run sendTextMessages themselves and count the calls to fetch.
 */
import { expect, test, vi } from "vitest";
import { advanceClock, clock } from "../base/clock";
import { noAccounts, readOutsideAccounts } from "../base/outside-settings";
import { textMessages } from "../database/schema";
import { smsChannel, smsTemplates } from "../outside/sms";
import { notifyUser } from "../records/notices";
import { newPhoneNews, smsNews } from "../records/sms-news";
import { openTestServer } from "../testing/server";
import { sendTextMessages } from "./text-messages";

const server = await openTestServer();
const log = vi.spyOn(console, "error").mockImplementation(() => {});
const service = vi.spyOn(globalThis, "fetch");

const { sms } = readOutsideAccounts({
  ALIYUN_KEY_ID: "id",
  ALIYUN_KEY_SECRET: "secret",
  SMS_SIGN: "榕帆集",
  SMS_TEMPLATES: "1,2,3,4,5",
});
const connected = { ...server.settings, production: true, outside: { ...noAccounts, sms } };

/**
 * The Message holds a phone number on purpose, so that the test can see that it does not get into
 * the log.
 */
const answer = (Code: string) => async () => Response.json({ Code, Message: "13900000000" });
/**
 * Node's fetch reports a failed connection this way: a general TypeError with the actual code in
 * its cause.
 */
const broken = (code: string) => () => Promise.reject(new TypeError("fetch failed", { cause: { code } }));
/**
 * Never answers. It ends only when the caller's signal aborts, and then rejects with that signal's
 * reason.
 */
const silent: typeof fetch = (_address, { signal } = {}) =>
  new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));

test.each([
  // How often the service is asked for it at once, a minute later, after an hour and then
  { says: "OK", answers: answer("OK"), asked: [1, 0, 0, 0] },
  { says: "isp.SYSTEM_ERROR", answers: answer("isp.SYSTEM_ERROR"), asked: [1, 1, 1, 0] },
  { says: "ECONNREFUSED", answers: broken("ECONNREFUSED"), asked: [1, 1, 1, 0] },
  { says: "isv.OUT_OF_SERVICE", answers: answer("isv.OUT_OF_SERVICE"), asked: [1, 0, 0, 0] },
  // It may have gone out. Everybody's deadlines wait for this one, so it is given up after seconds.
  { says: "TimeoutError", answers: silent, asked: [1, 0, 0, 0] },
])("a message that meets $says is sent $asked times", async ({ says, answers, asked }) => {
  const { id } = await server.newUser();
  const news = { type: "security", title: "", body: "", alsoBySms: "账号在新设备上登录" } as const;
  await server.db.transaction((tx) => notifyUser(tx, id, news));
  service.mockImplementation(answers);
  const rounds = [];
  // The steps add up to 0, 1, 61 and 62 minutes. A failure that may be tried again is thus asked
  // for three times, and not a fourth.
  for (const minutes of [0, 1, 60, 1]) {
    advanceClock(minutes * 60_000);
    // Clears the recorded calls but keeps the implementation, so each round counts only its own.
    service.mockClear();
    await sendTextMessages(connected)(server.db);
    rounds.push(service.mock.calls.length);
  }
  expect(rounds).toEqual(asked);
  if (says !== "OK")
    expect(log.mock.calls.map(String)).toContainEqual(expect.stringMatching(`SMS: ${says}$`));
  expect(String(log.mock.calls)).not.toContain("139");
});

test.each([
  { what: "a whole sentence of an earlier release", subject: "业务提醒" as "notice", outside: { sms } },
  { what: "a message without a service", subject: "notice" as const, outside: {} },
])("$what is dropped", async ({ subject, outside }) => {
  const { id: userId } = await server.newUser();
  const message = { userId, phone: "13900000000", text: "提现已到账", sendAt: clock.now() };
  // The row goes straight into the table, because the old subject is no longer a value that the
  // types allow.
  await server.db.insert(textMessages).values({ ...message, subject });
  service.mockClear();
  await sendTextMessages({ ...connected, outside: { ...noAccounts, ...outside } })(server.db);
  // The message is gone from the table without a call, so it does not wait for a later round.
  expect([service.mock.calls.length, await server.db.$count(textMessages)]).toEqual([0, 0]);
});

test("each text is asked for by its own template, in the order in which the operator has listed them", async () => {
  service.mockImplementation(answer("OK"));
  const names = ["register", "reset_password", "change_phone", "security", "notice"] as const;
  const asked = [];
  for (const name of names) {
    await smsChannel(connected)("13900000000", name, "012345");
    const { searchParams } = new URL(String(service.mock.lastCall?.[0]));
    asked.push([searchParams.get("TemplateCode"), searchParams.get("TemplateParam")]);
  }
  // The first three templates take the text as a code, the last two as news.
  const [code, news] = ['{"code":"012345"}', '{"news":"012345"}'];
  expect(asked).toEqual([
    ["1", code],
    ["2", code],
    ["3", code],
    ["4", news],
    ["5", news],
  ]);
});

test("all news passes the carriers' rules, and is one message also with a company's long name", () => {
  const refused = /做任务|刷单|兼职|返现|返利|中奖|邀请|拉新|任务|红包|裂变/;
  for (const news of [...smsNews, newPhoneNews("123456", "13900000000")]) {
    // The time in brackets adds 7 characters, which leaves at most 28 of the 35 for the news
    // itself.
    const heldBack = `${news}（23:10）`;
    expect(heldBack).not.toMatch(refused);
    expect(heldBack.length).toBeLessThanOrEqual(35);
    for (const text of [smsTemplates.security(news), smsTemplates.notice(heldBack)]) {
      // The sample signature takes 14 characters with its brackets, so the text has 56 of the 70
      // that fit into one message.
      expect(`【十二个字的公司全名或商标】${text}`.length).toBeLessThanOrEqual(70);
    }
  }
});
