/*
 * Plays the benefit missions through the server, from tasks and payouts to claims, and checks what
 * the worker and the inviter are credited. The tests share one server and one clock, which they
 * move forward by hand to cross midnight, noon and the deadlines. Each begins with `beginMonth`
 * and makes its own users. Some states are written straight to the database, such as a deleted
 * account or a verified identity.
 */
import { eq } from "drizzle-orm";
import { beforeEach, expect, test } from "vitest";
import type { Benefit } from "../../contract/benefits";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { withPhone } from "../account/one-person";
import { advanceClock, clock } from "../base/clock";
import { leaderApplications, users, versions } from "../database/schema";
import { lockUser } from "../records/users";
import { lockOrder } from "../tasks/locks";
import { approveAndPay } from "../tasks/order-endings";
import { growthOn } from "../testing/growth";
import { bindAlipay, newAlipay, review, verify } from "../testing/identity";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const { post, newFriend, doTask, creditsOf, ...more } = await growthOn(server);
beforeEach(async () => void (await more.beginMonth()));

const HOUR_MS = 3_600_000;
/**
 * Resolves to 200 or to the text of the refusal, so one comparison tells both whether and why a
 * claim failed.
 */
const claim = (user: TestUser, id: string) => post(user, `/benefits/${id}/claim`);

/**
 * Keyed by mission id, so that a test can name the missions it cares about and ignore the rest.
 */
async function missionsOf(user: TestUser): Promise<Record<string, Benefit>> {
  const { items } = (await user.ask("GET", "/benefits")).json();
  return Object.fromEntries(items.map((mission: Benefit) => [mission.id, mission]));
}

async function doTasks(user: TestUser, count: number, unitRewardCents: number) {
  for (let done = 0; done < count; done++) await doTask(user, unitRewardCents);
}

test("a daily mission counts today's tasks of strangers, and pays once a day however it is pressed", async () => {
  const [worker, accomplice] = [await newFriend(), await newFriend()];
  for (const user of [worker, accomplice]) await more.signInOn(user, worker);
  await doTask(worker, 30, accomplice);
  await doTask(worker, 29, undefined, { category: "游戏试玩" });
  await doTasks(worker, 2, 30);
  // Four tasks were done. The accomplice's counts nowhere, the game at 29 is too cheap for the
  // better tasks, and the two at 30 fit. That makes 2 better tasks, 1 game and 3 tasks in all.
  expect(await missionsOf(worker)).toMatchObject({
    "daily-better-tasks": { progress: 2, claimable: false },
    "daily-games": { progress: 1 },
    "daily-5-tasks": { progress: 3 },
  });
  const press = () => claim(worker, "daily-better-tasks");
  expect(await press()).toBe("尚未满足领取条件");
  await doTask(worker, 30);
  // Pressed twice at once, the claim is paid once. Which press wins is open, so the answers are
  // sorted; 200 sorts before the text.
  expect((await Promise.all([press(), press()])).sort()).toEqual([200, "奖励已领取"]);
  const sleeper = await newFriend();
  for (const _ of [1, 2, 3, 4]) await doTask(sleeper, 30, undefined, { category: "游戏试玩" });

  // This crosses midnight but not the next noon. The worker has claimed yesterday's reward, so the
  // mission shows today, at 0. The sleeper has claimed nothing, so yesterday stays on show for
  // him.
  advanceClock(12 * HOUR_MS);
  expect((await missionsOf(worker))["daily-better-tasks"]).toMatchObject({ progress: 0, claimed: false });
  await doTasks(worker, 3, 30);
  expect([await press(), await creditsOf(worker, "benefit_reward")]).toEqual([200, [20, 20]]);

  // Yesterday's can be claimed until noon, beside today's.
  const noon = addHours(startOfChinaDay(clock.now()), 12).toISOString();
  expect(await missionsOf(sleeper)).toMatchObject({
    "newcomer-first-tasks": {
      claimable: true,
      leftOver: true,
      description: expect.stringContaining("今天12:00前"),
    },
    "daily-better-tasks": { leftOver: true, endsAt: noon },
  });
  // The first press takes yesterday's reward. The second falls to today, where nothing has been
  // done yet. After three more tasks today's is paid as well, and then nothing is left.
  const late = () => claim(sleeper, "daily-better-tasks");
  expect([await late(), await late()]).toEqual([200, "尚未满足领取条件"]);
  await doTasks(sleeper, 3, 30);
  expect([await late(), await late()]).toEqual([200, "奖励已领取"]);
  // These are yesterday's four games, reported as 3. Today's three tasks are not games.
  expect((await missionsOf(sleeper))["daily-games"]).toMatchObject({ progress: 3, claimable: true });
  // Now noon has passed, and yesterday's games are lost. The mission is back to today, which has
  // none, hence a refusal for lack of tasks.
  advanceClock(12 * HOUR_MS);
  expect(await claim(sleeper, "daily-games")).toBe("尚未满足领取条件");
});

