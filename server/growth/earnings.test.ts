/*
 * Exercises invitation rewards from end to end: friends bind accounts, work, withdraw and buy
 * through the server's requests, and the tests compare what their inviters are credited. All tests
 * share one server and one clock that they push forward, so each starts with beginMonth. A user's
 * steps are awaited one by one because order decides the outcome: a purchase before eligibility
 * and the same purchase after it earn differently. Amounts are whole cents with an underscore
 * before the last two digits, so 53_10 is 5310 cents.
 */
import { randomBytes } from "node:crypto";
import { eq } from "drizzle-orm";
import { beforeEach, expect, test } from "vitest";
import { addHours } from "../../rules/deadlines";
import { withIdentity } from "../account/one-person";
import { advanceClock, clock } from "../base/clock";
import { users } from "../database/schema";
import { lockUser } from "../records/users";
import { growthOn } from "../testing/growth";
import { fund } from "../testing/money";
import { openTestServer, type TestUser } from "../testing/server";
import { payDueRewards } from "./payouts";

const server = await openTestServer();
const { post, newFriend, prove, doTask, withdraw, stateOf, creditsOf, dispose, ...more } =
  await growthOn(server);
// Vitest takes a function returned from this hook as a cleanup, so void drops whatever beginMonth
// yields.
beforeEach(async () => void (await more.beginMonth()));

/**
 * Funds the bounty wallet first, so that paying from the wallet does not fail for lack of money. A
 * refusal would come back as its message instead of 200 and stop the test here.
 */
async function buy(user: TestUser, productId: string) {
  await fund(server, user, { bountyCents: 500_00 });
  expect(await post(user, "/product-orders", { productId, paymentMethod: "wallet" })).toBe(200);
}

/**
 * Three generations: what the friend does earns the inviter as first level and top as second.
 */
async function line() {
  const top = await newFriend();
  const inviter = await newFriend(top);
  return { top, inviter, friend: await newFriend(inviter) };
}

test("both levels earn to the cent: commission from eligibility on, what comes once as soon as it is there", async () => {
  const { top, inviter, friend } = await line();
  await more.bindAccount(friend, "alipay");
  await doTask(friend, 10_00);
  await withdraw(friend);
  // Leaves no trace: earnByPurchase stores a refresh pack reward only if eligibleFrom is set. The
  // membership below is stored at once, but without availableAt, so it waits.
  await buy(friend, "refresh-10");
  await buy(friend, "membership-monthly");
  expect(await creditsOf(inviter)).toEqual([]);

  await more.bindAccount(friend, "wechat");
  // Binding the second account makes the friend eligible and releases what waited: 2_00 for the
  // first withdrawal, 53_10 for the membership. The 10_00 task and refresh-10 are not made up for.
  expect(await creditsOf(inviter)).toEqual([2_00, 53_10]);
  await doTask(friend, 3_33);
  await withdraw(friend);
  // Earns nothing, like the withdrawal before it: firstWithdrawalAt is already set, and the
  // monthly order counts as the earlier paid membership.
  await buy(friend, "membership-yearly");
  await buy(friend, "refresh-25");
  await buy(friend, "top-1");
  // Here the friend is the publisher. The first approval earns the bounty reward; at the second,
  // an earlier approved application is found.
  for (const _ of [1, 2]) await doTask(await newFriend(), 1_00, friend);
  // Three calls compete for the same due rewards. The exact lists below would show a reward that
  // was paid twice.
  await Promise.all([payDueRewards(server.db), payDueRewards(server.db), stateOf(inviter)]);
  // After the two released amounts come 26 for the 3_33 task, 1_00 for refresh-25 and 5_00 for the
  // first bounty.
  expect(await creditsOf(inviter)).toEqual([2_00, 53_10, 26, 1_00, 5_00]);
  // The second level gets 1_00 for the withdrawal and 13 for the task, together 1_13. Membership,
  // refresh pack and bounty name an amount for the first level only.
  expect(await creditsOf(top)).toEqual([1_00, 13]);
  expect((await stateOf(top)).stats).toMatchObject({
    level1Count: 1,
    todayLevel2Count: 1,
    todayRewardCents: 1_13,
  });
  // One day in milliseconds: today's figures fall to zero while the total stays.
  advanceClock(86_400_000);
  expect((await stateOf(top)).stats).toMatchObject({
    todayLevel2Count: 0,
    todayRewardCents: 0,
    rewardCents: 1_13,
  });
});

