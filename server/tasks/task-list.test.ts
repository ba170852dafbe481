/*
 * Checks the public task list and the views related to it: order, filters, paging, search, display
 * hours and what each reader sees of his own. A fixed set of tasks is published once and serves
 * the tests on order and search; later tests add tasks and read only those they can name. The
 * order is compared with the shared rules in hallScore and hallPage as well, so that server and
 * app cannot drift apart. Several tests set or advance the test clock instead of waiting.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { Reply } from "../../contract/endpoint";
import type { ListTasks, ServerTask } from "../../contract/tasks";
import { chinaClock } from "../../rules/china-time";
import { addMinutes } from "../../rules/deadlines";
import { hallPage, hallScore } from "../../rules/hall-order";
import { advanceClock, setClock } from "../base/clock";
import { users } from "../database/schema";
import { screenshotStep } from "../starting-data/task";
import { openOrder } from "../testing/orders";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

const { id: publisherId } = await server.newUser();
/**
 * One instant from which the sample's times are derived, so the distances between them are exact.
 */
const now = new Date();
const ago = (minutes: number) => addMinutes(now, -minutes);
const ahead = addMinutes(now, 60);
const game = "游戏试玩" as const;
/**
 * Stands in the order that the default list must show. The task both pinned and recommended is the
 * older of the two recommended ones by a minute, so its place is not owed to its age. "较新" has a
 * pin that ran out five minutes ago and must count as unpinned.
 */
const expected = [
  { title: "置顶又推荐", approvedAt: ago(3001), toppedUntil: ahead, recommendationUntil: ahead },
  { title: "置顶", approvedAt: ago(2000), toppedUntil: ahead, category: game },
  { title: "推荐", approvedAt: ago(3000), recommendationUntil: ahead },
  { title: "刚刷新", approvedAt: ago(3000), refreshedAt: ago(1) },
  { title: "快审", approvedAt: ago(30), quickReview: true, unitRewardCents: 300 },
  { title: "较新", approvedAt: ago(10), toppedUntil: ago(5), bountyName: "STAR" },
  { title: "两天前", approvedAt: ago(2880) },
  { title: "三天前", approvedAt: ago(4320), category: game, unitRewardCents: 900 },
];
const titlesOf = (tasks: ServerTask[]) => tasks.map(({ title }) => title).join(" ");
// Published from last to first, so a list in plain order of insertion would fail.
for (const values of expected.toReversed()) await server.publish({ publisherId, ...values });

test("the list is ordered by the same score as the demonstration's, and among equals the newest comes first", async () => {
  const { items }: { items: ServerTask[] } = (await server.ask("GET", "/tasks")).json();
  expect(items.map(({ title }) => title)).toEqual(expected.map(({ title }) => title));
  // The sort is stable and leaves equal scores where they are, so this demands only that no score
  // rises down the list.
  const scores = items.map((task) => hallScore(task, now.getTime()));
  expect(scores).toEqual(scores.toSorted((a, b) => b - a));
});

// By "latest" a refresh counts like a new approval: "刚刷新" was approved 3000 minutes ago yet leads.
// By price the server puts equally dear tasks in order of time. The search ignores case and finds
// the bounty name too, and %25 arrives as a plain percent sign, which must match nothing rather
// than everything.
test.each([
  { query: "sort=score", titles: "置顶又推荐 置顶 推荐 刚刷新 快审 较新 两天前 三天前" },
  { query: "sort=latest", titles: "刚刷新 较新 快审 置顶 两天前 推荐 置顶又推荐 三天前" },
  {
    query: "sort=price",
    titles: "三天前 快审 刚刷新 较新 置顶 两天前 推荐 置顶又推荐",
    // Equally dear ones go by score where the app orders them.
    inApp: "三天前 快审 置顶又推荐 置顶 推荐 刚刷新 较新 两天前",
  },
  { query: "sort=featured", titles: "置顶又推荐 推荐" },
  { query: "category=游戏试玩", titles: "置顶 三天前" },
  { query: "search=天前&sort=price", titles: "三天前 两天前" },
  { query: "search=star", titles: "较新" },
  { query: "search=%25", titles: "" },
])("page by page, $query finds: $titles", async ({ query, titles, inApp = titles }) => {
  // The whole list is fetched first, so the app's own ordering can be tried on the same tasks
  // before the clock moves.
  const { items }: { items: ServerTask[] } = (await server.ask("GET", "/tasks")).json();
  const asked = Object.fromEntries(new URLSearchParams(query));
  expect(titlesOf(hallPage(items, asked, now.getTime()))).toBe(inApp);
  const found: ServerTask[] = [];
  // Starts with an empty mark and follows nextBefore until it is null. With two tasks to a page,
  // the eight of the sample take at least four requests. The pins last 60 minutes and the clock
  // jumps two hours, so they have run out by the second page.
  for (let before: string | null = ""; before !== null; ) {
    const page: Reply<typeof ListTasks> = (
      await server.ask("GET", `/tasks?limit=2&${query}&before=${before}`)
    ).json();
    found.push(...page.items);
    before = page.nextBefore;
    // Meanwhile scores sink and pins run out, which must not change the order of the pages.
    advanceClock(2 * 3_600_000);
  }
  expect(titlesOf(found)).toBe(titles);
});

test("a visitor's many searches wait for each other, and not those of others", async () => {
  // Deliberately not awaited yet: the visitor's searches must still be under way when the
  // signed-in member asks.
  const searches = Array.from({ length: 20 }, (_, number) => server.ask("GET", `/tasks?search=${number}`));
  const { token } = await server.newUser();
  const headers = { Authorization: `Bearer ${token}` };
  expect((await server.app.inject({ url: "/api/v1/tasks?search=star", headers })).json().items).toHaveLength(
    1,
  );
  const codes = (await Promise.all(searches)).map(({ statusCode }) => statusCode);
  // Both codes must occur: some of the visitor's searches are answered, the others are turned
  // away.
  expect([...new Set(codes)].sort()).toEqual([200, 429]);
});

