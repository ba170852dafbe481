/*
 * Runs a server in production mode against a played `fetch`, for two services: the check of
 * identities, and the binding of a WeChat account for payouts. Answers are queued in the order in
 * which the server asks for them, one for each call, so a test also shows how far the server went
 * before it stopped. A binding goes from a start by the signed-in user, over a link with a
 * `state`, to a callback that finds the request by that `state`.
 */
import { randomBytes } from "node:crypto";
import { eq } from "drizzle-orm";
import { afterEach, expect, test, vi } from "vitest";
import { setClock } from "../base/clock";
import { challenges, payoutBindings, sessions } from "../database/schema";
import { newIdNumber, verify } from "../testing/identity";
import { bytesOf } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

// Production asks the real services, which are played here.
const server = await openTestServer({
  environment: {
    NODE_ENV: "production",
    PUBLIC_URL: "https://task.example",
    ENCRYPTION_KEY: randomBytes(32).toString("hex"),
    DIGEST_KEY: randomBytes(32).toString("hex"),
    ALIYUN_KEY_ID: "id",
    ALIYUN_KEY_SECRET: "secret",
    WECHAT_APP_ID: "wx1",
    WECHAT_APP_SECRET: "secret",
  },
});
const asked = vi.spyOn(globalThis, "fetch");
const told = vi.spyOn(console, "error").mockImplementation(() => {});
// Forgets the calls and the unused answers of a test, or the exact counts in the next one would be
// off.
afterEach(() => void asked.mockReset());

const answerWith = (...answers: unknown[]) => {
  for (const answer of answers) {
    // Pictures go out as raw bytes, everything else as JSON. Even the "<h1>" case is thus valid
    // JSON, but a mere string without any `Code`.
    const body = answer instanceof Buffer ? new Uint8Array(answer) : JSON.stringify(answer);
    asked.mockImplementationOnce(async () => new Response(body));
  }
};
const found = (BizCode: unknown, Code: unknown = "200") => ({ Code, ResultObject: { BizCode } });
const outcomeOf = (reply: Awaited<ReturnType<TestUser["ask"]>>) =>
  reply.json().verification?.status ?? reply.json().error.code;

test.each([
  [found("1"), "verified"],
  [found(1, 200), "verified"],
  [found("2"), "rejected"],
  [found("3"), "pending"],
  [found("4"), "failed"],
  [{ Code: "401" }, "rejected"],
  [{ Code: 402 }, "failed"],
  [{ Code: "1" }, "failed"],
  [{ Code: "SignatureDoesNotMatch", Message: "张小明" }, "failed"],
  ["<h1>502</h1>", "failed"],
  [{ Code: "410" }, "IDENTITY_UNAVAILABLE"],
  [{ Code: 411 }, "IDENTITY_UNAVAILABLE"],
  [{ Code: "412" }, "IDENTITY_UNAVAILABLE"],
  [{ Code: "Forbidden.NoPermission" }, "IDENTITY_UNAVAILABLE"],
])("the identity service's answer %j is %s", async (answer, outcome) => {
  answerWith(answer);
  const user = await server.newUser();
  expect(outcomeOf(await verify(user))).toBe(outcome);
  // "IDENTITY_UNAVAILABLE" is an error code and not a status: no verification comes of it, and the
  // user can start afresh.
  expect((await user.read("/profile")).profile.realNameStatus).toBe(
    outcome === "IDENTITY_UNAVAILABLE" ? "unverified" : outcome,
  );
  // One of the cases puts a name into the service's message, which must not reach the log.
  expect(JSON.stringify(told.mock.calls)).not.toContain("张小明");
});

test("a try counts whatever fails after the service was asked, but not where it is closed to us", async () => {
  const user = await server.newUser();
  // Eleven refusals by a closed service use up none of the ten tries, or the second loop would hit
  // its limit early.
  answerWith(...Array(11).fill({ Code: "412" }));
  for (let tries = 0; tries < 11; tries++) {
    expect(outcomeOf(await verify(user, {}, `closed-${tries}`))).toBe("IDENTITY_UNAVAILABLE");
  }
  // Ends the user's sessions in the middle of the call, so that the result cannot be written. Each
  // pass of the loop below therefore signs in anew.
  asked.mockImplementation(async () => {
    await server.db.update(sessions).set({ endedAt: new Date() }).where(eq(sessions.userId, user.id));
    return new Response(JSON.stringify(found("1")));
  });
  const outcomes = [];
  for (let tries = 0; tries < 11; tries++) {
    outcomes.push(outcomeOf(await verify(await server.signIn(user), {}, `lost-${tries}`)));
  }
  // The ten lost tries have counted although nothing was stored for them, so the eleventh is
  // refused without a call: 11 + 10 = 21.
  expect(outcomes).toEqual([...Array(10).fill("UNAUTHORIZED"), "RATE_LIMITED"]);
  expect(asked).toHaveBeenCalledTimes(21);
});

test("nobody is asked about a child, nor twice about a repeated request", async () => {
  setClock(new Date("2026-03-04T15:59:00Z")); // in China the last minute of the 4th
  const user = await server.newUser();
  // Born on 5 March 2008. At 15:59 UTC it is 23:59 on the 4th in China and he is 17; a minute
  // later it is his 18th birthday there, though not yet in UTC.
  const idNumber = `${newIdNumber().slice(0, 6)}200803051234`;
  const child = await verify(user, { idNumber }, "1");
  expect([child.statusCode, child.json().error.message]).toEqual([400, expect.stringContaining("18周岁")]);
  expect(asked).not.toHaveBeenCalled();

  setClock(new Date("2026-03-04T16:00:00Z"));
  answerWith(found("2"));
  expect(outcomeOf(await verify(user, { idNumber }, "2"))).toBe("rejected");
  // Repeats the request with its key, and is answered from what was stored, without a second call.
  expect(outcomeOf(await verify(user, { idNumber }, "2"))).toBe("rejected");
  expect(asked).toHaveBeenCalledTimes(1);
});

