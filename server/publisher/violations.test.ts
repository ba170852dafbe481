/*
 * Drives takedowns over HTTP against a test server and checks the case, the task, the notices and
 * the money. caseOf gives a task its actions by name, so a test row can be written as a list of
 * events. Deadlines pass by moving the test clock. One server serves all tests here, so a list can
 * hold cases from earlier ones.
 */
import { eq } from "drizzle-orm";
import { afterEach, expect, test } from "vitest";
import { TAKEDOWN_APPEAL_HOURS } from "../../rules/deadlines";
import { advanceClock, clock } from "../base/clock";
import { newId } from "../base/ids";
import { only } from "../database/connection";
import { caseStatements, cases } from "../database/schema";
import { findMismatches } from "../ledger/invariants";
import { workerOn } from "../testing/orders";
import { newDraft, newListing, type Posted } from "../testing/publisher";
import { openTestServer } from "../testing/server";
import { upholdLapsedTakedowns } from "./takedown";

const server = await openTestServer();
afterEach(async () => {
  // Runs after each test, so a wrong booking fails the test that made it.
  expect(await findMismatches(server.db)).toEqual([]);
});

function caseOf(task: Posted) {
  const read = async () => (await task.publisher.ask("GET", `/publisher/tasks/${task.id}/violation`)).json();
  const send = (type: string) =>
    task.operate(`violation/${type}`, { statement: "已删除相关内容，请平台重新审核" });
  const rule = async (type: string, decision: string) => {
    const { submissions } = await read();
    // Submissions come newest first, so this picks the latest of its type.
    const { id } = submissions.find(
      ({ submissionType }: { submissionType: string }) => submissionType === type,
    );
    const body = { decision, resolution: "已复核" };
    return task.administrator.ask("POST", `/admin/task-violation-submissions/${id}/review`, body);
  };
  // The fixed key makes a second call a repeat of the first. The deadline sent here is already
  // due, yet statements are still accepted, because the case gets its deadline from
  // TAKEDOWN_APPEAL_HOURS.
  const takeDown = () =>
    task.administrator.ask("POST", `/admin/tasks/${task.id}/violation`, {
      code: "R01",
      reason: "描述与实际不符",
      penalty: "下架整改",
      canRectify: true,
      appealDeadline: clock.now().toISOString(),
      idempotencyKey: "take-down",
    });
  const events = {
    remediation: () => send("remediation"),
    appeal: () => send("appeal"),
    "+remediation": () => rule("remediation", "approve"),
    "-remediation": () => rule("remediation", "reject"),
    "+appeal": () => rule("appeal", "approve"),
    "-appeal": () => rule("appeal", "reject"),
    // Resolves to undefined, which the loop over the events counts as a 200.
    late: async () => void advanceClock(TAKEDOWN_APPEAL_HOURS * 3_600_000),
  };
  return { read, takeDown, events };
}

type Event = keyof ReturnType<typeof caseOf>["events"];

// A plus approves the latest statement of its type, a minus rejects it. Expected statements stand
// newest first, and canRectify is what the reply should say, false if left out. Rejecting the same
// statement twice passes and changes nothing. A ruling on an appeal settles the waiting
// rectification with it. In the last row the waiting statement holds the deadline off, and its
// rejection then ends the case.
test.each<[Event[], status: string, statements: string[], canRectify?: boolean]>([
  [["remediation"], "open", ["pending"]],
  [["remediation", "-remediation", "-remediation"], "open", ["rejected"], true],
  [["remediation", "-remediation", "remediation", "+remediation"], "restored", ["approved", "rejected"]],
  [["remediation", "appeal", "+appeal"], "restored", ["approved", "approved"]],
  [["remediation", "appeal", "-appeal"], "upheld", ["rejected", "rejected"]],
  [["late"], "upheld", []],
  [["appeal", "late"], "open", ["pending"], true],
  [["remediation", "late", "-remediation"], "upheld", ["rejected"]],
])("%j leaves the case %s", async (happened, status, statements, canRectify = false) => {
  const task = await newListing(server);
  const { read, takeDown, events } = caseOf(task);
  await takeDown();
  const { appealDeadline } = (await read()).case;
  for (const event of happened) expect((await events[event]())?.statusCode ?? 200).toBe(200);
  // For the row with nothing but late no sweep is called, so the requests themselves have to apply
  // the deadline.
  const violation = await read();
  const fundStatus = { restored: "in_use", upheld: "refunded" }[status] ?? "platform_reviewing";
  expect(violation).toMatchObject({
    case: { status, fundStatus, canRectify, appealDeadline, caseNo: expect.stringMatching(/^WG\d{13}$/) },
    submissions: statements.map((status) => ({ status })),
  });
  expect(await task.shown()).toMatchObject({
    status: status === "restored" ? "active" : "violated",
    violation,
  });
  // Amounts are in cents: ten slots at 2_30 put 23_00 aside, which leaves 77_00 of 100_00. Upheld
  // without any orders, the whole sum comes back.
  expect(await task.balance()).toBe(status === "upheld" ? 100_00 : 77_00);
});

