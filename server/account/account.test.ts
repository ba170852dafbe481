/*
 * Drives the account routes over HTTP against one server shared by the whole file, and goes to the
 * database where a reply shows too little or a state would take many requests to reach. A typical
 * test proves a phone number, uses the token it gets, and then tries that token wrongly or a
 * second time. Clock and database are shared too, so tests take fresh numbers and move time
 * forward. The last test turns registration off, and nothing here turns it on again.
 */
import { and, eq, isNull, sql } from "drizzle-orm";
import { expect, test } from "vitest";
import { addHours } from "../../rules/deadlines";
import { advanceClock, clock } from "../base/clock";
import {
  attempts,
  audit,
  cases,
  inviteRelations,
  notices,
  sessions,
  users,
  versions,
} from "../database/schema";
import { sendTextMessages } from "../messages/text-messages";
import { codeOf, log, newPhone, prove, readLog, registration, sendCode } from "../testing/phone-proof";
import { openTestServer } from "../testing/server";
import { hashPassword } from "./passwords";

const operator = {
  company: "海南榕帆网络科技有限公司，电话 0898-12345678",
  icpNumber: "琼ICP备2026012345号-1",
};
const server = await openTestServer({
  environment: { COMPANY: operator.company, ICP_NUMBER: operator.icpNumber },
});

test("a newcomer registers with a proved number, is signed in and can sign in again", async () => {
  const phone = newPhone();
  const inviter = await server.newUser();
  const token = await prove(server.ask, phone, "register");
  const body = registration(phone, token, { inviterPublicId: inviter.publicId });

  // The refused version must not spend the proof: the same token registers the account in the next
  // request.
  const old = await server.ask("POST", "/auth/register", { ...body, userAgreementVersion: "2020-01-01" });
  expect(codeOf(old)).toBe("AGREEMENT_VERSION_INVALID");
  const { user } = (await server.ask("POST", "/auth/register", body)).json();
  // The reply may have been lost: the app sends the same again.
  expect((await server.ask("POST", "/auth/register", body)).json().error).toMatchObject({
    code: "PHONE_REGISTERED",
    message: "注册已成功，请直接登录",
  });
  expect(user).toMatchObject({ phone: `137****${phone.slice(-4)}`, membership: { active: false } });
  const relation = await server.db.query.inviteRelations.findFirst({
    where: eq(inviteRelations.userId, user.id),
  });
  expect(relation).toMatchObject({ status: "bound", inviterId: inviter.id, source: "registration" });

  const login = await server.ask("POST", "/auth/login", { phone, password: " 8 Zeichen " });
  expect(login.json().user.id).toBe(user.id);

  // Another account from the same device earns nobody anything before a review.
  const second = newPhone();
  // A version passes when it was published, not only when it is the newest: 2026-08-25 is taken
  // here, while 2020-01-01 was refused above.
  const again = registration(second, await prove(server.ask, second, "register"), {
    inviterPublicId: inviter.publicId,
    // An app that has not been reloaded shows the texts from before.
    userAgreementVersion: "2026-08-25",
    privacyPolicyVersion: "2026-08-25",
  });
  const other = (await server.ask("POST", "/auth/register", again)).json().user;
  const risk = await server.db.query.cases.findFirst({ where: eq(cases.userId, other.id) });
  expect(risk).toMatchObject({ type: "device", targetId: inviter.id });

  // A newcomer whose invitation has failed is told where to appeal, or where to name the inviter again.
  const third = newPhone();
  const mistyped = registration(third, await prove(server.ask, third, "register"), {
    inviterPublicId: "000000",
  });
  const lost = (await server.ask("POST", "/auth/register", mistyped)).json().user;
  const toldTo = ({ id }: typeof user) =>
    server.db.query.notices.findMany({ where: and(eq(notices.userId, id), eq(notices.channel, "user")) });
  // toMatchObject compares the length of arrays too, so the first user must have no such notice at
  // all and the others exactly one. The last one has to quote the mistyped 000000 before it speaks
  // of binding.
  expect(await Promise.all([user, other, lost].map(toldTo))).toMatchObject([
    [],
    [{ entityType: "device_case", body: expect.stringContaining("申诉") }],
    [{ entityType: "device_case", body: expect.stringMatching(/000000.*绑定/) }],
  ]);
});

