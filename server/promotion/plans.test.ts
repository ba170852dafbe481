/*
 * Checks planned refreshes and tops from end to end: a test sets the clock, buys stock, adds plans
 * through the server and then calls the sweep itself at chosen hours. The outcome is read back as
 * remaining stock, as the state of the plans and as notices. Times are written as hours since one
 * midnight, so 34 is ten o'clock on the second day. The tests share one server and set the clock
 * before they act.
 */
import { expect, test } from "vitest";
import { setClock } from "../base/clock";
import { newPromoter } from "../testing/promotion";
import { openTestServer } from "../testing/server";
import { runDuePlans } from "./plan-runs";

const server = await openTestServer();

/** Hours since a midnight in China: 26 is two o'clock on the next day. */
const at = (hours: number) => new Date(Date.parse("2031-03-10T00:00+08:00") + Math.round(hours * 3_600_000));
const iso = (hours: number) => at(hours).toISOString();
const top = (from: number, durationHours: number, repeatMode = "once") => ({
  type: "top",
  startsAt: iso(from),
  durationHours,
  repeatMode,
});
const refreshes = (from: number, to: number, intervalMinutes: number, repeatMode = "once") => ({
  type: "refresh",
  startsAt: iso(from),
  endsAt: iso(to),
  intervalMinutes,
  repeatMode,
});

/** At nine, with 70 refreshes and 200 hours. */
async function planner(...plans: object[]) {
  // The clock comes first, because a plan that starts before now is refused.
  setClock(at(9));
  const ann = await newPromoter(server);
  await Promise.all([ann.buy("refresh-70"), ann.buy("top-200")]);
  // Added one at a time, so that the listing, which goes by id, has them in the order given.
  for (const plan of plans) await ann.addPlan(plan);
  return ann;
}

/** Two processes sweep at each of the times, a little late. */
async function sweepAt(...times: number[]) {
  for (const hours of times) {
    // Ten seconds past the slot. The two sweeps start together, so a slot that both of them ran
    // would show as double use.
    setClock(new Date(at(hours).getTime() + 10_000));
    await Promise.all([runDuePlans(server.db), runDuePlans(server.db)]);
  }
}

/**
 * Both ends count: every(0.25, 9.5, 12) gives 2.5 / 0.25 + 1 = 11 times. The step has to divide
 * the span.
 */
const every = (step: number, from: number, to: number) =>
  Array.from({ length: (to - from) / step + 1 }, (_, place) => from + place * step);

// Slots from 10 to 11 are 10, 10.5 and 11, so 3 are used. In the third case 34 is both the last
// slot of one day and the first of the next, and takes one refresh. A first sweep at 11.1 makes a
// single refresh for the slots at 10, 10.5 and 11. Hour 60 is noon of the third day, after that
// day's period, so the next run is 10 + 72 = 82.
test.each([
  {
    what: "keep to their grid, the end included",
    plan: refreshes(10, 11, 30),
    sweeps: every(0.25, 9.5, 12),
    used: 3,
    next: null,
  },
  {
    what: "run past midnight",
    plan: refreshes(22, 26, 60, "daily"),
    sweeps: every(1, 21, 28),
    used: 5,
    next: 46,
  },
  {
    what: "run once where two days meet",
    plan: refreshes(10, 34, 60, "daily"),
    sweeps: [33, 34, 34.01],
    used: 2,
    next: 35,
  },
  { what: "are not made up", plan: refreshes(10, 12, 30), sweeps: [11.1, 11.2], used: 1, next: 11.5 },
  {
    what: "skip the days that were missed",
    plan: refreshes(10, 11, 30, "daily"),
    sweeps: [60],
    used: 0,
    next: 82,
  },
])("planned refreshes $what", async ({ plan, sweeps, used, next }) => {
  const ann = await planner(plan);
  await ann.buy("membership-monthly");
  await sweepAt(...sweeps);
  // The free refresh is left alone; planned ones come out of the pack.
  expect(await ann.mine()).toMatchObject({ refresh: 70 - used, free: 1 });
  // Runs leave the version at 1, so a page loaded before a run can still change the plan.
  expect(await ann.plans()).toMatchObject([
    { version: 1, ...(next ? { enabled: true, nextRunAt: iso(next) } : { enabled: false }) },
  ]);
});

// A late daily top lasts its full length from the moment it runs: 85 is three hours past the slot
// at 82, and the top ends at 87. A top that is still running is prolonged, and just the added time
// is taken: 72 hours at 10, then 24 at 34 and 24 at 58. That makes 120 and ends at 58 + 72 = 130.
test.each([
  { plan: top(10, 2), sweeps: [9.9, 10, 10.1, 34], used: 2, until: 12 },
  { plan: top(10, 2, "daily"), sweeps: [85, 86], used: 2, until: 87 },
  { plan: top(10, 72, "daily"), sweeps: [10, 34, 58], used: 120, until: 130 },
])(
  "a planned top of $plan.durationHours hours, $plan.repeatMode, takes $used",
  async ({ plan, sweeps, used, until }) => {
    const ann = await planner(plan);
    await sweepAt(...sweeps);
    expect((await ann.mine()).topSeconds).toBe((200 - used) * 3600);
    // Compared to the minute, as the sweep comes ten seconds late.
    expect((await ann.shown()).toppedUntil).toContain(iso(until).slice(0, 16));
  },
);

