import { setTimeout } from "node:timers/promises";
import { and, eq } from "drizzle-orm";
import { beforeEach, expect, test, vi } from "vitest";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { advanceClock, clock, setClock } from "../base/clock";
import { ServiceFault } from "../base/outages";
import { digest } from "../base/secrets";
import { only } from "../database/connection";
import { attempts, notices, textMessages, users } from "../database/schema";
import { verify } from "../testing/identity";
import {
  type Ask,
  codeOf,
  log,
  newPhone,
  prove,
  readLog,
  registration,
  sendCode,
} from "../testing/phone-proof";
import { openTestServer } from "../testing/server";
import { hashPassword } from "./passwords";
import { openSession } from "./sessions";

/** What the provider does with a message before it goes out. */
const provider = vi.hoisted(() => ({ take: async () => {} }));
vi.mock("../outside/sms", async (original) => {
  const { smsChannel, ...others } = await original<typeof import("../outside/sms")>();
  return {
    ...others,
    smsChannel: (settings: Parameters<typeof smsChannel>[0]) => {
      const send = smsChannel(settings);
      return (...message: Parameters<typeof send>) => provider.take().then(() => send(...message));
    },
  };
});
beforeEach(() => {
  provider.take = async () => {};
});

const server = await openTestServer();

/** The number of an account to which the device of `server.ask` has signed in */
async function newAccount(): Promise<string> {
  const phone = newPhone();
  const { id } = await server.newUser({ phone });
  const from = {
    deviceId: "test-device-0123456789",
    networkAddress: "",
    userAgent: "",
    settings: server.settings,
  };
  await server.db.transaction((tx) => openSession(tx, id, from));
  return phone;
}

test.each([
  { what: "a wrong captcha", code: "CAPTCHA_INVALID", changes: { captchaCode: "0000" } },
  { what: "an unknown captcha", code: "CAPTCHA_NOT_FOUND", changes: { captchaId: "x" } },
  { what: "a captcha of another purpose", code: "CAPTCHA_NOT_FOUND", changes: { purpose: "reset_password" } },
  { what: "a phone change without a session", code: "UNAUTHORIZED", changes: { purpose: "change_phone" } },
])("$what sends no SMS", async ({ code, changes }) => {
  expect(codeOf(await sendCode(server.ask, newPhone(), "register", changes))).toBe(code);
  expect(readLog("短信验证码")).toBeUndefined();
});

test("a captcha is spent by a wrong answer and by its SMS, but not by a number that has to wait", async () => {
  const phone = newPhone();
  const { captchaId } = (await server.ask("POST", "/auth/captcha", { purpose: "register" })).json();
  const captchaCode = readLog("图形验证码");
  const ask = (changes: object = {}) =>
    server.ask("POST", "/auth/sms/send", { phone, purpose: "register", captchaId, captchaCode, ...changes });

  await sendCode(server.ask, phone, "register");
  const early = await ask();
  expect(codeOf(early)).toBe("RATE_LIMITED");
  expect(early.json().error.message).toMatch(/^请 (60|59) 秒后再获取验证码$/);
  advanceClock(60_000);
  const { smsChallengeId, retryAfterSeconds } = (await ask()).json();
  expect(retryAfterSeconds).toBe(60);

  // The reply may have been lost: only the very same request learns it again.
  log.mockClear();
  advanceClock(70_000);
  expect((await ask()).json()).toEqual({ smsChallengeId, retryAfterSeconds: 1 });
  expect(codeOf(await ask({ phone: newPhone() }))).toBe("CAPTCHA_USED");
  expect(codeOf(await ask({ captchaCode: "0000" }))).toBe("CAPTCHA_USED");
  advanceClock(4 * 60_000);
  expect(codeOf(await ask())).toBe("CAPTCHA_USED");
  expect(readLog("短信验证码")).toBeUndefined();

  const other = (await server.ask("POST", "/auth/captcha", { purpose: "register" })).json().captchaId;
  const right = readLog("图形验证码");
  expect(codeOf(await ask({ captchaId: other, captchaCode: "0000" }))).toBe("CAPTCHA_INVALID");
  expect(codeOf(await ask({ captchaId: other, captchaCode: right }))).toBe("CAPTCHA_USED");
});

