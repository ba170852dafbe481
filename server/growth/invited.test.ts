/*
 * Tests through the HTTP routes how a user gets an inviter, how a shared device holds that up
 * until an appeal is decided, and from when the inviter earns. All tests share one server, one
 * database and one administrator, so each makes its own users, and cases left by earlier tests
 * stay in the lists. Helpers bind, appeal and decide by request, while `relationOf` reads the
 * outcome straight from the database.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { hashPassword } from "../account/passwords";
import { inviteRelations, rewards, users } from "../database/schema";
import { fund } from "../testing/money";
import { openTestServer, type TestUser } from "../testing/server";
import { updateEligibility } from "./eligibility";
import { readRelation } from "./relation";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });

/**
 * Gives the error message of a refusal or else the status of the relation, so that one comparison
 * covers both outcomes.
 */
const bind = async (user: TestUser, inviterPublicId: string) => {
  const reply = (await user.ask("POST", "/invites/bind", { inviterPublicId })).json();
  return reply.error?.message ?? reply.relationStatus;
};

test("a user is bound once, to somebody who is not their own friend", async () => {
  const [ann, bob, cid] = [await server.newUser(), await server.newUser(), await server.newUser()];
  const gone = await server.newUser({ status: "disabled" });
  expect(await bind(ann, ann.publicId)).toBe("不能绑定自己为邀请人");
  expect(await bind(ann, gone.publicId)).toBe("该用户号不存在或不可用");
  expect(await bind(bob, ann.publicId)).toBe("bound");
  expect(await bind(cid, bob.publicId)).toBe("bound");
  // Naming the same inviter again is no error; only a different one is refused, as the next line
  // shows.
  expect(await bind(cid, bob.publicId)).toBe("bound");
  expect(await bind(cid, ann.publicId)).toBe("邀请关系已建立，不能更改");
  // Cid was invited by Bob and Bob by Ann, so this would close a ring over two steps, not just
  // one.
  expect(await bind(ann, cid.publicId)).toBe("不能绑定自己邀请的好友为邀请人");
});

test("an old session names no inviter, who would earn by the user for life", async () => {
  const [user, inviter] = [await server.newUser(), await server.newUser()];
  const old = await server.signIn(user, { minutesAgo: 16 });
  expect(await bind(old, inviter.publicId)).toContain("登录密码");
  // The refusal must also leave nothing behind in the relation.
  expect((await relationOf(user)).relationStatus).toBe("unbound");
});

test("people who bind each other in a ring at the same moment never close it", async () => {
  const ring = await Promise.all([server.newUser(), server.newUser(), server.newUser()]);
  const next = (position: number) => ring[(position + 1) % ring.length]?.publicId as string;
  const outcomes = await Promise.all(ring.map((user, position) => bind(user, next(position))));
  // Two bindings make a chain of three people and the third would close it. Which one is refused
  // depends on the race, so only the number is checked.
  expect(outcomes.filter((outcome) => outcome === "bound")).toHaveLength(2);
});

test("numbers cannot be tried without end, also refused ones count", async () => {
  const user = await server.newUser();
  // All ten are refused, since users cannot name themselves. The eleventh names a valid inviter,
  // so only the used-up limit can explain its refusal.
  for (let i = 0; i < 10; i++) await bind(user, user.publicId);
  expect(await bind(user, administrator.publicId)).toBe("今日绑定次数已用完，请明天再试");
});

/**
 * The account created second is the one whose device counts as a duplicate. The random id keeps
 * the pairs of different tests from sharing a device.
 */
async function secondHandUser() {
  const deviceId = `device-${Math.random()}`;
  const earlier = await server.newUser({ deviceId });
  return { earlier, user: await server.newUser({ deviceId }) };
}

const relationOf = async (user: TestUser) => (await readRelation(server.db, user.id)).invitation;

async function appeal(user: TestUser, key: string) {
  const { riskCaseId } = await relationOf(user);
  const body = { reason: "这台手机是家人转让给我的", idempotencyKey: key };
  return user.ask("POST", `/invites/risk-cases/${riskCaseId}/appeal`, body);
}

/**
 * The status is checked here, so a test that decides twice also proves that the repetition is
 * accepted.
 */
async function decide(user: TestUser, decision: "approve" | "reject") {
  const { riskCaseId } = await relationOf(user);
  const path = `/admin/appeals/${riskCaseId}/review`;
  expect((await administrator.ask("POST", path, { decision, resolution: "已核实" })).statusCode).toBe(200);
}

