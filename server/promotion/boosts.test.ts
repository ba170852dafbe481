/*
 * Checks what refreshes, pins, quick review and recommendations cost a publisher, and when a timed
 * pause or display hours take the task out of the hall. One server serves the whole run, so each
 * test makes its own promoter, who comes with a task and separate stock. Requests go through the
 * promoter's helpers; stock is written straight to the database where a test needs exact batches
 * or days. Tests that depend on the hour set the clock before they create anything. The stock left
 * afterwards is the usual proof, because a refused request must leave it as it was.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { advanceClock, clock, setClock } from "../base/clock";
import { stock, type Task, tasks } from "../database/schema";
import { changeStock, giveStock } from "../holdings/stock";
import { pauseDueTasks } from "../publisher/timed-pauses";
import { workerOn } from "../testing/orders";
import { newPromoter } from "../testing/promotion";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

const HOUR_MS = 3_600_000;
/**
 * Deadlines come back in UTC, eight hours behind: "12:00" here is 04:00 there.
 */
const inChina = (time: string) => new Date(`2031-03-10T${time}+08:00`);
/**
 * The last minute belongs to the window: the task is still listed at 10:59:30 and gone at 11:00.
 */
const hours = (mode: string) => ({ displaySchedule: { enabled: true, mode, start: "10:00", end: "10:59" } });
const listed = async (query = ""): Promise<string[]> =>
  (await server.ask("GET", `/tasks${query}`)).json().items.map(({ id }: { id: string }) => id);

test("a refresh takes the day's free one first, and puts the task first among the newest", async () => {
  // Ten minutes before midnight, so the hour added below leads into the next day. The free refresh
  // is then back, while the bought ones stay at 9.
  setClock(inChina("23:50"));
  // Ann's task is older than the one made next, so it can lead the newest only through its
  // refresh.
  const ann = await newPromoter(server);
  await newPromoter(server);
  expect((await ann.boost("refresh")).error.message).toBe("刷新次数不足，请购买刷新包");
  await ann.buy("membership-monthly");
  await ann.buy("refresh-10");
  await ann.boost("refresh");
  expect((await listed("?sort=latest"))[0]).toBe(ann.id);
  expect(await ann.mine()).toMatchObject({ free: 0, refresh: 10 });
  await ann.boost("refresh");
  advanceClock(HOUR_MS);
  expect(await ann.mine()).toMatchObject({ free: 1, refresh: 9 });
});

test("whoever was shown a free refresh never spends a bought one", async () => {
  const ann = await newPromoter(server);
  const refreshFree = async () => (await ann.boost("refresh", { isFree: true })).error?.message;
  await ann.buy("membership-monthly");
  expect(await refreshFree()).toBeUndefined();
  // With no pack either, the shortage is what is reported. Once ten are bought, one can be taken,
  // and the later refusal has to undo that: the test ends with ten and an unchanged `refreshedAt`.
  expect(await refreshFree()).toBe("刷新次数不足，请购买刷新包");
  await ann.buy("refresh-10");
  const { refreshedAt } = await ann.shown();
  expect(await refreshFree()).toBe("已没有免费刷新，本次未刷新，也未扣刷新包");
  expect([(await ann.shown()).refreshedAt, (await ann.mine()).refresh]).toEqual([refreshedAt, 10]);
});

test("of many tasks at once, only as many are refreshed as there are refreshes", async () => {
  const ann = await newPromoter(server);
  await ann.buy("membership-monthly");
  await ann.buy("refresh-10");
  const replies = await Promise.all(
    Array.from({ length: 14 }, async () => {
      const { id } = await server.publish({ publisherId: ann.user.id });
      // Each request has its own task and its own key, so none is a repetition of another. They
      // compete only for the publisher's stock.
      return ann.user.ask("POST", `/publisher/tasks/${id}/boosts`, {
        type: "refresh",
        expectedVersion: 1,
        idempotencyKey: id,
      });
    }),
  );
  // One free and ten bought make eleven; the other three of the fourteen find nothing left.
  expect(replies.filter(({ statusCode }) => statusCode === 200)).toHaveLength(11);
});

