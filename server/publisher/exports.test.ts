/*
 * Runs exports through the routes and reads the finished workbook back. A shared setup makes two
 * approved orders an hour apart and a third that waits, so that the number of rows, their sequence
 * and the ends of a range can be told apart. The tests move the clock to reach expiry, and look
 * into the database for what was stored or left out.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { addHours } from "../../rules/deadlines";
import { readWorkbook } from "../../rules/workbook/workbook-testing";
import { clock, setClock } from "../base/clock";
import { downloadTokens, files } from "../database/schema";
import { BYTES_A_DAY, countStoredBytes } from "../files/daily-bytes";
import { deleteUnusedFiles } from "../files/unused-files";
import { openOrder, uploadedProof, workerOn } from "../testing/orders";
import { openTestServer, type TestUser } from "../testing/server";

/**
 * One server for the file, so rows and the clock carry over from test to test.
 */
const server = await openTestServer();
const step = (type: "screenshot" | "phone") => ({ type, instruction: "照做", proof: "", asset: "" });

/** Two approved orders, an hour apart, and one that waits. */
async function twoApproved() {
  const first = await openOrder(server, { steps: [step("screenshot"), step("phone")] });
  const { publisher, task } = first;
  // One after the other, as the elements of the list are awaited in turn.
  const [second, waiting] = [
    await workerOn(server, publisher, task.id),
    await workerOn(server, publisher, task.id),
  ];
  const stepValues = [{ stepNumber: 2, value: "13812341234" }];
  const proof = await uploadedProof(server.db, first.worker.id);
  // The content has to be in storage, because a test opens the proof through its link.
  await server.app.storage.write(proof, Buffer.from("first proof"));
  await first.signUp();
  // The note looks like a formula, like markup and like the escape that spreadsheets read as the
  // letter A. It must come back just as typed.
  await first.submit({ proofs: [proof], note: "=1+1 <b>&_x0041_", stepValues });
  await first.approve();
  // Puts an hour between the approvals, so the second order is the newer one.
  setClock(addHours(clock.now(), 1));
  for (const order of [second, waiting]) {
    await order.signUp();
    await order.submit({ stepValues });
  }
  await second.approve();
  // Oldest approval first, the reverse of the workbook.
  return {
    publisher,
    path: `/publisher/tasks/${task.id}/application-exports`,
    orders: [await first.own(), await second.own()],
  };
}

/**
 * The range takes in both approvals, and a fresh key makes each call a new request. Values in the
 * body replace these, as where a test sends one key twice.
 */
const create = (publisher: TestUser, path: string, body: object = {}) =>
  publisher.ask("POST", path, {
    startAt: "2000-01-01T00:00:00Z",
    endAt: "2999-01-01T00:00:00Z",
    purpose: "核对",
    expiresInSeconds: 86_400,
    idempotencyKey: randomUUID(),
    ...body,
  });

test("the file holds the approved orders as text, newest first; it lasts a day, and its links hardly longer", async () => {
  const { publisher, path, orders } = await twoApproved();
  const made = (await create(publisher, path, { idempotencyKey: "pressed-twice" })).json().export;
  // The same key gives the same export, not a second one.
  expect((await create(publisher, path, { idempotencyKey: "pressed-twice" })).json().export).toEqual(made);
  const download = () => publisher.ask("GET", `/publisher/application-exports/${made.id}/download`);

  const { rows, links, parts } = readWorkbook((await download()).rawPayload);
  // The first two rows are skipped. The phone number appears masked, and the order without a note
  // gets a standard sentence.
  expect(rows.slice(2).map((cells) => [cells[0], cells[6], cells[9]])).toEqual([
    [orders[1]?.orderNo, "已按任务步骤完成并提交验证资料；第2步 收集手机号：138****1234", "人工审核"],
    [orders[0]?.orderNo, "=1+1 <b>&_x0041_；第2步 收集手机号：138****1234", "人工审核"],
  ]);
  // No cell may hold a formula element, although one note begins with an equals sign.
  expect(String(parts.get("xl/worksheets/sheet1.xml"))).not.toMatch(/<f[ >]/);
  // Row 4 is the second order below the two top rows, the older one with the proof.
  const openLink = () => server.app.inject(new URL(links.K4 ?? "").pathname);
  // Opened twice, since a link must not be used up by the first click.
  for (const _time of [1, 2]) expect((await openLink()).body).toBe("first proof");

  // Just past the 86,400 seconds that were asked for. The link is tried at 25.1 hours.
  setClock(addHours(clock.now(), 24.1));
  expect((await download()).statusCode).toBe(410);
  setClock(addHours(clock.now(), 1));
  expect((await openLink()).statusCode).toBe(410);
  await deleteUnusedFiles(server.app.storage)(server.db);
  expect(await server.db.$count(files, eq(files.purpose, "export"))).toBe(0);
  const listed = await publisher.ask("GET", `/publisher/application-exports?taskId=${made.taskId}`);
  // The record outlives its file and says that it can no longer be downloaded.
  expect(listed.json().items).toEqual([{ ...made, downloadable: false }]);
});