test("daily missions are paid to verified accounts, of which a person has one", async () => {
  const worker = await newFriend(undefined, { identityStatus: "unverified" });
  await doTasks(worker, 3, 30);
  const mission = async () => (await missionsOf(worker))["daily-better-tasks"];
  // Tasks done before the verification count as progress; only the claim is held back. Once
  // verified, the same three tasks are enough.
  expect(await mission()).toMatchObject({ progress: 3, claimable: false });
  expect(await claim(worker, "daily-better-tasks")).toBe("完成实名认证后才能领取每日福利");
  await server.db.update(users).set({ identityStatus: "verified" }).where(eq(users.id, worker.id));
  expect(await mission()).toMatchObject({ claimable: true });
  expect(await claim(worker, "daily-better-tasks")).toBe(200);
});

test("newcomer missions go in turn and wait for a withdrawal that was sent back; its payment pays the inviter", async () => {
  const inviter = await newFriend();
  const worker = await newFriend(inviter);
  await doTasks(worker, 6, 1_00);
  expect(await claim(worker, "newcomer-first-tasks")).toBe(200);
  // Six tasks alone do not fulfil this one: it is paid only after `prove`.
  expect(await claim(worker, "newcomer-wechat-tasks")).toBe("尚未满足领取条件");
  await more.prove(worker);
  expect(await claim(worker, "newcomer-wechat-tasks")).toBe(200);

  // `askForPayout` leaves the request open and returns the function that decides it. Asking is not
  // enough for the mission, as the next claim shows.
  const sendBack = await more.askForPayout(worker);
  expect(await claim(worker, "newcomer-withdrawal")).toBe("尚未满足领取条件");
  // Nine days are more than the seven that newcomers have, so the open request must keep the
  // mission alive. After it is sent back, the next request follows within 23 hours, inside the day
  // of grace.
  advanceClock(9 * 24 * HOUR_MS);
  await sendBack({ decision: "reject", reason: "收款账户有误" });
  advanceClock(23 * HOUR_MS);
  const pay = await more.askForPayout(worker);
  advanceClock(9 * 24 * HOUR_MS);
  await pay();
  // The inviter has his 9_00 as soon as the payout is made, before the worker claims the last
  // mission. The same list after that claim shows that it adds nothing.
  expect(await creditsOf(inviter)).toEqual([2_00, 9_00]);
  await more.bindAccount(worker, "alipay");
  advanceClock(23 * HOUR_MS);
  const { endsAt = "" } = (await missionsOf(worker))["newcomer-withdrawal"] ?? {};
  // 23 hours after the payment at most one hour is left: the mission ends a day after it was paid
  // out.
  expect([new Date(endsAt) > clock.now(), new Date(endsAt) <= addHours(clock.now(), 1)]).toEqual([
    true,
    true,
  ]);
  expect(await claim(worker, "newcomer-withdrawal")).toBe(200);
  expect([await creditsOf(worker, "benefit_reward"), await creditsOf(inviter)]).toEqual([
    [10, 50, 20],
    [2_00, 9_00],
  ]);
});