// `back` holds the seconds left in the two batches, the one that lapses first in front.
test.each([
  { pausedAfterHours: 0.5, back: [1800, 5 * 3600] },
  { pausedAfterHours: 1.5, back: [0, 4.5 * 3600] },
  { pausedAfterHours: 4, back: [0, 3 * 3600] },
])(
  "a pin spends what lapses first, and a pause after $pausedAfterHours hours gives back the rest",
  async (pause) => {
    const ann = await newPromoter(server);
    const inDays = (days: number) => new Date(Date.now() + days * 24 * HOUR_MS);
    // The batch that lapses later is added first, so that spending in order of insertion would
    // fail the test.
    const batches = [
      { quantity: 5 * 3600, expiresAt: inDays(100) },
      { quantity: 3600, expiresAt: inDays(10) },
    ];
    await server.db.transaction((tx) =>
      changeStock(tx, [ann.user.id], ({ add }) =>
        add({ userId: ann.user.id, type: "top", reason: "gift" }, ...batches),
      ),
    );
    // Two hours take the whole short-lived batch and one hour of the other; the next pin takes one
    // more hour there, which leaves 0 and 3. A pause after half an hour returns 2.5 hours: half an
    // hour to the first batch and two to the second, so 1800 seconds and 5 hours.
    await ann.boost("top", { durationHours: 2 });
    const { task } = await ann.boost("top", { durationHours: 1 });
    expect((await listed())[0]).toBe(ann.id);
    // The pins add up to three hours, so this is the given number of hours after their start. With
    // 4 it lies an hour past their end, and nothing is left to give back.
    setClock(new Date(Date.parse(task.toppedUntil) - (3 - pause.pausedAfterHours) * HOUR_MS));
    await ann.operate("pause");
    expect((await ann.operate("resume")).task.toppedUntil).toBeNull();
    const rows = await server.db
      .select()
      .from(stock)
      .where(eq(stock.userId, ann.user.id))
      .orderBy(stock.expiresAt);
    // Rounded to minutes, because the clock runs on during the requests.
    expect(rows.map(({ quantity }) => Math.ceil(quantity / 60) * 60)).toEqual(pause.back);
  },
);

// The one hour bought would be enough for the case with the wrong version, so there only the
// version stands in the way.
test.each([
  ["top", { durationHours: 2 }, "可用置顶时长不足"],
  ["top", { durationHours: 0 }, "置顶时长须为1—72小时"],
  ["top", { durationHours: 1.5 }, "置顶时长须为1—72小时"],
  ["top", { durationHours: 1, expectedVersion: 9 }, "任务状态已变化，请刷新后重试"],
  ["expedite", { enabled: false }, "当前任务未开启快审"],
])("%s %o is refused and takes nothing", async (type, body, message) => {
  const ann = await newPromoter(server);
  await ann.buy("top-1");
  expect((await ann.boost(type, body)).error.message).toBe(message);
  expect((await ann.mine()).topSeconds).toBe(3600);
});

test.each([
  { isFull: true, reason: "名额已满", recommend: 1 },
  // Days of recommendation outlast the hours in which a task is not shown.
  { isFull: false, reason: "不在展示时段", recommend: 0 },
])("no stock is spent on a task that nobody sees: $reason", async ({ isFull, reason, recommend }) => {
  setClock(inChina("12:00"));
  const ann = await newPromoter(server);
  await ann.buy("membership-monthly");
  await server.db.transaction((tx) =>
    giveStock(tx, { userId: ann.user.id, type: "recommend", reason: "correction" }, 1),
  );
  // Ten sign-ups fill the task. In the other case it is noon, and the window closed at 11:00.
  if (isFull) for (let slot = 0; slot < 10; slot++) await (await workerOn(server, ann.user, ann.id)).signUp();
  else await ann.settings(hours("daily"));
  for (const type of ["refresh", "top"])
    expect((await ann.boost(type, { durationHours: 1 })).error?.message).toContain(reason);
  // The reply is not looked at: the count in the next line shows whether the day was spent.
  await ann.operate("recommendation", { days: 1 });
  expect(await ann.mine()).toMatchObject({ free: 1, top: 1, recommend });
  // Quick review needs an active task, not one that is on offer, so it works in both cases.
  expect((await ann.boost("expedite")).task.expeditedReview).toBe(true);
});

