/*
 * Tests how publishers decide on submitted proofs, and what the clock decides in their place.
 * openOrder gives a task with one worker, workerOn adds further workers, and their calls sign up,
 * submit and read the order. Time passes through advanceClock, and due decisions are made by
 * applyDeadlines or on the next request. Several tests let decisions race and then check that each
 * order was paid once. The ledger is searched for mismatches after each test, and the owners'
 * share is checked once at the end.
 */
import { randomUUID } from "node:crypto";
import { afterAll, afterEach, expect, test } from "vitest";
import { RESUBMIT_HOURS } from "../../rules/deadlines";
import { advanceClock } from "../base/clock";
import { findMismatches } from "../ledger/invariants";
import { applyDeadlines } from "../tasks/deadlines";
import { fund } from "../testing/money";
import { type Actor, openOrder, workerOn } from "../testing/orders";
import { checkOwnersShare } from "../testing/owners-share";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
afterAll(() => checkOwnersShare(server.db));
afterEach(async () => {
  expect(await findMismatches(server.db)).toEqual([]);
});

/**
 * A reward of 2.00 reaches the worker as 1.80, which is the 180 expected throughout.
 */
const income = async ({ worker }: Actor) => (await worker.read("/wallet")).account.income_balance_cents;

/**
 * Reads the revision first, as a publisher looking at the proof would. The key is new each time,
 * so requests are not recognised as repetitions by their key.
 */
async function approve(publisher: TestUser, { own }: Actor) {
  const { id, revision } = await own();
  return publisher.ask("POST", `/publisher/applications/${id}/review`, {
    decision: "approve",
    expectedRevision: revision,
    idempotencyKey: randomUUID(),
  });
}

test("an order approved four times at once is paid once", async () => {
  const order = await openOrder(server);
  await order.signUp();
  await order.submit();
  const replies = await Promise.all([1, 2, 3, 4].map(() => approve(order.publisher, order)));
  // The three that come too late get the approved order as well, and no error.
  expect(replies.map((reply) => reply.json().application?.status)).toEqual(Array(4).fill("approved"));
  expect(await income(order)).toBe(180);
});

test("the publisher and the clock, in several processes, pay an order once", async () => {
  const order = await openOrder(server);
  await order.signUp();
  await order.submit();
  const { id } = await order.own();
  // The review time is one hour, and 30 milliseconds of it are left.
  advanceClock(3_600_000 - 30);
  const body = { decision: "approve", expectedRevision: 1, idempotencyKey: "approve" };
  // The sweeps start 4 milliseconds apart, from 0 to 76, so some come before the deadline and some
  // after it, while the publisher's approval is under way.
  const sweeps = Array.from({ length: 20 }, async (_, index) => {
    await new Promise((resolve) => setTimeout(resolve, index * 4));
    await applyDeadlines(server.db);
  });
  // The reply to the publisher is not checked, since either side may win. What counts is one
  // payment.
  await Promise.all([order.publisher.ask("POST", `/publisher/applications/${id}/review`, body), ...sweeps]);
  expect((await order.own()).status).toBe("approved");
  expect(await income(order)).toBe(180);
});

test("a proof sent at the last moment counts, or the slot is free again", async () => {
  const order = await openOrder(server);
  const others = await Promise.all([1, 2, 3].map(() => workerOn(server, order.publisher, order.task.id)));
  const all = [order, ...others];
  // All sign up before the clock moves, so that their deadlines lie close together, about 40
  // milliseconds ahead in the next step.
  for (const { signUp } of all) await signUp();
  advanceClock(3_600_000 - 40);
  await Promise.all([...all.map(({ submit }) => submit()), ...all.map(() => applyDeadlines(server.db))]);
  // One more sweep after the race, for orders whose time ran out while the others were at work.
  await applyDeadlines(server.db);
  // Timing decides which of the two it is, but no order may be left in between.
  for (const { own } of all) expect(["pending", "expired"]).toContain((await own()).status);
});

test("many submissions are approved together or not at all", async () => {
  const order = await openOrder(server);
  const other = await workerOn(server, order.publisher, order.task.id);
  for (const { signUp, submit } of [order, other]) {
    await signUp();
    await submit();
  }
  // The first order is always sent with the right revision, and the argument varies the second. A
  // failure caused by the second must hold back the first too.
  const approveBoth = async (expectedRevision: number, user = order.publisher) =>
    user.ask("POST", "/publisher/applications/batch-review", {
      items: [
        { id: (await order.own()).id, expectedRevision: 1 },
        { id: (await other.own()).id, expectedRevision },
      ],
      idempotencyKey: randomUUID(),
    });
  // The worker may not approve his own order: to him it does not exist.
  expect((await approveBoth(1, order.worker)).statusCode).toBe(404);
  const changed = "部分审核记录已变化，请刷新后重试";
  expect((await approveBoth(0)).json().error.message).toBe(changed);
  // Once rejected, the second order is neither pending nor approved, so the batch is refused
  // again.
  await other.reject();
  expect((await approveBoth(1)).json().error.message).toBe(changed);
  // The first order was in order both times and still has not been paid.
  expect(await income(order)).toBe(0);
  await other.submit();
  // The second round has a new key and finds both orders approved. It reports 2 again but pays
  // nothing.
  for (const _time of ["first", "again"]) {
    expect((await approveBoth(2)).json()).toEqual({ updatedCount: 2 });
    expect([await income(order), await income(other)]).toEqual([180, 180]);
  }

  const operations = await order.publisher.ask("GET", `/publisher/tasks/${order.task.id}/operations`);
  const { items } = operations.json();
  // Newest first, with two approvals and not four: the repeated batch has left no entry.
  expect(items.map(({ operation }: { operation: string }) => operation)).toEqual([
    "submission-approved",
    "submission-approved",
    "submission-rejected",
  ]);
  expect(items[0].actor.publicId).toBe(order.publisher.publicId);
});

