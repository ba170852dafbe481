/*
 * Drives one test server over HTTP through changes of a profile, real-name checks and payout
 * bindings, and compares the replies with what the server then shows and stores. The tests share
 * the server, its database and one administrator, so nearly all of them make users of their own.
 * An Alipay account waits as a binding until the administrator decides on it, whereas a WeChat
 * account is bound when somebody agrees on the callback page. Some tests write to tables directly
 * to reach a state, such as a disabled user, and several send requests at the same moment to check
 * that the outcome does not depend on their order.
 */
import { setTimeout } from "node:timers/promises";
import { and, eq } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import type { MessageType } from "../../contract/notifications";
import { audit, idempotency, notices, payoutBindings, users } from "../database/schema";
import * as wechat from "../outside/wechat";
import { findUser } from "../records/users";
import { bindAlipay, review as decide, newAlipay, newIdNumber, verify } from "../testing/identity";
import { bytesOf, jpegAddress } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

/**
 * The spy is set before the server opens, so that its output is on record from the start. The last
 * test searches these calls for secrets; the lines are still printed, as no implementation is
 * replaced.
 */
const log = vi.spyOn(console, "log");
const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });

type Reply = Awaited<ReturnType<TestUser["ask"]>>;
/**
 * Gives undefined for a reply without an error, so an expected code of undefined means that the
 * request was accepted. It parses JSON, so it does not suit the HTML pages of the WeChat callback.
 */
const codeOf = (reply: Reply) => reply.json().error?.code;

const profileOf = async (user: TestUser) => (await user.ask("GET", "/profile")).json().profile;
const bindingsOf = async (user: TestUser) => (await user.ask("GET", "/profile/bindings")).json().items;
/**
 * Reads the table itself and sets no order, so callers should compare the number of notices or
 * expect a single one.
 */
const toldOf = ({ id }: TestUser, type: MessageType) =>
  server.db.query.notices.findMany({ where: and(eq(notices.userId, id), eq(notices.type, type)) });
/**
 * The check inside makes a failed preparation show up here, and not later as a puzzling
 * REAL_NAME_REQUIRED. An alipayAccount in the values also leaves a binding that waits for review.
 */
async function verifiedUser(values: object = {}) {
  const user = await server.newUser();
  expect((await verify(user, values)).json().verification.status).toBe("verified");
  return user;
}

const review = (...about: [path: string, decision: "approve" | "reject"]) => decide(administrator, ...about);

// Spaces at the ends do not count towards a nickname's length: twelve characters between spaces
// pass, thirteen are refused. The first avatar calls itself a JPEG but holds SVG text, so the
// declared type alone must not be enough.
test.each([
  { displayName: "晓", code: "NICKNAME_INVALID" },
  { displayName: "  一二三四五六七八九十甲乙丙 ", code: "NICKNAME_INVALID" },
  { displayName: "榕帆客服", code: "NICKNAME_INVALID" },
  { displayName: "找我1380013", code: "NICKNAME_INVALID" },
  { displayName: " 一二三四五六七八九十甲乙 ", code: undefined },
  { avatarUrl: `data:image/jpeg;base64,${btoa("<svg onload=alert(1)>")}`, code: "AVATAR_INVALID" },
  { avatarUrl: "https://example.com/a.jpg", code: "AVATAR_INVALID" },
  { avatarUrl: jpegAddress, code: undefined },
])("a profile change answers $code: $displayName$avatarUrl", async ({ code, ...change }) => {
  const user = await server.newUser();
  expect(codeOf(await user.ask("PATCH", "/profile", change))).toBe(code);
});

// The name picks the outcome of the check. A key that a row leaves out is expected as undefined:
// the pending row thus also asserts that there is neither a binding nor an identity notice yet.
test.each([
  { name: "张小明", status: "verified", masked: "张**", alipay: "pending", news: "success" },
  { name: "张不符", status: "rejected", masked: "", news: "warning" },
  { name: "张故障", status: "failed", masked: "", news: "warning" },
  { name: "张待审", status: "pending", masked: "" },
])("a real name that is $status", async ({ name, status, masked, alipay, news }) => {
  const user = await server.newUser();
  const reply = await verify(user, { name, alipayAccount: newAlipay() });
  expect(reply.json().verification.status).toBe(status);
  expect(await profileOf(user)).toMatchObject({ realNameStatus: status, realNameMasked: masked });
  expect((await bindingsOf(user))[0]?.status).toBe(alipay);
  expect((await toldOf(user, "identity"))[0]?.severity).toBe(news);
});

