/*
 * Puts orders, wallets, boosts, task charges and invitation rewards under load and compares the
 * results to the cent. Preparation and reading go to the database's own test server, while the
 * writes under trouble go through write and persist, which repeat a request until it is decided.
 * The number given to underTrouble times the cut and the kill, so it has to follow the number of
 * writes in the work. The tests share one server process and one database.
 */
import { once } from "node:events";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { ServerApplication } from "../../contract/applications";
import type { Payment } from "../../contract/wallet";
import { chinaMonth } from "../../rules/china-time";
import { monthBefore, monthSpan } from "../../rules/months";
import { closedMonths } from "../database/schema";
import { closeMonths } from "../growth/month-closing";
import { runDuePlans } from "../promotion/plan-runs";
import { growthOn } from "./growth";
import { openTroubledServer } from "./load";
import { newPayee } from "./money";
import { uploadedProof } from "./orders";
import { newPromoter } from "./promotion";
import { newDraft, type Posted } from "./publisher";
import type { TestUser } from "./server";

// Each test is one kind of books: its users work while replies are lost, connections cut and the server killed.
const { database, server, persist, write, underTrouble } = await openTroubledServer();

/**
 * Also the number of slots in each task, so every worker has to get exactly one place in each.
 */
const WORKERS = 32;
const ROUNDS = 2;

test("a server in trouble under load has lost and doubled no order", async () => {
  const publisher = await database.newUser();
  const writeOrder = write<{ application: ServerApplication }>;
  const tasks = await Promise.all(
    Array.from({ length: ROUNDS }, () =>
      database.publish({ publisherId: publisher.id, totalSlots: WORKERS }),
    ),
  );
  const workers = await Promise.all(Array.from({ length: WORKERS }, () => database.newUser()));

  const work = async (worker: TestUser, index: number) => {
    for (const round of tasks.keys()) {
      // Each worker begins with another task, so that all of them are busy at once.
      const task = tasks[(index + round) % ROUNDS] as (typeof tasks)[number];
      // All workers send version 1, so a sign-up must not raise the task's version.
      const signedUp = await writeOrder(worker, `/tasks/${task.id}/applications`, { expectedTaskVersion: 1 });
      const { id } = signedUp.application;
      const submitted = await writeOrder(worker, `/applications/${id}/submissions`, {
        proofs: [await uploadedProof(database.db, worker.id)],
        note: "完成",
        stepValues: [],
        expectedRevision: 0,
      });
      // The submission takes the revision from 0 to 1, and the review has to name that 1.
      expect(submitted.application).toMatchObject({ id, status: "pending", revision: 1 });
      const review = { decision: "approve", expectedRevision: 1 };
      const approved = await writeOrder(publisher, `/publisher/applications/${id}/review`, review);
      expect(approved.application).toMatchObject({ id, status: "approved", payoutCents: 180 });
    }
  };
  // Sign-up, submission and review make three answers per order: 32 × 2 × 3 = 192. The connections
  // are cut from the 48th on and the server is killed after the 96th.
  await underTrouble(WORKERS * ROUNDS * 3, () => workers.map(work));

  for (const worker of workers) {
    const { account, ledger } = await worker.read("/wallet");
    // Checks the sum and the number of entries: 360 cents in two entries. An order paid twice
    // would show in both.
    expect([account.income_balance_cents, ledger.length]).toEqual([ROUNDS * 180, ROUNDS]);
  }
  const { items } = await publisher.read("/publisher/tasks");
  expect(items).toHaveLength(ROUNDS);
  // Nobody ends these tasks by hand; they end because the last slot is completed, and so nothing
  // is left to refund.
  for (const task of items) {
    expect(task).toMatchObject({
      status: "ended",
      availableSlots: 0,
      completedCount: WORKERS,
      refundedCents: 0,
    });
  }
}, 180_000);