test("payout and approval of a banned newcomer earn the inviter nothing, nor does that of who has claimed it all before", async () => {
  const [inviter, other, phone] = [await newFriend(), await newFriend(), "13712345678"];
  const [banned, first] = [await newFriend(inviter), await newFriend(undefined, { phone })];
  const payouts = [];
  // Both stand right before the last step: two missions claimed and a payout still open.
  for (const worker of [banned, first]) {
    await more.prove(worker);
    await doTasks(worker, 6, 1_00);
    for (const id of ["newcomer-first-tasks", "newcomer-wechat-tasks"])
      expect(await claim(worker, id)).toBe(200);
    payouts.push(await more.askForPayout(worker));
  }
  // Handed in before the ban and approved after it, so that both a payout and an approval reach a
  // banned user.
  const { id } = await (await more.handIn(banned, 1_00)).own();
  await more.dispose(banned, "ban");
  for (const pay of payouts) await pay();
  // The order is locked and approved by direct calls in one transaction, not through a route.
  await server.db.transaction(async (tx) => approveAndPay(tx, [await lockOrder(tx, id)]));
  expect(await creditsOf(inviter)).not.toContain(9_00);

  expect(await claim(first, "newcomer-withdrawal")).toBe(200);
  // Clearing the phone frees the number, so that the next account can register with it.
  await server.db.update(users).set({ status: "deleted", phone: null }).where(eq(users.id, first.id));
  const again = await newFriend(other, { phone });
  await more.prove(again);
  await doTasks(again, 1, 2_00);
  await more.withdraw(again);
  // The list has neither the 2_00 nor the 9_00 that a newcomer brings an inviter elsewhere in
  // these tests: the person behind this number has claimed every newcomer mission before.
  expect(await creditsOf(other)).toEqual([14]);
});

test("who leaves the last button unpressed on each account is a newcomer for his first inviter only", async () => {
  const [phone, activatedAt] = ["13712345679", clock.now()];
  const brought = [];
  // The first account does six tasks and the second, with the same phone, only one. Each has a
  // leader of its own as inviter.
  for (const count of [6, 1]) {
    const leader = await newFriend();
    // Written as already active, so that the subsidy period exists without an assessment.
    const leading = {
      userId: leader.id,
      status: "active",
      target: 0,
      endsAt: activatedAt,
      activatedAt,
    } as const;
    await server.db.insert(leaderApplications).values(leading);
    const worker = await newFriend(leader, { phone });
    await more.prove(worker);
    await doTasks(worker, count, 2_00);
    // The answers are not checked, as the second account is not expected to be paid again. The
    // withdrawal mission is left unclaimed on purpose: whether the person was a newcomer must not
    // hang on that last claim.
    for (const id of ["newcomer-first-tasks", "newcomer-wechat-tasks"]) await claim(worker, id);
    await more.withdraw(worker);
    brought.push((await more.stateOf(leader)).leaderSubsidyPeriods[0]?.newcomerCount);
    await server.db.update(users).set({ status: "deleted", phone: null }).where(eq(users.id, worker.id));
  }
  expect(brought).toEqual([1, 0]);
});

