/*
 * Runs the preference routes, `notifyUser` and the SMS sweep together against one test server,
 * with the clock set by hand. Each text message shows up as one `console.log` call, so the spy on
 * it is the outbox that the tests count and read. Server, database, clock and spy are shared: a
 * sweep takes no user, so it also sends what an earlier test left waiting. Hence the dates move on
 * from test to test.
 */
import { eq } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import { defaultPreferences } from "../../rules/preferences";
import { setClock } from "../base/clock";
import { users } from "../database/schema";
import { sendTextMessages } from "../messages/text-messages";
import { notifyUser } from "../records/notices";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const log = vi.spyOn(console, "log").mockImplementation(() => {});

/**
 * The offset is written out so that the machine's own zone does not matter: "01T23:00" is 15:00
 * UTC on 1 March.
 */
const inChina = (time: string) => new Date(`2031-03-${time}:00+08:00`);

/** How many text messages go out when the sweep runs at that time. */
async function sentAt(time: string) {
  setClock(inChina(time));
  // Drops the calls of earlier sweeps but keeps the silent implementation, so the count and the
  // texts read afterwards belong to this sweep alone.
  log.mockClear();
  await sendTextMessages(server.settings)(server.db);
  return log.mock.calls.length;
}

const warning = { type: "security", alsoBySms: "登录密码已更改" } as const;
const deadline = { type: "appeal", deadlineSms: "收到订单申诉" } as const;
const payout = { type: "wallet", alsoBySms: "提现已到账" } as const;
const answer = { type: "system", wasAskedFor: true } as const;
/**
 * These quiet hours run over midnight. As the table below shows, they hold back a `deadlineSms`
 * until the morning, but not an `alsoBySms` warning.
 */
const night = { smsEnabled: true, quietHoursStart: "22:00", quietHoursEnd: "07:30" };

test.each([
  // What is chosen, what happens at 23:00, notifications, then SMS in the night and after 07:30
  [{}, warning, 1, [1, 0]],
  [{}, deadline, 1, [0, 0]],
  [{ securitySmsEnabled: false, inAppEnabled: false }, warning, 1, [0, 0]],
  [{ smsEnabled: true }, { type: "wallet" }, 1, [0, 0]],
  [{ smsEnabled: true, inAppEnabled: false }, payout, 0, [1, 0]],
  [{ smsEnabled: true, inAppEnabled: false }, answer, 1, [0, 0]],
  [night, deadline, 1, [0, 1]],
  [night, warning, 1, [1, 0]],
  [{ ...night, quietHoursStart: "23:01" }, deadline, 1, [1, 0]],
  [{ ...night, quietHoursStart: "07:30" }, deadline, 1, [1, 0]],
  [{ ...night, timezone: "Europe/London" }, deadline, 1, [1, 0]],
] as const)("with %j, %j is told %i times in the app and %j by SMS", async (chosen, event, inApp, bySms) => {
  setClock(inChina("01T23:00"));
  const preferences = { ...defaultPreferences, ...chosen };
  const { securitySmsEnabled } = preferences;
  // The switch for security SMS is set at creation. Were it turned off by the PUT below, that
  // change would send a warning of its own and spoil both counts.
  const user = await server.newUser({ preferences: { ...defaultPreferences, securitySmsEnabled } });
  await user.ask("PUT", "/notification-preferences", preferences);
  expect((await user.ask("GET", "/notification-preferences")).json()).toEqual({ preferences });
  await server.db.transaction((tx) => notifyUser(tx, user.id, { ...event, title: "消息", body: "" }));
  expect((await user.ask("GET", "/notifications")).json().items).toHaveLength(inApp);
  // The first number adds up two sweeps, at 23:01 and 07:29; the second is the sweep just after
  // 07:30. With London time, 23:01 in China is 15:01, outside the quiet hours, so the message goes
  // at once: [1, 0].
  expect([(await sentAt("01T23:01")) + (await sentAt("02T07:29")), await sentAt("02T07:31")]).toEqual(bySms);
});

test("what the clock causes twice is sent once, and without the words of other users", async () => {
  const user = await server.newUser({ preferences: { ...defaultPreferences, smsEnabled: true } });
  const notice = { ...deadline, title: "收到订单申诉", body: "请访问 thief.example", key: user.id };
  // Two separate transactions with the same `key`: the second finds the first already committed.
  for (const _round of [1, 2]) await server.db.transaction((tx) => notifyUser(tx, user.id, notice));
  expect(await sentAt("03T12:00")).toBe(1);
  expect(String(log.mock.calls)).not.toContain("thief");
});