test("on a second-hand device the inviter waits for an appeal", async () => {
  const [{ user, earlier }, inviter] = [await secondHandUser(), await server.newUser()];
  expect(await bind(user, inviter.publicId)).toBe("pending_review");
  expect(await bind(user, inviter.publicId)).toBe("pending_review");
  // Until the appeal is decided, the user is shown the official inviter and not the one they asked
  // for.
  expect(await relationOf(user)).toMatchObject({ displayInviterType: "official", appealAvailable: true });

  // Three rewards for the sums on the appeal card. The prize of 500 names the friend and the
  // commission of 70 waits for them, which gives 570 held. The other prize names no friend and
  // counts in neither sum. A first refusal would cost only the 500, because commissions go on
  // waiting while another appeal is possible.
  const held = { userId: inviter.id, amountCents: 500, status: "pending_review" } as const;
  const friends = [{ id: user.id, publicId: user.publicId }];
  await server.db.insert(rewards).values([
    { ...held, type: "leader_subsidy", key: "prize", detail: { friends } },
    { ...held, type: "leader_subsidy", key: "other-prize" },
    { ...held, type: "invite", key: "commission", friendId: user.id, amountCents: 70, status: "waiting" },
  ]);
  expect((await appeal(inviter, "x")).statusCode).toBe(404);
  expect((await appeal(user, "first")).statusCode).toBe(200);
  // A new key makes this a second appeal instead of a repetition of the first, and only one can be
  // pending.
  expect((await appeal(user, "second")).statusCode).toBe(409);
  expect(await relationOf(user)).toMatchObject({ appealAvailable: false, appealStatus: "pending" });
  const [waiting] = (await administrator.ask("GET", "/admin/appeals")).json().items;
  expect(waiting).toMatchObject({
    reason: `邀请设备申诉 · 用户${user.publicId}：这台手机是家人转让给我的`,
    device: {
      inviter: { publicId: inviter.publicId },
      others: [{ publicId: earlier.publicId }],
      heldCents: 570,
      lostCents: 500,
    },
  });

  await decide(user, "approve");
  await decide(user, "approve");
  expect(await relationOf(user)).toMatchObject({
    relationStatus: "bound",
    relationBindingSource: "appeal",
    inviterId: inviter.publicId,
    reasonCode: null,
    appealStatus: "resolved",
  });
});

test("a device on which the inviter signs in is a duplicate, for friends of before and after", async () => {
  const [phone, password, deviceId] = ["13612340000", "rongfan2026", "test-device-0123456789"];
  const inviter = await server.newUser({ phone, passwordHash: await hashPassword(password) });
  const before = await server.newUser({ deviceId });
  expect(await bind(before, inviter.publicId)).toBe("bound");
  // This sign-in puts the inviter on the friend's device. The request names no device, so
  // `deviceId` above has to be the one that the test server's requests carry.
  await server.ask("POST", "/auth/login", { phone, password });
  // The relation stays bound, but an appeal is already pending although the friend has sent none.
  expect(await relationOf(before)).toMatchObject({ relationStatus: "bound", appealStatus: "pending" });
  const told = (await inviter.ask("GET", "/notifications")).json().items;
  expect(told.map(({ body }: { body: string }) => body).join()).toContain(`好友${before.publicId}的注册设备`);
  // Earlier tests may have left cases in the list; the newest stands last.
  const waiting = (await administrator.read("/admin/appeals")).items.at(-1);
  expect(waiting.device.others).toMatchObject([{ publicId: inviter.publicId }]);
  await decide(before, "approve");

  // The inviter's own sign-in must be what makes this a duplicate device, so the earlier account is taken off it.
  await server.db.update(users).set({ deviceId: null }).where(eq(users.id, before.id));
  expect(await bind(await server.newUser({ deviceId }), inviter.publicId)).toBe("pending_review");
});