test("money that is on its way when the trouble comes arrives once", async () => {
  const users = await Promise.all(
    Array.from({ length: 50 }, () => newPayee(database, { incomeCents: 10_000 })),
  );

  const use = async (user: (typeof users)[number]) => {
    const topUp = async () => {
      const { payment } = await write<{ payment: Payment }>(user, "/wallet/topups", { amount: "20" });
      await persist(`/payments/${payment.id}/return?result=paid`);
    };
    // Both change the same user's wallet at the same time. The withdrawal waits for both, since
    // neither 20.00 nor 10.01 alone shows that the two have arrived.
    await Promise.all([topUp(), write(user, "/wallet/transfers/income-to-bounty", { amount: "10.01" })]);
    const { bindingId } = user;
    await write(user, "/wallet/withdrawals", { walletType: "bounty", bindingId, amount: "15" });
    const { account } = await user.read("/wallet");
    // Income: 100.00 − 10.01 = 89.99. Bounty: 20.00 + 10.01 − 15.00 = 15.01, with the 15.00 frozen
    // until somebody decides the withdrawal.
    expect(account).toMatchObject({
      income_balance_cents: 8_999,
      bounty_balance_cents: 1_501,
      frozen_cents: 1_500,
    });
  };
  // Four answers per user: the top-up, its return, the transfer and the withdrawal.
  await underTrouble(users.length * 4, () => users.map(use));
}, 180_000);

test("no refresh and no second of top time is lost, doubled or used twice", async () => {
  const publishers = await Promise.all(Array.from({ length: 30 }, () => newPromoter(database, 109_00)));

  const promote = async ({ user, id, mine }: (typeof publishers)[number]) => {
    const buy = (productId: string, paymentMethod: string) =>
      write<{ payment: Payment }>(user, "/product-orders", { productId, paymentMethod });
    const join = async () => {
      const { payment } = await buy("membership-monthly", "external");
      await persist(`/payments/${payment.id}/return?result=paid`);
    };
    // The membership is paid outside the wallet, so only the two packs reduce the bounty, from
    // 109.00 to 59.00.
    await Promise.all([join(), buy("refresh-10", "wallet"), buy("top-10", "wallet")]);
    // The plan is due at once, so that the server which starts after the kill has to run it.
    const plan = { type: "top", startsAt: new Date().toISOString(), durationHours: 3 };
    await write(user, `/publisher/tasks/${id}/schedule-plans`, plan);
    const boosts = [{ type: "refresh" }, { type: "refresh" }, { type: "top", durationHours: 2 }];
    for (const [done, boost] of boosts.entries()) {
      // Sends versions 1, 2 and 3, and the pause below sends 4. Each boost raises the version by
      // one, and the plan must leave it alone, whenever it runs.
      await write(user, `/publisher/tasks/${id}/boosts`, { ...boost, expectedVersion: 1 + done });
    }
    // The server may or may not have run the plan by now. Running what is due here settles it
    // before the counts are read; a plan carried out twice would take three hours too many.
    await runDuePlans(database.db);
    expect(await mine()).toMatchObject({ refresh: 9, topSeconds: 6 * 3600, bountyCents: 59_00 });
    await write(user, `/publisher/tasks/${id}/pause`, { expectedVersion: 4 });
    expect((await mine()).top).toBeOneOf([10, 11]);
  };
  // Nine answers each: three purchases, one payment return, the plan, three boosts and the pause.
  await underTrouble(publishers.length * 9, () => publishers.map(promote));
}, 180_000);

test("a task that is posted, enlarged and ended in trouble is charged and refunded once", async () => {
  const drafts = await Promise.all(Array.from({ length: 20 }, () => newDraft(database)));
  const run = async ({ id, publisher, administrator, balance }: Posted) => {
    // Each of the five writes raises the version by one, so a write carried out twice would upset
    // the version that the next one expects.
    await write(publisher, `/tasks/${id}/submit-review`, { expectedVersion: 1, expectedChargeCents: 23_00 });
    await write(administrator, `/admin/tasks/${id}/review`, { decision: "approve", expectedVersion: 2 });
    await write(publisher, `/publisher/tasks/${id}/adjust`, { expectedVersion: 3, additionalSlots: 10 });
    await write(publisher, `/publisher/tasks/${id}/adjust`, { expectedVersion: 4, newUnitReward: "2.50" });
    // The charge has grown from 23.00 to 57.50 with the extra slots and the higher reward. Ending
    // the task gives all of it back, as no worker has taken a slot.
    expect(await balance()).toBe(100_00 - 57_50);
    const ended = await write(publisher, `/publisher/tasks/${id}/end`, { expectedVersion: 5 });
    expect([ended, await balance()]).toMatchObject([{ refundedCents: 57_50 }, 100_00]);
  };
  await underTrouble(drafts.length * 5, () => drafts.map(run));
}, 180_000);

