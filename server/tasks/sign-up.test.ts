import { expect, test } from "vitest";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const publisher = await server.newUser();

const signUp = (worker: TestUser, taskId: string, idempotencyKey = "acquire-1", expectedTaskVersion = 1) =>
  worker.ask("POST", `/tasks/${taskId}/applications`, { idempotencyKey, expectedTaskVersion });

test("two workers never share the last slot", async () => {
  const task = await server.publish({ publisherId: publisher.id, totalSlots: 1 });
  const workers = await Promise.all(Array.from({ length: 8 }, () => server.newUser()));
  const replies = await Promise.all(workers.map((worker) => signUp(worker, task.id)));
  expect(replies.map((reply) => reply.statusCode).sort()).toEqual([200, 409, 409, 409, 409, 409, 409, 409]);
  expect(replies.find((reply) => reply.statusCode === 409)?.json().error.message).toBe("任务名额已满");
});

test("a sign-up whose reply was lost and that is sent again is one sign-up", async () => {
  const task = await server.publish({ publisherId: publisher.id });
  const worker = await server.newUser();
  const replies = await Promise.all([signUp(worker, task.id), signUp(worker, task.id)]);
  const ids = replies.map((reply) => reply.json().application.id);
  expect(new Set(ids).size).toBe(1);
  const { items } = (await worker.ask("GET", "/tasks")).json();
  expect(items.find(({ id }: { id: string }) => id === task.id).availableSlots).toBe(9);

  const other = await signUp(worker, task.id, "acquire-1", 2);
  expect(other.json().error.code).toBe("IDEMPOTENCY_KEY_REUSED");
});
