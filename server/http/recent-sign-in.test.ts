/*
 * Sends requests to a test server to pin down when a session must have its password typed again:
 * before it names a payee or an identity, writes as an administrator, signs out other devices or
 * spends beyond a daily sum. The helpers build on one another: one makes an app out of bare
 * headers, one trades the password for a proof and returns such an app, and one probes two guarded
 * routes with it. The tests then compare the owner's app with a bare copy of his token, often
 * before and after moving the clock. Server and clock are shared, so a test that depends on the
 * time of day sets the clock first.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { ServerApplication } from "../../contract/applications";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { hashPassword } from "../account/passwords";
import { advanceClock, clock, setClock } from "../base/clock";
import { newId } from "../base/ids";
import { users } from "../database/schema";
import { newPhone, prove as proveNumber, registration } from "../testing/phone-proof";
import { jpegAddress } from "../testing/pictures";
import { newListing } from "../testing/publisher";
import { allRoutes } from "../testing/routes";
import { openTestServer, type TestUser } from "../testing/server";
import { passwordProof } from "./recent-sign-in";

const server = await openTestServer();
const password = "rongfan-2026";
/**
 * The stored form of the password above. A user must be given it, at creation or by a later
 * update, before a test can sign him in or prove with that password.
 */
const passwordHash = await hashPassword(password);

/**
 * Takes the reply still unawaited. Undefined means that the reply carried no error, which is how
 * the tests recognise success.
 */
const codeOf = async (reply: ReturnType<TestUser["ask"]>) => (await reply).json().error?.code;
/**
 * With keepsProof the app promises to send the proof along, so the token alone gains nothing.
 * Without it the session itself would be believed at this address, and a thief asking from the
 * same address would pass too.
 */
const typed = { password, keepsProof: true };

/** The app of somebody who has typed the password */
async function prove({ token, ask }: TestUser) {
  const proved = (await ask("POST", "/auth/password/prove", typed)).json();
  // The returned app sends the token and the new proof only; the user's own ask function remains
  // without proof, so a test can go on using it as the thief.
  return asking({ Authorization: `Bearer ${token}`, "X-Password-Proof": proved.passwordProof });
}

/** Asks with the headers of an app; a thief has copied the token, and may be elsewhere. */
function asking(
  headers: { Authorization: string; "X-Password-Proof"?: string; "X-Device-Id"?: string },
  remoteAddress = "127.0.0.1",
) {
  // Goes around the test user's own ask function, so that no header is sent beyond those given
  // here. A missing body becomes {}, also for GET.
  return ((method, path, payload) =>
    server.app.inject({
      method,
      url: `/api/v1${path}`,
      headers,
      remoteAddress,
      payload: payload ?? {},
    })) as TestUser["ask"];
}

/** Whether the password is asked for before a payee is named, and before an administrator decides */
async function isAskedFor(ask: TestUser["ask"]) {
  // The random account keeps repeated probes from naming the same payee twice. The user needs a
  // verified identity and the administrator role, or the routes may refuse him for another reason.
  const codes = await Promise.all([
    codeOf(ask("PUT", "/profile/bindings/alipay", { account: `${randomUUID()}@example.com` })),
    codeOf(ask("POST", "/admin/violations", {})),
  ]);
  // Any other outcome counts as not asked, whether success or a different error; the empty
  // violation therefore need not be accepted.
  return codes.map((code) => code === "SIGN_IN_AGAIN");
}

