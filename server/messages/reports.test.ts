/*
 * Follows reports over HTTP from the uploaded picture to the administrators' queue and the
 * decision. The tests share one server and its database, so the first leaves its queue empty and
 * the second can name exactly what it expects there. They cover repeated reports, who is accused,
 * and the limit on undecided reports when many are sent at once.
 */
import { expect, test } from "vitest";
import { openOrder } from "../testing/orders";
import { bytesOf, type onePixel, upload } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

/**
 * Uploads of the same type have the same bytes but are separate files, which lets the tests tell
 * equal pictures from equal ids.
 */
async function uploadEvidence(user: TestUser, type: keyof typeof onePixel = "image/png"): Promise<string> {
  const { fileId, confirm } = await upload(user, "report_evidence", type, bytesOf(type));
  await confirm();
  return fileId;
}

test("a report reaches the administrators with its pictures, and its reporter learns how it ended", async () => {
  const [publisher, reporter, administrator] = await Promise.all([
    server.newUser(),
    server.newUser(),
    server.newUser({ role: "admin" }),
  ]);
  const task = await server.publish({ publisherId: publisher.id });
  const file = (user: TestUser, evidence: string[], idempotencyKey: string) =>
    user.ask("POST", "/reports", {
      targetType: "task",
      targetId: task.id,
      category: "诱导私下交易",
      description: "要求在平台外付款",
      evidence,
      idempotencyKey,
    });
  const picture = await uploadEvidence(reporter);
  // The picture was uploaded by the reporter, so the publisher cannot use it. The refusal does not
  // use it up: the reporter files with it next.
  expect((await file(publisher, [picture], "report-0")).json().error.message).toBe(
    "举报截图无效，请重新上传",
  );
  const { report } = (await file(reporter, [picture], "report-1")).json();
  expect(report).toMatchObject({ targetType: "task", targetId: task.id, status: "pending" });
  // A new upload and a new key, but the same words and the same PNG bytes: the answer is the
  // report that already exists.
  const again = await file(reporter, [await uploadEvidence(reporter)], "report-2");
  expect(again.json().report.id).toBe(report.id);
  // Another screenshot under the same words is other evidence.
  const another = await file(reporter, [await uploadEvidence(reporter, "image/jpeg")], "report-3");
  expect(another.json().report.id).not.toBe(report.id);

  const [asked] = (await administrator.ask("GET", "/admin/notifications")).json().items;
  expect(asked.body).toBe("诱导私下交易，举报人的说明：「要求在平台外付款」");
  expect((await reporter.ask("GET", "/admin/reports")).statusCode).toBe(403);
  // The older of the two open reports comes first.
  const [queued] = (await administrator.ask("GET", "/admin/reports")).json().items;
  expect(queued).toMatchObject({
    id: report.id,
    reporter: { publicId: reporter.publicId },
    accused: { publicId: publisher.publicId },
    task: { id: task.id, title: task.title },
  });
  // The queue gives evidence as full addresses; only the path is needed to ask the test server for
  // the picture.
  const seen = await server.app.inject({ url: new URL(queued.evidence[0]).pathname });
  expect(seen.rawPayload).toEqual(bytesOf("image/png"));

  const review = async (decision: string, resolution = "已警告发布者", { id } = report) => {
    const body = { decision, resolution };
    return (await administrator.ask("POST", `/admin/reports/${id}/review`, body)).statusCode;
  };
  // The calls run one after another. Repeating a decision with the same conclusion succeeds again,
  // while the opposite decision meets a conflict.
  expect([await review("resolved"), await review("resolved"), await review("rejected")]).toEqual([
    200, 200, 409,
  ]);
  // Who decides alike has still written a conclusion of his own.
  expect(await review("resolved", "已封禁发布者")).toBe(409);
  // Passing undefined brings in the default conclusion. With this second report decided the queue
  // is empty.
  await review("resolved", undefined, another.json().report);
  expect((await administrator.ask("GET", "/admin/reports")).json().items).toEqual([]);
  const [notice] = (await reporter.ask("GET", "/notifications")).json().items;
  expect(notice).toMatchObject({
    type: "report",
    body: expect.stringMatching(/「.+」提交的举报：已警告发布者$/),
  });
  // Notices for administrators stay out of their own messages.
  expect((await administrator.ask("GET", "/notifications")).json().items).toEqual([]);
});

test("the report of a conversation accuses its other side", async () => {
  const { publisher, worker: member, task, signUp } = await openOrder(server);
  await signUp();
  // This comes after signUp because a worker can open a conversation only with a live application.
  const opened = await member.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });
  const about = { targetType: "conversation", targetId: opened.json().conversation.id, category: "辱骂骚扰" };
  // A stranger's report of it is not taken.
  for (const user of [publisher, member, await server.newUser()]) {
    // Each user needs a picture of their own, since evidence must belong to whoever reports. The
    // key "1" is the same for all three, and the reports of both sides still arrive.
    const evidence = [await uploadEvidence(user)];
    await user.ask("POST", "/reports", {
      ...about,
      description: "对方一直骂人",
      evidence,
      idempotencyKey: "1",
    });
  }
  const { items } = (await (await server.newUser({ role: "admin" })).ask("GET", "/admin/reports")).json();
  // The publisher reported first, so the member is the first accused. toMatchObject also compares
  // the length of arrays, so a third report, from the stranger, would fail here.
  expect(items).toMatchObject([member, publisher].map(({ publicId }) => ({ accused: { publicId } })));
});

test("nobody has more than ten reports in the queue, however many come at once", async () => {
  const [reporter, other, administrator] = await Promise.all([
    server.newUser(),
    server.newUser(),
    server.newUser({ role: "admin" }),
  ]);
  const task = await server.publish({ publisherId: administrator.id });
  // Only builds the body. The number in the description keeps the reports apart; equal ones would
  // be answered with the existing report and never reach the limit.
  async function file(number: number, user = reporter) {
    const about = { targetType: "task", targetId: task.id, category: "其他问题" };
    const evidence = [await uploadEvidence(user)];
    return { ...about, description: `第${number}次举报`, evidence, idempotencyKey: String(number) };
  }
  const send = async (body: object, user = reporter) => (await user.ask("POST", "/reports", body)).json();
  const bodies = [];
  // Pictures are uploaded beforehand, so that the reports themselves are sent at the same moment.
  for (let number = 0; number < 14; number++) bodies.push(await file(number));
  const replies = await Promise.all(bodies.map((body) => send(body)));
  // Of fourteen, ten are taken and four refused, even though they run side by side.
  expect(replies.filter(({ error }) => error?.message.includes("10条"))).toHaveLength(4);
  // The limit counts for each user, so somebody else can still report the same task.
  expect(await send(await file(0, other), other)).toHaveProperty("report");

  const { id } = replies.find(({ report }) => report).report;
  await administrator.ask("POST", `/admin/reports/${id}/review`, {
    decision: "rejected",
    resolution: "不成立",
  });
  // Deciding one report, even by rejecting it, leaves nine and makes room for another.
  expect(await send(await file(14))).toHaveProperty("report");
});