test("what the night held back says when it happened", async () => {
  setClock(inChina("03T23:10"));
  const user = await server.newUser({ preferences: { ...defaultPreferences, ...night } });
  const notice = { ...deadline, title: "收到订单申诉", body: "" };
  await server.db.transaction((tx) => notifyUser(tx, user.id, notice));
  // The notice is from 23:10 and goes out at 07:31, so the text has to carry the earlier time.
  await sentAt("04T07:31");
  expect(String(log.mock.calls)).toContain("收到订单申诉（23:10），请打开榕帆集查看。");
});

test("ten a day of each title, and ten warnings of any, come by SMS, and all of them in the app", async () => {
  setClock(inChina("04T23:00"));
  const user = await server.newUser({ preferences: { ...defaultPreferences, smsEnabled: true } });
  const tell = (event: typeof warning | typeof deadline, title: string) =>
    server.db.transaction((tx) => notifyUser(tx, user.id, { ...event, title, body: "" }));
  // Twelve warnings under two titles, six each, and twelve deadlines under one title. Neither
  // warning title reaches ten, so only the limit over all warnings can stop the last two.
  for (let told = 0; told < 12; told++) {
    await tell(warning, told % 2 ? "密码变更" : "新设备登录");
    await tell(deadline, "任务审核未通过");
  }
  await tell(deadline, "收到订单申诉");
  // 12 + 12 + 1 notices; the limit of 50 lets one page hold them all.
  expect((await user.ask("GET", "/notifications?limit=50")).json().items).toHaveLength(25);
  expect(await sentAt("05T00:01")).toBe(10 + 10 + 1);
  await tell(warning, "密码变更");
  await tell(deadline, "任务审核未通过");
  // Those 21 texts left after midnight but belong to the day before, so they do not use up the new
  // day's limits.
  expect(await sentAt("05T00:02")).toBe(2);
});

test("an old sign-in changes every preference, but does not switch the security SMS off", async () => {
  const user = await server.newUser();
  const silent = await server.newUser({ preferences: { ...defaultPreferences, securitySmsEnabled: false } });
  // One minute past the quarter of an hour for which a sign-in counts as recent.
  const old = (who: TestUser) => server.signIn(who, { minutesAgo: 16 });
  async function save({ ask }: TestUser, securitySmsEnabled: boolean) {
    const chosen = { ...defaultPreferences, ...night, securitySmsEnabled };
    return (await ask("PUT", "/notification-preferences", chosen)).json().error?.code;
  }
  expect(await save(await old(user), false)).toBe("SIGN_IN_AGAIN");
  // In turn: on stays on, off stays off, and on goes off with a fresh sign-in. The last must come
  // last, since it changes what the first relies on.
  const allowed = [
    await save(await old(user), true),
    await save(await old(silent), false),
    await save(user, false),
  ];
  expect(allowed).toEqual([undefined, undefined, undefined]);
});

test("whoever silences the warnings is told so by a last one, and waits for a day after a reset by SMS", async () => {
  // Sends what is still waiting, such as the warning caused by the test before, so that the counts
  // below are this user's alone.
  await sentAt("06T12:00");
  const user = await server.newUser();
  const silence = async () =>
    (await user.ask("PUT", "/notification-preferences", { securitySmsEnabled: false })).json().error?.code;
  const holdUntil = (phoneHeldUntil: Date) =>
    server.db.update(users).set({ phoneHeldUntil }).where(eq(users.id, user.id));
  await holdUntil(inChina("07T12:00"));
  expect([await silence(), await sentAt("06T12:01")]).toEqual(["PHONE_HELD", 0]);
  await holdUntil(inChina("06T12:00"));
  // The second request finds the SMS already off and warns no more, hence one message for two
  // successes.
  expect([await silence(), await silence(), await sentAt("06T12:02")]).toEqual([undefined, undefined, 1]);
});

// A start alone on top of the defaults, an hour that no day has, and a zone that does not exist.
test.each([{ quietHoursStart: "22:00" }, { ...night, quietHoursEnd: "24:00" }, { timezone: "Asia/Nowhere" }])(
  "%j is not saved",
  async (chosen) => {
    const user = await server.newUser();
    const reply = await user.ask("PUT", "/notification-preferences", { ...defaultPreferences, ...chosen });
    expect(reply.statusCode).toBe(400);
  },
);
