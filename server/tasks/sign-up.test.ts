/*
 * Checks through HTTP who may sign up for a task and on what terms: the last slot, repeats, own
 * tasks, requests sent twice, the limits on running sign-ups, and terms or payouts that changed
 * meanwhile. Requests are sent at once where a race is the point. The refusals are compared by
 * message or code, since several different ones share the status 409.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { advanceClock } from "../base/clock";
import { newId } from "../base/ids";
import { only } from "../database/connection";
import { applications, tasks } from "../database/schema";
import { openOrder, workerOn } from "../testing/orders";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const publisher = await server.newUser();

/**
 * The defaults suit a newly published task at version 1. Workers may share the key: in the first
 * test eight use the same one and are still told apart.
 */
const signUp = (worker: TestUser, taskId: string, idempotencyKey = "acquire-1", expectedTaskVersion = 1) =>
  worker.ask("POST", `/tasks/${taskId}/applications`, { idempotencyKey, expectedTaskVersion });

test("two workers never share the last slot", async () => {
  const task = await server.publish({ publisherId: publisher.id, totalSlots: 1 });
  const workers = await Promise.all(Array.from({ length: 8 }, () => server.newUser()));
  // All eight ask at the same time for one slot, so the outcome depends on the locking and not on
  // who came first.
  const replies = await Promise.all(workers.map((worker) => signUp(worker, task.id)));
  expect(replies.map((reply) => reply.statusCode).sort()).toEqual([200, 409, 409, 409, 409, 409, 409, 409]);
  expect(replies.find((reply) => reply.statusCode === 409)?.json().error.message).toBe("任务名额已满");
});

test.each([
  { repeatMode: "once", message: "该会员已完成过此任务", nextDay: 409 },
  { repeatMode: "daily", message: "该会员今日完成次数已达上限", nextDay: 200 },
] as const)(
  "a task for $repeatMode is not taken again after its approval",
  async ({ message, nextDay, ...terms }) => {
    const order = await openOrder(server, { ...terms, repeatMax: 0 });
    for (const step of [order.signUp, order.submit, order.approve]) await step();
    expect((await order.signUp()).json().error.message).toBe(message);
    // A day later the daily task is open to the worker again, while the one for "once" still
    // refuses him.
    advanceClock(24 * 3_600_000);
    expect((await order.signUp()).statusCode).toBe(nextDay);
  },
);

test("nobody takes a task of his own, nor one that keeps out whoever has done its project", async () => {
  const order = await openOrder(server, { bountyName: "同一个项目" });
  for (const step of [order.signUp, order.submit, order.approve]) await step();
  // Another publisher's task, linked to the finished one by its project name alone. The wish to
  // keep repeaters out stands on this task; the first one did not set it.
  const other = await server.publish({
    publisherId: publisher.id,
    bountyName: "同一个项目",
    hideSameProject: true,
  });
  const refusals = [await signUp(publisher, other.id), await signUp(order.worker, other.id)];
  expect(refusals.map((reply) => reply.json().error.message)).toEqual([
    "不能报名自己发布的任务",
    "已完成过同类任务",
  ]);
});

test("a sign-up whose reply was lost and that is sent again is one sign-up", async () => {
  const task = await server.publish({ publisherId: publisher.id });
  const worker = await server.newUser();
  const replies = await Promise.all([signUp(worker, task.id), signUp(worker, task.id)]);
  const ids = replies.map((reply) => reply.json().application.id);
  expect(new Set(ids).size).toBe(1);
  const { items } = (await worker.ask("GET", "/tasks")).json();
  // Both requests together took one slot, not two.
  expect(items.find(({ id }: { id: string }) => id === task.id).availableSlots).toBe(9);

  // The same key with another version is a different request, so it is refused for the key and
  // does not get the earlier reply.
  const other = await signUp(worker, task.id, "acquire-1", 2);
  expect(other.json().error.code).toBe("IDEMPOTENCY_KEY_REUSED");
});

