/*
 * These tests play whole reward months against a real test server: users do tasks or bring
 * friends, the clock is moved past the month's end, and the month is closed. What is then paid is
 * mostly read back through the API, as credits and statuses. The tests share one server and one
 * database, so each begins a month of its own and moves the clock forward from there. The main
 * themes are that the closing pays once, that it waits for writes still on their way, and that
 * reviews, suspensions and bans hold back or cancel a reward.
 */
import { eq, sql } from "drizzle-orm";
import { afterAll, expect, test } from "vitest";
import type { RewardBoard } from "../../contract/rewards";
import { addHours, addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { leaderApplications, users } from "../database/schema";
import { lockOrder } from "../tasks/locks";
import { approveAndPay } from "../tasks/order-endings";
import { growthOn } from "../testing/growth";
import { checkOwnersShare } from "../testing/owners-share";
import { openTestServer, type TestUser } from "../testing/server";
import { deviceAppeals } from "./device-appeals";
import { earnByNewcomer } from "./earnings";
import { closeMonths } from "./month-closing";
import { endClaimWindows } from "./payouts";
import { tidyRunningBoards } from "./rankings";

const server = await openTestServer();
afterAll(() => checkOwnersShare(server.db));
const { db } = server;
/**
 * The helper post gives 200 for a success and the refusal's message otherwise, so one expectation
 * can cover both outcomes.
 */
const { post, travel, beginMonth, newFriend, doTask, stateOf, creditsOf, dispose, ...more } =
  await growthOn(server);

async function boardsOf(
  user: TestUser,
  period: string,
): Promise<Record<RewardBoard["activityType"], RewardBoard>> {
  return (await user.ask("GET", `/leaderboards/rewards?period=${period}`)).json().boards;
}

// A login packet may hold more than some prizes.
await more.changeProgramme({ loginPacketMaximumCents: 60 });

/**
 * One minute after the end is the earliest moment that works, because closeMonths reads the clock
 * a minute late. Two closings run at once on purpose: only the one whose row goes into
 * closedMonths may make prizes, and the other must leave without paying.
 */
async function closeAfter(end: Date) {
  await travel(addMinutes(end, 1));
  await Promise.all([closeMonths(db), closeMonths(db)]);
}

/** In yuan, without commissions and the 2.00 for a first withdrawal. */
const prizesOf = async (user: TestUser) =>
  (await creditsOf(user)).filter((cents) => cents > 2_00).map((cents) => cents / 100);

test("boards rank what counts, the earlier first, and the closing pays their prizes once", async () => {
  const { month, end } = await beginMonth();
  const [first, gamer, short, cheat, gone] = (await Promise.all(
    ["🌱小芽🌿", "玩家", "差一点", "自己人", "停用"].map((displayName) =>
      newFriend(undefined, { displayName }),
    ),
  )) as [TestUser, TestUser, TestUser, TestUser, TestUser];
  // Unverified accounts get no rank: one person could have any number of them.
  const otherNumber = await newFriend(undefined, { identityStatus: "unverified" });
  // The metric is what the worker gets, nine tenths of the price here: 80_00 gives 72_00. That
  // would lead the board, yet the rank stays null for want of a verified name.
  await doTask(otherNumber, 80_00);
  expect((await boardsOf(otherNumber, month)).task).toMatchObject({
    items: [],
    mine: { rank: null, metric: 72_00, gap: 0, needsRealName: true },
  });
  await doTask(first, 50_00);
  await doTask(gamer, 20_00);
  // A game task counts on both boards: 20_00 and 30_00 together give 45_00 for tasks, and the
  // 30_00 alone gives 27_00 for games. The total equals that of the first user, who reached it
  // earlier and so stays ahead.
  await doTask(gamer, 30_00, undefined, { category: "游戏试玩" });
  // Nine tenths of 33_33 is rounded down to 29_99, one cent below the 30_00 that a rank takes.
  // Hence the gap of 1 further down.
  await doTask(short, 33_33);
  await doTask(gone, 90_00);
  // Both accounts have now used the same device, so the task between them must not count. At 99_00
  // it would otherwise put the cheat at the top.
  for (const user of [cheat, short]) await more.signInOn(user, cheat);
  await doTask(cheat, 99_00, short);
  // The status is written straight to the table, after the score was earned. The tidying that
  // follows has to take the user off the board, where 90_00 would have led.
  await db.update(users).set({ status: "disabled" }).where(sql`id = ${gone.id}`);
  await tidyRunningBoards(db);

  const { task, game } = await boardsOf(gamer, month);
  expect(task.items).toEqual([
    { rank: 1, displayName: "🌱***🌿", metric: 45_00, prizeCents: 288_00 },
    { rank: 2, displayName: "玩***家", metric: 45_00, prizeCents: 188_00 },
  ]);
  expect([task.mine, game.mine, (await boardsOf(short, month)).task.mine]).toMatchObject([
    { rank: 2, metric: 45_00, gap: 0 },
    { rank: 1, metric: 27_00, gap: 0 },
    { rank: null, metric: 29_99, gap: 1 },
  ]);

  // Half a minute past the end, closeMonths still sees the old month as running and must not pay
  // yet.
  await travel(addMinutes(end, 0.5));
  await closeMonths(db);
  expect(await creditsOf(first, "benefit_reward")).toEqual([]);
  // This task falls into the new month while the old one is still open. Counted in the old one, it
  // would lift the gamer from 45_00 to 90_00 and past the first user.
  await doTask(gamer, 50_00);
  await closeAfter(end);
  await closeMonths(db);
  const prizes = await Promise.all(
    [first, gamer, short, cheat, otherNumber].map((user) => creditsOf(user, "benefit_reward")),
  );
  // The gamer's two equal amounts are second place for tasks and first place for games, not one
  // prize paid twice.
  expect(prizes).toEqual([[288_00], [188_00, 188_00], [], [], []]);
  expect((await boardsOf(gamer, month)).task).toEqual(task);
});

test("the closing waits for a credit from before midnight", async () => {
  const { end } = await beginMonth();
  const worker = await newFriend();
  await travel(addMinutes(end, -0.5));
  const { id } = await (await more.handIn(worker, 50_00)).own();
  // The closing is tried while the payment is still uncommitted. It has to give up and return, not
  // block: this transaction awaits it, so the two would wait for each other forever. The next
  // call, after the commit, finds the credit and pays the first prize.
  await db.transaction(async (tx) => {
    await approveAndPay(tx, [await lockOrder(tx, id)]);
    await closeAfter(end);
  });
  await closeMonths(db);
  expect(await creditsOf(worker, "benefit_reward")).toEqual([288_00]);
});

test("a rank far down is the same counted from a mark as from the top", async () => {
  const { month, start } = await beginMonth();
  const worker = await newFriend();
  // Integer division gives the first two rivals 4507 + 0, hence the gap of 7 to the worker's 4500.
  // The 855 rivals at 4000 lie below and must not change the rank, which is 2345 + 1.
  await doTask(worker, 50_00);
  // Rivals without ledger entries: 2345 are above the worker, the nearest by 7 cents.
  await db.execute(sql`
    WITH rivals AS (
      INSERT INTO users (id, person_id, public_id, password_hash, display_name, identity_status, created_at)
      SELECT gen_random_uuid(), gen_random_uuid(), lpad(n::text, 6, '0'), '', '对手', 'verified', now() FROM generate_series(1, 3200) n
      RETURNING id, public_id::int AS n
    )
    INSERT INTO rankings (board, period, user_id, metric, reached_at, created_at)
    SELECT 'task', ${month}, id, CASE WHEN n <= 2345 THEN 4507 + n / 3 ELSE 4000 END, ${start}, now() FROM rivals`);
  // The first reading comes before the tidying and the second after it, so both ways of counting
  // meet the same rows.
  const fromTop = (await boardsOf(worker, month)).task;
  await tidyRunningBoards(db);
  const fromMark = (await boardsOf(worker, month)).task;
  // This test never closes its month, so a later closing may do it, and rivals left on the board
  // would then win prizes. They are deleted before the expectations, so that a failing one does
  // not leave them behind.
  await db.execute(sql`DELETE FROM rankings WHERE period = ${month} AND user_id <> ${worker.id}`);
  expect([fromTop.mine, fromTop.items.length]).toMatchObject([{ rank: 2346, metric: 45_00, gap: 7 }, 100]);
  expect(fromMark).toEqual(fromTop);
});

test("a milestone is claimed once in its month, the promotion prize once in the five days after it", async () => {
  const { month, end } = await beginMonth();
  const [inviter, sleeper] = [await newFriend(), await newFriend()];
  const [milestone, prize] = ["/growth-rewards/3/claim", `/leaderboards/rewards/promotion/${month}/claim`];
  // Both requests are sent at once, and either may win. Sorting puts 200 before the message
  // whichever comes first.
  const twice = async (path: string) =>
    (await Promise.all([post(inviter, path), post(inviter, path)])).sort();
  await more.qualifiedFriends(inviter, 2);
  expect(await post(inviter, milestone)).toBe("本月推广达标好友人数不足");
  await more.qualifiedFriend(inviter);
  // The sleeper reaches the same three friends later, and so ranks second. He never claims in
  // time, and ends with neither the 10 yuan of the milestone nor the 100 of the prize.
  await more.qualifiedFriends(sleeper, 3);
  expect(await twice(milestone)).toEqual([200, "奖励已领取"]);
  expect(await stateOf(inviter)).toMatchObject({
    growth: { claimedTargets: [3], totalRewardCents: 1060_00 },
    leaderPromotionQualification: { qualified: true, rank: 1, rewardQualifiedCount: 3 },
  });
  expect(await post(inviter, prize)).toBe("该月没有可领取的推广榜奖励");

  await closeAfter(end);
  const [notice] = (await sleeper.ask("GET", "/notifications")).json().items;
  expect(notice).toMatchObject({ title: "有奖励待领取", severity: "warning" });
  // The milestone button is about the running month, in which the sleeper has no friends yet.
  expect(await post(sleeper, milestone)).toBe("本月推广达标好友人数不足");
  // The window is five days, or 120 hours. At 119.9 hours, six minutes are left; at exactly 120 it
  // is over.
  await travel(addHours(end, 119.9));
  expect(await twice(prize)).toEqual([200, "奖励已领取"]);
  await travel(addHours(end, 120));
  expect(await post(sleeper, prize)).toBe("奖励已过期");
  expect((await stateOf(sleeper)).promotionReward).toMatchObject({ status: "expired", rewardCents: 100_00 });
  expect([await prizesOf(inviter), await prizesOf(sleeper)]).toEqual([[10, 100], []]);
});

test.each([
  { what: "nobody presses", paid: [10], steps: [] },
  { what: "the button is pressed", paid: [10], steps: ["claim"] },
  { what: "a friend is banned", paid: [], steps: ["ban"] },
  { what: "a friend is banned by mistake", paid: [10], steps: ["ban", "restore"] },
  { what: "a friend is suspended and returns", paid: [10], steps: ["suspend", "restore"] },
] as const)(
  "a milestone reached in the month's last hour pays $paid yuan where $what",
  async ({ steps, paid }) => {
    const { end } = await beginMonth();
    // With one hour left, nobody can be expected to press in time, so the milestone is paid even
    // without a claim. A milestone reached early in the month and left unclaimed is lost instead.
    await travel(addHours(end, -1));
    const inviter = await newFriend();
    const [friend] = (await more.qualifiedFriends(inviter, 3)) as [TestUser];
    expect((await stateOf(inviter)).growth.tiers[0]?.status).toBe("claimable");
    for (const step of steps) {
      if (step === "claim") expect(await post(inviter, "/growth-rewards/3/claim")).toBe(200);
      else await dispose(friend, step);
    }
    await closeAfter(end);
    // The second reading must show the same amounts, so nothing may be paid again in between.
    expect([await prizesOf(inviter), await prizesOf(inviter)]).toEqual([paid, paid]);
  },
);

test("an assessment counts the friends of its own days; a leader's subsidy those since the activation", async () => {
  const { month, end } = await beginMonth();
  const [leader, idler] = [await newFriend(), await newFriend()];
  const apply = (user: TestUser) => post(user, "/invites/leader-applications");
  // This friend qualifies before the application and must not count for it: after eight more the
  // assessment shows 8, not 9.
  await more.qualifiedFriend(leader);
  expect([await apply(leader), await apply(idler), await apply(idler)]).toEqual([
    200,
    200,
    "已申请掌门人，无需重复申请",
  ]);
  await more.qualifiedFriends(leader, 8);
  const { id, rewardQualifiedLevel1Count } = (await stateOf(leader)).leaderApplication;
  const activate = () => post(leader, `/invites/leader-applications/${id}/activate`);
  expect([rewardQualifiedLevel1Count, await activate()]).toEqual([8, "尚未通过掌门人考核"]);
  await more.qualifiedFriends(leader, 2);
  expect(await activate()).toBe(200);
  // Only these four come after the activation, at one yuan each. The ten from the assessment bring
  // no subsidy, nor does the veteran, who had qualified before he was bound to the leader.
  const [doubted] = await more.qualifiedFriends(leader, 4);
  const veteran = await more.qualifiedFriend();
  expect(await post(veteran, "/invites/bind", { inviterPublicId: leader.publicId })).toBe(200);
  const subsidy = async () => (await stateOf(leader)).leaderSubsidyPeriods[0];
  expect(await subsidy()).toMatchObject({
    periodKey: month,
    status: "waiting",
    withdrawalCount: 4,
    amountCents: 4_00,
  });

  await more.signInOn(leader, doubted as TestUser);
  // The month is over but not closed yet, which the leader sees as settling.
  await travel(end);
  expect(await subsidy()).toMatchObject({ periodKey: month, status: "settling" });
  await closeAfter(end);
  const claim = () => post(leader, `/invites/leader-subsidies/${month}/claim`);
  expect(await claim()).toBe(`好友${doubted?.publicId}的注册设备正在核验，通过后可领取`);
  // The rejection removes one of the four friends, so the subsidy falls from 4 yuan to 3. The
  // leader's milestones and board prize stay unclaimed, which is why 3 is the only amount.
  await more.decideDevice(doubted as TestUser, "reject");
  expect([await claim(), await claim(), await prizesOf(leader)]).toEqual([200, "奖励已领取", [3]]);

  await travel(addHours(end, 12 * 24));
  expect([(await stateOf(idler)).leaderApplication.status, await apply(idler)]).toEqual(["expired", 200]);
});

test("a leader without a verified name reads from the first day why nothing will be paid", async () => {
  await beginMonth();
  const leader = await newFriend(undefined, { identityStatus: "unverified" });
  // The row is inserted as already active, which skips the application and its assessment.
  const leading = { status: "active", target: 0, endsAt: clock.now(), activatedAt: clock.now() } as const;
  await db.insert(leaderApplications).values({ userId: leader.id, ...leading });
  const reasonNow = async () => (await stateOf(leader)).leaderSubsidyPeriods[0]?.reason;
  expect(await reasonNow()).toContain("实名认证");
  await db.update(users).set({ identityStatus: "verified" }).where(eq(users.id, leader.id));
  expect(await reasonNow()).toBe("");
});

test.each([
  { decision: "approve", prize: "claimed", subsidy: "claimed", paid: [10, 100], small: 2 },
  { decision: "reject", prize: "rejected", subsidy: "unavailable", paid: [], small: 0 },
] as const)(
  "a friend held past the month's end: $decision pays $paid yuan, with subsidy and packet or without",
  async ({ decision, prize, subsidy, paid, small }) => {
    const { month, end } = await beginMonth();
    const inviter = await newFriend();
    const [friend] = (await more.qualifiedFriends(inviter, 2)) as [TestUser];
    // The friend under review earns his inviter no subsidy himself. Without him, though, the inviter would have no
    // place on the board, which a subsidy needs.
    const leading = { status: "active", target: 0, endsAt: clock.now(), activatedAt: clock.now() } as const;
    await db.insert(leaderApplications).values({ userId: inviter.id, ...leading });
    await more.qualifiedFriend(inviter);
    // Credits so far are only counted, and cut off at the end by that number. This relies on
    // creditsOf listing the oldest first.
    const earned = (await creditsOf(inviter)).length;
    await more.signInOn(inviter, friend);
    await doTask(friend, 5_00);
    const held = {
      status: "pending_review",
      reason: `好友${friend.publicId}的注册设备正在核验，通过后可领取`,
    };
    const { growth, loginRedPacket } = await stateOf(inviter);
    expect([growth.tiers[0], loginRedPacket.packets[0]]).toMatchObject([held, held]);
    expect(await post(inviter, "/growth-rewards/3/claim")).toBe(held.reason);

    // At the closing, two of the three friends are free of review, fewer than the three a place
    // takes. So the subsidy is stored as depending on the held friend too, and waits with the
    // prize.
    await closeAfter(end);
    expect(await stateOf(inviter)).toMatchObject({ promotionReward: held, leaderSubsidyPeriods: [held] });
    await more.decideDevice(friend, decision);
    // The answers are ignored, since after a rejection there is nothing to claim. The milestone is
    // not pressed again, yet an approval pays its 10 yuan.
    await post(inviter, `/invites/leader-subsidies/${month}/claim`);
    await post(inviter, `/leaderboards/rewards/promotion/${month}/claim`);
    expect(await stateOf(inviter)).toMatchObject({
      promotionReward: { status: prize },
      leaderSubsidyPeriods: [{ status: subsidy }],
    });
    const credits = (await creditsOf(inviter)).slice(earned).sort((a, b) => a - b);
    // The limit lies just below the 10 yuan of the milestone, so milestone and prize are compared
    // by amount. The subsidy and the login packet are smaller and only counted: an approval gives
    // 2 + 2 credits, a rejection none.
    expect(credits.filter((cents) => cents > 9_90).map((cents) => cents / 100)).toEqual(paid);
    expect(credits).toHaveLength(paid.length + small);
  },
);

test.each([
  { decision: "approve", status: "claimed", paid: [100] },
  { decision: "reject", status: "rejected", paid: [] },
] as const)("a prize held past its window is $status", async ({ decision, status, paid }) => {
  const { end } = await beginMonth();
  const inviter = await newFriend();
  const [friend] = (await more.qualifiedFriends(inviter, 3)) as [TestUser];
  await closeAfter(end);
  // The review starts only after the prize was offered, and lasts beyond its 120 hours. A held
  // prize must not expire meanwhile, and an approval pays it without a claim.
  await more.signInOn(inviter, friend);
  await travel(addHours(end, 200));
  expect((await stateOf(inviter)).promotionReward?.status).toBe("pending_review");
  await more.decideDevice(friend, decision);
  expect([(await stateOf(inviter)).promotionReward?.status, await prizesOf(inviter)]).toEqual([status, paid]);
});

test("the closing waits for a decision on a device, also of a friend who has never withdrawn", async () => {
  const { month, end } = await beginMonth();
  const leader = await newFriend();
  const leading = { status: "active", target: 0, endsAt: clock.now(), activatedAt: clock.now() } as const;
  await db.insert(leaderApplications).values({ userId: leader.id, ...leading });
  await more.qualifiedFriends(leader, 3);
  const friend = await newFriend(leader);
  await more.prove(friend);
  await db.transaction((tx) => earnByNewcomer(tx, friend.id, clock.now()));
  await more.signInOn(leader, friend);
  const { riskCaseId } = (await stateOf(friend)).invitation;
  // The decision is made by a direct call, not a request, so that its transaction can be kept open
  // while a closing is tried. The cast is needed because only some fields of a request are given.
  const decision = {
    user: more.administrator,
    params: { id: riskCaseId },
    body: { decision: "approve", resolution: "已核实" },
  } as unknown as Parameters<typeof deviceAppeals.decide>[1];
  await db.transaction(async (tx) => {
    await deviceAppeals.decide(tx, decision);
    // The closing cannot see the uncommitted approval, so it must leave the month alone. The later
    // call finds the friend cleared, and the subsidy can be claimed.
    await closeAfter(end);
  });
  await closeMonths(db);
  expect(await post(leader, `/invites/leader-subsidies/${month}/claim`)).toBe(200);
});

test.each([
  { when: "after their last day", hours: 200 },
  { when: "in its last hour", hours: 5 * 24 - 1 },
])("a prize and a subsidy are paid to an owner whose suspension ends $when", async ({ hours }) => {
  const { end } = await beginMonth();
  const inviter = await newFriend();
  const leading = { status: "active", target: 0, endsAt: clock.now(), activatedAt: clock.now() } as const;
  await db.insert(leaderApplications).values({ userId: inviter.id, ...leading });
  await more.qualifiedFriends(inviter, 3);
  await closeAfter(end);
  await dispose(inviter, "suspend");
  await travel(addHours(end, hours));
  // The sweep runs while the owner is still suspended. It must not cost him what he had no chance
  // to claim: after his return, prize and subsidy are paid without a claim, even if an hour of the
  // window was left.
  await endClaimWindows(db);
  await dispose(inviter, "restore");
  await travel(addHours(end, 201));
  const { promotionReward, leaderSubsidyPeriods } = await stateOf(inviter);
  expect([promotionReward?.status, leaderSubsidyPeriods.length, await prizesOf(inviter)]).toEqual([
    "claimed",
    1,
    [100, 3],
  ]);
});

test.each([
  { disposition: "suspend", paid: [10] },
  { disposition: "ban", paid: [] },
] as const)(
  "milestones of a month that ended during a $disposition pay $paid yuan after it, once",
  async ({ disposition, paid }) => {
    const { end } = await beginMonth();
    const inviter = await newFriend();
    await more.qualifiedFriends(inviter, 3);
    await dispose(inviter, disposition);
    // Forty days after the end, the following month is over as well, so one call has to close
    // several months in turn.
    await closeAfter(addHours(end, 40 * 24));
    // Pressed once more, as a reminder
    await dispose(inviter, disposition);
    await dispose(inviter, "restore");
    expect(await prizesOf(inviter)).toEqual(paid);
    // A second suspension and return must not pay the same milestone again.
    await dispose(inviter, "suspend");
    await dispose(inviter, "restore");
    expect(await prizesOf(inviter)).toEqual(paid);
  },
);

test("a suspended friend is missing from a milestone until he returns, be it after the month", async () => {
  const { end } = await beginMonth();
  const inviter = await newFriend();
  const [friend] = (await more.qualifiedFriends(inviter, 3)) as [TestUser];
  const tier = async () => (await stateOf(inviter)).growth.tiers[0];
  await dispose(friend, "suspend");
  expect(await tier()).toMatchObject({
    status: "pending_review",
    qualifiedCount: 2,
    reason: expect.stringContaining("好友账号已停用"),
  });
  await dispose(friend, "restore");
  expect(await tier()).toMatchObject({ status: "claimable", qualifiedCount: 3 });
  // This time the friend is away at the closing, so two friends are too few and nothing is paid.
  // His return makes three again, and the 10 yuan follow without a claim, although the month is
  // closed.
  await dispose(friend, "suspend");
  await closeAfter(end);
  expect(await prizesOf(inviter)).toEqual([]);
  await dispose(friend, "restore");
  expect(await prizesOf(inviter)).toEqual([10]);
});