test.each([
  {
    way: "a real name",
    newUser: () => server.newUser(),
    ask: (user: TestUser, alipayAccount: string) => verify(user, { alipayAccount }),
  },
  { way: "a binding", newUser: verifiedUser, ask: bindAlipay },
])("$way tells ten times a day whether an Alipay account is a user's", async ({ newUser, ask }) => {
  const alipayAccount = newAlipay();
  // The account first goes to another user and is approved there, so that every later try meets an
  // account in use.
  const [{ id }] = await bindingsOf(await verifiedUser({ alipayAccount }));
  await review(`bindings/${id}`, "approve");
  const user = await newUser();
  const codes = [];
  // The tries run one after another to keep the codes in order: ten answers that give the account
  // away, then the eleventh is refused without telling.
  for (let tries = 0; tries < 11; tries++) codes.push(codeOf(await ask(user, alipayAccount)));
  expect(codes).toEqual([...Array(10).fill("ALIPAY_ACCOUNT_IN_USE"), "RATE_LIMITED"]);
});

test("a payout account needs a real name, which is verified once", async () => {
  const user = await server.newUser();
  expect(codeOf(await bindAlipay(user, newAlipay()))).toBe("REAL_NAME_REQUIRED");
  await verify(user);
  // The third argument is a new request key, so this counts as a second request and not as a
  // repeat of the first.
  expect(codeOf(await verify(user, {}, "again"))).toBe("REAL_NAME_VERIFIED");
});

test("an administrator decides a waiting real name once, with every effect", async () => {
  const user = await server.newUser();
  const idNumber = newIdNumber();
  const waiting = { name: "张待审", idNumber, alipayAccount: newAlipay() };
  const { id } = (await verify(user, waiting)).json().verification;
  // Two users may wait with the same ID number at once; the conflict arises only when the second
  // one is to be approved.
  const rival = (await verify(await server.newUser(), { name: "张待审", idNumber })).json().verification.id;
  // Every press of the button makes a new key.
  expect((await verify(user, {}, "pressed-again")).json().verification).toEqual({ id, status: "pending" });
  // Other tests leave waiting checks in the same queue, so the entry is looked up by its id and
  // not by its position.
  const queue = await administrator.ask("GET", "/admin/identity-verifications?status=pending&limit=200");
  expect(queue.json().items.find((item: { id: string }) => item.id === id)).toMatchObject({
    user: { realNameMasked: "张**" },
    idNumberMasked: `110****${idNumber.slice(-4)}`,
    providerMessage: expect.stringContaining("人工审核"),
  });

  const path = `identity-verifications/${id}`;
  expect((await review(path, "approve")).json()).toEqual({ replayed: false });
  // Repeating a decision is harmless and reported as a replay, while the opposite decision is a
  // conflict and leaves the name verified.
  expect((await review(path, "approve")).json()).toEqual({ replayed: true });
  expect(codeOf(await review(path, "reject"))).toBe("STATE_CONFLICT");
  expect((await profileOf(user)).realNameStatus).toBe("verified");
  // Approving the name creates the binding for the account sent with it, but does not approve that
  // binding: it needs a second decision.
  expect(await bindingsOf(user)).toMatchObject([{ type: "alipay", status: "pending" }]);
  expect(codeOf(await user.ask("GET", "/admin/bindings"))).toBe("FORBIDDEN");

  // Another user's check of the same identity was still waiting: it can only be rejected now.
  const late = `identity-verifications/${rival}`;
  expect(codeOf(await review(late, "approve"))).toBe("STATE_CONFLICT");
  // Rejecting must stay possible, or the rival's check could not be settled at all.
  expect((await review(late, "reject")).statusCode).toBe(200);
});