test.each(["task", "wechat", "alipay"] as const)(
  "the inviter is paid once by the friend's last step, also if that is: %s",
  async (last) => {
    // All steps but the one named by `last` are done before the payout. For "task" that means five
    // tasks where six are needed.
    const inviter = await newFriend();
    const worker = await newFriend(inviter);
    await more.bindAccount(worker, "alipay");
    if (last !== "wechat") await more.bindAccount(worker, "wechat");
    await doTasks(worker, last === "task" ? 5 : 6, 1_00);
    const pay = await more.askForPayout(worker);
    // The new account is named while the payout is still open, and approved only after it. In the
    // other cases `renamed` is false and the review below is skipped.
    const renamed = last === "alipay" && (await bindAlipay(worker, newAlipay())).json().binding.id;
    await pay();
    expect(await creditsOf(inviter)).not.toContain(9_00);

    if (last === "task") await doTask(worker, 1_00);
    if (last === "wechat") await more.bindAccount(worker, "wechat");
    if (renamed) await review(more.administrator, `bindings/${renamed}`, "approve");
    // The friend has not claimed a single mission yet: the inviter's reward depends on the steps,
    // not on the buttons.
    expect(await creditsOf(inviter)).toContain(9_00);
    await doTask(worker, 1_00);
    // Refused because the mission before it has not been claimed. The claims and the extra task
    // must not pay the inviter a second time, which the count at the end proves.
    expect(await claim(worker, "newcomer-wechat-tasks")).toBe("尚未满足领取条件");
    expect(await claim(worker, "newcomer-first-tasks")).toBe(200);
    expect((await creditsOf(inviter)).filter((cents) => cents === 9_00)).toHaveLength(1);
  },
);

test("proofs from the seven days keep them open until a day after their approval, later ones do not", async () => {
  const worker = await newFriend();
  // Just inside the seven days. The four proofs handed in here wait two days for approval; the
  // fifth comes on day 8.9 and is never approved.
  advanceClock(6.9 * 24 * HOUR_MS);
  const orders = [];
  for (const _ of [1, 2, 3, 4]) orders.push(await more.handIn(worker, 30));
  advanceClock(2 * 24 * HOUR_MS);
  await more.handIn(worker, 30);
  for (const order of orders) await order.approve();
  // At 23 hours after the approval the claim still works, and one hour later it does not. The late
  // proof, though still open, prolongs nothing.
  advanceClock(23 * HOUR_MS);
  expect(await claim(worker, "newcomer-first-tasks")).toBe(200);
  advanceClock(HOUR_MS);
  expect(await claim(worker, "newcomer-wechat-tasks")).toBe("新人福利已过期");
});

test("an Alipay account that was named in time keeps them open until a day after its decision, and so does its correction", async () => {
  const worker = await newFriend();
  await doTasks(worker, 6, 1_00);
  await more.bindAccount(worker, "wechat");
  for (const id of ["newcomer-first-tasks", "newcomer-wechat-tasks"])
    expect(await claim(worker, id)).toBe(200);
  advanceClock(6 * 24 * HOUR_MS);
  // The first account is named on day 6 and rejected on day 10. Its correction follows 23 hours
  // later, within the day of grace, and waits four days more. The payout is then asked for 23
  // hours after the approval, again just in time.
  for (const decision of ["reject", "approve"] as const) {
    const { binding } = (await bindAlipay(worker, newAlipay())).json();
    advanceClock(4 * 24 * HOUR_MS);
    await review(more.administrator, `bindings/${binding.id}`, decision);
    advanceClock(23 * HOUR_MS);
  }
  const pay = await more.askForPayout(worker);
  // Longer than the day of grace, so here it is the open payout that keeps the mission alive.
  advanceClock(48 * HOUR_MS);
  await pay();
  expect(await claim(worker, "newcomer-withdrawal")).toBe(200);
});

test("one that was named with a real name counts from then, however long that waits", async () => {
  const worker = await newFriend(undefined, { identityStatus: "unverified" });
  // The Alipay account is handed in together with the real name, so it waits for the identity
  // check and not for a binding review.
  const named = { name: "张待审", alipayAccount: newAlipay() };
  const { id } = (await verify(worker, named)).json().verification;
  advanceClock(9 * 24 * HOUR_MS);
  await review(more.administrator, `identity-verifications/${id}`, "approve");
  // All tasks are done after day 9: the wait did not use up the time to do them.
  await doTasks(worker, 4, 30);
  expect(await claim(worker, "newcomer-first-tasks")).toBe(200);
});