test("a password is reset without telling who has an account, and ends all sessions", async () => {
  const unknown = await sendCode(server.ask, newPhone(), "reset_password");
  expect(readLog("短信验证码")).toBeUndefined();
  const phone = newPhone();
  const user = await server.newUser({ phone });
  const known = await sendCode(server.ask, phone, "reset_password");
  expect(Object.keys(known.json())).toEqual(Object.keys(unknown.json()));
  // A number gets one code in 60 seconds, and prove asks for another one for the same phone.
  advanceClock(60_000);

  const smsVerificationToken = await prove(server.ask, phone, "reset_password");
  const body = { phone, newPassword: "rongfan-2026", smsVerificationToken };
  // A proof is bound to its purpose: one for a reset does not register anybody.
  expect(codeOf(await server.ask("POST", "/auth/register", registration(phone, smsVerificationToken)))).toBe(
    "SMS_VERIFICATION_EXPIRED",
  );
  const victim = newPhone();
  await server.newUser({ phone: victim });
  // Each round spoils one field of a body that is otherwise right: first the phone, then the
  // token. Neither failure spends the proof, as the untouched body succeeds afterwards.
  for (const forged of [{ phone: victim }, { smsVerificationToken: `${smsVerificationToken}x` }]) {
    const reply = await server.ask("POST", "/auth/password/reset", { ...body, ...forged });
    expect(codeOf(reply)).toBe("SMS_VERIFICATION_EXPIRED");
  }
  expect((await server.ask("POST", "/auth/password/reset", body)).json()).toEqual({});
  const signedOut = await user.ask("GET", "/auth/me");
  expect([signedOut.statusCode, signedOut.json().error.message]).toEqual([
    401,
    "登录密码已更改，请用新密码重新登录",
  ]);
  expect((await user.ask("POST", "/auth/logout")).statusCode).toBe(200);
  const login = await server.ask("POST", "/auth/login", { phone, password: "rongfan-2026" });
  expect(login.statusCode).toBe(200);

  // The reply may have been lost: the same again is answered in the same way, and ends no newer session.
  const newer = await server.signIn(user);
  expect((await server.ask("POST", "/auth/password/reset", body)).json()).toEqual({});
  expect((await newer.ask("GET", "/auth/me")).statusCode).toBe(200);
});

test("an SMS code sets one password, however many tokens it has given", async () => {
  const [phone, purpose] = [newPhone(), "reset_password"] as const;
  await server.newUser({ phone });
  const { smsChallengeId } = (await sendCode(server.ask, phone, purpose)).json();
  const code = { phone, purpose, smsChallengeId, smsCode: readLog("短信验证码") };
  const verify = () => server.ask("POST", "/auth/sms/verify", code);
  const tokens = [(await verify()).json(), (await verify()).json()];
  const reset = async (token: object, newPassword: string) =>
    codeOf(await server.ask("POST", "/auth/password/reset", { phone, newPassword, ...token }));

  // The two resets run against each other, and either may win. Sorting makes the result
  // independent of that: undefined, which codeOf gives for a success, goes last in a JavaScript
  // sort.
  const atOnce = await Promise.all(tokens.map((token, n) => reset(token, `password-${n}`)));
  expect(atOnce.sort()).toEqual(["SMS_VERIFICATION_EXPIRED", undefined]);
  // This includes the token that won: repeating a reset is forgiven with the same password, as in
  // the test before, but not with another one.
  for (const token of tokens) expect(await reset(token, "a-later-one")).toBe("SMS_VERIFICATION_EXPIRED");
  expect(codeOf(await verify())).toBe("SMS_CHALLENGE_EXPIRED");
});

test("ten wrong passwords from one address make the number wait, whether it has an account or not", async () => {
  const phone = newPhone();
  await server.newUser({ phone });
  for (const number of [phone, newPhone()]) {
    const attempt = () => server.ask("POST", "/auth/login", { phone: number, password: "wrong" });
    // Sent at once, because a count read before the others have written theirs would let more than
    // ten through. 12 attempts must give 10 wrong-password replies and 2 refusals, for a number
    // without an account too.
    const replies = await Promise.all(Array.from({ length: 12 }, attempt));
    expect(replies.map(codeOf).sort()).toEqual([
      ...Array(10).fill("LOGIN_INVALID"),
      ...Array(2).fill("RATE_LIMITED"),
    ]);
    advanceClock(15 * 60_000);
    expect(codeOf(await attempt())).toBe("LOGIN_INVALID");
  }
});

test("an address that has tried many numbers waits with every further one", async () => {
  const attempt = () => server.ask("POST", "/auth/login", { phone: newPhone(), password: "wrong" });
  expect(codeOf(await attempt())).toBe("LOGIN_INVALID");
  // Raises all counters instead of sending some 200 requests. The next attempt takes a fresh
  // number, so a count of that number's own cannot be what refuses it.
  await server.db.update(attempts).set({ count: 200 });
  expect(codeOf(await attempt())).toBe("RATE_LIMITED");
  // The raised counters could otherwise hold back sign-ins from the same address in the tests
  // below.
  await server.db.delete(attempts);
});