test("a new Alipay account waits for its own review", async () => {
  const user = await verifiedUser();
  const first = (await bindAlipay(user, "13800001111")).json().binding;
  expect(first).toMatchObject({ status: "pending", accountMasked: "138****1111" });
  await review(`bindings/${first.id}`, "approve");
  // Entering the approved account again returns the same binding with the same id, still verified,
  // instead of sending it back to review.
  expect((await bindAlipay(user, "13800001111")).json().binding).toEqual({ ...first, status: "verified" });

  const next = (await bindAlipay(user, "13800002222")).json().binding;
  // The administrator decides on the account that he saw, which no longer exists, and not on the one in its place.
  expect(codeOf(await review(`bindings/${first.id}`, "reject"))).toBe("NOT_FOUND");
  await review(`bindings/${next.id}`, "reject");
  expect(await bindingsOf(user)).toMatchObject([{ status: "rejected" }]);
  // A rejected account is not reserved for the user who entered it: somebody else may bind it
  // afterwards.
  expect((await bindAlipay(await verifiedUser(), "13800002222")).statusCode).toBe(200);
});

const WECHAT = "/auth/wechat/official-account";

/**
 * Starts a binding and returns what can be done with its link. The callbacks go through server.ask
 * and not user.ask, so the state in the address is what ties them to the request. The nickname is
 * sent as the code, and the test channel treats the same nickname as the same WeChat account. A
 * GET with a code shows the page, a POST agrees, and a GET without a code declines.
 */
async function startWechat(user: TestUser) {
  const { bindingRequest, authorizationUrl } = (await user.ask("POST", `${WECHAT}/bind/start`, {})).json();
  const state = new URL(authorizationUrl).searchParams.get("state");
  const comeBack = (method: "GET" | "POST") => (nickname: string) =>
    server.ask(method, `${WECHAT}/callback?state=${state}&code=${encodeURIComponent(nickname)}`);
  return {
    id: bindingRequest.id,
    state,
    comeBack: comeBack("GET"),
    agree: comeBack("POST"),
    decline: () => server.ask("GET", `${WECHAT}/callback?state=${state}`),
    status: async (asker = user) =>
      (await asker.ask("GET", `${WECHAT}/bind/${bindingRequest.id}`)).json().bindingRequest.status,
  };
}

test("a WeChat account is bound by whoever agrees, and to one user only", async () => {
  const [user, other] = [await server.newUser(), await server.newUser()];
  const older = await startWechat(user);
  const request = await startWechat(user);
  // A newer request ends the older one. Another user who asks about the pending request also reads
  // "expired", so he cannot tell that it is still open.
  expect([await older.status(), await request.status(), await request.status(other)]).toEqual([
    "expired",
    "pending",
    "expired",
  ]);
  await older.agree("别人");
  expect(await bindingsOf(user)).toEqual([]);
  const askWechat = vi.spyOn(wechat, "wechatChannel");
  // With its last four characters replaced the state must be refused before the code is passed on,
  // so the WeChat channel is not even requested.
  await server.ask("POST", `${WECHAT}/callback?state=${request.state?.slice(0, -4)}0000&code=me`);
  expect(askWechat).not.toHaveBeenCalled();

  // A link may come from anybody: first the page says whose account it is.
  const { phone } = await findUser(server.db, user.id);
  // The flag s lets the dots run across line breaks. The page has to show the user number, the
  // masked phone number and the way out for somebody whose account it is not, in this order.
  expect((await request.comeBack("晓风")).body).toMatch(
    new RegExp(`${user.publicId}.*139\\*{4}${phone?.slice(-4)}.*不是我的账号`, "s"),
  );
  // Opening the page must change nothing: the request is still pending and no account is bound
  // until the POST.
  expect([await request.status(), await bindingsOf(user)]).toEqual(["pending", []]);
  expect((await request.agree("晓风")).headers["content-type"]).toContain("text/html");
  expect(await request.status()).toBe("completed");
  const [binding] = await bindingsOf(user);
  expect(binding).toMatchObject({ status: "verified", nickname: "晓风", payoutEligible: false });

  const taken = await startWechat(other);
  await taken.agree("晓风");
  const declined = await startWechat(user);
  await declined.decline();
  expect([await taken.status(), await declined.status()]).toEqual(["failed", "failed"]);
  // Neither the attempt on a taken account nor the declined one touches what was there: the first
  // user's binding is equal to the one read before.
  expect([await bindingsOf(user), await bindingsOf(other)]).toEqual([[binding], []]);

  // A payment to the old account has proved its name, but says nothing about the new account.
  await server.db.update(payoutBindings).set({ nameChecked: true }).where(eq(payoutBindings.id, binding.id));
  // nameChecked is what the API shows as externalRealNameStatus. Agreeing with the same account
  // keeps the row and this proof; only the different account after it resets the status.
  await (await startWechat(user)).agree("晓风");
  expect(await bindingsOf(user)).toMatchObject([{ id: binding.id, externalRealNameStatus: "verified" }]);
  await (await startWechat(user)).agree("晓风二号");
  expect(await bindingsOf(user)).toMatchObject([{ externalRealNameStatus: "unverified" }]);

  // Whoever is shut out loses it to the next who agrees, and to him alone.
  await server.db.update(users).set({ status: "disabled" }).where(eq(users.id, user.id));
  const next = await Promise.all([other, await server.newUser()].map(startWechat));
  await Promise.all(next.map(({ agree }) => agree("晓风二号")));
  // Either of the two may win the race, so the statuses are sorted before comparing: exactly one
  // request completes.
  expect((await Promise.all(next.map(({ status }) => status()))).sort()).toEqual(["completed", "failed"]);
});