test("a card of an earlier appeal does not decide the next one, which nobody has read", async () => {
  const { user } = await secondHandUser();
  await bind(user, administrator.publicId);
  await appeal(user, "first");
  const { id, createdAt } = (await administrator.read("/admin/appeals")).items.at(-1);
  // `createdAt` says which appeal the administrator had on screen. The case keeps its id from one
  // appeal to the next, so the id alone could not tell them apart.
  const refuse = (seen: string, resolution: string) =>
    administrator.ask("POST", `/admin/appeals/${id}/review`, {
      decision: "reject",
      resolution,
      createdAt: seen,
    });
  expect((await refuse(createdAt, "证据不足")).statusCode).toBe(200);
  // The same decision from the same card, sent twice, is accepted as a repetition.
  expect((await refuse(createdAt, "证据不足")).statusCode).toBe(200);
  await appeal(user, "second");
  // The old card now meets a second appeal. It is told of the earlier refusal, and the new appeal
  // stays pending.
  expect((await refuse(createdAt, "维持原审核结果")).json().error.message).toMatch(/^已由.*驳回$/);
  expect(await relationOf(user)).toMatchObject({ appealStatus: "pending" });
  const next = (await administrator.read("/admin/appeals")).items.at(-1);
  expect((await refuse(next.createdAt, "维持原审核结果")).statusCode).toBe(200);
});

test("after the third refusal no appeal is left", async () => {
  const { user } = await secondHandUser();
  await bind(user, administrator.publicId);
  // What is left after each refusal: the first two allow another appeal, the third does not. Each
  // round needs a fresh key, or it would pass for a repetition of the one before.
  for (const appealAvailable of [true, true, false]) {
    expect((await appeal(user, `${Math.random()}`)).statusCode).toBe(200);
    await decide(user, "reject");
    expect(await relationOf(user)).toMatchObject({ appealAvailable, appealStatus: "closed" });
  }
  expect((await appeal(user, "fourth")).statusCode).toBe(409);
});

test("an inviter earns from the moment when name, WeChat and Alipay are all proved", async () => {
  // The device comes before the proofs in the order of obstacles, so without one the reason would
  // stay at the missing device.
  const user = await server.newUser({ deviceId: "a-device-of-its-own" });
  const eligibility = async () => (await readRelation(server.db, user.id)).commissionEligibility;
  expect((await eligibility()).reasonCode).toBe("INVITE_RELATION_REQUIRED");
  await bind(user, administrator.publicId);
  expect((await eligibility()).reasonCode).toBe("PLATFORM_IDENTITY_NOT_VERIFIED");

  const person = { name: "张小明", idNumber: "110101199001010017", alipayAccount: "13811112222" };
  await user.ask("POST", "/profile/real-name", { ...person, idempotencyKey: "1" });
  expect((await eligibility()).reasonCode).toBe("WECHAT_REAL_NAME_NOT_VERIFIED");
  const start = await user.ask("POST", "/auth/wechat/official-account/bind/start", {});
  const state = new URL(start.json().authorizationUrl).searchParams.get("state");
  await server.ask("POST", `/auth/wechat/official-account/callback?state=${state}&code=me`);
  // The income of 1,000 cents covers exactly the withdrawal of 10 yuan below. Marking it as paid
  // is what proves the name behind the WeChat account, and the reason moves on to Alipay.
  await fund(server, user, { incomeCents: 1_000 });
  const { items } = (await user.ask("GET", "/profile/bindings")).json();
  const { id: bindingId } = items.find(({ type }: { type: string }) => type === "wechat");
  const request = { walletType: "income", amount: "10", bindingId, idempotencyKey: "withdraw" };
  const { withdrawal } = (await user.ask("POST", "/wallet/withdrawals", request)).json();
  const paid = { decision: "mark_paid", providerReference: "W1" };
  await administrator.ask("POST", `/admin/withdrawals/${withdrawal.id}/review`, paid);
  expect((await eligibility()).reasonCode).toBe("ALIPAY_IDENTITY_NOT_VERIFIED");

  const [alipay] = (await administrator.ask("GET", "/admin/bindings?status=pending")).json().items;
  await administrator.ask("POST", `/admin/bindings/${alipay.id}/review`, {
    decision: "approve",
    idempotencyKey: "approve",
  });
  const eligible = await eligibility();
  expect(eligible).toMatchObject({ eligible: true, reasonCode: null });
  // Other changes leave the moment of eligibility as it is; a new Alipay account starts it anew.
  await server.db.transaction((tx) => updateEligibility(tx, user.id));
  // The second run finds `eligibleFrom` already set and keeps it, so the whole answer is the same
  // as before.
  expect(await eligibility()).toEqual(eligible);
  await user.ask("PUT", "/profile/bindings/alipay", { account: "13811113333" });
  expect((await eligibility()).eligible).toBe(false);
  const relation = await server.db.query.inviteRelations.findFirst({
    where: eq(inviteRelations.userId, user.id),
  });
  // Null, not merely hidden: once the new account is proved, eligibility counts from that later
  // moment, and the time between earns nothing.
  expect(relation?.eligibleFrom).toBeNull();
});
