/*
 * Sends requests to one test server as a worker and a publisher, to check how task views,
 * favourites and blocks are stored, counted and listed. The tests share the server, its database,
 * these two users and a clock that is moved forward, so marks left by one test are still there for
 * the next. New tests should therefore use tasks or members of their own where they expect exact
 * lists.
 */
import { expect, test } from "vitest";
import { advanceClock } from "../base/clock";
import { mark } from "../records/marks";
import { openTestServer } from "../testing/server";
import { lockAnyTask } from "./own-task";

const server = await openTestServer();
const publisher = await server.newUser();
const worker = await server.newUser();

const titles = async (path: string) =>
  (await worker.ask("GET", path)).json().items.map(({ title }: { title: string }) => title);

test("the browsing history holds each task of the last seven days once, the latest first", async () => {
  const publish = (title: string) => server.publish({ publisherId: publisher.id, title });
  const [old, first, second] = [await publish("旧的"), await publish("甲"), await publish("乙")];
  const view = (task: { id: string }, source = "task_hall") => {
    // Moves the clock before each view, so that no two marks share a time and the expected order
    // is certain.
    advanceClock(1000);
    return worker.ask("POST", `/tasks/${task.id}/views`, { source });
  };
  await view(old);
  // Eight days in milliseconds: the view of the first task falls out of the history, the later
  // ones stay in it.
  advanceClock(8 * 86_400_000);
  await view(first);
  await view(second);
  // The second view of the same task moves it ahead of the other and replaces its source, yet adds
  // to its view count, which becomes 2.
  await view(first, "history");

  expect(await titles("/task-views/mine")).toEqual(["甲", "乙"]);
  const { items } = (await worker.ask("GET", "/task-views/mine")).json();
  expect(items[0].source).toBe("history");
  const { task } = (await publisher.ask("GET", `/tasks/${first.id}`)).json();
  expect(task.viewCount).toBe(2);
});

test("every view of a task counts, and none waits for whoever has it locked", async () => {
  const { id } = await server.publish({ publisherId: publisher.id });
  const view = async () =>
    (await worker.ask("POST", `/tasks/${id}/views`, { source: "task_hall" })).statusCode;
  const atOnce = () => Promise.all([view(), view(), view(), view()]);
  // The transaction ends only when all four views are answered, so a view that waited for the row
  // lock would hang here for good.
  const whileLocked = await server.db.transaction(async (tx) => {
    await lockAnyTask(tx, id);
    return atOnce();
  });
  // The four views made under the lock are answered but stay uncounted; the next four bring them
  // into the database, 4 + 4 = 8.
  expect([...whileLocked, ...(await atOnce())]).toEqual(Array(8).fill(200));
  expect((await publisher.read(`/tasks/${id}`)).task.viewCount).toBe(8);
});

test("favourites can be taken back, and stay listed when the task has ended", async () => {
  const kept = await server.publish({ publisherId: publisher.id, title: "留下", status: "ended" });
  const dropped = await server.publish({ publisherId: publisher.id, title: "取消" });
  // One task is added twice and must still be listed once.
  for (const { id } of [kept, dropped, kept]) await worker.ask("PUT", `/tasks/${id}/favorite`);
  await worker.ask("DELETE", `/tasks/${dropped.id}/favorite`);
  expect(await titles("/task-favorites/mine")).toEqual(["留下"]);
  expect(await titles(`/task-favorites/mine?taskId=${kept.id}`)).toEqual(["留下"]);
  expect(await titles(`/task-favorites/mine?taskId=${dropped.id}`)).toEqual([]);
  expect(await titles("/task-blocks/mine")).toEqual([]);

  await worker.ask("PUT", `/tasks/${dropped.id}/block`);
  expect(await titles("/task-blocks/mine")).toEqual(["取消"]);
});

test("favourites come in pages, the latest first", async () => {
  const member = await server.newUser();
  const added: string[] = [];
  for (let number = 0; number < 102; number++) {
    const { id } = await server.publish({ publisherId: publisher.id });
    added.unshift(id);
    await server.db.transaction((tx) => mark(tx, member.id, "favorite", id));
    // The clock moves only after every second favourite, so two neighbours can share a time and
    // the task id has to decide their order.
    if (number % 2) advanceClock(1);
  }
  const first = (await member.ask("GET", "/task-favorites/mine")).json();
  const last = (await member.ask("GET", `/task-favorites/mine?before=${first.nextBefore}`)).json();
  const listed = [first, last].flatMap(({ items }) => items).map(({ taskId }) => taskId);
  expect(listed).toEqual(added);
  expect([first.items.length, first.total, last.nextBefore]).toEqual([100, 102, null]);
});

test("nobody learns of another's draft by marking it", async () => {
  const draft = await server.publish({ publisherId: publisher.id, title: "秘密", status: "draft" });
  for (const [method, path] of [
    ["POST", "views"],
    ["PUT", "favorite"],
    ["PUT", "block"],
  ] as const) {
    const body = method === "POST" ? { source: "task_hall" } : undefined;
    const reply = await worker.ask(method, `/tasks/${draft.id}/${path}`, body);
    expect(reply.statusCode).toBe(404);
  }
});