test("a withdrawal that was sent back for its payee waits for the next one's approval", async () => {
  const worker = await newFriend();
  await more.prove(worker);
  await doTasks(worker, 6, 1_00);
  for (const id of ["newcomer-first-tasks", "newcomer-wechat-tasks"])
    expect(await claim(worker, id)).toBe(200);
  const sendBack = await more.askForPayout(worker);
  advanceClock(9 * 24 * HOUR_MS);
  await sendBack({ decision: "reject", reason: "收款账户有误" });
  // Named right after the payout was sent back. The 48 hours until its approval exceed the day of
  // grace, so the waiting account itself must hold the mission open.
  const { binding } = (await bindAlipay(worker, newAlipay())).json();
  advanceClock(48 * HOUR_MS);
  await review(more.administrator, `bindings/${binding.id}`, "approve");
  await more.withdraw(worker);
  expect(await claim(worker, "newcomer-withdrawal")).toBe(200);
});

test("a refusal of long ago opens them no more", async () => {
  const worker = await newFriend();
  const name = async () => (await bindAlipay(worker, newAlipay())).json().binding.id;
  // Decided on the first day, so its day of grace lies within the seven days and adds nothing. An
  // account named on day 9 comes too late to open them again.
  await review(more.administrator, `bindings/${await name()}`, "reject");
  advanceClock(9 * 24 * HOUR_MS);
  await name();
  await doTasks(worker, 4, 30);
  expect(await claim(worker, "newcomer-first-tasks")).toBe("新人福利已过期");
});

test("they end after seven days, whatever is paid out then, and are not there again for who comes back with the same number", async () => {
  const phone = "13612345678";
  const [late, first] = [await newFriend(), await newFriend(undefined, { phone })];
  await doTasks(first, 4, 30);
  expect(await claim(first, "newcomer-first-tasks")).toBe(200);
  await server.db.update(users).set({ status: "deleted", phone: null }).where(eq(users.id, first.id));
  advanceClock(7 * 24 * HOUR_MS);
  const again = await newFriend(undefined, { phone });
  for (const user of [late, again]) await doTasks(user, 4, 30);
  await more.bindAccount(late, "alipay");
  await more.withdraw(late);
  // The new account is itself within its seven days, so the refusal comes from the earlier claim
  // made under this number, while the other user is refused for the time alone.
  expect(await claim(again, "newcomer-first-tasks")).toBe("奖励已领取");
  expect(await claim(late, "newcomer-first-tasks")).toBe("新人福利已过期");
});

test("who takes the numbers of deleted accounts in turn is not paid again with each", async () => {
  const phones = ["13600000001", "13600000002"];
  // Leaves two deleted accounts behind, each with a number of its own that the worker can take
  // over.
  for (const phone of phones) {
    const { id } = await newFriend(undefined, { phone });
    await server.db.update(users).set({ status: "deleted", phone: null }).where(eq(users.id, id));
  }
  const worker = await newFriend();
  await doTasks(worker, 4, 30);
  for (const phone of phones) {
    // `withPhone` returns the columns to store, and the test writes them in the same transaction
    // that holds the user's lock.
    await server.db.transaction(async (tx) => {
      const taken = await withPhone(tx, await lockUser(tx, worker.id), phone, server.settings);
      await tx.update(users).set(taken).where(eq(users.id, worker.id));
    });
    for (const id of ["newcomer-first-tasks", "daily-better-tasks"]) await claim(worker, id);
  }
  // One payment of each mission over both rounds. Claims are keyed by person, and a new number can
  // change the person, so what the user claimed before has to be found by the user as well.
  expect(await creditsOf(worker, "benefit_reward")).toEqual([10, 20]);
});

test("while there are no newcomer missions, nobody completes them for an inviter", async () => {
  // A newer version with an empty list takes the place of the configured missions from now on.
  const isEmpty = { type: "benefit_missions", version: 2, data: [], effectiveAt: clock.now() };
  await server.db.insert(versions).values(isEmpty);
  const inviter = await newFriend();
  await more.qualifiedFriend(inviter);
  // The 9_00 is missing. Having done all of no missions must not pass for having completed them.
  expect(await creditsOf(inviter)).toEqual([14, 2_00]);
});
