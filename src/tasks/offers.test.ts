// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import type { AuthSession } from "../../contract/account";
import type { ServerTask } from "../../contract/tasks";
import { saveSession } from "../client/session";
import { anyTaskToTake, readOnForTask } from "./hall-filter";
import { bestTasks, visible } from "./tasks";

const PAGE = 100;
/**
 * More than the 1,000 tasks that are looked through at most, so that the limit ends the search and
 * not the end of the offer.
 */
const ON_OFFER = 1500;

const fetch = vi.spyOn(globalThis, "fetch");
beforeEach(() => {
  // Clears the calls too, which the tests count. `bestTasks` is shared by the module and would
  // otherwise keep its pages.
  fetch.mockReset();
  bestTasks.forget();
});

/** The hall of somebody who has done the best of its tasks. Only what hides itself then leaves his lists. */
function offerWithDone(count: number, hideSameBountyAfterCompletion: boolean) {
  // Tasks are numbered by rank and those below `count` are done: with 99 done, task 99 is the
  // first one left.
  const task = (number: number) => ({
    id: `${number}`,
    status: "active",
    availableSlots: 1,
    repeatMode: "once",
    hideSameBountyAfterCompletion,
    viewerDone: { total: Number(number < count), today: 0, sameProject: number < count },
  });
  fetch.mockImplementation(async (address) => {
    // The first request has no `before`, and `Number(null)` is 0, so it starts at the top.
    const first = Number(new URL(String(address)).searchParams.get("before"));
    const end = first + PAGE;
    const items = Array.from({ length: PAGE }, (_, position) => task(first + position));
    return Response.json({ items, nextBefore: end < ON_OFFER ? `${end}` : null });
  });
}

// Reading goes on until a page leaves something visible, up to six pages. With 599 done, the last
// task of the sixth page is the first to show; with 1,000 done, it stops there all the same.
test.each([
  { done: 99, requests: 1, tasks: 100 },
  { done: 100, requests: 2, tasks: 200 },
  { done: 599, requests: 6, tasks: 600 },
  { done: 1000, requests: 6, tasks: 600 },
])("who has done the best $done tasks waits for $requests requests", async ({ done, requests, tasks }) => {
  offerWithDone(done, true);
  await bestTasks.read();
  expect(fetch).toHaveBeenCalledTimes(requests);
  expect(bestTasks.items).toHaveLength(tasks);
});

// Done tasks that stay visible end the first reading after one page, and `readOnForTask` goes on
// from there: with 500 done, five more pages reach task 500. Where they hide, six pages are read
// first and four follow, which just reach task 999 but not task 1000.
test.each([
  { done: 99, hides: false, requests: 1, found: true },
  { done: 500, hides: false, requests: 6, found: true },
  { done: 999, hides: true, requests: 10, found: true },
  { done: 1000, hides: true, requests: 10, found: false },
])("a task to take is looked for among 1,000: $done done", async ({ done, hides, requests, found }) => {
  offerWithDone(done, hides);
  await bestTasks.read();
  const task = anyTaskToTake(bestTasks.items) ?? (await readOnForTask(() => true));
  expect(fetch).toHaveBeenCalledTimes(requests);
  expect(task !== undefined && Number(task.id) >= done).toBe(found);
  // Pages looked through for a task must not be added to the kept ones.
  expect(bestTasks.items.length).toBeLessThanOrEqual(600);
});

test("a project done elsewhere hides others' tasks from a publisher, never his own", async () => {
  saveSession({ token: "t", user: { id: "ann" } } as AuthSession);
  const done = { status: "active", availableSlots: 1, hideSameBountyAfterCompletion: true };
  // The two differ only in id and publisher, so only ownership can decide which one stays.
  const offered = ["ann", "bob"].map((id) => ({
    ...done,
    id,
    publisherId: id,
    viewerDone: { sameProject: true },
  }));
  expect(visible(offered as unknown as ServerTask[]).map(({ id }) => id)).toEqual(["ann"]);
});