/** Asks as a stranger does, from another network. */
const from = (device: string, remoteAddress = `2001:db8:${device.length}::1`, headers = {}) =>
  ((method, path, payload) =>
    server.app.inject({
      method,
      url: `/api/v1${path}`,
      headers: { "X-Device-Id": `${device}-0123456789`, ...headers },
      remoteAddress,
      ...(payload && { payload }),
    })) as Ask;

test("strangers who ask for codes keep nobody from resetting his password", async () => {
  setClock(addHours(startOfChinaDay(clock.now()), 36));
  const phone = await newAccount();
  const reset = async (ask: Ask) => codeOf(await sendCode(ask, phone, "reset_password"));
  const [stranger, ownerAway] = [from("stranger"), from("somewhere-else")];
  await server.db.delete(attempts);
  for (let sent = 0; sent < 10; sent++) {
    expect(await reset(stranger)).toBeUndefined();
    advanceClock(60_000);
  }
  const tooMany = await sendCode(stranger, phone, "reset_password");
  expect(tooMany.json().error.message).toMatch(/^验证码发送次数已达上限，请\d+小时后再试$/);
  expect([await reset(stranger), await reset(ownerAway)]).toEqual(["RATE_LIMITED", undefined]);
  advanceClock(60_000);

  // From many networks they do reach a limit, but not that of the devices that are known.
  await server.db.update(attempts).set({ count: 30 });
  expect([await reset(from("another-network")), await reset(server.ask)]).toEqual([
    "RATE_LIMITED",
    undefined,
  ]);
  expect(await reset(server.ask)).toBe("RATE_LIMITED");

  // A thief who has talked a code out of the owner may use up his own, but not those of the owner's old devices.
  advanceClock(60_000);
  const smsVerificationToken = await prove(server.ask, phone, "reset_password");
  const newPassword = "another-2026";
  await server.ask("POST", "/auth/password/reset", { phone, newPassword, smsVerificationToken });
  const thief = from("thief");
  await thief("POST", "/auth/login", { phone, password: newPassword });
  await server.db.delete(attempts);
  for (const ask of [thief, stranger]) expect(await reset(ask)).toBeUndefined();
  await server.db.update(attempts).set({ count: 30 });
  const replies = [await reset(thief), await reset(ownerAway), await reset(server.ask)];
  expect(replies).toEqual(["RATE_LIMITED", "RATE_LIMITED", undefined]);

  // Nor does he get at those by changing the password once more.
  advanceClock(60_000);
  await server.db.update(users).set({ passwordChangedAt: clock.now() }).where(eq(users.phone, phone));
  await server.db.delete(attempts);
  expect(await reset(thief)).toBeUndefined();
  await server.db.update(attempts).set({ count: 30 });
  expect(await reset(server.ask)).toBeUndefined();
  await server.db.delete(attempts);
});

test("a network address has its share of SMS, whatever its devices call themselves, and what is used is not counted", async () => {
  const [first, second] = ["first-device", "second-device"].map((device) => from(device, "203.0.113.9"));
  const phone = newPhone();
  const smsVerificationToken = await prove(first as Ask, phone, "register");
  const ofNetwork = eq(attempts.key, digest("sms-address:203.0.113.9", server.settings));
  await server.db.update(attempts).set({ count: 100 }).where(ofNetwork);
  const send = async () => (await sendCode(second as Ask, newPhone(), "register")).json().error?.message;
  const refusal = "当前网络获取验证码的人较多，请切换到其他网络，或60分钟后再试";
  expect(await send()).toBe(refusal);

  const body = registration(phone, smsVerificationToken);
  for (const status of [200, 409]) {
    expect((await (first as Ask)("POST", "/auth/register", body)).statusCode).toBe(status);
  }
  expect([await send(), await send()]).toEqual([undefined, refusal]);
  await server.db.delete(attempts);
});