test("nothing that a stranger adds to a link runs in the pages on the way to a provider", async () => {
  const user = await server.newUser();
  const { state } = await startWechat(user);
  const [script, link] = ["<script>steal()</script>", `${WECHAT}/callback?state=${state}`];
  const { payment } = (
    await user.ask("POST", "/wallet/topups", { amount: "10", idempotencyKey: "1" })
  ).json();
  // The second address carries the script inside its state. The others are here for their header,
  // which has to be present on every page of the way.
  for (const path of [
    `${link}&code=1`,
    `${link}${encodeURIComponent(`">${script}`)}&code=1`,
    `${WECHAT}/consent?state=${state}`,
    `/payments/${payment.id}/return`,
  ]) {
    const { headers, body } = await server.ask("GET", path);
    expect(body).not.toContain(script);
    // The pattern admits a single hash as script source and nothing beside it, so an inline script
    // with other contents would not run even if it got into the page.
    expect(headers["content-security-policy"]).toMatch(/^default-src 'none'; script-src 'sha256-[^' ]+';/);
  }
});

test("of two taps on 确认绑定 the second waits for the first, as WeChat takes a code once", async () => {
  const user = await server.newUser();
  const request = await startWechat(user);
  const codes = new Set<string>();
  // The spy reaches the server's calls only as long as wechatChannel returns the same object for
  // the same settings.
  const asked = vi.spyOn(wechat.wechatChannel(server.settings), "account");
  asked.mockImplementation(async (code) => {
    if (codes.has(code)) throw new Error("code been used");
    // The code is marked as used before the pause, so a second call within these 50 milliseconds
    // would throw. Both pages can report success only if the second tap waits for the result of
    // the first.
    codes.add(code);
    await setTimeout(50);
    return { openId: code, nickname: code, picture: bytesOf("image/png") };
  });
  const pages = await Promise.all([request.agree("晓月"), request.agree("晓月")]);
  // Later tests rely on the channel's own answers, so the replacement must not outlive this one.
  asked.mockRestore();
  for (const { body } of pages) expect(body).toContain("微信绑定成功");
  expect(await request.status()).toBe("completed");
  expect(await bindingsOf(user)).toMatchObject([{ avatarUrl: expect.stringContaining("/pictures/") }]);
});