test("the password proves who typed it: a copy of the token stays weak", async () => {
  const phone = newPhone();
  await server.newUser({ phone, passwordHash, identityStatus: "verified", role: "admin" });
  const signedIn = (await server.ask("POST", "/auth/login", { phone, ...typed })).json();
  const Authorization = `Bearer ${signedIn.token}`;
  const owner = (proof: string) => asking({ Authorization, "X-Password-Proof": proof });
  const thief = asking({ Authorization });
  expect(await isAskedFor(owner(signedIn.passwordProof))).toEqual([false, false]);
  expect(await isAskedFor(thief)).toEqual([true, true]);

  // Sixteen minutes part the two limits: the proof has become too old for naming a payee, but
  // still serves an administrator's decision.
  advanceClock(16 * 60_000);
  expect(await isAskedFor(owner(signedIn.passwordProof))).toEqual([true, false]);
  const later = (await owner(signedIn.passwordProof)("POST", "/auth/password/prove", typed)).json()
    .passwordProof;
  expect(await isAskedFor(owner(later))).toEqual([false, false]);
  // The token and the address are the owner's, so only the missing proof header tells the thief
  // apart, even right after the owner has typed the password again.
  expect(await isAskedFor(thief)).toEqual([true, true]);

  // The other devices may stay signed in after a change of the password, but what the old one proved is over.
  await server.db.update(users).set({ passwordChangedAt: clock.now() }).where(eq(users.phone, phone));
  expect(await isAskedFor(owner(later))).toEqual([true, true]);

  // Neither a later time in it nor another session makes it count.
  advanceClock(13 * 3_600_000);
  // A proof begins with its time in milliseconds. Here only that time is moved to the present,
  // past the password change, so age cannot be the reason for refusing it; the rest no longer
  // fits.
  const forged = later.replace(/^\d+/, String(clock.now().getTime()));
  // Made by the server's own function with its own settings and the present time, so nothing but
  // the session it belongs to is wrong.
  const anothers = passwordProof(newId<"session">(), clock.now(), server.settings);
  for (const proof of [later, forged, anothers, "x.y"]) {
    // The proof stands in the compared value so that a failure shows which of the four was
    // believed.
    expect([proof, await isAskedFor(owner(proof))]).toEqual([proof, [true, true]]);
  }
});

test("a copied token signs nobody out but itself", async () => {
  const phone = newPhone();
  const copied = await server.newUser({ phone, passwordHash });
  const thief = asking({ Authorization: `Bearer ${copied.token}` });
  // A second session of the same user, next to the one whose token was copied. The owner works in
  // this one.
  const { token, passwordProof } = (await server.ask("POST", "/auth/login", { phone, password })).json();
  const owner = asking({ Authorization: `Bearer ${token}`, "X-Password-Proof": passwordProof });
  const { items } = (await thief("GET", "/auth/sessions")).json();
  const idOf = (current: boolean) => items.find((item: { current: boolean }) => item.current === current).id;
  // The order matters: the owner's request comes last because it ends the thief's session. The
  // count of 1 is that session, and the owner's own stays.
  expect([
    await codeOf(thief("POST", "/auth/sessions/revoke-others")),
    await codeOf(thief("DELETE", `/auth/sessions/${idOf(false)}`)),
    (await owner("POST", "/auth/sessions/revoke-others")).json(),
  ]).toEqual(["SIGN_IN_AGAIN", "SIGN_IN_AGAIN", { revokedCount: 1 }]);
});

test("whoever registers, signs in or changes the password and keeps no proof needs only his token, for half a day at home", async () => {
  // Undefined drops out of the JSON body, so the second round is an app that never mentions a
  // proof.
  for (const keepsProof of [true, undefined]) {
    const phone = newPhone();
    const smsVerificationToken = await proveNumber(server.ask, phone, "register");
    const account = registration(phone, smsVerificationToken, { password, keepsProof });
    const registered = (await server.ask("POST", "/auth/register", account)).json();
    // Registration makes an ordinary account. Both probes need these rights, and changing them in
    // the database leaves the sessions as they were.
    await server.db
      .update(users)
      .set({ role: "admin", identityStatus: "verified" })
      .where(eq(users.phone, phone));
    const signedIn = (await server.ask("POST", "/auth/login", { phone, password, keepsProof })).json();
    const withToken = ({ token }: { token: string }, address?: string) =>
      asking({ Authorization: `Bearer ${token}` }, address);
    // Both probes ask for the password. An app that keeps proofs but sends none, as here, gets
    // this from the start.
    const never = [true, true];
    const atFirst = keepsProof ? never : [false, false];
    expect([await isAskedFor(withToken(registered)), await isAskedFor(withToken(signedIn))]).toEqual([
      atFirst,
      atFirst,
    ]);

    // The other sessions stay signed in, so that the registered one can still be tried afterwards.
    const change = { currentPassword: password, newPassword: "another-2026", logoutOtherSessions: false };
    const changed = (
      await withToken(signedIn)("POST", "/auth/password/change", { ...change, keepsProof })
    ).json();
    // A function, because the same three cases are tried again after each move of the clock: the
    // changed session at home, the same one from another address, and the session from
    // registration, whose typed password was replaced.
    const believed = async () => [
      await isAskedFor(withToken(changed)),
      await isAskedFor(withToken(changed, "203.0.113.66")),
      await isAskedFor(withToken(registered)),
    ];
    expect(await believed()).toEqual([atFirst, never, never]);
    advanceClock(16 * 60_000);
    // After 16 minutes the payee needs the password in both rounds. The administrator's probe
    // gives true for an app that keeps proofs and false for one that does not.
    expect(await believed()).toEqual([[true, keepsProof ?? false], never, never]);
    advanceClock(12 * 3_600_000);
    // Now 12 hours and 16 minutes after the change, so the longer limit has passed as well.
    expect(await believed()).toEqual([never, never, never]);
  }
});

