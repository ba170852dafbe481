/*
 * Walks a sign-up along the paths it can take and checks where it ends. Each row of the table is a
 * list of steps carried out in order on a fresh order; then status, free places, completed count
 * and the worker's wallet are compared. The step lists build on one another, from signing up to
 * appealing. After each case the ledger must show no mismatches, whatever path was taken.
 */
import { afterEach, expect, test } from "vitest";
import { APPEAL_HOURS, DEFENSE_HOURS, RESUBMIT_HOURS } from "../../rules/deadlines";
import { advanceClock } from "../base/clock";
import { findMismatches } from "../ledger/invariants";
import { openOrder } from "../testing/orders";
import { jpegAddress } from "../testing/pictures";
import { openTestServer } from "../testing/server";
import { applyDeadlines } from "./deadlines";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });
afterEach(async () => {
  expect(await findMismatches(server.db)).toEqual([]);
});

type Order = Awaited<ReturnType<typeof openOrder>>;
/**
 * What a step returns is thrown away. A refused step, such as cancelling after submission,
 * therefore does not stop the case; it shows in the final state, which must be as if it had not
 * been tried.
 */
type Step = (order: Order) => unknown;

const signUp: Step = (order) => order.signUp();
const submit: Step = (order) => order.submit();
const reject: Step = (order) => order.reject();
const approve: Step = (order) => order.approve();
const cancel: Step = (order) => order.cancel();
const appeal: Step = (order) => order.appeal();
/**
 * Moves the clock and does nothing else; no deadline is applied here.
 */
const minutes =
  (count: number): Step =>
  () =>
    advanceClock(count * 60_000);
const hours = (count: number) => minutes(count * 60);
/**
 * Each side has its own way to end an appeal: the publisher gives in, or the worker gives up. The
 * dispute's id is read when the step runs, since it does not exist while the table is built.
 */
const end =
  (action: "publisher_approve" | "member_abandon"): Step =>
  async ({ own, worker, publisher }) => {
    const user = action === "publisher_approve" ? publisher : worker;
    const id = (await own()).appeal?.id;
    return user.ask("POST", `/order-disputes/${id}/actions`, { action, idempotencyKey: "end" });
  };
/**
 * The publisher has to state his case first: the same hours without a statement end in approval,
 * as the row "no answer to the appeal" shows. Only after the time for defence has passed and the
 * deadlines are applied does the administrator decide.
 */
const rule =
  (decision: "approve" | "reject"): Step =>
  async ({ own, publisher }) => {
    const { appeal } = await own();
    const statement = { statement: "截图缺少结果", evidence: [jpegAddress], idempotencyKey: "first" };
    await publisher.ask("POST", `/order-disputes/${appeal?.id}/arguments`, statement);
    advanceClock(DEFENSE_HOURS * 3_600_000);
    await applyDeadlines(server.db);
    return administrator.ask("POST", `/admin/appeals/${appeal?.id}/review`, {
      decision,
      resolution: "平台已复核",
    });
  };

const doing = [signUp];
const pending = [...doing, submit];
const rejected = [...pending, reject];
/**
 * `rejected` holds the first rejection and the two further rounds bring it to three, after which
 * another submission changes nothing.
 */
const locked = [...rejected, submit, reject, submit, reject];
const appealed = [...locked, appeal];

/**
 * The task has five places. A running sign-up holds one, a failed one gives it back, and an
 * approved one keeps it for good: 4 free and 1 done. Pay is in cents.
 */
const held = { free: 4, done: 0, paid: 0 };
const returned = { free: 5, done: 0, paid: 0 };
const done = { free: 4, done: 1, paid: 180 };

// Deadlines are tried on both sides: 59 minutes still run, 60 have expired, and an hour before the
// end of resubmission or appeal is still in time. Some rows end with a step that must have no
// effect, such as approving once an appeal is open. An accepted appeal pays nothing yet: it puts
// the sign-up back to pending, where a single rejection opens the way to another appeal.
test.each([
  { name: "cancelled in time", steps: [...doing, cancel], status: "cancelled", ...returned },
  { name: "still running before the deadline", steps: [...doing, minutes(59)], status: "doing", ...held },
  { name: "never submitted", steps: [...doing, minutes(60)], status: "expired", ...returned },
  { name: "submitted", steps: pending, status: "pending", ...held },
  { name: "not cancelled once submitted", steps: [...pending, cancel], status: "pending", ...held },
  { name: "approved", steps: [...pending, approve], status: "approved", ...done },
  { name: "approved by the clock", steps: [...pending, minutes(60)], status: "approved", ...done },
  { name: "rejected", steps: rejected, status: "member_rejected", ...held },
  { name: "corrected", steps: [...rejected, hours(RESUBMIT_HOURS - 1), submit], status: "pending", ...held },
  {
    name: "corrected too late",
    steps: [...rejected, hours(RESUBMIT_HOURS), submit],
    status: "resubmit_expired",
    ...returned,
  },
  { name: "approved after all", steps: [...rejected, approve], status: "approved", ...done },
  { name: "rejected three times", steps: [...locked, submit], status: "member_rejected", ...held },
  { name: "approved after three rejections", steps: [...locked, approve], status: "approved", ...done },
  {
    name: "never appealed",
    steps: [...locked, hours(APPEAL_HOURS), appeal],
    status: "final_rejected",
    ...returned,
  },
  {
    name: "appealed",
    steps: [...locked, hours(APPEAL_HOURS - 1), appeal, approve],
    status: "appealed",
    ...held,
  },
  {
    name: "no answer to the appeal",
    steps: [...appealed, hours(DEFENSE_HOURS)],
    status: "approved",
    ...done,
  },
  { name: "appeal granted", steps: [...appealed, end("publisher_approve")], status: "approved", ...done },
  { name: "appeal given up", steps: [...appealed, end("member_abandon")], status: "cancelled", ...returned },
  { name: "appeal accepted", steps: [...appealed, rule("approve")], status: "pending", ...held },
  {
    name: "rejected and appealed once more",
    steps: [...appealed, rule("approve"), reject, appeal],
    status: "appealed",
    ...held,
  },
  { name: "appeal refused", steps: [...appealed, rule("reject")], status: "appeal_rejected", ...returned },
])("$name: $status", async ({ steps, status, free, done, paid }) => {
  const order = await openOrder(server);
  // One after another, since each step needs the state the one before it left.
  for (const step of steps) await step(order);
  expect((await order.own()).status).toBe(status);
  const { items } = (await order.publisher.ask("GET", "/publisher/tasks")).json();
  expect(items[0]).toMatchObject({ availableSlots: free, completedCount: done, totalSlots: 5 });
  const { account, ledger } = (await order.worker.ask("GET", "/wallet")).json();
  expect(account.income_balance_cents).toBe(paid);
  // Approval makes a single ledger entry, and an unpaid sign-up none at all, not even one of zero.
  expect(ledger).toHaveLength(paid ? 1 : 0);
});