const WECHAT = "/auth/wechat/official-account";
const inWechat = { "user-agent": "Mozilla/5.0 MicroMessenger/8.0" };

/** Starts a binding, and gives the page that WeChat's browser shows for its link. */
async function openLink(user: TestUser) {
  const { authorizationUrl, bindingRequest } = (await user.ask("POST", `${WECHAT}/bind/start`, {})).json();
  const open = (headers = {}) => server.app.inject({ url: authorizationUrl, headers });
  const state = new URL(authorizationUrl).searchParams.get("state");
  // Sent by the server's own client and not by the user's, since the callback has to find the
  // binding by `state` alone.
  const confirm = () => server.ask("POST", `${WECHAT}/callback?state=${state}&code=c1`);
  const status = async () => (await user.read(`${WECHAT}/bind/${bindingRequest.id}`)).bindingRequest.status;
  return { open, state, confirm, status };
}

test("the link leads to WeChat by a page that says whose account it is", async () => {
  const user = await server.newUser();
  const { open, state } = await openLink(user);
  // The state stands unescaped in the links here, which letters and digits allow.
  expect(state).toMatch(/^[A-Za-z0-9]{1,128}$/);
  const { body } = await open(inWechat);
  // The "<" ends the id, so that a longer one beginning alike would not pass.
  expect(body).toContain(`ID：${user.publicId}<`);
  // In the page's HTML each "&" of the address is escaped, which is undone before comparing.
  expect(body.replaceAll("&amp;", "&")).toContain(
    `"https://open.weixin.qq.com/connect/oauth2/authorize?appid=wx1&redirect_uri=https%3A%2F%2Ftask.example%2Fapi%2Fv1%2Fauth%2Fwechat%2Fofficial-account%2Fcallback&response_type=code&scope=snsapi_userinfo&state=${state}#wechat_redirect"`,
  );
  // Without WeChat's user agent the page only asks to be opened there, and does not give the link
  // away.
  expect((await open()).body).toContain("请在微信中打开");
  expect((await open()).body).not.toContain("open.weixin.qq.com");
});

const token = { openid: "o1", access_token: "t" };
/**
 * The name has spaces around it and a zero character, which PostgreSQL cannot store in text. Both
 * must be gone from the stored nickname, while the emoji stays.
 */
const person = { openid: "o1", nickname: " 晓风\u0000🌿 ", headimgurl: "https://thirdwx.qlogo.cn/1" };

test.each([
  { answers: [token, person, bytesOf("image/png")], status: "completed", says: "微信绑定成功" },
  { answers: [token, person, Buffer.from("404")], status: "completed", says: "微信绑定成功" },
  { answers: [{ ...token, is_snapshotuser: 1 }], status: "failed", says: "使用完整服务" },
  { answers: [{ errcode: 40163, errmsg: "code been used" }], status: "failed", says: "重新发起" },
  { answers: [token, { errcode: -1 }], status: "failed", says: "重新发起" },
  { answers: [{}], status: "failed", says: "重新发起" },
])("a binding is $status where WeChat answers $answers", async ({ answers, status, says }) => {
  // The cases share one openid, so a binding left by the case before could stand in the way of the
  // next user's.
  await server.db.delete(payoutBindings);
  const user = await server.newUser();
  const link = await openLink(user);
  // Token, person and picture are asked for in this order. A failure in the first two ends the
  // binding, but something that is no picture does not, as the second case shows.
  answerWith(...answers);
  expect((await link.confirm()).body).toContain(says);
  expect(await link.status()).toBe(status);
  expect(
    (await user.read("/profile/bindings")).items.map(({ nickname }: { nickname: string }) => nickname),
  ).toEqual(status === "completed" ? ["晓风🌿"] : []);
  // A press more asks nobody.
  await link.confirm();
  // Exactly the queued answers were used: the server stops at the first failure, and the second
  // press adds no call.
  expect(asked).toHaveBeenCalledTimes(answers.length);
});

test("while one process waits for WeChat, a press that another gets asks nobody", async () => {
  const user = await server.newUser();
  const link = await openLink(user);
  // Leaves the request as another process would that has taken it and has no result yet: marked as
  // used, but neither completed nor failed.
  await server.db.update(challenges).set({ usedAt: new Date() }).where(eq(challenges.userId, user.id));
  expect((await link.confirm()).body).toContain("正在绑定微信");
  expect(asked).not.toHaveBeenCalled();
});

test("made-up codes make the server ask WeChat thirty times a minute, not as often as somebody likes", async () => {
  const user = await server.newUser();
  asked.mockImplementation(async () => Response.json({ errcode: 40029 }));
  // Each pass needs a new link, as one that has been pressed asks WeChat no more.
  for (let time = 0; time < 30; time++) await (await openLink(user)).confirm();
  // The 31st is refused at its start already, before there is a link to press, so the number of
  // calls stays at 30.
  expect((await user.ask("POST", `${WECHAT}/bind/start`, {})).statusCode).toBe(429);
  expect(asked).toHaveBeenCalledTimes(30);
});
