// @vitest-environment happy-dom
import { afterEach, describe, expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import type { OwnTask } from "../../contract/tasks";
import { bodyOf, formOfTask, newDraftKey, newForm, type PublishForm } from "./form";
import { submitForReview } from "./requests";

afterEach(() => void vi.useRealTimers());

/**
 * Enough of a form to be sent; the tests take their task's content from it as well.
 */
const filledIn = { ...newForm("其他"), title: "注册", unitReward: "2.00", quantity: "10" };
const draft = {
  ...bodyOf(filledIn),
  id: "task" as Id<"task">,
  status: "draft",
  version: 2,
  unitRewardMicros: "2000000",
  rewardBudgetCents: 0,
  applicationCounts: {},
} as unknown as OwnTask;

async function press(form: PublishForm, submit = submitForReview) {
  // Waiting inside the submission runs on fake timers, so the clock is moved on by 9 seconds while
  // it is under way. allSettled turns a failure into a status instead of ending the test.
  const [{ status }] = await Promise.allSettled([submit(form), vi.advanceTimersByTimeAsync(9000)]);
  return status;
}

test("what had no answer goes out again with its own key and version, until the form is changed", async () => {
  let task = draft;
  const sent: [method: string, key: string, version: number][] = [];
  // The requests that get no answer, in this order. Each is dropped before the task changes, so
  // its version stays.
  let lost = ["PATCH", "POST", "POST"];
  vi.stubGlobal("fetch", async (url: string, { method = "GET", body }: RequestInit) => {
    // Asked about a key, this server says that nothing was carried out, so a lost request stays a
    // failure.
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
  // The first press loses its PATCH. The second repeats it, which raises the version from 2 to 3,
  // and loses the POST. The third loses the same POST again.
  expect([await press(form), await press(form), await press(form)]).toEqual(Array(3).fill("rejected"));
  form.title = "注册并登录";
  expect(await press(form)).toBe("fulfilled");
  const [edit, , submission, , changed, last] = sent;
  // A repeat has to equal the first sending in method, key and version.
  expect(sent).toEqual([edit, edit, submission, submission, changed, last]);
  expect(sent.map(([method, , version]) => `${method} ${version}`)).toEqual([
    "PATCH 2",
    "PATCH 2",
    "POST 3",
    "POST 3",
    "PATCH 3",
    "POST 4",
  ]);
  // Six requests went out with four keys, as the first edit and the first submission each went out
  // twice.
  expect(new Set(sent.map(([, key]) => key)).size).toBe(4);
});

describe.each([
  { kept: "each outcome", isKept: () => true },
  { kept: "only what was carried out", isKept: (status: number) => status === 200 },
])("a server that keeps $kept and cannot be asked about a key", ({ isKept }) => {
  // A 500 on the submission needs a third press: a server that has kept it gives it again for the
  // same key, and only then does the form let go of that key.
  test.each([
    { address: "/tasks", status: 400, presses: 2 },
    { address: "/tasks", status: 409, presses: 2 },
    { address: "/tasks", status: 500, presses: 2 },
    { address: "/submit-review", status: 500, presses: 3 },
  ])("that answers $address with $status first is paid within $presses presses, and once", async (fault) => {
    const tasks = new Map<string, OwnTask>();
    const outcomes = new Map<string, [reply: object, status: number]>();
    let isFaulty = true;
    // Creating has no id in its address and no expected version, so it starts from version 0. A
    // write counts only for a draft at the expected version, so a task submitted at version 1
    // stands at 2 and refuses a second submission with 409.
    function carryOut(url: string, expectedVersion = 0): [reply: object, status: number] {
      const error = { code: "REFUSED", message: "标题含违禁词" };
      // The fault strikes once, before anything is stored.
      if (isFaulty && url.endsWith(fault.address)) {
        isFaulty = false;
        return [{ error }, fault.status];
      }
      const id = /task-\d/.exec(url)?.[0] ?? `task-${tasks.size + 1}`;
      const { version, status } = tasks.get(id) ?? { version: 0, status: "draft" };
      if (version !== expectedVersion || status !== "draft") return [{ error }, 409];
      const next = url.endsWith("/submit-review") ? "platform_review" : "draft";
      const task = { ...draft, id: id as Id<"task">, version: version + 1, status: next } as const;
      tasks.set(id, task);
      return [{ task }, 200];
    }
    vi.stubGlobal("fetch", async (url: string, { method = "GET", body }: RequestInit) => {
      if (url.includes("/writes/")) return Response.json({ error: { code: "NOT_FOUND" } }, { status: 404 });
      if (method === "GET")
        return Response.json({ task: tasks.get(/task-\d/.exec(url)?.[0] ?? ""), settings: {} });
      const { idempotencyKey, expectedVersion } = JSON.parse(String(body));
      // A key with a kept outcome gets that outcome again and carries nothing out. If failures are
      // not kept, the same key is tried afresh.
      const [reply, status] = outcomes.get(idempotencyKey) ?? carryOut(url, expectedVersion);
      if (isKept(status)) outcomes.set(idempotencyKey, [reply, status]);
      return Response.json(reply, { status });
    });
    vi.useFakeTimers();
    const form = { ...filledIn, draftKey: newDraftKey("create") };
    // One copy from before the first press and one from after it stand for tabs that know nothing
    // of the later presses.
    const sleepingTabs = [structuredClone(form)];
    let outcome = await press(form);
    sleepingTabs.push(structuredClone(form));
    for (let time = 2; time <= fault.presses; time++) outcome = await press(form);
    expect(outcome).toBe("fulfilled");
    for (const other of sleepingTabs) {
      // Clearing the registry makes the import below load new modules, which share no state with
      // the earlier presses, as in another tab.
      vi.resetModules();
      await press(other, (await import("./requests")).submitForReview);
    }
    // The copies may fail or succeed; what counts is that the server ends with a single task, and
    // that it is submitted.
    expect([...tasks.values()].map(({ status }) => status)).toEqual(["platform_review"]);
  });
});
