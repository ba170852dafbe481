/*
 * Drives a task through publishing, buying slots, raising the price, pausing and ending, and
 * compares the wallet with amounts worked out from the shared rules. The entries of presses
 * calculate the expected figure from the task as shown, perform the step and return the change, so
 * tests can chain them and check balances in exact cents. The later tests cover refusals,
 * concurrent requests and the daily limit. They share one server and clock, and after each test
 * the ledger must show no mismatch.
 */
import { afterAll, afterEach, expect, test } from "vitest";
import { plainYuan, unusedFunds } from "../../rules/money";
import { higherPriceCharge, moreSlotsCharge, slotsCharge, unitRewardCents } from "../../rules/task-charges";
import { advanceClock } from "../base/clock";
import { attempts } from "../database/schema";
import { findMismatches } from "../ledger/invariants";
import { checkOwnersShare } from "../testing/owners-share";
import { newDraft, newListing, type Posted } from "../testing/publisher";
import { openTestServer } from "../testing/server";

const server = await openTestServer();
// Runs once at the end, over the database as all the tests together have left it.
afterAll(() => checkOwnersShare(server.db));
afterEach(async () => {
  expect(await findMismatches(server.db)).toEqual([]);
});

const DAY = 86_400_000;

/** Each press gives what its screen shows beforehand, from the task as the server sent it: + comes back, − is paid. */
const presses = {
  // The charge is read from the draft before it is submitted, and sent along as the amount the
  // publisher agreed to.
  async publish(task: Posted) {
    const shown = await task.shown();
    const { totalCents } = slotsCharge(unitRewardCents(shown), shown.totalSlots, 1500);
    await task.submit({ expectedChargeCents: totalCents });
    await task.decide("approve");
    return -totalCents;
  },
  async slots(task: Posted, additionalSlots: number) {
    const { totalCents } = moreSlotsCharge(await task.shown(), additionalSlots);
    await task.operate("adjust", { additionalSlots, expectedChargeCents: totalCents });
    return -totalCents;
  },
  // The charge follows from the increase, while the request wants the new price as text: 2.00
  // raised by 50 cents is sent as 2.50.
  async raise(task: Posted, increaseCents: number) {
    const shown = await task.shown();
    const { totalCents } = higherPriceCharge(shown, increaseCents);
    const newUnitReward = plainYuan(unitRewardCents(shown) + increaseCents);
    await task.operate("adjust", { newUnitReward, expectedChargeCents: totalCents });
    return -totalCents;
  },
  // The orders run one after another, each submitted and approved before the next begins. The
  // wallet must not move, because the slots were paid for in advance.
  async done(task: Posted, orders: number) {
    for (let count = 0; count < orders; count++) await task.order("submit", "approve");
    return 0;
  },
  async end(task: Posted) {
    // Ending is refused while there are sign-ups from the last 24 hours, so the clock moves on a
    // day first. Whatever a test does afterwards happens on the later day.
    advanceClock(DAY);
    const { totalCents } = unusedFunds(await task.shown());
    expect((await task.operate("end")).json().refundedCents).toBe(totalCents);
    return totalCents;
  },
};

// Ten slots at 2.00 cost 20.00 plus a fee of 3.00. After four orders, six slots at 2.30 return
// 13.80. In the last row the fees are rounded one by one: 23, 2 and 35 cents make 60, the one
// order uses 5, and ten slots at 36 cents plus the remaining 55 come to 4.15.
test.each<[unitReward: string, ...[press: keyof typeof presses, amount: number, cents: number][]]>([
  ["2.00", ["publish", 0, -23_00], ["done", 4, 0], ["end", 0, 13_80]],
  ["2.00", ["publish", 0, -23_00], ["done", 4, 0], ["raise", 50, -3_45], ["done", 2, 0], ["end", 0, 11_50]],
  ["0.15", ["publish", 0, -1_73], ["slots", 1, -17], ["raise", 21, -2_66], ["done", 1, 0], ["end", 0, 4_15]],
])("the wallet moves by the figure shown before the press, case %#", async (unitReward, ...steps) => {
  const task = await newDraft(server, { unitReward });
  for (const [press, amount, cents] of steps) {
    // Taken anew before each step, so one wrong amount cannot be hidden by a later one.
    const before = await task.balance();
    const shown = await presses[press](task, amount);
    expect([press, shown, (await task.balance()) - before]).toEqual([press, cents, cents]);
  }
});