test("exports count among the bytes that a user may store in a day, and store no link twice", async () => {
  // The next hour has links of its own.
  setClock(new Date("2031-03-01T09:10:00+08:00"));
  const { publisher, path } = await twoApproved();
  // Room for one small file
  const user = { id: publisher.id, typedPasswordAt: clock.now() };
  // Leaves 20,000 bytes. The first export fits, and the second, of about the same size, does not.
  // The test therefore needs a workbook of more than about 10,000 bytes and at most 20,000.
  await countStoredBytes(server.db, { user, settings: server.settings }, [BYTES_A_DAY - 20_000]);
  expect((await create(publisher, path)).statusCode).toBe(200);
  const countRows = () => Promise.all([server.db.$count(files), server.db.$count(downloadTokens)]);
  const stored = await countRows();
  const refusal = "今日上传和导出的文件已达500MB上限，请明天再试";
  expect((await create(publisher, path)).json().error.message).toBe(refusal);
  // The refused export adds no file and no link, though its workbook had already been made.
  expect(await countRows()).toEqual(stored);
});

test("of what stands beside a time nothing is stored", async () => {
  const { publisher, path } = await twoApproved();
  // The date is still readable, as text in brackets is skipped when it is parsed.
  const startAt = `2000-01-01 00:00 UTC (${"x".repeat(1_000_000)})`;
  const { startAt: stored } = (await create(publisher, path, { startAt })).json().export;
  // The plain ISO form, such as 2000-01-01T00:00:00.000Z, has 24 characters.
  expect(stored).toHaveLength(24);
  expect(new Date(stored)).toEqual(new Date(startAt));
});

test("preview and export agree on a range, both ends included", async () => {
  const { publisher, path, orders } = await twoApproved();
  const [early = 0, late = 0] = orders.map(({ reviewedAt }) => Date.parse(reviewedAt ?? ""));
  // One millisecond decides: starting at the first approval counts it, starting just after it does
  // not. The range between the two holds nothing.
  const cases = [
    [early, late, 2],
    [early + 1, late, 1],
    [early, late - 1, 1],
    [early + 1, late - 1, "所选时间内没有审核通过的数据"],
    [late, early, "开始时间不能晚于结束时间"],
  ] as const;
  for (const [start, end, outcome] of cases) {
    const range = { startAt: new Date(start).toISOString(), endAt: new Date(end).toISOString() };
    const made = (await create(publisher, path, range)).json();
    const preview = (await publisher.ask("GET", `${path}/preview?${new URLSearchParams(range)}`)).json();
    // Where the export is refused, its message is compared, and the preview must count 0. This
    // holds for the reversed range too, which the preview answers without an error.
    expect([made.export?.rowCount ?? made.error.message, preview.rowCount]).toEqual([
      outcome,
      Number(outcome) || 0,
    ]);
  }
  // Without a range the preview looks at the whole task.
  expect((await publisher.ask("GET", `${path}/preview`)).json().firstApprovedAt).toBe(orders[0]?.reviewedAt);
  expect((await create(publisher, path, { endAt: "明天" })).statusCode).toBe(400);
});