test("an app that keeps no proof is asked once, and believed where the password was typed", async () => {
  const user = await server.newUser({
    phone: newPhone(),
    passwordHash,
    identityStatus: "verified",
    role: "admin",
  });
  const headers = { Authorization: `Bearer ${user.token}` };
  const [home, thief] = [asking(headers, "203.0.113.5"), asking(headers, "203.0.113.66")];
  expect(await isAskedFor(home)).toEqual([true, true]);
  // Sent without keepsProof, so the belief is tied to this session and the address it asks from.
  // The thief below has the same headers and differs by address alone.
  await home("POST", "/auth/password/prove", { password });
  expect([await isAskedFor(home), await isAskedFor(thief)]).toEqual([
    [false, false],
    [true, true],
  ]);
});

test("an old session names no payee and nobody's identity, not even the first", async () => {
  const alipay = { account: `${randomUUID()}@example.com` };
  const person = { name: "张小明", idNumber: "11010119900307888X" };
  const cases = [
    ["POST", "/auth/wechat/official-account/bind/start", {}, "verified"],
    ["PUT", "/profile/bindings/alipay", alipay, "verified"],
    ["POST", "/profile/real-name", { ...person, idempotencyKey: "name" }, "unverified"],
  ] as const;
  // Each case is refused and then repeated with the same body. For the real name that includes the
  // idempotency key, so a refusal must not be stored as the answer to that key.
  for (const [method, path, body, identityStatus] of cases) {
    // Eighteen minutes are beyond the short limit for payees and identities, though far within the
    // twelve hours for administrators.
    const thief = await server.signIn(await server.newUser({ identityStatus, passwordHash }), {
      minutesAgo: 18,
    });
    expect([path, await codeOf(thief.ask(method, path, body))]).toEqual([path, "SIGN_IN_AGAIN"]);
    const owner = await prove(thief);
    expect([path, await codeOf(owner(method, path, body))]).toEqual([path, undefined]);
  }
});

test("an old session spends at most 100.00 of the bounty wallet a day, until it has the password", async () => {
  // Noon of the next day in China, 36 hours after today began, so that the test does not run
  // across midnight while it adds up a day's spending.
  setClock(addHours(startOfChinaDay(clock.now()), 36));
  // 23.00, which the next day knows nothing of
  const { id, publisher, shown } = await newListing(server, {}, 1000_00);
  setClock(addHours(clock.now(), 24));
  await server.db.update(users).set({ passwordHash }).where(eq(users.id, publisher.id));
  // 780 minutes are thirteen hours, so the sign-in itself is no longer recent enough to lift the
  // daily limit.
  const thief = await server.signIn(publisher, { minutesAgo: 780 });
  async function addSlots(additionalSlots: number, ask = thief.ask) {
    // Read anew for each call, since an adjustment that went through may have changed it.
    const { version: expectedVersion } = await shown();
    const body = { additionalSlots, expectedVersion, idempotencyKey: `${additionalSlots}` };
    return (await ask("POST", `/publisher/tasks/${id}/adjust`, body)).json().error;
  }
  const order = { productId: "membership-monthly", paymentMethod: "wallet", idempotencyKey: "join" };
  const buy = async (ask = thief.ask) => (await ask("POST", "/product-orders", order)).json().error;
  const asksFor = (operation: string) =>
    expect.objectContaining({ code: "SIGN_IN_AGAIN", details: { operation } });
  // 46.00, then 59.00 or 57.50
  expect([await addSlots(20), await buy(), await addSlots(25)]).toEqual([
    undefined,
    asksFor("购买商品，从悬赏钱包支付 59.00 元"),
    asksFor("为任务追加费用，从悬赏钱包支付 57.50 元"),
  ]);
  const owner = await prove(thief);
  // The same keys as in the refused requests now go through, and the day reaches 46.00 + 59.00 +
  // 57.50 = 162.50, well beyond the limit.
  expect([await buy(owner), await addSlots(25, owner)]).toEqual([undefined, undefined]);
});

/**
 * Orders of 40.00: four that wait for their publisher, one that he has rejected twice, and one whose worker has appealed.
 * Its last rejection counts.
 */