test("a new phone is proved by its user, replaces the old one and ends the other sessions", async () => {
  const [oldPhone, phone] = [newPhone(), newPhone()];
  const user = await server.newUser({ phone: oldPhone });
  const elsewhere = await server.signIn(user);
  // The jsonb operator || replaces this one key and keeps the other preferences. The warning to
  // the old number must be sent below although the user has switched security SMS off.
  await server.db.update(users).set({ preferences: sql`preferences || '{"securitySmsEnabled": false}'` });
  const stranger = await server.newUser({ phone: newPhone() });
  const { smsChallengeId } = (await sendCode(user.ask, phone, "change_phone")).json();
  const code = { phone, purpose: "change_phone", smsChallengeId, smsCode: readLog("短信验证码") };
  // Challenge and token are bound to the user who asked for them. A stranger who knows the right
  // code gets nowhere, and his attempt leaves it usable for its owner.
  expect(codeOf(await stranger.ask("POST", "/auth/sms/verify", code))).toBe("SMS_CHALLENGE_EXPIRED");
  const { smsVerificationToken } = (await user.ask("POST", "/auth/sms/verify", code)).json();
  const body = { phone, smsVerificationToken };
  expect(codeOf(await stranger.ask("POST", "/profile/phone", body))).toBe("SMS_VERIFICATION_EXPIRED");

  // Somebody takes the number meanwhile and gives it back: the proof is spent only by success.
  await server.db.update(users).set({ phone }).where(eq(users.id, stranger.id));
  expect(codeOf(await user.ask("POST", "/profile/phone", body))).toBe("PHONE_REGISTERED");
  await server.db.update(users).set({ phone: null }).where(eq(users.id, stranger.id));
  expect((await user.ask("POST", "/profile/phone", body)).statusCode).toBe(200);
  expect((await user.ask("GET", "/auth/me")).json().user.phone).toBe(`137****${phone.slice(-4)}`);
  expect((await elsewhere.ask("GET", "/auth/me")).statusCode).toBe(401);
  // Runs the sending job by hand, which brings the warning into the log. It goes to the old
  // number, and names the account and the last four digits of the new one.
  await sendTextMessages(server.settings)(server.db);
  expect(log.mock.lastCall?.[0]).toMatch(
    new RegExp(`^安全提醒 137\\*{4}${oldPhone.slice(-4)}.*账号${user.publicId}的.*尾号${phone.slice(-4)}`),
  );

  // The reply may have been lost: the same again succeeds and is no second change.
  expect((await user.ask("POST", "/profile/phone", body)).statusCode).toBe(200);
  expect(await server.db.select().from(audit).where(eq(audit.entityId, user.id))).toMatchObject([
    { action: "phone-change", actorId: user.id },
  ]);
});

test("a session that is over, or older than 15 minutes, neither begins nor ends a change of the phone", async () => {
  const [owner, phone] = [await server.newUser(), newPhone()];
  // At 14 minutes the session may still prove the new number; two minutes later it is 16 minutes
  // old, too old for both steps. The reply is 403 and not 401, because the session itself lives
  // on.
  const user = await server.signIn(owner, { minutesAgo: 14 });
  const body = { phone, smsVerificationToken: await prove(user.ask, phone, "change_phone") };
  advanceClock(2 * 60_000);
  const refused = [
    await sendCode(user.ask, newPhone(), "change_phone"),
    await user.ask("POST", "/profile/phone", body),
  ];
  expect(refused.map((reply) => [reply.statusCode, codeOf(reply)])).toEqual(
    Array(2).fill([403, "SIGN_IN_AGAIN"]),
  );
  // holdBack keeps the request waiting until held() is called. The owner ends that session in
  // between, so a session that was live when the request began must not be enough to finish the
  // change.
  const thief = await server.signIn(owner);
  const held = await server.holdBack(thief, "POST", "/profile/phone", body);
  await owner.ask("POST", "/auth/sessions/revoke-others", {});
  expect(codeOf(await held())).toBe("UNAUTHORIZED");
  // The proof belongs to the user and not to the session that got it, and the refusals above have
  // not spent it.
  expect((await owner.ask("POST", "/profile/phone", body)).statusCode).toBe(200);
});

