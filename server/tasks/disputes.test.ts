/*
 * Plays appeals against rejected orders through the server's endpoints and checks what the worker,
 * the publisher and an administrator get to see. A test opens an order of its own, has it rejected
 * three times and appeals; then the parties argue, end the case or let time run out. Server,
 * administrator and clock are shared by the whole run, so cases left undecided stay in the
 * administrator's queue and time only moves forward. Later tests therefore look for their case by
 * its id, and whoever changes the administrator has to change him back.
 */
import { eq, inArray, sql } from "drizzle-orm";
import { expect, test } from "vitest";
import { chinaClock } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { advanceClock, clock } from "../base/clock";
import { users } from "../database/schema";
import { openOrder } from "../testing/orders";
import { jpegAddress, otherJpegAddress } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });

/**
 * Moves the clock that the server code reads too, so deadlines pass without waiting: hours(24)
 * adds 86,400,000 ms.
 */
const hours = (count: number) => advanceClock(count * 3_600_000);

/**
 * The tests take item 0 as the latest notice.
 */
const noticesOf = async (user: TestUser) => (await user.ask("GET", "/notifications")).json().items;

/**
 * Merges a single key into the stored preferences, so the user's other settings stay as they are.
 */
const switchNoticesOff = ({ id }: TestUser) =>
  server.db
    .update(users)
    .set({ preferences: sql`preferences || '{"inAppEnabled": false}'` })
    .where(eq(users.id, id));

/**
 * Goes through three rounds of submission and rejection, after which the appeal is accepted.
 * Returns the order's own steps together with the opened case.
 */
async function openDispute() {
  const order = await openOrder(server);
  await order.signUp();
  for (let rejection = 1; rejection <= 3; rejection++) {
    await order.submit();
    await order.reject();
  }
  const { dispute } = (await order.appeal()).json();
  // A fresh key each time: a repeated statement has to be recognised by its words and pictures,
  // not by its key.
  const argue = (user: TestUser, statement: string, picture = jpegAddress) =>
    user.ask("POST", `/order-disputes/${dispute.id}/arguments`, {
      statement,
      evidence: [picture],
      idempotencyKey: crypto.randomUUID(),
    });
  return { ...order, dispute, argue };
}

type Opened = Awaited<ReturnType<typeof openDispute>>;

/** Both sides use up their statements on the order's running case, and the platform decides. */
async function decide({ worker, publisher, own }: Opened, decision: "approve" | "reject") {
  // Asks the order for its present appeal instead of using the `dispute` it was opened with,
  // because an order sent back to review can be appealed again under another id.
  const path = `/order-disputes/${(await own()).appeal?.id}`;
  // Four statements, two from each side, bring the case to the platform. The index makes the texts
  // differ (第0次说明 to 第3次说明), so none passes for a repeat.
  for (const [turn, user] of [publisher, worker, publisher, worker].entries()) {
    const statement = {
      statement: `第${turn}次说明`,
      evidence: [jpegAddress],
      idempotencyKey: crypto.randomUUID(),
    };
    expect((await user.ask("POST", `${path}/arguments`, statement)).statusCode).toBe(200);
  }
  // Read before the verdict, so the caller gets the case as the administrator saw it when
  // deciding, including `paysWhenAccepted`.
  const { items } = (await administrator.ask("GET", "/admin/appeals")).json();
  const verdict = { decision, resolution: "截图符合要求" };
  const id = (await own()).appeal?.id;
  expect((await administrator.ask("POST", `/admin/appeals/${id}/review`, verdict)).statusCode).toBe(200);
  return items.find((item: { id: string }) => item.id === id);
}

