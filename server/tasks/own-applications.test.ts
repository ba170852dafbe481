/*
 * Checks through HTTP what workers see of their own sign-ups: order and paging of the list, the
 * last submission, the rating, the time to appeal and the limit on cancelling. Situations that
 * would take too many requests are built by copying a real row and inserting the copies straight
 * into the database. The tests share one server, but each opens an order of its own, so the
 * figures they count belong to fresh users.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { ServerApplication } from "../../contract/applications";
import { APPEAL_TIME_OVER } from "../../rules/applications";
import { APPEAL_HOURS, addHours } from "../../rules/deadlines";
import { advanceClock, clock } from "../base/clock";
import { newId } from "../base/ids";
import { only } from "../database/connection";
import { applications, cases } from "../database/schema";
import { step } from "../starting-data/sample/steps";
import { openOrder, uploadedProof } from "../testing/orders";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

/**
 * Three rounds of handing in and being rejected use up the worker's tries. Before each round there
 * must be no appeal deadline yet; it is the third rejection that opens the appeal.
 */
async function rejectedForGood() {
  const order = await openOrder(server);
  await order.signUp();
  for (let rejection = 1; rejection <= 3; rejection++) {
    expect((await order.own()).appealDeadline).toBeNull();
    await order.submit();
    await order.reject();
  }
  return order;
}

/**
 * The path must already contain a question mark, because the cursor is appended with an ampersand;
 * hence the bare one in "/applications/mine?". It also proves that the second page is the last and
 * that no id comes twice.
 */
async function twoPages(user: TestUser, path: string) {
  const first = (await user.ask("GET", path)).json();
  const second = (await user.ask("GET", `${path}&before=${first.nextBefore}`)).json();
  expect(second.nextBefore).toBeNull();
  const ids = [...first.items, ...second.items].map(({ id }) => id);
  expect(new Set(ids).size).toBe(ids.length);
  return [first, second];
}

test("an open sign-up and a running dispute stay on the first page, however many newer ones are over", async () => {
  const { worker, publisher, appeal } = await rejectedForGood();
  const { dispute } = (await appeal()).json();
  const open = await only(server.db.select().from(applications).where(eq(applications.memberId, worker.id)));
  const running = await only(server.db.select().from(cases).where(eq(cases.id, dispute.id)));
  // Two cancelled and 103 approved, all with ids made after that of the open sign-up, so by id
  // alone the open one would fall off the first page.
  const many = Array.from({ length: 105 }, (_, n) =>
    n < 2 ? ("cancelled" as const) : ("approved" as const),
  );
  await server.db
    .insert(applications)
    .values(many.map((status) => ({ ...open, id: newId<"application">(), orderNo: randomUUID(), status })));
  await server.db
    .insert(cases)
    .values(
      many.map(() => ({ ...running, id: newId<"case">(), status: "closed" as const, decidedAt: new Date() })),
    );

  const [first, second] = await twoPages(worker, "/applications/mine?");
  // Running sign-ups come on top of the page size: 1 open and 100 that are over, then the
  // remaining 5.
  expect([first.items.length, first.items[0].id, second.items.length]).toEqual([101, open.id, 5]);
  // The counts cover both pages, and the two cancelled sign-ups appear in none of them.
  expect(first.applicationCounts).toEqual({
    doing: 0,
    pending: 0,
    approved: 103,
    member_rejected: 0,
    appealed: 1,
  });
  const chosen = (await worker.ask("GET", "/applications/mine?status=appealed&status=cancelled")).json();
  expect(chosen.items.map(({ status }: ServerApplication) => status)).toEqual([
    "appealed",
    "cancelled",
    "cancelled",
  ]);

  const [newest, older] = await twoPages(publisher, "/order-disputes?direction=involved");
  // Here the running dispute counts towards the page: 100 and 6 make the 105 copies and the
  // original.
  expect([newest.items.length, newest.items[0].id, older.items.length]).toEqual([100, dispute.id, 6]);
  expect(newest.counts).toEqual({ involved: 106, sent: 0 });
  expect(newest.items[0]).not.toHaveProperty("evidence");
});