test("the owner hears of every new payout account; the same again is neither news nor asks for the password", async () => {
  const user = await verifiedUser();
  const account = newAlipay();
  await bindAlipay(user, account);
  // Sixteen minutes is just past the quarter of an hour for which a sign-in counts as recent.
  const old = await server.signIn(user, { minutesAgo: 16 });
  expect(codeOf(await bindAlipay(old, account))).toBeUndefined();
  await (await startWechat(user)).agree("thief.example");
  await bindAlipay(user, newAlipay());
  await (await startWechat(user)).agree("本人");
  const told = await toldOf(user, "security");
  // Two Alipay accounts and two WeChat accounts make four notices; entering the first Alipay
  // account again from the old session has added none.
  expect(told).toHaveLength(4);
  await (await startWechat(user)).agree("本人");
  expect(await toldOf(user, "security")).toHaveLength(4);
  // They go out by SMS too, under the platform's name.
  expect(JSON.stringify(told)).not.toContain("thief");
});

test("a thief's WeChat link serves neither beside the owner's nor after his session has ended", async () => {
  const thief = await server.newUser();
  // Thief and owner are two sessions of one account, so both links below would bind to the same
  // user.
  const owner = await server.signIn(thief);
  // The two starts race, so several rounds give either session a chance to come last. Whatever the
  // order, one link stays open.
  for (const _round of [1, 2, 3]) {
    const links = await Promise.all([thief, owner].map(startWechat));
    expect((await Promise.all(links.map(({ status }) => status()))).sort()).toEqual(["expired", "pending"]);
  }
  const kept = await startWechat(thief);
  await owner.ask("POST", "/auth/sessions/revoke-others", {});
  await kept.agree("小偷");
  expect(await bindingsOf(owner)).toEqual([]);

  const again = await server.signIn(thief);
  // Some of the six starts may be refused because the session ends among them; startWechat then
  // throws for want of an address. allSettled keeps those failures from ending the test, and the
  // links that were issued are tried below.
  const opening = Promise.allSettled(Array.from({ length: 6 }, () => startWechat(again)));
  await owner.ask("POST", "/auth/sessions/revoke-others", {});
  for (const link of await opening) if (link.status === "fulfilled") await link.value.agree("小偷");
  expect(await bindingsOf(owner)).toEqual([]);
});

test("a request whose body is held back until its session has ended changes nothing", async () => {
  const thief = await verifiedUser();
  const owner = await server.signIn(thief);
  const before = await bindingsOf(owner);
  // The request begins while the session is valid, and its body follows only when change is
  // called. A session checked just at the beginning would let the new account through.
  const change = await server.holdBack(thief, "PUT", "/profile/bindings/alipay", { account: newAlipay() });
  await owner.ask("POST", "/auth/sessions/revoke-others", {});
  expect([codeOf(await change()), await bindingsOf(owner)]).toEqual(["UNAUTHORIZED", before]);
});

test("names, numbers and accounts leave the server only masked", async () => {
  const secrets = { name: "欧阳待审", idNumber: newIdNumber(), alipayAccount: "secret.person@example.com" };
  const user = await server.newUser();
  const asked = await verify(user, secrets);
  const { id } = asked.json().verification;
  const ask = (path: string) => administrator.ask("GET", `/admin/${path}?limit=200`);
  const replies = [
    asked,
    await ask("identity-verifications"),
    await review(`identity-verifications/${id}`, "approve"),
    await ask("bindings"),
    await user.ask("GET", "/profile"),
    await user.ask("GET", "/profile/bindings"),
  ];
  // These are whole tables and all recorded console output, so traces left by the earlier tests
  // are searched as well.
  const kept = [
    await server.db.select().from(audit),
    await server.db.select().from(notices),
    await server.db.select().from(idempotency),
    log.mock.calls,
  ];
  // Neither the raw bodies nor JSON.stringify escape Chinese characters here, so a name that
  // leaked would be found as it is written.
  const seen = replies.map(({ body }) => body).join() + JSON.stringify(kept);
  for (const secret of Object.values(secrets)) expect(seen).not.toContain(secret);
  // Nor does a browser keep them after the sign-out.
  for (const { headers } of replies) expect(headers["cache-control"]).toBe("no-store");
});