test("short stock fails a plan and takes nothing; the plans beside it run", async () => {
  const rich = await planner(top(10, 2));
  const poor = await newPromoter(server);
  await poor.buy("top-1");
  await poor.addPlan(top(10, 2));
  // Refreshes may share their hours with a top; plans of the same type may not.
  await poor.addPlan(refreshes(10, 11, 30));
  await sweepAt(10);
  expect(await poor.plans()).toMatchObject([
    { enabled: false, lastStatus: "failed", lastMessage: "可用置顶时长不足" },
    { enabled: false, lastStatus: "failed", lastMessage: "自动刷新需要刷新包，请先购买刷新包" },
  ]);
  expect(await poor.mine()).toMatchObject({ topSeconds: 3600, bountyCents: 995_00 });
  expect((await rich.get("/commerce/records?type=top")).items).toMatchObject([
    { title: "定时置顶执行", use: { delta: -7200 } },
  ]);
  const told = async ({ get }: typeof poor) => (await get("/notifications")).items[0];
  expect(await told(poor)).toMatchObject({
    title: "执行计划已停用",
    data: { entityType: "task", entityId: poor.id },
  });
  // The purchase is still the first notice: a run that succeeds puts none above it.
  expect((await told(rich)).title).toBe("购买成功");
});

test("plans wait while nobody sees the task, and a period that passes meanwhile fails", async () => {
  const ann = await planner(refreshes(10, 10.5, 5), refreshes(11, 13, 30), top(10, 1));
  await ann.settings({ displaySchedule: { enabled: true, mode: "daily", start: "11:15", end: "20:00" } });
  await sweepAt(10, 10.5, 11);
  // The last sweep leaves the clock at 11:00:10. A waiting plan reports one minute from now, which
  // is 11:01 in China and 03:01 in UTC.
  expect(await ann.plans()).toMatchObject([
    { lastStatus: "failed", lastMessage: "执行时段已过，未扣除刷新包" },
    { lastStatus: "waiting", nextRunAt: expect.stringContaining("T03:01") },
    { lastStatus: "waiting" },
  ]);
  expect(await ann.mine()).toMatchObject({ refresh: 70, top: 200 });
  await sweepAt(11.25);
  // The top was due at 10 for one hour and still runs at 11:15: waiting does not use it up, as it
  // does a period of refreshes.
  expect(await ann.mine()).toMatchObject({ refresh: 69, top: 199 });
  // Half an hour after the delayed refresh at 11:15, not the slot at 11:30.
  expect((await ann.plans())[1]?.nextRunAt).toContain("T03:45");
});

const CLASH = "与已有计划时间冲突，请调整执行时间";

// The daily top covers 71 to 73 on the third day, so 72.5 clashes. Periods may touch: 25 to 47
// ends just as the next top starts. A single plan may have 34 to 35, while a daily one is refused
// there for the hours it shares with the plan of the day before.
test.each([
  [top(8.9, 1), "开始时间不能早于当前时间"],
  [{ ...top(10, 1), startsAt: "" }, "请选择开始时间"],
  [top(10, 73), "置顶时长须为1—72小时"],
  [refreshes(15, 15, 30), "结束时间必须晚于开始时间"],
  [refreshes(15, 39.1, 30), "单个刷新计划的执行时段不能超过24小时"],
  [refreshes(15, 16, 1), "请选择有效的刷新频率"],
  [top(72.5, 1), CLASH],
  [top(10, 24), CLASH],
  [top(25, 22), undefined],
  [refreshes(11.9, 14, 30), CLASH],
  [refreshes(12, 14, 30), undefined],
  [refreshes(34, 35, 30), undefined],
  [refreshes(34, 35, 30, "daily"), CLASH],
])("beside a daily top at 23 and refreshes from 10 to 12, %o gives %s", async (plan, message) => {
  const ann = await planner(top(23, 2, "daily"), refreshes(10, 12, 30));
  expect((await ann.addPlan(plan)).error?.message).toBe(message);
});

test("a running plan is paused, goes on, is edited with its old start, and ends with its task", async () => {
  const ann = await planner();
  const twice = await Promise.all([ann.addPlan(refreshes(10, 14, 30)), ann.addPlan(refreshes(10, 14, 30))]);
  // A refused reply has no plan and drops out, so one plan is left of the two sent together.
  const [added, ...others] = twice.flatMap(({ plan }) => plan ?? []);
  expect(others).toEqual([]);
  await sweepAt(10);
  const paused = (await ann.changePlan(added, { enabled: false })).plan;
  await sweepAt(10.5, 11.1);
  // Pausing raised the version, so the copy from before it is refused.
  expect((await ann.changePlan(added, {}, "DELETE")).error.message).toBe("执行计划已变化，请刷新后重试");
  const resumed = (await ann.changePlan(paused, { enabled: true })).plan;
  expect(resumed.nextRunAt).toBe(iso(11.5));
  // The start at 10 lies in the past by now, which an edit may keep. Hourly slots from 10 put the
  // next one after 11.1 at 12.
  const edited = (await ann.changePlan(resumed, refreshes(10, 14, 60))).plan;
  expect(edited.nextRunAt).toBe(iso(12));
  // One refresh in all: the slots at 10.5 and 11 passed during the pause.
  expect((await ann.mine()).refresh).toBe(69);

  expect((await ann.operate("end")).task.enabledPlans.refresh).toBe(0);
  expect((await ann.addPlan(top(20, 1))).error.message).toBe("任务已下架，不能添加计划");
  await sweepAt(15);
  expect((await ann.changePlan(edited, { enabled: true })).error.message).toBe(
    "计划执行时间已过，请编辑后重新启用",
  );
  // Plans of an ended task can still be removed.
  await ann.changePlan(edited, {}, "DELETE");
  expect(await ann.plans()).toEqual([]);
});
