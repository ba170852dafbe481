import { expect, test } from "vitest";
import type { ServerTask } from "../../contract/tasks";
import { addMinutes } from "../../rules/deadlines";
import { hallScore } from "../../rules/hall";
import { setClock } from "../clock";
import { openTestServer } from "../testing";

const server = await openTestServer();

test("the list is ordered by the score that the app knows, and among equals the newest comes first", async () => {
  const { id: publisherId } = await server.newUser();
  const now = new Date();
  const ago = (minutes: number) => addMinutes(now, -minutes);
  const ahead = addMinutes(now, 60);
  const expected = [
    { title: "置顶又推荐", approvedAt: ago(3000), toppedUntil: ahead, recommendationUntil: ahead },
    { title: "置顶", approvedAt: ago(2000), toppedUntil: ahead },
    { title: "推荐", approvedAt: ago(3000), recommendationUntil: ahead },
    { title: "刚刷新", approvedAt: ago(3000), refreshedAt: ago(1) },
    { title: "快审", approvedAt: ago(30), quickReview: true },
    { title: "较新", approvedAt: ago(10), toppedUntil: ago(5) },
    { title: "两天前", approvedAt: ago(2880) },
    { title: "三天前", approvedAt: ago(4320) },
  ];
  for (const values of expected.toReversed()) await server.publish({ publisherId, ...values });

  const { items }: { items: ServerTask[] } = (await server.ask("GET", "/tasks")).json();
  expect(items.map(({ title }) => title)).toEqual(expected.map(({ title }) => title));
  const scores = items.map((task) => hallScore(task, now.getTime()));
  expect(scores).toEqual(scores.toSorted((a, b) => b - a));
  const { items: best } = (await server.ask("GET", "/tasks?limit=2")).json();
  expect(best).toEqual(items.slice(0, 2));
});

test.each([
  { from: "00:00", to: "23:59", at: "23:59:30", shown: true },
  { from: "09:00", to: "18:00", at: "18:01:00", shown: false },
  { from: "22:00", to: "06:00", at: "23:00:00", shown: true },
  { from: "22:00", to: "06:00", at: "12:00:00", shown: false },
])("a task for $from to $to is on display at $at: $shown", async ({ from, to, at, shown }) => {
  const { id: publisherId } = await server.newUser();
  const task = await server.publish({ publisherId, displayFrom: from, displayTo: to });
  setClock(new Date(`2027-01-10T${at}+08:00`));
  const { items }: { items: ServerTask[] } = (await server.ask("GET", "/tasks")).json();
  expect(items.some(({ id }) => id === task.id)).toBe(shown);
});