test("first comes what the worker has to do, by its deadline, then what waits for others, newest first", async () => {
  const { worker, signUp } = await openOrder(server);
  await signUp();
  const open = await only(server.db.select().from(applications).where(eq(applications.memberId, worker.id)));
  // The real sign-up serves only as a template. Left in place, it would be a seventh item in the
  // list.
  await server.db.delete(applications).where(eq(applications.id, open.id));
  const signUps = [
    { status: "pending", hours: 1 },
    { status: "doing", hours: 9 },
    { status: "member_rejected", hours: 3 },
    { status: "approved", hours: 0 },
    { status: "appealed", hours: 0 },
    { status: "doing", hours: 2 },
  ] as const;
  for (const { status, hours } of signUps) {
    const { id: taskId } = await server.publish({ publisherId: open.publisherId });
    // Zero hours stand for no deadline. Status and hours together become the order number, so the
    // expected list below can be read directly.
    const dueAt = hours ? addHours(clock.now(), hours) : null;
    const changes = { id: newId<"application">(), orderNo: status + hours, taskId, status, dueAt };
    await server.db.insert(applications).values({ ...open, ...changes });
  }
  const { items } = (await worker.ask("GET", "/applications/mine")).json();
  // The worker's own three go by deadline: 2, 3, 9 hours. A pending one waits for the publisher,
  // so its single hour does not lift it; it follows the appealed one, which was inserted later.
  expect(items.map(({ orderNo }: ServerApplication) => orderNo)).toEqual([
    "doing2",
    "member_rejected3",
    "doing9",
    "appealed0",
    "pending1",
    "approved0",
  ]);
  const { taskId } = items[5];
  const ofTask = (await worker.ask("GET", `/applications/mine?taskId=${taskId}`)).json();
  expect(ofTask.items).toEqual([items[5]]);
});

test("a worker reads what he handed in last, and his own rating, which the publisher is not told", async () => {
  const order = await openOrder(server, { steps: [step("phone")("手机号"), step("screenshot")("截图")] });
  const { id } = (await order.signUp()).json().application;
  const read = async () => (await order.worker.ask("GET", `/applications/${id}`)).json();
  expect((await read()).submission).toBeNull();
  const proofs = [await uploadedProof(server.db, order.worker.id)];
  // Handed in with another number and rejected, so that the reading below can show that the second
  // submission replaces the first.
  await order.submit({ stepValues: [{ stepNumber: 1, value: "13800000001" }] });
  await order.reject();
  await order.submit({ proofs, stepValues: [{ stepNumber: 1, value: "13812345678" }] });
  expect((await read()).submission).toMatchObject({
    stepValues: [{ stepNumber: 1, value: "138****5678" }],
    proofs: [{ fileId: proofs[0], url: expect.stringMatching(/^http.*\/files\/downloads\//) }],
  });
  // The worker's address finds nothing for the publisher, although the sign-up is for his own
  // task.
  expect((await order.publisher.ask("GET", `/applications/${id}`)).statusCode).toBe(404);

  await order.approve();
  await order.worker.ask("POST", `/applications/${id}/review`, { rating: 2, tags: ["审核久"], content: "" });
  expect((await order.own()).rating).toBe(2);
  const seen = (await order.publisher.ask("GET", `/publisher/tasks/${order.task.id}/applications`)).json();
  expect(seen.items[0]).not.toHaveProperty("rating");
});

test("the hours to appeal are told, and a late appeal hears that they are over", async () => {
  const { own, appeal } = await rejectedForGood();
  const { appealDeadline, reviewedAt } = await own();
  // The template string lets a missing deadline become NaN, which fails the comparison. Divided by
  // 3,600,000, milliseconds become hours.
  expect((Date.parse(`${appealDeadline}`) - Date.parse(`${reviewedAt}`)) / 3_600_000).toBeCloseTo(
    APPEAL_HOURS,
  );
  advanceClock(APPEAL_HOURS * 3_600_000);
  expect((await appeal()).json().error.message).toBe(APPEAL_TIME_OVER);
  expect(await own()).toMatchObject({ status: "final_rejected", appealDeadline: null });
});

test("nobody signs up and cancels without end", async () => {
  const { signUp, cancel } = await openOrder(server);
  await signUp();
  const statuses: number[] = [];
  // The first cancels, the next 29 are refused because nothing is open any more, and the 31st
  // meets the limit of thirty a minute. Refused attempts count too.
  for (let time = 0; time < 31; time++) statuses.push((await cancel()).statusCode);
  expect([statuses[0], statuses[29], statuses[30]]).toEqual([200, 409, 429]);
});
