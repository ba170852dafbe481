import { afterAll, beforeAll, expect, test } from "vitest";
import type { ServerTask } from "../../contract/tasks";
import { addMinutes } from "../../rules/deadlines";
import { hallScore } from "../../rules/hall";
import { openTestServer, type TestServer } from "../testing";

let server: TestServer;
beforeAll(async () => {
  server = await openTestServer();
});
afterAll(() => server.close());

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
