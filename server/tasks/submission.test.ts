/*
 * Runs orders through the HTTP interface of a test server and checks what a submission leaves
 * behind for the worker, the publisher and the database. The tests share that server, but each
 * opens an order of its own, with its own publisher and worker. They cover what the publisher gets
 * to see, the refusals that must leave the order as it was, and the rating that follows an
 * approval.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { files } from "../database/schema";
import { step } from "../starting-data/sample/steps";
import { openOrder, uploadedProof, workerOn } from "../testing/orders";
import { bytesOf, upload } from "../testing/pictures";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

/**
 * Steps are numbered by position from 1, whatever their type. The texts asked for are thus steps 2
 * and 3, and the one screenshot is step 4.
 */
const steps = [
  step("text")("打开应用"),
  step("info")("昵称"),
  step("phone")("手机号"),
  step("screenshot")("截图"),
];
const values = [
  { stepNumber: 2, value: "小舟" },
  { stepNumber: 3, value: "13812345678" },
];

test("what was handed in reaches the publisher, the phone number only masked", async () => {
  const order = await openOrder(server, { steps });
  await order.signUp();
  const { fileId: proof, confirm } = await upload(
    order.worker,
    "task_proof",
    "image/png",
    bytesOf("image/png"),
  );
  await confirm();
  // The note only repeats the value of the info step, so the publisher's view below is expected to
  // show it empty.
  const submitted = await order.submit({ proofs: [proof], note: "小舟", stepValues: values });
  expect(submitted.json().application).toMatchObject({ status: "pending", revision: 1 });
  // The worker's own reply leaves the payload out; it appears in the publisher's list.
  expect(submitted.json().application).not.toHaveProperty("payload");

  const path = `/publisher/tasks/${order.task.id}/applications`;
  const { items } = (await order.publisher.ask("GET", path)).json();
  expect(items).toHaveLength(1);
  // Type and label were never sent: they are filled in from the task's steps. The phone number
  // keeps its first three and last four digits.
  expect(items[0]).toMatchObject({
    memberId: order.worker.id,
    memberPublicId: order.worker.publicId,
    proofFiles: [{ fileId: proof }],
    payload: {
      note: "",
      stepValues: [
        { stepNumber: 2, type: "info", label: "昵称", value: "小舟" },
        { stepNumber: 3, type: "phone", label: "手机号", value: "138****5678" },
      ],
      proofs: [],
    },
  });
  // To the worker the publisher's list does not exist: he gets 404, with no hint that it is there.
  expect((await order.worker.ask("GET", path)).statusCode).toBe(404);

  const link = `/publisher/applications/${items[0].id}/proofs/0/token`;
  const permission = { expiresInSeconds: 300, maxDownloads: 1 };
  const { url } = (await order.publisher.ask("POST", link, permission)).json();
  const follow = async () => (await server.app.inject(url)).statusCode;
  // The array evaluates its awaits one after the other, so the single permitted download is used
  // up by the first and the second finds the link gone.
  expect([await follow(), await follow()]).toEqual([200, 410]);
  expect((await order.worker.ask("POST", link, permission)).statusCode).toBe(404);
});

// Each body in the table breaks one rule and is otherwise acceptable up to that point, so the
// message shows which check refused it.
test("a submission that lacks something is refused and changes nothing", async () => {
  const order = await openOrder(server, { steps });
  await order.signUp();
  const own = await uploadedProof(server.db, order.worker.id);
  const infected = await uploadedProof(server.db, order.worker.id);
  // The upload helper yields usable pictures, so the faults are written straight into the rows:
  // here a failed scan, below a different purpose. The foreign picture differs only in its owner.
  await server.db.update(files).set({ scanStatus: "rejected" }).where(eq(files.id, infected));
  const ofReport = await uploadedProof(server.db, order.worker.id);
  await server.db.update(files).set({ purpose: "report_evidence" }).where(eq(files.id, ofReport));
  const foreign = await uploadedProof(server.db, order.publisher.id);
  // The third row of the phone rule: a number must start with 1 and a digit from 3 to 9, so 128
  // fails although the length is right.
  const badPhone = [values[0], { stepNumber: 3, value: "12812345678" }];
  for (const [body, message] of [
    [{ proofs: [], note: "" }, "提交内容或证据至少填写一项"],
    [{ proofs: [own], stepValues: values.slice(0, 1) }, "请填写第3步要求的信息"],
    [{ proofs: [own], stepValues: badPhone }, "请在第3步填写正确的手机号"],
    [{ proofs: [], stepValues: values }, "请按步骤要求上传全部验证图"],
    [{ proofs: [infected], stepValues: values }, "验证图无效或已被使用，请重新上传"],
    [{ proofs: [ofReport], stepValues: values }, "验证图无效或已被使用，请重新上传"],
    [{ proofs: [own, foreign], stepValues: values }, "验证图无效或已被使用，请重新上传"],
  ] as const) {
    expect((await order.submit(body)).json().error).toEqual({ code: "INPUT_INVALID", message });
  }
  // Revision 0 shows that none of the refused attempts was counted as a submission.
  expect(await order.own()).toMatchObject({ status: "doing", revision: 0 });

  // The picture was part of refused requests, one of them together with a foreign file, and must
  // still be free to use.
  expect((await order.submit({ proofs: [own], stepValues: values })).statusCode).toBe(200);
  await order.reject();
  // The correction may keep the picture, another sign-up may not use it.
  expect((await order.submit({ proofs: [own], stepValues: values })).statusCode).toBe(200);
  // A second task of the same publisher gives the worker another application, while the picture
  // stays bound to the first.
  const other = await server.publish({ publisherId: order.publisher.id });
  const body = { expectedTaskVersion: 1, idempotencyKey: "again" };
  const signedUp = await order.worker.ask("POST", `/tasks/${other.id}/applications`, body);
  const reused = await order.worker.ask(
    "POST",
    `/applications/${signedUp.json().application.id}/submissions`,
    {
      proofs: [own],
      note: "完成",
      stepValues: [],
      expectedRevision: 0,
      idempotencyKey: "reused",
    },
  );
  expect(reused.json().error.message).toBe("验证图无效或已被使用，请重新上传");
});

// Ratings are tried before approval, after it and once more, to show that only the middle one
// counts.
test("a finished order is rated once", async () => {
  const order = await openOrder(server);
  const rate = async (rating: number) =>
    order.worker.ask("POST", `/applications/${(await order.own()).id}/review`, {
      rating,
      tags: ["审核快"],
      content: "真实任务完成评价",
    });
  await order.signUp();
  await order.submit();
  expect((await rate(5)).json().error.message).toBe("只有审核通过的任务可以评价");
  await order.approve();
  expect((await rate(4)).statusCode).toBe(200);
  expect((await rate(1)).json().error.message).toBe("该任务已经评价，不能重复提交");

  // A second worker on the same task adds a lower rating, so that the publisher's two counters
  // come out different.
  const other = await workerOn(server, order.publisher, order.task.id);
  await other.signUp();
  await other.submit();
  await other.approve();
  const { id } = await other.own();
  await other.worker.ask("POST", `/applications/${id}/review`, { rating: 3, tags: ["审核久"], content: "" });
  const publisher = await server.db.query.users.findFirst({
    where: (user, { eq }) => eq(user.id, order.publisher.id),
  });
  // The ratings that count are 4 and 3: two in total, of which only the 4 is a good one. The
  // refused 5 and 1 have left no trace.
  expect(publisher).toMatchObject({ ratings: 2, goodRatings: 1 });
});