test("between yearly members the commissions take the fee and no more, the second level what is left", async () => {
  const { top, inviter, friend } = await line();
  const publisher = await newFriend();
  for (const user of [friend, publisher]) await buy(user, "membership-yearly");
  await prove(friend);
  await doTask(friend, 10_00, publisher);
  // 80 and 20 share out 1_00 of the 10_00 task. The 449_10 is the friend's own membership, which
  // waited until prove made him eligible; the publisher has no inviter to earn by his.
  expect([await creditsOf(inviter), await creditsOf(top)]).toEqual([[449_10, 80], [20]]);
});

test("who binds an inviter late brings nothing for his past, no packet, but his friends as the second level", async () => {
  const [inviter, veteran] = [await newFriend(), await newFriend()];
  const below = await newFriend(veteran);
  await prove(veteran);
  await doTask(veteran, 2_00);
  await withdraw(veteran);
  // The newcomer missions' last step is a task, after which only buttons are left.
  for (const _ of [1, 2, 3, 4, 5]) await doTask(veteran, 1_00);
  await buy(veteran, "membership-monthly");
  await doTask(below, 1_00, veteran);
  // Everything above happened without an inviter, yet it used up the firsts: earnByWithdrawal sets
  // firstWithdrawalAt before it looks for someone to reward. The repeated withdrawal, membership
  // and bounty below therefore earn nothing.
  expect(await post(veteran, "/invites/bind", { inviterPublicId: inviter.publicId })).toBe(200);
  const reason = async () =>
    (await inviter.ask("GET", "/invites/friends?level=1")).json().items[0].qualificationReasonCode;
  expect(await reason()).toBe("TASK_REWARD_NOT_ABOVE_MINIMUM");
  await withdraw(veteran);
  await buy(veteran, "membership-monthly");
  await doTask(below, 1_00, veteran);

  expect(await stateOf(inviter)).toMatchObject({
    stats: { rewardCents: 0 },
    loginRedPacket: { packets: [] },
  });
  const { items } = (await inviter.ask("GET", "/invites/friends?level=2")).json();
  // Exact equality on purpose: a second-level friend is listed without any qualification reason.
  expect(items).toEqual([
    { level: 2, publicId: below.publicId, displayName: expect.any(String), boundAt: expect.any(String) },
  ]);
  // A task after the binding settles the task condition, and the next obstacle appears: his first
  // withdrawal was before it.
  await doTask(veteran, 5_00);
  expect([await reason(), (await stateOf(inviter)).growth.completedLevel1Count]).toEqual([
    "FIRST_WITHDRAWAL_OUTSIDE_PERIOD",
    0,
  ]);
});

test("what a friend does while his relation waits for an appeal counts once it is accepted, be it months later", async () => {
  const [inviter, deviceId] = [await newFriend(), "a-second-hand-phone"];
  await newFriend(undefined, { deviceId });
  // An earlier account was registered on the same device, so this registration is a duplicate and
  // the relation waits for review.
  const friend = await newFriend(inviter, { deviceId });
  await prove(friend);
  await doTask(friend, 2_00);
  await withdraw(friend);
  const { riskCaseId } = (await stateOf(friend)).invitation;
  await post(friend, `/invites/risk-cases/${riskCaseId}/appeal`, { reason: "这台手机是家人转让给我的" });
  // Fifty days cross at least one month's end, so the count below cannot rest on everything
  // falling into a single month.
  await more.travel(addHours(clock.now(), 50 * 24));
  await more.decideDevice(friend, "approve");
  expect((await stateOf(inviter)).growth.completedLevel1Count).toBe(1);
});

