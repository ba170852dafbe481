// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

let api: typeof import("../client/api").api;
let asked: string[];
let mayCountOthers: () => Promise<boolean>;

/** A server that answers these addresses, and 404 in its own words to any other */
async function open(replies: Record<string, object>) {
  let atOnce = 0;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address) => {
    const path = String(address).replace(/^.*\/api\/v1/, "");
    asked.push(path);
    expect(++atOnce).toBeLessThanOrEqual(5);
    await new Promise((answer) => setTimeout(answer));
    atOnce--;
    const reply = replies[path.replace(/\?.*/, "")];
    return reply
      ? Response.json(reply)
      : Response.json({ error: { code: "NOT_FOUND", message: "记录不存在" } }, { status: 404 });
  });
  vi.resetModules();
  ({ api } = await import("../client/api"));
  ({ mayCountOthers } = await import("./basic-server"));
}

beforeEach(() => {
  asked = [];
});

const waiting = (id: string, submittedAt: string) => ({ id, status: "pending", submittedAt });

test("a server that counts nothing: whoever reads one task gets the counts of all, a few requests at a time", async () => {
  const tasks = Array.from({ length: 30 }, (_, at) => ({ id: `t${at}`, status: at ? "active" : "draft" }));
  const ofTask = (id: string) => [
    `/publisher/tasks/${id}/applications`,
    { items: [waiting(`${id}-late`, "2026-08-02"), waiting(`${id}-early`, "2026-08-01")] },
  ];
  await open({
    "/publisher/tasks": { items: tasks },
    ...Object.fromEntries(tasks.map(({ id }) => ofTask(id))),
  });
  const ask = () => api("GET /publisher/tasks", { query: { limit: 1 } });
  const [counts] = await Promise.all([ask(), ask()]);
  expect(counts).toMatchObject({ taskCounts: { active: 29, draft: 1 }, applicationCounts: { pending: 58 } });
  // Both together have asked about most tasks once.
  expect(asked.length).toBeLessThan(45);

  asked = [];
  expect(await mayCountOthers()).toBe(false);
  expect(asked).toHaveLength(1);
  Object.assign(tasks[1] ?? {}, { availableSlots: 1 });
  expect(await mayCountOthers()).toBe(true);

  const { items } = await api("GET /publisher/applications", { query: { status: ["pending"] } });
  expect(items[0]).toMatchObject({ id: "t1-early", taskId: "t1" });
  const one = await api("GET /publisher/applications/:id", { id: "t7-late" });
  expect(one.application).toMatchObject({ taskId: "t7", status: "pending" });
});

test("what our own server does not find is gone, and nothing else is asked for its sake", async () => {
  await open({ "/publisher/tasks": { items: [], taskCounts: { active: 0 } } });
  await api("GET /publisher/tasks");
  await expect(api("GET /publisher/applications/:id", { id: "gone" })).rejects.toThrow("记录不存在");
  expect(asked).toEqual(["/publisher/tasks", "/publisher/applications/gone"]);
});