test("what a publisher decides counts as read and hides no appeal; what the clock decides does not", async () => {
  const appealed = await openOrder(server);
  const { publisher, task } = appealed;
  const [first, second, late] = await Promise.all([1, 2, 3].map(() => workerOn(server, publisher, task.id)));
  // The notices arrive newest first and are turned round, so the expectations read in order of
  // time.
  const unread = async () => {
    const { items } = await publisher.read("/notifications?status=unread");
    return items.map(({ title }: { title: string }) => title).reverse();
  };
  await appealed.signUp();
  // The third rejection is the last one and opens the way to an appeal.
  for (let rejection = 1; rejection <= 3; rejection++) {
    await appealed.submit();
    await appealed.reject();
  }
  await appealed.appeal();
  const items = [];
  for (const { signUp, submit, own } of [first, second, late] as Actor[]) {
    await signUp();
    await submit();
    items.push({ id: (await own()).id, expectedRevision: 1 });
  }
  // Two of the three waiting orders are decided. The third is left for the clock.
  const both = { items: items.slice(0, 2), idempotencyKey: "both" };
  expect((await publisher.ask("POST", "/publisher/applications/batch-review", both)).statusCode).toBe(200);
  // The request for the third order and the appeal remain. Those for the decided orders are gone,
  // including the three of the appealed one.
  expect(await unread()).toEqual(["收到订单申诉", "有新的提交待审核"]);
  advanceClock(3_600_000);
  await applyDeadlines(server.db);
  // The clock's approval adds its own notice and leaves the request unread, as the publisher has
  // not seen that proof.
  expect(await unread()).toEqual(["收到订单申诉", "有新的提交待审核", "超时未审核，已自动通过"]);
});

// The first order is approved beforehand in one of two ways, and the publisher then approves both,
// not knowing of it.
test.each([
  { by: "the clock", isByClock: true },
  { by: "another window", isByClock: false },
])("what $by has approved meanwhile counts as done, alone and in a batch", async ({ isByClock }) => {
  const order = await openOrder(server);
  const other = await workerOn(server, order.publisher, order.task.id);
  const items = [];
  for (const { signUp, submit, own } of [order, other]) {
    await signUp();
    await submit();
    items.push({ id: (await own()).id, expectedRevision: 1 });
    // Forty minutes pass after each submission. At the end the first proof is 80 minutes old and
    // past the hour, and the second is 40 minutes old and still open.
    if (isByClock) advanceClock(40 * 60_000);
  }
  const approve = (body: object) => order.publisher.ask("POST", "/publisher/applications/batch-review", body);
  if (!isByClock) await approve({ items: items.slice(0, 1), idempotencyKey: "first" });
  const reply = await approve({ items, idempotencyKey: "both" });
  // The order that was already approved is counted with the one approved now.
  expect(reply.json()).toEqual({ updatedCount: 2 });
  const { id } = await order.own();
  const approveAlone = (expectedRevision: number) =>
    order.publisher.ask("POST", `/publisher/applications/${id}/review`, {
      ...{ decision: "approve", onlyIfPending: true, expectedRevision },
      idempotencyKey: `alone-${expectedRevision}`,
    });
  const approved = { status: "approved", autoApproved: isByClock };
  // The request asks for pending orders only, yet an approved one is no error, because the wish is
  // fulfilled.
  expect((await approveAlone(1)).json().application).toMatchObject(approved);
  // The publisher saw an earlier proof than the one that was paid.
  expect((await approveAlone(0)).json().error.code).toBe("VERSION_CONFLICT");
  expect([await income(order), await income(other)]).toEqual([180, 180]);
  // The second order was approved by the publisher in both cases, so it does not carry the clock's
  // mark.
  expect([(await order.own()).autoApproved, (await other.own()).autoApproved]).toEqual([isByClock, false]);
  const late = {
    decision: "reject",
    reason: "截图模糊",
    evidence: [],
    expectedRevision: 1,
    idempotencyKey: "late",
  };
  const refusal = await order.publisher.ask("POST", `/publisher/applications/${id}/review`, late);
  // The refusal tells the publisher whether the time ran out or the order was decided otherwise.
  expect(refusal.json().error.message).toContain(isByClock ? "已超过审核时限" : "只有待审核提交可以驳回");
  expect((await order.submit()).json().error.message).toContain("¥1.80 已存入收益钱包");
});

