import { eq } from "drizzle-orm";
import { afterEach, expect, test, vi } from "vitest";
import { advanceClock } from "../base/clock";
import { wallets } from "../database/schema";
import { openOrder, workerOn } from "../testing/orders";
import { openTestServer } from "../testing/server";
import { applyDeadlines } from "./deadlines";

const server = await openTestServer();
afterEach(() => void vi.restoreAllMocks());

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
  await server.db.delete(wallets).where(eq(wallets.userId, broken?.worker.id as typeof publisher.id));
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  advanceClock(3_600_000);

  const replies = await Promise.all(
    Array.from({ length: 30 }, () => publisher.ask("GET", "/publisher/tasks")),
  );
  expect(replies.map((reply) => reply.json().items[0].completedCount)).toEqual(replies.map(() => 2));
  for (const order of sound) expect((await order.own()).status).toBe("approved");
  expect(log).toHaveBeenCalled();
  const { items: told } = (await publisher.ask("GET", "/notifications")).json();
  const ofTask = { data: { entityType: "task", entityId: task.id } };
  expect(told.filter(({ title }: { title: string }) => title === "超时未审核，已自动通过")).toMatchObject([
    ofTask,
  ]);
});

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
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 0 });
  expect((await first.own()).status).toBe("approved");
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 1 });
  await applyDeadlines(server.db);
  expect(await seen()).toEqual({ availableSlots: 3, completedCount: 2 });
});