// In the last row the opposite of a decision already made is refused, whereas its repetition
// passes in the table above.
test.each<[Event[], message: string]>([
  [["appeal", "appeal"], "已有资料正在平台复核"],
  [["remediation", "late", "appeal"], "违规申诉期限已结束"],
  [["late", "remediation"], "违规申诉期限已结束"],
  [["appeal", "+appeal", "remediation"], "任务已不在违规下架状态"],
  [["appeal", "+appeal", "-appeal"], "已由榕帆运营于"],
])("the last of %j is refused", async (happened, message) => {
  const { takeDown, events } = caseOf(await newListing(server));
  await takeDown();
  const replies = [];
  for (const event of happened) replies.push(await events[event]());
  expect(replies.at(-1)?.json().error.message).toContain(message);
});

// Each paid order costs 2_30: two leave 95_40, one leaves 97_70.
test.each([
  ["is paid by the clock", true, 100_00 - 2 * 2_30],
  ["runs out", false, 100_00 - 2_30],
])(
  "orders go on, and the money of an upheld case comes back when the last %s",
  async (_, handsIn, balance) => {
    const task = await newListing(server);
    const [first, last] = [await task.order(), await task.order()];
    const { read, takeDown } = caseOf(task);
    await takeDown();
    advanceClock(1000);
    // The same key a second later is answered with 200 again, and the worker has one notice below,
    // not two.
    expect((await takeDown()).statusCode).toBe(200);
    const { items: told } = (await last.worker.ask("GET", "/notifications")).json();
    const signUp = { entityType: "application", entityId: (await last.own()).id };
    expect(told).toMatchObject([{ type: "application", title: "任务已被平台下架", data: signUp }]);
    expect((await (await workerOn(server, task.publisher, task.id)).signUp()).statusCode).toBe(409);

    advanceClock(TAKEDOWN_APPEAL_HOURS * 3_600_000);
    await upholdLapsedTakedowns(server.db);
    await first.submit();
    await first.approve();
    if (handsIn) await last.submit();
    expect((await read()).case).toMatchObject({ status: "upheld", fundStatus: "platform_reviewing" });
    // The case is upheld and one order is approved, but the last is not settled, so nothing comes
    // back yet.
    expect(await task.balance()).toBe(77_00);
    // Seven days are enough for the last order to be paid or to run out.
    advanceClock(7 * 86_400_000);
    expect((await read()).case.fundStatus).toBe("refunded");
    expect(await task.balance()).toBe(balance);
  },
);

// The orders decide the outcome: ten take up all slots, and if all ten are approved during the
// takedown, the task is over.
test.each([
  { status: "platform_review", approved: false, doing: 0, done: 0 },
  { status: "paused", approved: true, doing: 10, done: 0 },
  { status: "ended", approved: true, doing: 10, done: 10 },
])("a task is restored as $status", async ({ status, approved, doing, done }) => {
  const task = await newDraft(server);
  await task.submit();
  if (approved) await task.decide("approve");
  const orders = await Promise.all(Array.from({ length: doing }, () => task.order("submit")));
  const { takeDown, events } = caseOf(task);
  await takeDown();
  for (const order of orders.slice(0, done)) await order.approve();
  await events.appeal();
  const { items } = (await task.administrator.ask("GET", "/admin/task-violations")).json();
  const shown = items.find(({ taskId }: { taskId: string }) => taskId === task.id);
  expect(shown).toMatchObject({ code: "R01", task: { description: "注册后截图" } });
  await events["+appeal"]();
  expect((await task.shown()).status).toBe(status);
});

test("the oldest answers to takedowns come first, however many wait", async () => {
  const [older, newer, unanswered] = [
    await newListing(server),
    await newListing(server),
    await newListing(server),
  ];
  const read = async () => {
    const { items, waiting } = await older.administrator.read("/admin/task-violations");
    return { taskIds: items.map(({ taskId }: { taskId: string }) => taskId), waiting };
  };
  const before = await read();
  for (const task of [older, newer, unanswered]) await caseOf(task).takeDown();
  // The newer task answers first, yet the older has to lead the list. Each hands in two statements
  // but counts once, so waiting rises by 2, not 4.
  for (const task of [newer, older]) {
    await caseOf(task).events.remediation();
    await caseOf(task).events.appeal();
  }
  const few = await read();
  expect(few.waiting).toBe(before.waiting + 2);
  // Cases left waiting by earlier tests stand in front, so the slice starts behind them. It ends
  // one past the waiting ones to show that the unanswered case follows.
  expect(few.taskIds.slice(before.waiting, few.waiting + 1)).toEqual([older.id, newer.id, unanswered.id]);

  const takedown = await only(server.db.select().from(cases).where(eq(cases.taskId, newer.id)));
  // The copies wait through their pending statements although decidedAt is filled, which keeps
  // them out of lapsedTakedowns.
  const copy = { ...takedown, caseNo: null, decidedAt: clock.now() };
  const later = Array.from({ length: 200 }, () => ({ ...copy, id: newId<"case">() }));
  await server.db.insert(cases).values(later);
  const answer = { type: "appeal", side: "publisher", text: "已整改", status: "pending" } as const;
  await server.db.insert(caseStatements).values(later.map(({ id: caseId }) => ({ ...answer, caseId })));
  const many = await read();
  // The count covers all that wait, while the list stops at 200.
  expect([many.waiting, many.taskIds.length]).toEqual([few.waiting + 200, 200]);
  expect(many.taskIds.slice(0, few.waiting)).toEqual(few.taskIds.slice(0, few.waiting));
});
