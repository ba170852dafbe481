/*
 * Runs the deadline rules against a test server, by moving the clock past a deadline and then
 * reading through the API or calling applyDeadlines. Some tests check who gets which sign-ups
 * closed or approved by asking. Others hold a task's row lock in an open transaction while
 * requests or a sweep run into it, and look at how many connections wait and who is still
 * answered. The last ones follow rejected orders of suspended and banned workers hour by hour, and
 * a batch with one failing record. All share one server, so each test opens orders of its own.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { afterEach, expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import { advanceClock } from "../base/clock";
import { wallets } from "../database/schema";
import { openOrder, workerOn } from "../testing/orders";
import { openTestServer, waitingForLocks } from "../testing/server";
import { applyDeadlines } from "./deadlines";
import { lockAnyTask } from "./own-task";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });
// Without this the silenced console.error of one test would stay silent in those after it.
afterEach(() => void vi.restoreAllMocks());

test("whoever opens a task finds its free slots, and leaves the approvals to those they concern", async () => {
  const first = await openOrder(server);
  const { publisher, task } = first;
  const [second, idle] = [
    await workerOn(server, publisher, task.id),
    await workerOn(server, publisher, task.id),
  ];
  for (const order of [first, second, idle]) await order.signUp();
  for (const order of [first, second]) await order.submit();
  advanceClock(3_600_000);
  const stranger = await server.newUser();
  const seen = async () => {
    const { availableSlots, completedCount } = (await stranger.read(`/tasks/${task.id}`)).task;
    return { availableSlots, completedCount };
  };
  // Of 5 slots the two submitted proofs keep 2, and the idle sign-up gives its slot back as the
  // stranger reads: 3. Both proofs are overdue too, but dueForUser leaves pending ones out for a
  // stranger, so nothing is completed yet.
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 0 });
  // The worker's own read approves his proof alone. The second proof has to wait for the sweep
  // below.
  expect((await first.own()).status).toBe("approved");
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 1 });
  await applyDeadlines(server.db);
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 2 });
});

test("a crowd at a task whose sign-ups have run out leaves the database's connections to the others", async () => {
  const { task, signUp } = await openOrder(server);
  await signUp();
  const crowd = await Promise.all(Array.from({ length: 25 }, () => server.newUser()));
  advanceClock(3_600_000);
  // All 25 readers share the key "readers" in applyOnce, so the first starts the one transaction
  // that waits for the lock and the others wait for its promise.
  const replies = await askedWhileLocked(task.id, () => crowd.map(({ read }) => read(`/tasks/${task.id}`)));
  expect(replies.map((reply) => reply.task.availableSlots)).toEqual(crowd.map(() => 5));
});

test("so do the workers of a task whose proofs have all run out together, and each finds his own paid", async () => {
  const { publisher, task } = await openOrder(server, { totalSlots: 25 });
  const workers = await Promise.all(Array.from({ length: 25 }, () => workerOn(server, publisher, task.id)));
  for (const { signUp, submit } of workers) {
    await signUp();
    await submit();
  }
  advanceClock(3_600_000);
  // Here approveTogether does the sharing: one turn runs at a time, and whoever asks during it is
  // gathered for the next.
  const replies = await askedWhileLocked(task.id, () => workers.map(({ own }) => own()));
  expect(replies.map(({ status }) => status)).toEqual(workers.map(() => "approved"));
});

test("an order that somebody keeps locked holds up no other worker's app for long", async () => {
  const [locked, other] = [await openOrder(server), await openOrder(server)];
  for (const { signUp, submit } of [locked, other]) {
    await signUp();
    await submit();
  }
  advanceClock(3_600_000);
  await server.db.transaction(async (tx) => {
    await lockAnyTask(tx, locked.task.id);
    const held = locked.own();
    // The turn with the locked order must be stuck before the other worker asks, so that his
    // approval queues behind it.
    await expect.poll(() => waitingForLocks(server.db)).toBe(1);
    // Both answers come while the lock is still held, because preHandler stops waiting after
    // PATIENCE_MS and the orders are read as they stand.
    expect([(await other.own()).status, (await held).status]).toEqual(["pending", "pending"]);
  });
  // The turn went on in the background. Once the lock is gone it ends, and the next one approves
  // the other order.
  await expect.poll(async () => (await other.own()).status).toBe("approved");
});

test("proofs of many tasks that run out together leave the others free while somebody keeps one locked", async () => {
  const [free, locked] = [await openOrder(server), await openOrder(server)];
  for (const { signUp, submit } of [free, locked]) {
    await signUp();
    await submit();
  }
  const newcomer = await workerOn(server, free.publisher, free.task.id);
  advanceClock(3_600_000);
  // Kept outside the transaction, because the sweep needs the lock that the transaction holds:
  // awaiting it inside would never end.
  let swept: Promise<void> | undefined;
  await server.db.transaction(async (tx) => {
    await lockAnyTask(tx, locked.task.id);
    swept = applyDeadlines(server.db);
    await expect.poll(() => waitingForLocks(server.db)).toBe(1);
    const signedUp = newcomer.signUp().then(({ statusCode }) => statusCode);
    // The sweep may have locked the free task in the same chunk. The lock timeout of 300 ms makes
    // it let go and try each order alone, so the sign-up gets through. If not, the race yields a
    // text and the comparison fails.
    expect(await Promise.race([signedUp, sleep(10_000, "still waits")])).toBe(200);
  });
  await swept;
  expect([(await free.own()).status, (await locked.own()).status]).toEqual(["approved", "approved"]);
});

/** Somebody else reads his wallet meanwhile, and at most one connection waits for the task. */
async function askedWhileLocked<Reply>(taskId: Id<"task">, ask: () => Promise<Reply>[]) {
  const other = await server.newUser();
  let replies: Promise<Reply[]> | undefined;
  await server.db.transaction(async (tx) => {
    await lockAnyTask(tx, taskId);
    replies = Promise.all(ask());
    // Only once a request has reached the lock do the wallet reads below show that connections are
    // left over.
    await expect.poll(() => waitingForLocks(server.db)).toBeGreaterThan(0);
    for (let read = 0; read < 3; read++) await other.read("/wallet");
    expect(await waitingForLocks(server.db)).toBeLessThanOrEqual(1);
  });
  // Awaited after the commit, which lets the waiting request go on.
  return (await replies) ?? [];
}