test("an SMS code counts only for its number and purpose, for five minutes and five wrong entries", async () => {
  const phone = newPhone();
  const { smsChallengeId } = (await sendCode(server.ask, phone, "register")).json();
  const smsCode = readLog("短信验证码");
  const verify = async (changes: object = {}) => {
    const body = { phone, purpose: "register", smsChallengeId, smsCode, ...changes };
    return codeOf(await server.ask("POST", "/auth/sms/verify", body));
  };
  expect(await verify()).toBeUndefined();
  expect(await verify({ phone: newPhone() })).toBe("SMS_CHALLENGE_EXPIRED");
  expect(await verify({ purpose: "reset_password" })).toBe("SMS_CHALLENGE_EXPIRED");
  const wrong = await Promise.all(Array.from({ length: 7 }, () => verify({ smsCode: "12345" })));
  expect(wrong.filter((code) => code === "SMS_CODE_INVALID")).toHaveLength(5);
  expect(await verify()).toBe("SMS_CHALLENGE_EXPIRED");
});

test("a captcha is good for one message, also while the provider fails", async () => {
  let messages = 0;
  provider.take = async () => {
    messages++;
    throw new Error("out of order");
  };
  const { captchaId } = (await server.ask("POST", "/auth/captcha", { purpose: "register" })).json();
  const captchaCode = readLog("图形验证码");
  const phones = Array.from({ length: 8 }, newPhone);
  const ask = async (phone: string) =>
    codeOf(
      await server.ask("POST", "/auth/sms/send", { phone, purpose: "register", captchaId, captchaCode }),
    );
  // Whoever asks learns of the failure, and is given another captcha.
  expect(await Promise.all(phones.map(ask))).toEqual(Array(8).fill("CAPTCHA_USED"));
  expect(messages).toBe(1);
  const waiting = [];
  for (const phone of phones) waiting.push(codeOf(await sendCode(server.ask, phone, "reset_password")));
  expect(waiting.filter(Boolean)).toEqual(["RATE_LIMITED"]);
});

test.each([
  { provider: "fails", take: () => Promise.reject(new Error("out of order")) },
  { provider: "hangs", take: () => setTimeout(60_000, undefined, { ref: false }) },
])("a provider that $provider does not tell who has an account", async ({ take }) => {
  provider.take = take;
  const phone = await newAccount();
  const replies = [];
  for (const number of [phone, newPhone()]) {
    const reply = sendCode(server.ask, number, "reset_password");
    replies.push(await Promise.race([reply, setTimeout(15_000)]));
  }
  expect(replies.map((reply) => reply?.json())).toEqual(
    Array(2).fill({ smsChallengeId: expect.any(String), retryAfterSeconds: 60 }),
  );
});

test.each([
  ["isv.MOBILE_NUMBER_ILLEGAL", "该手机号无法接收短信，请核对号码"],
  ["isv.BUSINESS_LIMIT_CONTROL", "该手机号收到的验证码已达上限，请一小时后或明天再试"],
  ["isv.OUT_OF_SERVICE", "短信暂时无法发送，请一分钟后再试"],
])("who waits for a code is told of %s", async (code, words) => {
  provider.take = () => Promise.reject(new ServiceFault("SMS", code));
  const reply = await sendCode(server.ask, newPhone(), "register");
  expect(reply.json().error).toMatchObject({ code: "CAPTCHA_USED", message: words });
});

/** As if so many had asked before */
async function setCount(what: string, count: number) {
  const [key, until] = [digest(`sms-${what}`, server.settings), addHours(clock.now(), 1)];
  const set = { count, until };
  await server.db
    .insert(attempts)
    .values({ key, ...set })
    .onConflictDoUpdate({ target: attempts.key, set });
}

test.each([
  { what: "hour:strangers", near: 998 },
  { what: "today", near: 1998 },
])("administrators hear once that many codes are sent: $what", async ({ what, near }) => {
  const administrator = await server.newUser({ role: "admin" });
  const ofAdministrator = and(eq(notices.userId, administrator.id), eq(notices.channel, "admin"));
  await server.db.delete(attempts);
  await setCount(what, near);
  const told = [];
  // Of the resets, of numbers that nobody has, none is sent.
  for (const purpose of ["register", "reset_password", "register", "reset_password", "register"] as const) {
    await sendCode(server.ask, newPhone(), purpose);
    told.push(await server.db.$count(notices, ofAdministrator));
  }
  expect(told).toEqual([0, 0, 1, 1, 1]);
  expect(await server.db.$count(textMessages, eq(textMessages.userId, administrator.id))).toBe(1);
  await server.db.delete(attempts);
});

