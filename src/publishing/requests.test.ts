// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import type { OwnTask } from "../../contract/tasks";
import { bodyOf, formOfTask, newForm } from "./form";
import { submitForReview } from "./requests";

afterEach(() => void vi.useRealTimers());

test("what had no answer goes out again with its own key and version, until the form is changed", async () => {
  const content = bodyOf({ ...newForm("其他"), title: "注册", unitReward: "2.00", quantity: "10" });
  const id = "task" as Id<"task">;
  const own = {
    id,
    status: "draft",
    version: 2,
    unitRewardMicros: "2000000",
    rewardBudgetCents: 0,
    applicationCounts: {},
  } as const;
  let task = { ...content, ...own } as unknown as OwnTask;
  const sent: [method: string, key: string, version: number][] = [];
  let lost = ["PATCH", "POST", "POST"];
  vi.stubGlobal("fetch", async (url: string, { method = "GET", body }: RequestInit) => {
    if (url.includes("/writes/")) return Response.json({ carriedOut: false });
    if (method === "GET") return Response.json({ task, settings: {} });
    const { idempotencyKey, expectedVersion } = JSON.parse(String(body));
    sent.push([method, idempotencyKey, expectedVersion]);
    if (method === lost[0]) {
      lost = lost.slice(1);
      throw new TypeError("network");
    }
    task = { ...task, version: task.version + 1, ...(method === "POST" && { status: "platform_review" }) };
    return Response.json({ task });
  });
  vi.useFakeTimers();
  const form = formOfTask(task, "edit");
  const press = () =>
    Promise.allSettled([submitForReview(form), vi.advanceTimersByTimeAsync(4000)]).then(
      ([{ status }]) => status,
    );

  expect([await press(), await press(), await press()]).toEqual(Array(3).fill("rejected"));
  form.title = "注册并登录";
  expect(await press()).toBe("fulfilled");
  const [edit, , submission, , changed, last] = sent;
  expect(sent).toEqual([edit, edit, submission, submission, changed, last]);
  expect(sent.map(([method, , version]) => `${method} ${version}`)).toEqual([
    "PATCH 2",
    "PATCH 2",
    "POST 3",
    "POST 3",
    "PATCH 3",
    "POST 4",
  ]);
  expect(new Set(sent.map(([, key]) => key)).size).toBe(4);
});