test("whoever opens a task waits for fifty of its sign-ups that have run out, and a crowd finds all their slots", async () => {
  const { publisher, task } = await openOrder(server, { totalSlots: 60 });
  for (let worker = 0; worker < 60; worker++) await (await workerOn(server, publisher, task.id)).signUp();
  advanceClock(3_600_000);
  const freeSlots = async ({ read }: typeof publisher) =>
    (await read(`/tasks/${task.id}`)).task.availableSlots;
  // All 60 sign-ups are overdue, but enoughOf hands a reader the first MOST_AT_ONCE, so 50 slots
  // are free and 10 still held.
  expect(await freeSlots(await server.newUser())).toBe(50);
  const crowd = await Promise.all(Array.from({ length: 55 }, () => workerOn(server, publisher, task.id)));
  const replies = await Promise.all(crowd.map(({ signUp }) => signUp()));
  // 55 workers want 50 free slots, so this succeeds only if some of the 10 left over are closed on
  // the way.
  expect(replies.map(({ statusCode }) => statusCode)).toEqual(crowd.map(() => 200));
  // The 10 are the publisher's own concern, so his read closes any still open: 60 slots less 55
  // new sign-ups.
  expect(await freeSlots(publisher)).toBe(5);
});

/**
 * Each round hands in and rejects once. After the third rejection the worker can no longer
 * resubmit, only appeal.
 */