async function unpaidOrders() {
  const { id, publisher, order, shown } = await newListing(server, { unitReward: "40.00" }, 1000_00);
  const waiting: ServerApplication[] = [];
  for (let made = 0; made < 4; made++) waiting.push(await (await order("submit")).own());
  // Submitted three times and rejected twice, so it waits at revision 3, which rejectLast has to
  // name. One more rejection is the third.
  const rejectedTwice = await (await order("submit", "reject", "submit", "reject", "submit")).own();
  const rejected = await order("submit", "reject", "submit", "reject", "submit", "reject");
  const { dispute } = (await rejected.appeal()).json();
  await server.db.update(users).set({ passwordHash }).where(eq(users.id, publisher.id));
  // Gives the error, or undefined on success. The key is new for each call, so repeating a deed is
  // a new request and not a replay of the stored reply.
  const post = async (ask: TestUser["ask"], path: string, body: object) =>
    (await ask("POST", path, { idempotencyKey: randomUUID(), ...body })).json().error;
  return {
    publisher,
    approve: (ask: TestUser["ask"], n: number) =>
      post(ask, `/publisher/applications/${waiting[n]?.id}/review`, {
        decision: "approve",
        expectedRevision: 1,
      }),
    rejectLast: (ask: TestUser["ask"]) =>
      post(ask, `/publisher/applications/${rejectedTwice.id}/review`, {
        decision: "reject",
        reason: "截图不完整",
        evidence: [jpegAddress],
        expectedRevision: 3,
      }),
    // Also works when one of the four was approved before: the reply then still has no error of
    // its own.
    approveAll: (ask: TestUser["ask"]) =>
      post(ask, "/publisher/applications/batch-review", {
        items: waiting.map(({ id }) => ({ id, expectedRevision: 1 })),
      }),
    giveIn: (ask: TestUser["ask"]) =>
      post(ask, `/order-disputes/${dispute.id}/actions`, { action: "publisher_approve" }),
    /** From then on the clock approves within minutes whoever signs up. */
    hurry: async (ask: TestUser["ask"]) =>
      post(ask, `/publisher/tasks/${id}/boosts`, {
        type: "expedite",
        quickReviewLimitMinutes: 5,
        expectedVersion: (await shown()).version,
      }),
  };
}

test("an old session pays workers at most 100.00 a day, until it has the password", async () => {
  setClock(addHours(startOfChinaDay(clock.now()), 36));
  const { publisher, approve, rejectLast, approveAll, giveIn, hurry } = await unpaidOrders();
  const thief = await server.signIn(publisher, { minutesAgo: 780 });
  const asksFor = (operation: string) =>
    expect.objectContaining({ code: "SIGN_IN_AGAIN", details: { operation } });
  // One question for all of them, and before the first is paid.
  expect(await approveAll(thief.ask)).toEqual(asksFor("审核通过 4 笔订单，支付赏金 160.00 元"));
  // The third rejection made while setting up already counts 40.00, and this approval brings the
  // day to 80.00. Asking again for the same order adds nothing. Any further 40.00 would make
  // 120.00.
  expect([await approve(thief.ask, 0), await approve(thief.ask, 0)]).toEqual([undefined, undefined]);
  const one = asksFor("审核通过 1 笔订单，支付赏金 40.00 元");
  expect([await approve(thief.ask, 1), await giveIn(thief.ask)]).toEqual([one, one]);
  // An accomplice would appeal, and be paid for the publisher's silence.
  expect(await rejectLast(thief.ask)).toEqual(
    asksFor("第三次驳回订单；对方申诉后如你未按时答辩，将支付赏金 40.00 元"),
  );
  // The question names no sum, because the orders that the clock would approve may not exist yet.
  expect(await hurry(thief.ask)).toEqual(asksFor("开启快审，到时未审核的订单自动通过并付款"));
  const owner = await prove(thief);
  for (const deed of [rejectLast, giveIn, approveAll, hurry]) expect(await deed(owner)).toBeUndefined();
});