test("running orders share a higher price and keep the task from ending, also while it is paused", async () => {
  const task = await newListing(server);
  await presses.done(task, 2);
  const waiting = await task.order("submit");
  const doing = await task.order();
  // Eight slots are not yet completed, six free and two running. Raising them by 50 cents costs
  // 4.00 plus 0.60, and ten more slots at the new 2.50 cost 25.00 plus 3.75.
  expect([await presses.raise(task, 50), await presses.slots(task, 10)]).toEqual([-4_60, -28_75]);
  expect(await task.balance()).toBe(100_00 - 23_00 - 4_60 - 28_75);
  await task.operate("pause");
  expect((await task.operate("pause")).json().error.message).toBe("任务状态已变化");
  expect((await task.operate("end")).json().error.message).toBe(
    "仍有 1 个进行中的报名；最近24小时内有 4 条报名记录；仍有 1 条待审核、复审或申诉记录",
  );
  // The two running orders count as sign-ups but only the submitted one as a submission. Of 56.35
  // paid in, two orders at 2.30 are settled, which leaves 51.75.
  expect((await task.publisher.ask("GET", "/publisher/figures")).json()).toMatchObject({
    totals: {
      signUpCount: 4,
      submissionCount: 3,
      approvedCount: 2,
      settledCents: 4_60,
      refundableCents: 51_75,
    },
    operations: { 0: { operation: "task-pause", taskId: task.id } },
  });

  await waiting.approve();
  // The order was taken at 2.00, yet its payout follows the raised price of 2.50.
  expect((await waiting.own()).payoutCents).toBe(2_25);
  await doing.cancel();
  // Three of the twenty slots are used up by approved orders, and the cancelled one has given its
  // slot back.
  expect((await task.operate("resume")).json().task).toMatchObject({ status: "active", availableSlots: 17 });
  // The cancelled sign-up still counts among those of the last 24 hours, so four remain.
  expect((await task.operate("end")).json().error.message).toBe("最近24小时内有 4 条报名记录");
  // Three orders used 6.50 and a fee of 0.98, and 56.35 less 7.48 is 48.87.
  expect(await presses.end(task)).toBe(48_87);
});

test("an order that comes back is not paid for unseen, and rises from its own price", async () => {
  const task = await newListing(server);
  const rejected = await task.order("submit", "reject");
  // A rejected order is not running, so this raise neither pays for it nor changes its price.
  await presses.raise(task, 50);
  // Worked out for nine slots: 4.50 plus a fee of 0.68. The resubmission that follows makes it
  // ten, or 5.75, so the amount agreed to no longer fits.
  const { totalCents } = higherPriceCharge(await task.shown(), 50);
  await rejected.submit();
  const balance = await task.balance();
  const refused = await task.operate("adjust", { newUnitReward: "3.00", expectedChargeCents: totalCents });
  expect([totalCents, refused.json().error.details]).toEqual([5_18, { requiredCents: 5_75 }]);
  // The refusal must leave both the wallet and the order's price as they were, though the handler
  // raises prices before it takes the payment.
  expect([await task.balance(), (await rejected.own()).taskSnapshot.unitRewardMicros]).toEqual([
    balance,
    "2000000",
  ]);
  await presses.raise(task, 50);
  // The task now stands at 3.00 but this order at 2.50: it got the second increase on top of its
  // own 2.00.
  expect((await rejected.own()).taskSnapshot.unitRewardMicros).toBe("2500000");
});