test("a changed password gives a new token and tells the user; other sessions stay unless ended", async () => {
  const phone = newPhone();
  await server.newUser({ phone });
  const smsVerificationToken = await prove(server.ask, phone, "reset_password");
  const password = "rongfan-2026";
  await server.ask("POST", "/auth/password/reset", { phone, newPassword: password, smsVerificationToken });
  const signIn = async () => (await server.ask("POST", "/auth/login", { phone, password })).json();
  const [one, two] = [await signIn(), await signIn()];
  let proof = "";
  const asking = (token: string, method: "GET" | "POST" | "DELETE", path: string, payload?: object) =>
    server.app.inject({
      method,
      url: `/api/v1${path}`,
      headers: { Authorization: `Bearer ${token}`, "X-Password-Proof": proof },
      ...(payload && { payload }),
    });

  const change = { currentPassword: "wrong", newPassword: "rongfan-2027", logoutOtherSessions: false };
  expect(codeOf(await asking(one.token, "POST", "/auth/password/change", change))).toBe("PASSWORD_INCORRECT");
  const changed = await asking(one.token, "POST", "/auth/password/change", {
    ...change,
    currentPassword: password,
  });
  const { token, session, passwordProof } = changed.json();
  proof = passwordProof;
  expect((await asking(one.token, "GET", "/auth/me")).statusCode).toBe(401);
  // The first sign-in's session has given way to the new one, and the reset ended those before it.
  // So besides the current session the list holds just that of the second sign-in.
  const { items } = (await asking(token, "GET", "/auth/sessions")).json();
  expect(items.map(({ id, current }: typeof session) => [id, current])).toEqual([
    [session.id, true],
    [expect.any(String), false],
  ]);
  expect((await asking(token, "POST", "/auth/sessions/revoke-others", {})).json()).toEqual({
    revokedCount: 1,
  });
  expect((await asking(two.token, "GET", "/auth/me")).statusCode).toBe(401);
  // items[1] was ended a moment ago by revoke-others, and ending it again still gives 200; an id
  // that does not exist gives 404.
  for (const [id, status] of [
    [items[1].id, 200],
    ["unknown", 404],
  ]) {
    expect((await asking(token, "DELETE", `/auth/sessions/${id}`)).statusCode).toBe(status);
  }
  const told = await server.db.query.notices.findMany({
    where: and(eq(notices.userId, one.user.id), eq(notices.channel, "user")),
  });
  // One notice comes from the reset, one from the two sign-ins together and one from the change.
  // The query sets no order, but the list reads the same from either end.
  expect(told.map(({ title }) => title)).toEqual(["登录密码变更提醒", "新设备登录提醒", "登录密码变更提醒"]);
});

test("sign-ins beyond a thousand live sessions end those that were hardly used, and delete none", async () => {
  const [phone, password] = [newPhone(), "rongfan-2026"];
  const owner = await server.newUser({ phone, passwordHash: await hashPassword(password) });
  const own = eq(sessions.userId, owner.id);
  const lastSeenAt = addHours(clock.now(), 1);
  // Must run before the insert, or the condition would match the thieves' rows as well.
  await server.db.update(sessions).set({ lastSeenAt }).where(own);
  const thieves = Array.from({ length: 1500 }, (_, place) => ({
    userId: owner.id,
    tokenHash: Buffer.from(`thief ${place}`),
    lastSeenAt: addHours(clock.now(), 0.5),
    expiresAt: addHours(clock.now(), 1),
  }));
  await server.db.insert(sessions).values(thieves);

  const signIn = () => server.ask("POST", "/auth/login", { phone, password });
  const replies = await Promise.all([signIn(), signIn(), signIn()]);
  // 1 session of the owner, 1500 inserted and 3 sign-ins make 1504 rows, of which 1000 stay live
  // and 504 are ended but kept. The sign-ins run at once, so the limit has to hold between them
  // too.
  expect(await server.db.$count(sessions, and(own, isNull(sessions.endedAt)))).toBe(1000);
  expect(await server.db.$count(sessions, own)).toBe(1504);
  for (const token of [owner.token, ...replies.map((reply) => reply.json().token)]) {
    const headers = { Authorization: `Bearer ${token}` };
    expect((await server.app.inject({ url: "/api/v1/auth/me", headers })).statusCode).toBe(200);
  }
});

test("everybody is told who runs the platform, and whether it registers anybody; other proofs go on", async () => {
  const { settings, ...others } = (await server.ask("GET", "/system/config")).json();
  expect(others).toEqual(operator);
  const data = { ...settings, registrationEnabled: false };
  await server.db.insert(versions).values({ type: "system_config", version: 2, data });
  // The token x proves nothing, so the reply shows that the switch is looked at before the proof.
  const replies = [
    await server.ask("POST", "/auth/register", registration(newPhone(), "x")),
    await sendCode(server.ask, newPhone(), "register"),
  ];
  expect(replies.map((reply) => [reply.statusCode, codeOf(reply)])).toEqual(
    Array(2).fill([503, "REGISTRATION_DISABLED"]),
  );
  expect(codeOf(await sendCode(server.ask, newPhone(), "reset_password"))).toBeUndefined();
});