test("whoever asks for all codes of an hour keeps them neither from quiet networks nor from known devices", async () => {
  const phone = await newAccount();
  const [crowded, quiet] = [from("newcomer", "2001:db8:40:700::1"), from("newcomer", "203.0.113.41")];
  const register = async (ask: Ask) => (await sendCode(ask, newPhone(), "register")).json().error?.message;
  await server.db.delete(attempts);
  await setCount("hour:strangers", 3000);
  await setCount("address:2001:db8:40", 10); // by other addresses of the same /48
  await setCount("address:203.0.113.41", 9);
  const refusal = expect.stringMatching("请切换到其他网络");
  expect([await register(crowded), await register(quiet), await register(quiet)]).toEqual([
    refusal,
    undefined,
    refusal,
  ]);
  await setCount("hour:strangers", 4000);
  expect(await register(from("another", "203.0.113.42"))).toMatch(/^验证码发送次数已达上限/);
  expect(codeOf(await sendCode(server.ask, phone, "reset_password"))).toBeUndefined();
  await server.db.delete(attempts);
});

test("invented numbers use up nobody's codes, and are refused together with those of accounts", async () => {
  const members = [await newAccount(), await newAccount()] as const;
  const ask = from("stranger");
  const send = async (phone: string, purpose: "register" | "reset_password" = "reset_password") =>
    codeOf(await sendCode(ask, phone, purpose));
  await server.db.delete(attempts);
  await setCount("hour:resets", 3999);
  const outcomes = [];
  for (const phone of [newPhone(), newPhone(), members[0], newPhone(), members[1]])
    outcomes.push(await send(phone));
  expect(outcomes).toEqual([undefined, undefined, undefined, "RATE_LIMITED", "RATE_LIMITED"]);
  // Else this would tell who has an account: whether the reset before it has taken the last code.
  expect(await send(newPhone(), "register")).toBeUndefined();
  await server.db.delete(attempts);
});

test("captcha pictures: 300 a minute from one network", async () => {
  const draw = async (ask: Ask) => codeOf(await ask("POST", "/auth/captcha", { purpose: "register" }));
  await draw(server.ask);
  await server.db.update(attempts).set({ count: 300 });
  expect([await draw(server.ask), await draw(from("another-network"))]).toEqual(["RATE_LIMITED", undefined]);
  await server.db.delete(attempts);
});

test("a thief with a copy of the device's id keeps its owner from no code at home, neither before nor after a reset", async () => {
  const [device, network] = ["owners-device", "203.0.113.20"];
  const [owner, thief] = [from(device, network), from(device, "203.0.113.21")];
  const phone = newPhone();
  const { id } = await server.newUser({ phone });
  const home = { deviceId: `${device}-0123456789`, networkAddress: network, userAgent: "" };
  await server.db.transaction((tx) => openSession(tx, id, { ...home, settings: server.settings }));
  const reset = async (ask: Ask) => codeOf(await sendCode(ask, phone, "reset_password"));
  await server.db.delete(attempts);
  const ofOthers = [];
  for (let sent = 0; sent < 21; sent++) ofOthers.push(codeOf(await sendCode(thief, newPhone(), "register")));
  expect([ofOthers.at(-1), await reset(owner)]).toEqual(["RATE_LIMITED", undefined]);

  await server.db.delete(attempts);
  const smsVerificationToken = await prove(thief, phone, "reset_password");
  const newPassword = "another-2026";
  await thief("POST", "/auth/password/reset", { phone, newPassword, smsVerificationToken });
  // Whether he signs in or not: then his sign-in is the device's last one.
  for (const signIn of [false, true]) {
    if (signIn) await thief("POST", "/auth/login", { phone, password: newPassword });
    const elsewhere = from(device, "203.0.113.22");
    await server.db.delete(attempts);
    expect(await reset(elsewhere)).toBeUndefined();
    await server.db.update(attempts).set({ count: 30 });
    expect([signIn, await reset(elsewhere), await reset(owner)]).toEqual([signIn, "RATE_LIMITED", undefined]);
  }
  await server.db.delete(attempts);
});