test("commissions, missions, packets, milestones and prizes are paid once, pressed on two devices in trouble", async () => {
  const { travel, newFriend, qualifiedFriends, handIn, stateOf, creditsOf } = await growthOn(database);
  const month = monthBefore(chinaMonth(new Date()));
  // It keeps to the real time, and would end last month's orders as run out.
  await server.kill();
  // Moves the clock of this process only, so the first three friends of each inviter count for
  // last month.
  await travel(monthSpan(month).start);
  const inviters = await Promise.all(Array.from({ length: 6 }, () => newFriend()));
  for (const inviter of inviters) await qualifiedFriends(inviter, 3);
  await travel(new Date());
  await server.restart();
  const publisher = await newFriend();
  const prepare = async (inviter: TestUser) => {
    const [friend] = (await qualifiedFriends(inviter, 3)) as [TestUser];
    const orders = [];
    // Handed in but not approved: the approvals are left for the time of trouble. Each order is
    // read before the next is begun, because own gives the first one listed.
    while (orders.length < 2) orders.push(await (await handIn(friend, 2_00, publisher)).own());
    return { inviter, friend, orders, packets: (await stateOf(inviter)).loginRedPacket.pendingPackets };
  };
  const lines = await Promise.all(inviters.map(prepare));
  // The server closed this month when it started, before anything was earned in it.
  await database.db.delete(closedMonths).where(eq(closedMonths.period, month));

  // Each write draws its own key, so these are two separate presses and not one repeated. Either
  // may be refused with 409; the ledger at the end shows whether only one was paid.
  const twice = (user: TestUser, path: string) => Promise.all([1, 2].map(() => write(user, path, {}, true)));
  const earn = async ({ inviter, friend, orders, packets }: (typeof lines)[number]) => {
    for (const { id } of orders) {
      await write(publisher, `/publisher/applications/${id}/review`, {
        decision: "approve",
        expectedRevision: 1,
      });
      await twice(inviter, "/invites/reconcile");
    }
    await twice(friend, "/benefits/daily-better-tasks/claim");
    await twice(inviter, "/growth-rewards/3/claim");
    // The prize can be claimed only once the month is closed, and the loop closes months until the
    // inviter's state shows it.
    while (!(await stateOf(inviter)).promotionReward) await closeMonths(database.db);
    await twice(inviter, `/leaderboards/rewards/promotion/${month}/claim`);
    for (const { id } of packets) await twice(inviter, `/invites/login-red-packets/${id}/reveal`);
  };
  // Eighteen answers per line: two approvals with two reconciles each make 6, the daily task, the
  // growth reward and the leaderboard 2 each, and three packets 6.
  await underTrouble(lines.length * 18, () => lines.map(earn));

  let prizeCents = 0;
  for (const { inviter, friend } of lines) {
    const { loginRedPacket, promotionReward } = await stateOf(inviter);
    const opened = loginRedPacket.packets.flatMap(({ rewardCents }) => rewardCents ?? []);
    // Eight commissions of 0.14: one from each of six friends, and two from the extra orders. The
    // six amounts of 2.00 are for the friends' withdrawals.
    const due = [
      ...Array(8).fill(14),
      ...Array(6).fill(2_00),
      ...opened,
      10_00,
      promotionReward?.rewardCents,
    ];
    // The default sort compares numbers as text, which does no harm here because both lists are
    // sorted alike.
    expect([opened.length, (await creditsOf(inviter)).sort()]).toEqual([3, due.sort()]);
    expect(await creditsOf(friend, "benefit_reward")).toEqual([20]);
    prizeCents += promotionReward?.rewardCents ?? 0;
  }
  // Only the sum is checked, since the six inviters have equally many friends and may share out
  // the places in any order: 300.00 + 60.00.
  expect(prizeCents).toBe(3 * 100_00 + 3 * 20_00);
}, 180_000);

test("a second server on the same port ends and names the port", async () => {
  const second = server.launch();
  // Listens before waiting for the exit, or the message could be missed.
  const complaint = once(second.stderr, "data");
  // Code 1 and no signal: the process has ended by itself.
  expect(await once(second, "exit")).toEqual([1, null]);
  expect(String(await complaint)).toContain(`Port ${server.port} is taken`);
}, 60_000);