test("a person who deletes the account and comes back, known only once verified, earns nobody anything twice", async () => {
  const inviter = await newFriend();
  const identityDigest = randomBytes(32);
  const first = await newFriend(inviter, { identityDigest });
  // The income is funded directly, so the withdrawal needs no task and the task condition stays
  // open.
  const live = async (friend: TestUser) => {
    await prove(friend);
    await fund(server, friend, { incomeCents: 1_00 });
    await withdraw(friend);
  };
  await buy(first, "membership-monthly");
  await live(first);
  await server.db.update(users).set({ status: "deleted" }).where(eq(users.id, first.id));

  const second = await newFriend(inviter);
  await buy(second, "membership-monthly");
  // The second account turns out to be the same person only after its membership reward was stored
  // under another person's key. When prove releases that reward, releaseEarnings puts the real
  // person into the key, finds it used by the first account and rejects the reward.
  await server.db.transaction(async (tx) => {
    const person = await withIdentity(tx, await lockUser(tx, second.id), identityDigest);
    await tx.update(users).set(person).where(eq(users.id, second.id));
  });
  await live(second);
  // One membership and one withdrawal for two accounts: earnByWithdrawal finds the paid withdrawal
  // of the deleted account and stops before setting firstWithdrawalAt. That is also why the task
  // below does not make the second account count.
  expect(await creditsOf(inviter)).toEqual([53_10, 2_00]);
  await doTask(second, 2_00);
  expect(await stateOf(inviter)).toMatchObject({
    loginRedPacket: { pendingCount: 1 },
    growth: { completedLevel1Count: 0 },
  });
});

test.each([
  { disposition: "suspend", credits: [14] },
  { disposition: "ban", credits: [] },
] as const)(
  "what is earned during a $disposition pays $credits after the restoration",
  async ({ disposition, credits }) => {
    const { inviter, friend } = await line();
    await prove(friend);
    await dispose(inviter, disposition);
    await doTask(friend, 2_00);
    await payDueRewards(server.db);
    // While the inviter is suspended or banned, the payout run must leave his wallet untouched;
    // the two cases differ only after the restoration.
    expect(await server.db.query.wallets.findMany()).toContainEqual(
      expect.objectContaining({ userId: inviter.id, incomeCents: 0 }),
    );
    await dispose(inviter, "restore");
    expect(await creditsOf(inviter)).toEqual(credits);
  },
);

test("what waits for a friend outlives a ban by mistake", async () => {
  const { inviter, friend } = await line();
  // Bought before the friend is eligible, so the reward has no availableAt. Such a reward survives
  // the ban and the payout run, unlike one earned by an eligible friend during a ban.
  await buy(friend, "membership-yearly");
  await dispose(inviter, "ban");
  await payDueRewards(server.db);
  await dispose(inviter, "restore");
  await prove(friend);
  expect(await creditsOf(inviter)).toEqual([449_10]);
});

test("a red packet whose friend is suspended is opened after his return", async () => {
  const inviter = await newFriend();
  const friend = await newFriend(inviter);
  await more.bindAccount(friend, "wechat");
  const packet = async () => (await stateOf(inviter)).loginRedPacket.packets[0];
  const open = async () => post(inviter, `/invites/login-red-packets/${(await packet())?.id}/reveal`);
  await dispose(friend, "suspend");
  // The refusal must not use up the packet: it is still pending, so the same one opens after the
  // restoration.
  expect([await open(), (await packet())?.status]).toEqual([expect.stringContaining("停用"), "pending"]);
  await dispose(friend, "restore");
  expect(await open()).toBe(200);
});

test("a red packet keeps its amount to itself, is opened once, lapses after a day and freezes with its friend", async () => {
  const inviter = await newFriend();
  const friends = [await newFriend(inviter), await newFriend(inviter)] as const;
  for (const friend of friends) await more.bindAccount(friend, "wechat");
  const [late, packet] = (await stateOf(inviter)).loginRedPacket.pendingPackets;
  expect(packet).not.toHaveProperty("rewardCents");
  const wish = { format: "json", idempotencyKey: "copy" };
  const { export: copy } = (await inviter.ask("POST", "/account/data-exports", wish)).json();
  const { rewards } = (await inviter.ask("GET", `/account/data-exports/${copy.id}`)).json().data.money;
  // The data export must not give away the amount of an unopened packet either.
  expect(rewards).toMatchObject([{ amountCents: null }, { amountCents: null }]);
  const open = async (id = "", idempotencyKey = "") =>
    (await inviter.ask("POST", `/invites/login-red-packets/${id}/reveal`, { idempotencyKey })).json();
  // Different idempotency keys make these two separate attempts, not a repeat of one request. One
  // is credited; the other is refused but still learns the amount.
  const replies = await Promise.all([open(packet?.id, "phone"), open(packet?.id, "tablet")]);
  const { rewardCents } = replies.find((reply) => reply.walletCredited).packet;
  expect(replies.find((reply) => reply.error).error.details.packet).toMatchObject({
    status: "claimed",
    rewardCents,
  });
  expect(await creditsOf(inviter)).toEqual([rewardCents]);

  advanceClock(86_400_000);
  expect((await open(late?.id, "late")).error.details.packet.status).toBe("expired");
  await dispose(friends[0], "ban");
  const { packets } = (await stateOf(inviter)).loginRedPacket;
  expect(packets.map(({ status }) => status)).toEqual(["frozen", "expired"]);
});