test("on a device that is new to the account the number stays for a day, unless its network was known before", async () => {
  const [phone, password] = [newPhone(), "rongfan-2026"];
  const owner = await server.newUser({ phone, passwordHash: await hashPassword(password) });
  const change = async (ask: Ask) => codeOf(await sendCode(ask, newPhone(), "change_phone"));
  const signInAndChange = async (device: string, network: string) => {
    const { token } = (await from(device, network)("POST", "/auth/login", { phone, password })).json();
    return change(from(device, network, { Authorization: `Bearer ${token}` }));
  };
  const onThiefsDevice = () => signInAndChange("thief", "203.0.113.30");
  // The owner comes back after months. His device stays the one on which the account began.
  advanceClock(150 * 24 * 3_600_000);
  expect(await onThiefsDevice()).toBe("PHONE_HELD");
  const { ask } = await server.signIn(owner);
  expect([await onThiefsDevice(), await change(ask)]).toEqual(["PHONE_HELD", undefined]);
  expect(await signInAndChange("cleared-browser", "127.0.0.1")).toBeUndefined();

  advanceClock(24 * 3_600_000);
  expect(await onThiefsDevice()).toBeUndefined();
});

test("a new password ends the codes for another one, but not the answer to its own reset", async () => {
  const [phone, purpose, password] = [newPhone(), "reset_password", "rongfan-2026"] as const;
  const owner = await server.newUser({ phone, passwordHash: await hashPassword(password) });
  const change = async () => {
    const body = { currentPassword: password, newPassword: password, logoutOtherSessions: true };
    return (await (await server.signIn(owner)).ask("POST", "/auth/password/change", body)).statusCode;
  };
  const reset = async (smsVerificationToken: string, newPassword: string) =>
    codeOf(await server.ask("POST", "/auth/password/reset", { phone, newPassword, smsVerificationToken }));
  const { smsChallengeId } = (await sendCode(server.ask, phone, purpose)).json();
  const code = { phone, purpose, smsChallengeId, smsCode: readLog("短信验证码") };
  const verify = () => server.ask("POST", "/auth/sms/verify", code);
  const talkedOut = (await verify()).json().smsVerificationToken;
  expect(await change()).toBe(200);
  const refusals = [codeOf(await verify()), await reset(talkedOut, "thief-2026")];
  expect(refusals).toEqual(["SMS_CHALLENGE_EXPIRED", "SMS_VERIFICATION_EXPIRED"]);

  // A thief who has the password cannot end all codes of its owner in this way.
  const changes = [];
  while (changes.length < 5) changes.push(await change());
  expect(changes).toEqual([200, 200, 200, 200, 429]);
  const proofs: string[] = [];
  for (const _ of [1, 2]) {
    advanceClock(60_000);
    proofs.push(await prove(server.ask, phone, purpose));
  }
  const [first = "", second = ""] = proofs;
  const replies = [await reset(second, "owner-2026"), await reset(first, "thief-2026")];
  expect([...replies, await reset(second, "owner-2026")]).toEqual([undefined, refusals[1], undefined]);
});

test("a code that was talked out of somebody costs him nothing for good: his number, name and inviter stay for a day", async () => {
  const phone = await newAccount();
  const proof = await prove(server.ask, phone, "reset_password");
  expect(log.mock.lastCall?.[0]).toMatch(/重置登录密码.*索要.*验证码：\d{6}$/);
  const reset = { phone, newPassword: "thief-2026", smsVerificationToken: proof };
  expect((await server.ask("POST", "/auth/password/reset", reset)).statusCode).toBe(200);
  const account = await only(server.db.select().from(users).where(eq(users.phone, phone)));
  const thief = await server.signIn(account);
  const begin = async () => codeOf(await sendCode(thief.ask, newPhone(), "change_phone"));
  const inviterPublicId = (await server.newUser()).publicId;
  const name = async () => codeOf(await verify(thief));
  const invite = async () => codeOf(await thief.ask("POST", "/invites/bind", { inviterPublicId }));
  expect([await begin(), await name(), await invite()]).toEqual(Array(3).fill("PHONE_HELD"));

  advanceClock(24 * 3_600_000);
  expect([await begin(), await name(), await invite()]).toEqual(Array(3).fill(undefined));
});