test.each([
  { had: 50, status: "doing", message: "您已有50个任务等待提交，请先提交或取消一些，再报名新任务" },
  { had: 500, status: "pending", message: "您已有500个报名尚未结束，请等待其中一些审核完成，再报名新任务" },
] as const)("a worker who has $had sign-ups that are $status ends some of them first", async (limit) => {
  const order = await openOrder(server);
  await order.signUp();
  const first = await only(server.db.select().from(tasks).where(eq(tasks.id, order.task.id)));
  const signedUp = await only(
    server.db.select().from(applications).where(eq(applications.taskId, order.task.id)),
  );
  // One fewer than the limit, because the order's own sign-up counts as well: 49 and 1 make 50. In
  // the second case that one is still "doing", so 499 pending and 1 doing reach 500 without
  // touching the lower limit.
  const others = Array.from({ length: limit.had - 1 }, () => ({
    ...first,
    id: newId<"task">(),
    rewardBudgetCents: 0,
    serviceFeeCents: 0,
  }));
  await server.db.insert(tasks).values(others);
  await server.db.insert(applications).values(
    others.map(({ id: taskId }) => ({
      ...signedUp,
      id: newId<"application">(),
      orderNo: randomUUID(),
      taskId,
      status: limit.status,
    })),
  );
  const task = await server.publish({ publisherId: publisher.id });
  expect((await signUp(order.worker, task.id)).json().error?.message).toBe(limit.message);
  // At the limit, asking again for a task he already holds still succeeds, since it adds nothing.
  expect((await order.signUp()).statusCode, "what he has already").toBe(200);
  // One cancellation brings him just below the limit, and the task refused a moment ago is open to
  // him.
  await order.cancel();
  expect((await signUp(order.worker, task.id)).statusCode).toBe(200);
});

test("who has not seen the present terms is asked to look at them first", async () => {
  const task = await server.publish({ publisherId: publisher.id, version: 2, termsVersion: 2 });
  const worker = await server.newUser();
  // Each try has its own key, so the second counts as a new request and not as the first one
  // altered.
  const before = await signUp(worker, task.id, "before", 1);
  expect(before.json().error).toEqual({
    code: "VERSION_CONFLICT",
    message: "赏金或任务要求刚有更新，请核对后再报名",
  });
  expect((await signUp(worker, task.id, "after", 2)).statusCode).toBe(200);
});

test("a worker is paid what he saw when he signed up, or is asked to look again", async () => {
  const order = await openOrder(server, { unitRewardMicros: 8_000_000 });
  // The task version stays at 1 throughout, so a conflict here can come only from the expected
  // payout. A fresh key keeps the tries apart.
  const ask = (expectedPayoutCents?: number) => {
    const body = { expectedTaskVersion: 1, expectedPayoutCents, idempotencyKey: randomUUID() };
    return order.worker.ask("POST", `/tasks/${order.task.id}/applications`, body);
  };
  const administrator = await server.newUser({ role: "admin" });
  const slip = {
    memberPayoutRateBps: 900,
    publisherServiceFeeBps: 1500,
    dailyFreeRefreshCount: 0,
    giftedTopCount: 0,
    priorityReview: false,
    dedicatedService: false,
    description: "",
    expectedVersion: 1,
  };
  const saved = await administrator.ask("PATCH", "/admin/membership-benefits/free", slip);
  expect(saved.statusCode, saved.body).toBe(200);

  // The reward is 800 cents, and 900 bps of it are 72. Expecting 720 is therefore refused, and
  // expecting 72 is accepted.
  expect((await ask(7_20)).json().error.code).toBe("VERSION_CONFLICT");
  const { application } = (await ask(72)).json();
  expect(application.memberPayoutRateBps).toBe(900);
  // An app of the first release names none.
  const other = await workerOn(server, order.publisher, order.task.id);
  expect((await other.signUp()).statusCode).toBe(200);
});