test("quick review holds for who signs up afterwards, and can be switched off during a pause", async () => {
  setClock(inChina("11:50"));
  const ann = await newPromoter(server);
  const early = await workerOn(server, ann.user, ann.id);
  await early.signUp();
  const { task } = await ann.boost("expedite", { enabled: true, quickReviewLimitMinutes: 30 });
  const late = await workerOn(server, ann.user, ann.id);
  // The version from before the boost stands for a worker who still sees the old review time.
  const unaware = { expectedTaskVersion: task.version - 1, idempotencyKey: "old-promise" };
  expect((await late.worker.ask("POST", `/tasks/${ann.id}/applications`, unaware)).statusCode).toBe(409);
  await late.signUp();
  setClock(inChina("12:00"));
  await Promise.all([early.submit(), late.submit()]);
  // Both submit at noon, 04:00 in UTC. The early worker keeps the 60 minutes from before the
  // boost, the late one gets 30.
  expect([(await early.own()).reviewDeadline, (await late.own()).reviewDeadline]).toEqual([
    expect.stringContaining("T05:00"),
    expect.stringContaining("T04:30"),
  ]);
  await ann.operate("pause");
  expect((await ann.boost("refresh")).error.message).toBe("只有展示中的任务可以使用推广工具");
  // The 60 sent along is ignored: switching off leaves the stored limit alone.
  expect((await ann.boost("expedite", { enabled: false, quickReviewLimitMinutes: 60 })).task).toMatchObject({
    expeditedReview: false,
    quickReviewLimitMinutes: 30,
  });
});

test("days of recommendation follow each other and do not come back", async () => {
  const ann = await newPromoter(server);
  await server.db.transaction((tx) =>
    giveStock(tx, { userId: ann.user.id, type: "recommend", reason: "correction" }, 5),
  );
  await ann.operate("recommendation", { days: 3 });
  expect((await ann.operate("recommendation", { days: 3 })).error.message).toBe("推荐时长不足");
  const { task } = await ann.operate("recommendation", { days: 1 });
  // Three days and one make 96 hours, since the refused request added none. The precision allows
  // about three minutes for the running clock.
  expect((Date.parse(task.recommendationUntil) - clock.now().getTime()) / HOUR_MS).toBeCloseTo(96, 1);
  const stopped = await ann.user.ask("DELETE", `/publisher/tasks/${ann.id}/recommendation`);
  expect(stopped.json().task.recommendationUntil).toBeNull();
  expect((await ann.mine()).recommend).toBe(1);
});

// Membership brings one hour of pinning and the pack ten, so 7 are left after a pin of 4. A pause
// at 11:00 returns the unused 2 hours 59 minutes, which shows as 9 full hours. Daily hours only
// hide the task, so nothing returns.
test.each([
  { setting: { expiryPauseAt: inChina("11:00").toISOString() }, before: true, status: "paused", back: 9 },
  { setting: hours("once"), before: false, status: "paused", back: 9 },
  { setting: hours("daily"), before: false, status: "active", back: 7 },
])("$setting takes the task out of the hall on time", async ({ setting, before, status, back }) => {
  setClock(inChina("09:59"));
  const ann = await newPromoter(server);
  await ann.buy("membership-monthly");
  await ann.buy("top-10");
  // Pinned before the setting is made, because outside its display hours a task cannot be pinned.
  await ann.boost("top", { durationHours: 4 });
  await ann.settings(setting);
  const isListedAt = async (time: string) => {
    // This moves the clock for the whole test, so the calls must follow in order of time. The last
    // of the three leaves it at 11:00 for the sweep.
    setClock(inChina(time));
    return (await listed()).includes(ann.id);
  };
  expect([await isListedAt("09:59"), await isListedAt("10:59:30"), await isListedAt("11:00")]).toEqual([
    before,
    true,
    false,
  ]);
  // Two sweeps at once must return the pin only once; twice would give more than 9.
  await Promise.all([pauseDueTasks(server.db), pauseDueTasks(server.db)]);
  expect([(await ann.shown()).status, (await ann.mine()).top]).toEqual([status, back]);
  await ann.operate("resume");
  // After a resume the spent time limit no longer hides the task, but daily hours do until the
  // next morning.
  expect(await isListedAt("11:05")).toBe(status === "paused");
});

test.each(["platform_review", "violated"] as const)(
  "a timed pause that passes while its task is %s holds afterwards",
  async (status) => {
    setClock(inChina("09:59"));
    const ann = await newPromoter(server);
    await ann.settings({ expiryPauseAt: inChina("11:00").toISOString() });
    const stand = (status: Task["status"]) =>
      server.db.update(tasks).set({ status }).where(eq(tasks.id, ann.id));
    // Written straight to the table, so that only the status changes and the timed pause stays
    // set.
    await stand(status);
    setClock(inChina("11:00"));
    await pauseDueTasks(server.db);
    await stand("active");
    // The status is active again and no sweep has run since, so the listing itself must heed the
    // time that has passed.
    expect(await listed()).not.toContain(ann.id);
    await pauseDueTasks(server.db);
    expect((await ann.shown()).status).toBe("paused");
  },
);