async function rejectedOrder(rejections: number) {
  const order = await openOrder(server);
  await order.signUp();
  for (let rejection = 0; rejection < rejections; rejection++) {
    await order.submit();
    await order.reject();
  }
  const dispose = (action: "suspend" | "ban" | "restore") =>
    administrator.ask("POST", "/admin/violations", {
      userId: order.worker.id,
      action,
      reason: "例行核查",
      idempotencyKey: randomUUID(),
    });
  const freeSlots = async () => (await order.publisher.read("/publisher/tasks")).items[0].availableSlots;
  return { ...order, dispose, freeSlots };
}

/** The sweep comes by all the time. */
async function pass(hours: number) {
  // In hourly steps waitForMember meets each deadline soon after it passes and can move it on
  // again and again, as with a running server.
  for (let hour = 0; hour < hours; hour++) {
    advanceClock(3_600_000);
    await applyDeadlines(server.db);
  }
}

test.each([
  { rejections: 1, answer: "submit" },
  { rejections: 3, answer: "appeal" },
] as const)(
  "after rejection $rejections a suspended worker finds his order again, with a day to $answer",
  async ({ rejections, answer }) => {
    const { worker, dispose, ...order } = await rejectedOrder(rejections);
    await dispose("suspend");
    // 167 hours, one short of the 168 after which a suspended worker's order is closed.
    await pass(6 * 24 + 23);
    await dispose("restore");
    // 190 hours after the rejection the order is still open only because restoring him moved its
    // deadline to a day from then.
    await pass(23);
    // The new headers are written into the same object, as the order's functions take none as an
    // argument.
    Object.assign(worker.headers, (await server.signIn(worker)).headers);
    expect((await order[answer]()).statusCode).toBe(200);
  },
);

// A suspension lets sweeps postpone the deadline until seven days after the rejection. A ban
// postpones nothing, so the order closes at its first deadline.
test.each([
  { disposition: "suspend", rejections: 1, hours: 7 * 24 },
  { disposition: "suspend", rejections: 3, hours: 7 * 24 },
  { disposition: "ban", rejections: 1, hours: 24 },
] as const)(
  "after a $disposition an order rejected $rejections times holds its slot for $hours hours",
  async ({ disposition, rejections, hours }) => {
    const { dispose, freeSlots } = await rejectedOrder(rejections);
    await dispose(disposition);
    await pass(hours - 1);
    // One hour before the end the order still holds one of the 5 slots.
    expect(await freeSlots()).toBe(4);
    await pass(1);
    expect(await freeSlots()).toBe(5);
  },
);

test("what came due together is applied before each of many reads, whatever one broken record does", async () => {
  const first = await openOrder(server);
  const { publisher, task } = first;
  const orders = [
    first,
    await workerOn(server, publisher, task.id),
    await workerOn(server, publisher, task.id),
  ];
  for (const order of orders) {
    await order.signUp();
    await order.submit();
  }
  const [broken, ...sound] = orders;
  // Without a wallet this worker cannot be paid, which makes the approval of all three in one
  // transaction fail.
  await server.db.delete(wallets).where(eq(wallets.userId, broken?.worker.id as typeof publisher.id));
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  advanceClock(3_600_000);

  const replies = await Promise.all(
    Array.from({ length: 30 }, () => publisher.ask("GET", "/publisher/tasks")),
  );
  // The chunk fails as a whole and is then tried one by one, so the two sound orders are paid. The
  // 30 reads share that work under the publisher's id, and each sees the result.
  expect(replies.map((reply) => reply.json().items[0].completedCount)).toEqual(replies.map(() => 2));
  for (const order of sound) expect((await order.own()).status).toBe("approved");
  expect(log).toHaveBeenCalled();
  const { items: told } = (await publisher.ask("GET", "/notifications")).json();
  const ofTask = { data: { entityType: "task", entityId: task.id } };
  // Two approvals in separate transactions leave one notice, because its key is made of the task
  // and the hour.
  expect(told.filter(({ title }: { title: string }) => title === "超时未审核，已自动通过")).toMatchObject([
    ofTask,
  ]);
});