test("a task is found by its number, and a made-up mark is refused", async () => {
  const [{ id }] = (await server.ask("GET", "/tasks")).json().items;
  // Only digits are kept from the id, and the last eight of them are enough to find the task.
  const found = await server.ask("GET", `/tasks?search=${id.replace(/\D/g, "").slice(-8)}`);
  expect(found.json().items).toMatchObject([{ id }]);
  expect((await server.ask("GET", "/tasks?before=1_x")).statusCode).toBe(400);
});

test("readers who share a page each get their own QR pictures and completions", async () => {
  const steps = [{ type: "qr" as const, instruction: "扫码", proof: "", asset: "/qr.png" }, screenshotStep];
  const order = await openOrder(server, { title: "同读甲", bountyName: "同读 App", steps });
  // The two bounty names differ in a space, in case and in full-width letters, yet must count as
  // one project.
  await server.publish({ publisherId: order.publisher.id, title: "同读乙", bountyName: "同读ａｐｐ", steps });
  // The steps depend on each other, so they run in turn. They leave the worker with one approved
  // order for "同读甲" and none for "同读乙".
  for (const step of [order.signUp, order.submit, order.approve]) await step();
  // The worker asks twice among the others and all ask at once, so an answer shared between
  // readers would show up as someone else's details. The last reader is a visitor who is not
  // signed in.
  const readers = [order.worker, await server.newUser(), order.worker, server];
  const replies = await Promise.all(readers.map(({ ask }) => ask("GET", "/tasks?search=同读")));
  const seen = replies.map((reply) =>
    reply
      .json()
      .items.map(({ stepDetails, viewerDone }: ServerTask) => [stepDetails[0]?.asset !== "", viewerDone]),
  );
  const nothing = { total: 0, today: 0, sameProject: false };
  // The newer task comes first: the worker has not done it and gets no QR picture, but is told
  // that he has done the same project. The second is his own order, with its picture.
  const ofWorker = [
    [false, { ...nothing, sameProject: true }],
    [true, { total: 1, today: 1, sameProject: true }],
  ];
  // A member with no orders gets zeros, a visitor no completions at all.
  expect(seen).toEqual([
    ofWorker,
    [
      [false, nothing],
      [false, nothing],
    ],
    ofWorker,
    [
      [false, undefined],
      [false, undefined],
    ],
  ]);
});

test.each([
  { status: "paused" as const },
  { status: "ended" as const },
  { displayFrom: "03:00", displayTo: "03:01" },
])("a task that takes no sign-up has no slots, alone or in its store: %o", async (change) => {
  // Noon in China lies outside the window from 03:00 to 03:01, so the third case is closed by its
  // hours alone.
  setClock(new Date("2027-01-10T12:00:00+08:00"));
  const { worker, publisher, task } = await openOrder(server, change);
  const { store } = (await worker.ask("GET", `/users/${publisher.id}/store`)).json();
  expect(store).toMatchObject({ tasks: [{ availableSlots: 0 }], openTaskCount: 0 });
  const { availableSlots, outsideHours } = (await worker.ask("GET", `/tasks/${task.id}`)).json().task;
  // Only the case with display hours may report them as the reason.
  expect([availableSlots, outsideHours]).toEqual([0, "displayFrom" in change]);
});

// The closing minute still belongs to the window: 23:59:30 is shown with an end of 23:59, while
// 18:01:00 is past 18:00. Equal ends mean the whole day, and a start later than the end runs
// across midnight.
test.each([
  { from: "00:00", to: "23:59", at: "23:59:30", shown: true },
  { from: "09:00", to: "18:00", at: "18:01:00", shown: false },
  { from: "09:00", to: "09:00", at: "12:00:00", shown: true },
  { from: "22:00", to: "06:00", at: "23:00:00", shown: true },
  { from: "22:00", to: "06:00", at: "00:00:00", shown: true },
  { from: "22:00", to: "06:00", at: "12:00:00", shown: false },
])("a task for $from to $to is on display at $at: $shown", async ({ from, to, at, shown }) => {
  // A new publisher for each case makes the task the only one in his figures, which are read by
  // position below.
  const publisher = await server.newUser();
  const task = await server.publish({ publisherId: publisher.id, displayFrom: from, displayTo: to });
  setClock(new Date(`2027-01-10T${at}+08:00`));
  const { items }: { items: ServerTask[] } = (await server.ask("GET", "/tasks")).json();
  expect(items.some(({ id }) => id === task.id)).toBe(shown);
  const { hiddenUntil } = (await publisher.ask("GET", `/tasks/${task.id}`)).json().task;
  // A hidden task names the moment it returns, which on the Chinese clock is its opening time; a
  // displayed one has no such moment.
  expect(hiddenUntil && chinaClock(new Date(hiddenUntil))).toBe(shown ? undefined : from);
  expect((await publisher.ask("GET", "/publisher/figures")).json().tasks[0].hiddenUntil).toBe(hiddenUntil);
});

test("a sign-up names its publisher as he is called now", async () => {
  const { publisher, signUp, own } = await openOrder(server);
  await signUp();
  // Renamed after the sign-up, so a name frozen in the snapshot would still be the old one.
  await server.db.update(users).set({ displayName: "新的名字" }).where(eq(users.id, publisher.id));
  expect((await own()).taskSnapshot.publisherDisplayName).toBe("新的名字");
});