test("a rejection needs a reason, and the revision that the publisher saw", async () => {
  const order = await openOrder(server);
  await order.signUp();
  await order.submit();
  const { id } = await order.own();
  // The revision defaults to 1, the first proof's, and the key is new for each call, so the last
  // refusal below comes from the order's state.
  const reject = (reason: string, expectedRevision = 1) =>
    order.publisher.ask("POST", `/publisher/applications/${id}/review`, {
      decision: "reject",
      reason,
      evidence: [],
      expectedRevision,
      idempotencyKey: randomUUID(),
    });
  // One character is too short for a reason; two are enough.
  expect((await reject("少")).json().error.message).toBe("请填写至少2个字的驳回原因");
  expect((await reject("截图模糊", 0)).json().error.code).toBe("VERSION_CONFLICT");
  const rejected = (await reject("截图模糊")).json().application;
  expect(rejected).toMatchObject({
    status: "member_rejected",
    rejectionReason: "截图模糊",
    rejectionCount: 1,
  });
  expect((await reject("截图模糊")).json().error.message).toBe("只有待审核提交可以驳回");
});

/** Two slots for 2.00 each: the first order is rejected, the second comes after a rise to 2.50 and is paid. */
async function paidAfterRise() {
  const order = await openOrder(server, { totalSlots: 2 });
  const { publisher, task } = order;
  await order.signUp();
  await order.submit();
  await order.reject();
  // The rise applies to the one free slot: 0.50 and a fee of 0.08, which is 15 percent rounded up
  // from 0.075. The other slot is held by the rejected order and stays at 2.00.
  await fund(server, publisher, { bountyCents: 58 });
  const raise = { newUnitReward: "2.50", expectedVersion: 1, idempotencyKey: "raise" };
  await publisher.ask("POST", `/publisher/tasks/${task.id}/adjust`, raise);
  const other = await workerOn(server, publisher, task.id);
  await other.signUp();
  await other.submit();
  await other.approve();
  return { order, other };
}

test("a slot that was paid for at a lower price closes with its order, and the last one ends the task", async () => {
  const { order, other } = await paidAfterRise();
  // The worker gets nine tenths of the new reward of 2.50.
  expect(await income(other)).toBe(225);
  advanceClock(RESUBMIT_HOURS * 3_600_000);
  expect((await order.own()).status).toBe("resubmit_expired");
  const { items } = await order.publisher.read("/publisher/tasks");
  // The slot of the expired order is taken off the total and not offered again at 2.50. The paid
  // one is all that is left, so the task ends.
  expect(items[0]).toMatchObject({ status: "ended", totalSlots: 1, availableSlots: 0 });
});

test("what a task has not used comes back at its end, in one entry", async () => {
  const { publisher } = (await paidAfterRise()).order;
  advanceClock(RESUBMIT_HOURS * 3_600_000);
  // No sweep is called here; reading the list is enough to find the task ended and refunded.
  expect((await publisher.read("/publisher/tasks")).items[0].refundedCents).toBe(230);
  const { account, ledger } = await publisher.read("/wallet");
  // The refund is the whole balance, so the 58 cents were used up by the rise.
  expect(account.bounty_balance_cents).toBe(230);
  // 4.50 and 0.68 were paid, 2.50 and 0.38 of it are used.
  expect(ledger[0]).toMatchObject({
    kind: "task_end_refund",
    amount_cents: 230,
    detail: { refundRewardCents: 200, refundFeeCents: 30, refundTotalCents: 230 },
  });
});

// The batches add up to more than the two days left, as part of them is already used. After a day,
// one day remains: the last batch gives back its half day and the first one the other half.
test("the top time that is left when a task ends goes back to the stock", async () => {
  const day = 86_400;
  const order = await openOrder(server, {
    totalSlots: 1,
    toppedUntil: new Date(Date.now() + 2 * day * 1000),
    topBatches: [
      { seconds: 2 * day, expiresAt: null },
      { seconds: day / 2, expiresAt: null },
    ],
  });
  await order.signUp();
  await order.submit();
  advanceClock(RESUBMIT_HOURS * 3_600_000);
  const { items } = await order.publisher.read("/publisher/tasks");
  expect(items[0]).toMatchObject({ status: "ended", toppedUntil: null });
  const stock = await server.db.query.stock.findMany({
    where: (row, { eq }) => eq(row.userId, order.publisher.id),
  });
  // Each batch comes back as a row of its own, so the rows are added up.
  const secondsBack = stock.reduce((sum, { quantity }) => sum + quantity, 0);
  // Thirty seconds are allowed for the running time of the test, but more than a day must not come
  // back.
  expect(secondsBack).toBeGreaterThan(day - 30);
  expect(secondsBack).toBeLessThanOrEqual(day);
});