// The limits are met from just outside. A listing has 10 slots, so 99,991 more make 100,001. A
// hundred more cost 230.00 against 77.00 in the wallet, which is 153.00 short. Prices of 2.09 and
// 4.01 are increases of 0.09 and 2.01.
test.each([
  [{ additionalSlots: 0 }, "加量份数必须为正整数"],
  [{ additionalSlots: 99_991 }, "悬赏名额不能超过100000个"],
  [{ additionalSlots: 100 }, "悬赏钱包余额不足，还差 ¥153.00"],
  [{ newUnitReward: "2.09" }, "单次加价请输入 0.10–2.00 元"],
  [{ newUnitReward: "4.01" }, "单次加价请输入 0.10–2.00 元"],
  [{ newUnitReward: "2.50", additionalSlots: 1 }, "请填写加量份数或新的单价"],
  [{ additionalSlots: 1, expectedVersion: 2 }, "任务状态已变化，请刷新后重试"],
])("%j changes nothing", async (body, message) => {
  const task = await newListing(server);
  const before = await task.shown();
  expect((await task.operate("adjust", body)).json().error.message).toBe(message);
  expect([await task.shown(), await task.balance()]).toEqual([before, 77_00]);
});

test("corrections, cancellations and approvals that cross a higher price leave every slot paid for", async () => {
  const task = await newListing(server);
  const three = (...steps: Parameters<Posted["order"]>) =>
    Promise.all([1, 2, 3].map(() => task.order(...steps)));
  // Nine of the ten slots are taken, three in each state, so one is free when the requests start.
  const [rejected, doing, waiting] = [await three("submit", "reject"), await three(), await three("submit")];
  // The requests may interleave in any way, so the checks below cannot expect a fixed price per
  // order, only that the sums agree.
  await Promise.all([
    ...rejected.map(({ submit }) => submit()),
    task.operate("adjust", { newUnitReward: "2.50" }),
    ...doing.map(({ cancel }) => cancel()),
    ...waiting.map(({ approve }) => approve()),
  ]);
  const orders = await Promise.all([...rejected, ...waiting].map(({ own }) => own()));
  const { availableSlots, rewardBudgetCents } = await task.shown();
  const promised = orders.reduce((sum, { taskSnapshot }) => sum + unitRewardCents(taskSnapshot), 0);
  // The free slot and three cancelled ones make four. The budget must equal what the six other
  // orders were promised, each at its own price, plus those four at the new price.
  expect([availableSlots, rewardBudgetCents]).toEqual([4, promised + 4 * 2_50]);
});

test("a publisher changes what his tasks offer two hundred times a day", async () => {
  const task = await newListing(server);
  const adjust = async () => (await task.operate("adjust", { additionalSlots: 1 })).statusCode;
  expect(await adjust()).toBe(200);
  // The first adjustment has created the row that this update changes. From 199 the next one is
  // the 200th and passes, and the one after it gets 429.
  await server.db.update(attempts).set({ count: 199 });
  expect([await adjust(), await adjust()]).toEqual([200, 429]);
  advanceClock(DAY);
  expect(await adjust()).toBe(200);
});

test("two tabs buy once and are refunded once", async () => {
  const task = await newListing(server);
  const atOnce = async (operation: string, body: object) => {
    const replies = await Promise.all([1, 2, 3].map(() => task.operate(operation, body)));
    // Three equal requests start together, and the replies are sorted because any of them may win.
    expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 409, 409]);
    return task.balance();
  };
  // One purchase takes 23.00 from 77.00. It also moves the task from version 3 to 4, which the
  // next call relies on.
  expect(await atOnce("adjust", { additionalSlots: 10, expectedVersion: 3 })).toBe(54_00);
  expect(await atOnce("end", { expectedVersion: 4 })).toBe(100_00);
});