test("both sides speak twice, then the platform decides", async () => {
  const { worker, publisher, dispute, argue, appeal, own } = await openDispute();
  expect(dispute).toMatchObject({ status: "awaiting_defense", direction: "sent", reward: "¥1.80" });
  // Appealing again in the same words finds the running case instead of opening a second one.
  expect((await appeal()).json().dispute.id).toBe(dispute.id);
  // What he has written on another device meanwhile must not seem to be part of it.
  expect((await appeal("第二张截图里有完整的用户ID")).json().error.message).toContain("没有提交");

  // The member's own words do not give the publisher more time.
  hours(1);
  // An hour has gone by, so a deadline counted anew from now would differ from the first.
  const first = (await argue(worker, "请看第二张截图")).json();
  expect(first.dispute).toMatchObject({
    status: "awaiting_defense",
    defenseDeadline: dispute.defenseDeadline,
  });
  // The same words and picture under a new key leave the count at 1.
  expect((await argue(worker, "请看第二张截图")).json().dispute.myTurnsUsed).toBe(1);

  const answer = (await argue(publisher, "截图不是本次任务的")).json().dispute;
  expect(answer).toMatchObject({
    status: "defending",
    direction: "involved",
    myTurnsUsed: 1,
    otherTurnsUsed: 1,
  });
  expect(Date.parse(answer.defenseDeadline)).toBeGreaterThan(Date.parse(dispute.defenseDeadline));
  // Sides are told from the reader's view: to the publisher, the worker's opening statement is
  // "other" and his own is "mine".
  expect(answer.arguments.map(({ side }: { side: string }) => side)).toEqual(["other", "mine"]);
  // The same words with another picture are no repeat.
  expect((await argue(worker, "请看第二张截图", otherJpegAddress)).json().dispute.myTurnsUsed).toBe(2);
  expect((await argue(worker, "第三次")).json().error.message).toBe("你的2次辩诉机会已经用完");
  // The publisher still has a statement left, so nothing waits for the administrator yet. An empty
  // list also requires that no earlier test has left a case there.
  expect((await administrator.ask("GET", "/admin/appeals")).json().items).toEqual([]);
  expect((await argue(publisher, "仍不认可")).json().dispute.status).toBe("service_review");

  const { items } = (await administrator.ask("GET", "/admin/appeals")).json();
  expect(items).toMatchObject([{ id: dispute.id, kind: "order", member: { publicId: worker.publicId } }]);
  const picture = [expect.stringMatching(/^http.*\/files\/pictures\//)];
  // `length: 4` checks only the number of statements, two from each side.
  expect(items[0]).toMatchObject({
    arguments: { length: 4 },
    submission: {
      note: expect.stringContaining("已按任务步骤完成"),
      proofs: [expect.stringContaining("/downloads/")],
    },
    rejectionReason: "截图不完整",
    rejectionEvidence: picture,
    evidence: picture,
  });
  // Hides the outer `decide` within this test: it sends a verdict alone, without any statements
  // before it.
  const decide = (decision: string, resolution = "证据充分") =>
    administrator.ask("POST", `/admin/appeals/${dispute.id}/review`, { decision, resolution });
  expect((await worker.ask("POST", `/admin/appeals/${dispute.id}/review`, {})).statusCode).toBe(403);
  // Switched off before the verdict, to show below that the notice with the new review deadline
  // reaches the publisher all the same.
  await switchNoticesOff(publisher);
  expect((await decide("approve")).statusCode).toBe(200);
  // The same verdict in the same words may be sent twice. Other words, or the opposite decision,
  // meet a conflict.
  expect((await decide("approve")).statusCode).toBe(200);
  expect((await decide("approve", "同意会员的意见")).statusCode).toBe(409);
  expect((await decide("reject")).json().error.message).toMatch(
    /^已由榕帆用户_\d{4}于 [-\d]{10} \d\d:\d\d 审核通过$/,
  );
  const { items: disputes } = (await worker.ask("GET", "/order-disputes?direction=sent")).json();
  expect(disputes).toMatchObject([{ status: "resolved", resolution: "证据充分", returnedToReview: true }]);
  const application = await own();
  // The first accepted appeal pays nothing: the order waits for review again and keeps its count
  // of three rejections.
  expect(application).toMatchObject({ status: "pending", locked: false, rejectionCount: 3 });
  expect((await noticesOf(worker))[0].body).toContain("重新审核");
  expect((await noticesOf(publisher))[0]).toMatchObject({
    type: "task",
    body: expect.stringContaining(`${chinaClock(new Date(`${application.reviewDeadline}`))} 前`),
    data: { entityType: "submission", entityId: application.id },
  });
});

test("blank lines before the words of an appeal are not stored", async () => {
  const { signUp, submit, reject, appeal } = await openOrder(server);
  // Each step is awaited before the next, since a rejection needs the submission before it.
  for (const step of [signUp, submit, reject, submit, reject, submit, reject]) await step();
  const words = `${"\n".repeat(100_000)}截图里能看到全部要求的内容`;
  const { dispute } = (await appeal(words)).json();
  // Only the 13 characters of text and the category before them remain of more than 100,000.
  expect(dispute.reason.length).toBeLessThan(30);
  // The repeat must be trimmed in the same way before it is compared, or it would be refused as a
  // different appeal.
  expect((await appeal(words)).json().dispute?.id, "sent again").toBe(dispute.id);
});

test("who has switched notices off still hears of what starts a deadline, and of nothing else", async () => {
  const order = await openOrder(server);
  // Done before the first step, so every notice of this order arises under the changed setting.
  for (const user of [order.worker, order.publisher]) await switchNoticesOff(user);
  const { signUp, submit, reject, appeal } = order;
  for (const step of [signUp, submit, reject, submit, reject, submit, reject, appeal]) await step();
  const heardBy = async (user: TestUser) =>
    (await noticesOf(user)).map(({ title }: { title: string }) => title);
  // The whole lists are compared, so any further notice to either side would fail the test.
  expect(await heardBy(order.worker)).toEqual(Array(3).fill("任务审核未通过"));
  expect(await heardBy(order.publisher)).toEqual(["收到订单申诉"]);
});

// Two rounds on one order: the first approval sends it back to review, the second approves and
// pays it.
test("a publisher cannot reject for ever: the second accepted appeal of an order pays", async () => {
  const order = await openDispute();
  const { worker, publisher, reject, appeal, own } = order;
  expect(await decide(order, "approve")).toMatchObject({ rewardCents: 1_80, paysWhenAccepted: false });
  expect((await noticesOf(publisher))[0].body).toContain("再次驳回后申诉又成立的，订单将直接审核通过并付款");
  // One more rejection is enough for the second appeal, as the earlier three still count.
  await reject();
  await appeal();
  expect(await decide(order, "approve")).toMatchObject({ paysWhenAccepted: true });

  expect(await own()).toMatchObject({ status: "approved", payoutCents: 1_80 });
  // The `s` flag lets the pattern run across line breaks. Its last part is the resolution that
  // `decide` sends, so the administrator's words must reach both sides.
  const news = expect.stringMatching(/再次成立.*已审核通过并付款.*截图符合要求/s);
  for (const user of [worker, publisher]) {
    expect((await user.ask("GET", "/order-disputes")).json().items[0]).toMatchObject({
      status: "resolved",
      resolution: news,
      returnedToReview: false,
    });
    expect(await noticesOf(user)).toContainEqual(
      expect.objectContaining({ title: "订单申诉已结束", body: news }),
    );
  }
});

test("an administrator does not rule that he has won himself while there is another", async () => {
  const order = await openDispute();
  const { worker, publisher, dispute, argue, own } = order;
  await argue(publisher, "截图不是本次任务的");
  // Here the worker is the silent one, after the publisher's answer, so the case goes to the
  // platform instead of being won by either side.
  hours(24);
  expect((await own()).appeal?.status).toBe("service_review");
  const promoted = { role: "admin" } as const;
  await server.db
    .update(users)
    .set(promoted)
    .where(inArray(users.id, [worker.id, publisher.id]));
  const rule = async (user: TestUser, decision: string) =>
    (
      await user.ask("POST", `/admin/appeals/${dispute.id}/review`, { decision, resolution: "已核实" })
    ).json();
  // Each party tries the verdict that favours them: approval for the worker, rejection for the
  // publisher.
  for (const [winner, decision] of [
    [worker, "approve"],
    [publisher, "reject"],
  ] as const) {
    expect((await rule(winner, decision)).error.message).toContain("其他管理员");
  }
  // Leaves the worker as the administrator who can still act, and then his own ruling is accepted.
  await server.db.update(users).set({ role: "user" }).where(eq(users.id, publisher.id));
  await server.db.update(users).set({ status: "disabled" }).where(eq(users.id, administrator.id));
  expect(await rule(worker, "approve")).toEqual({});
  // The tests that follow send requests as this administrator.
  await server.db.update(users).set({ status: "active" }).where(eq(users.id, administrator.id));
});

test("a publisher who answers too late has lost", async () => {
  const { publisher, dispute, argue, own } = await openDispute();
  hours(24);
  // The request itself succeeds, but the statement is not stored: the deadline is applied first,
  // hence `myTurnsUsed: 0`.
  const late = (await argue(publisher, "现在才看到")).json();
  expect(late).toMatchObject({
    automaticallyResolved: true,
    dispute: { status: "auto_resolved", myTurnsUsed: 0 },
  });
  expect(await own()).toMatchObject({ status: "approved", payoutCents: 180, autoApproved: true });
  const end = { action: "publisher_approve", idempotencyKey: "end" };
  expect((await publisher.ask("POST", `/order-disputes/${dispute.id}/actions`, end)).statusCode).toBe(409);
});

// Silence costs a banned publisher the case, while that of a suspended one leaves it to the
// platform.
test.each([
  { disposition: "suspend", status: "service_review", order: "appealed", news: "交由客服处理" },
  { disposition: "ban", status: "auto_resolved", order: "approved", news: "对方胜诉" },
])(
  "an appeal without an answer after a $disposition: $status",
  async ({ disposition, status, order, news }) => {
    const { worker, publisher, dispute, own } = await openDispute();
    const about = {
      userId: publisher.id,
      action: disposition,
      reason: "例行核查",
      idempotencyKey: disposition,
    };
    await administrator.ask("POST", "/admin/violations", about);
    hours(24);
    expect((await own()).status).toBe(order);
    expect((await worker.read(`/order-disputes/${dispute.id}`)).dispute.status).toBe(status);
    expect((await noticesOf(worker))[0].body).toContain(news);
    const { items } = await administrator.read("/admin/appeals");
    // Searches by id, because cases of earlier tests may still be in the queue.
    expect(items.some(({ id }: { id: string }) => id === dispute.id)).toBe(status === "service_review");
  },
);

test("nobody is paid for the silence of a publisher whose password was reset about when he rejected", async () => {
  const { worker, publisher, own } = await openDispute();
  // The hold ends after one hour, long before the defense deadline. A check of the present moment
  // alone would miss it when the 24 hours are over.
  const phoneHeldUntil = addHours(clock.now(), 1);
  await server.db.update(users).set({ phoneHeldUntil }).where(eq(users.id, publisher.id));
  hours(24);
  expect((await own()).appeal?.status).toBe("service_review");
  expect((await noticesOf(worker))[0].body).toContain("安全保护期");
});

test("a publisher whose suspension ends has a day to answer an appeal", async () => {
  const { publisher, argue, own } = await openDispute();
  const dispose = (action: string) =>
    administrator.ask("POST", "/admin/violations", {
      userId: publisher.id,
      action,
      reason: "例行核查",
      idempotencyKey: crypto.randomUUID(),
    });
  await dispose("suspend");
  // 23 hours suspended and 23 after: 46 hours since the appeal, but less than a day since the
  // suspension ended, so the publisher can still answer.
  hours(23);
  await dispose("restore");
  hours(23);
  expect((await own()).appeal?.status).toBe("awaiting_defense");
  // Changes the headers in place, so that `publisher` goes on with the new sign-in.
  Object.assign(publisher.headers, (await server.signIn(publisher)).headers);
  expect((await argue(publisher, "截图不是本次任务的")).json().dispute.status).toBe("defending");
});

test("a dispute exists for its parties only, and each ends it in their own way", async () => {
  const { worker, publisher, dispute } = await openDispute();
  const stranger = await server.newUser();
  const end = (user: TestUser, action: string) =>
    user.ask("POST", `/order-disputes/${dispute.id}/actions`, { action, idempotencyKey: action });
  // A stranger gets 404, as if the case did not exist. A party who tries the other side's action
  // gets 403.
  expect((await stranger.ask("GET", `/order-disputes/${dispute.id}`)).statusCode).toBe(404);
  expect((await end(stranger, "member_abandon")).statusCode).toBe(404);
  expect((await end(worker, "publisher_approve")).statusCode).toBe(403);
  expect((await end(publisher, "member_abandon")).statusCode).toBe(403);
  // Comes after the refused attempts, because it ends the case and any later action meets a
  // conflict.
  expect((await end(worker, "member_abandon")).json().dispute.status).toBe("closed");
  expect((await end(publisher, "publisher_approve")).statusCode).toBe(409);
});