test("a password that was set by SMS names no payee for a day, and spends no more than an old session", async () => {
  setClock(addHours(startOfChinaDay(clock.now()), 36));
  const { publisher, approve, rejectLast, approveAll, giveIn, hurry } = await unpaidOrders();
  const holdUntil = (phoneHeldUntil: Date) =>
    server.db.update(users).set({ phoneHeldUntil }).where(eq(users.id, publisher.id));
  const { ask } = publisher;
  const order = { productId: "membership-yearly", paymentMethod: "wallet", idempotencyKey: "join" };
  // Functions and not results, because each deed is tried twice: during the hold, when it must
  // change nothing, and after it.
  const beyond = [
    () => codeOf(ask("POST", "/auth/wechat/official-account/bind/start", {})),
    () => codeOf(ask("PUT", "/profile/bindings/alipay", { account: `${randomUUID()}@example.com` })),
    () => codeOf(ask("POST", "/product-orders", order)),
    async () => (await approveAll(ask))?.code,
    async () => (await giveIn(ask))?.code,
    async () => (await hurry(ask))?.code,
  ];
  await holdUntil(addHours(clock.now(), 24));
  // A small payment stays possible during the hold: with the 40.00 of the earlier rejection it
  // makes 80.00. Giving in to the appeal would add another 40.00, so it is among the refused.
  expect(await approve(ask, 0)).toBeUndefined();
  for (const [n, deed] of beyond.entries()) expect([n, await deed()]).toEqual([n, "PHONE_HELD"]);
  // Junk can still be refused: nobody is paid for his silence about it.
  expect(await rejectLast(ask)).toBeUndefined();
  // A hold that ends at this very moment is over: no hours remain, and zero no longer refuses.
  await holdUntil(clock.now());
  for (const [n, deed] of beyond.entries()) expect([n, await deed()]).toEqual([n, undefined]);
});

test("an administrator's session reads for a month, and writes for twelve hours", async () => {
  // 726 minutes are six more than twelve hours and 714 are six fewer, so the two sessions of one
  // administrator lie on either side of the limit.
  const old = await server.signIn(await server.newUser({ role: "admin" }), { minutesAgo: 726 });
  const fresh = await server.signIn(old, { minutesAgo: 714 });
  // Goes through the server's own list of routes, so an administrator's route need not be named
  // here to be checked.
  for (const { method, url } of await allRoutes()) {
    if (!url.startsWith("/admin/")) continue;
    const ask = (user: TestUser) => codeOf(user.ask(method as "GET", url, method === "GET" ? undefined : {}));
    // Only this one code is compared. The addresses and empty bodies may well be refused for other
    // reasons, which do not matter here.
    expect([method, url, (await ask(old)) === "SIGN_IN_AGAIN"]).toEqual([method, url, method !== "GET"]);
    expect([method, url, await ask(fresh)]).not.toContain("SIGN_IN_AGAIN");
  }
});

test("only the right password proves anything, and guesses count as at the sign-in", async () => {
  const phone = newPhone();
  const { token } = await server.newUser({ phone, passwordHash });
  const ask = asking({ Authorization: `Bearer ${token}` });
  const guess = () => ask("POST", "/auth/password/prove", { ...typed, password: "guess" });
  expect((await guess()).json()).toEqual({ error: expect.objectContaining({ code: "PASSWORD_INCORRECT" }) });
  // Starts at 1 because the guess above was the first; ten wrong ones in all. After them even the
  // right password is turned away, here and at the sign-in.
  for (let guesses = 1; guesses < 10; guesses++) await guess();
  expect(await codeOf(ask("POST", "/auth/password/prove", typed))).toBe("RATE_LIMITED");
  expect(await codeOf(server.ask("POST", "/auth/login", { phone, password }))).toBe("RATE_LIMITED");
});

test("guesses with a copy of all that a device has stored do not keep its owner from ending that session", async () => {
  const phone = newPhone();
  await server.newUser({ phone, passwordHash });
  const { token, passwordProof } = (await server.ask("POST", "/auth/login", { phone, password })).json();
  const copied = { Authorization: `Bearer ${token}`, "X-Device-Id": "test-device-0123456789" };
  // Thirteen hours make the owner's proof too old to permit anything by itself.
  advanceClock(13 * 3_600_000);
  for (let guesses = 0; guesses < 20; guesses++) {
    await asking(copied)("POST", "/auth/password/prove", { ...typed, password: "guess" });
  }
  const owner = asking({ ...copied, "X-Password-Proof": passwordProof });
  // The thief has used up his own guesses only. The owner's old proof no longer lets him sign
  // others out, but still sets him apart from the thief, so he may type the password and go on.
  expect([
    await codeOf(asking(copied)("POST", "/auth/password/prove", typed)),
    await codeOf(owner("POST", "/auth/sessions/revoke-others")),
    await codeOf(owner("POST", "/auth/password/prove", typed)),
  ]).toEqual(["RATE_LIMITED", "SIGN_IN_AGAIN", undefined]);
});