test("a friend qualifies test by test, stays so with another payout account, and not with a ban", async () => {
  const inviter = await newFriend();
  const [friend, accomplice] = [await newFriend(inviter), await newFriend()];
  await more.signInOn(friend, accomplice);
  await more.signInOn(accomplice, accomplice);
  // The steps build on each other, and each row states what holds after its step. A task of 78 is
  // not enough, nor is 5_00 published by the accomplice, but 79 is. The withdrawal comes before
  // it, so that task completes the last condition.
  const steps: [reason: string, count: number, step: () => Promise<unknown>][] = [
    ["ALIPAY_IDENTITY_NOT_VERIFIED", 0, () => more.bindAccount(friend, "wechat")],
    ["TASK_REWARD_NOT_ABOVE_MINIMUM", 0, () => more.bindAccount(friend, "alipay")],
    ["TASK_REWARD_NOT_ABOVE_MINIMUM", 0, () => doTask(friend, 78)],
    ["TASK_REWARD_NOT_ABOVE_MINIMUM", 0, () => doTask(friend, 5_00, accomplice)],
    ["TASK_REWARD_NOT_ABOVE_MINIMUM", 0, () => withdraw(friend)],
    ["QUALIFIED", 1, () => doTask(friend, 79)],
    ["QUALIFIED", 1, () => friend.ask("PUT", "/profile/bindings/alipay", { account: "13811113333" })],
    ["QUALIFIED", 1, () => more.bindAccount(friend, "alipay")],
    ["CONFIRMED_FRAUD", 0, () => dispose(friend, "ban")],
  ];
  for (const [reason, count, step] of steps) {
    await step();
    const { items } = (await inviter.ask("GET", "/invites/friends?level=1")).json();
    const { growth } = await stateOf(inviter);
    expect([items[0].qualificationReasonCode, growth.completedLevel1Count]).toEqual([reason, count]);
  }
});

test("friends come by the page and are found by a part of their number", async () => {
  const inviter = await newFriend();
  const friends = await Promise.all(Array.from({ length: 52 }, () => newFriend(inviter)));
  const read = async (query: string) =>
    (await inviter.ask("GET", `/invites/friends?level=1&${query}`)).json();
  const first = await read("");
  const second = await read(`before=${first.nextBefore}`);
  // Sorted, because the friends are created concurrently and their order is not fixed.
  const numbers = (people: { publicId: string }[]) => people.map(({ publicId }) => publicId).sort();
  expect([numbers([...first.items, ...second.items]), second.nextBefore]).toEqual([numbers(friends), null]);
  const wanted = friends[0]?.publicId.slice(1) ?? "";
  // The expectation is filtered from all friends, since another number may contain the same
  // digits.
  expect(numbers((await read(`search=${wanted}`)).items)).toEqual(
    numbers(friends).filter((number) => number.includes(wanted)),
  );
});

test("what happens while the programme is off earns nothing, also later", async () => {
  await more.changeProgramme({ enabled: false });
  const inviter = await newFriend();
  // The relation is made and counted, but earnOnce returns before it stores a reward. Nothing is
  // left waiting that switching the programme on again could pay.
  const friend = await more.qualifiedFriend(inviter);
  expect((await inviter.ask("POST", "/invites/reconcile")).json().error.code).toBe("INVITE_PROGRAM_DISABLED");
  expect(await post(inviter, "/invites/leader-applications")).toBe("邀请活动暂未开放");
  await more.changeProgramme({ enabled: true });
  await stateOf(friend);
  expect(await stateOf(inviter)).toMatchObject({
    stats: { level1Count: 1, rewardCents: 0 },
    loginRedPacket: { packets: [] },
  });
});
