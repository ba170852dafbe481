import { expect } from "@playwright/test";
import { displayTask } from "../server/starting-data/task";
import { jpegAddress } from "../server/testing/pictures";
import { hostNames, readHostNames } from "./helpers/host-names";
import { goBack, submit, test } from "./helpers/journey";

test("a host sends, uploads and reads through the app's globals, and opens its pages", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, one, other] = await Promise.all([newMember(), newMember(), newMember()]);
  const task = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  const first = await submit(db, one, task);
  await submit(db, other, task);
  const page = await openApp(publisher);
  expect(await readHostNames(page)).toEqual(hostNames);

  const booked = { task_id: task.id, created_at: "2026-08-25T04:00:00.000Z" };
  const ledger = JSON.stringify([
    {
      ...booked,
      kind: "task_reward_freeze",
      amount_cents: -2000,
      detail: { taskTitle: "问卷", quantity: 10 },
    },
    { taskId: task.id, createdAt: booked.created_at, kind: "task_service_fee", amountCents: -300 },
  ]);
  const wrapped = JSON.stringify(jpegAddress.replace(/.{76}/g, "$&\r\n"));
  const calls: [call: string, result: unknown][] = [
    [
      `korvelApi("/profile", { method: "PATCH", body: '{"displayName":"宿主起名"}' })`,
      { profile: { displayName: "宿主起名" } },
    ],
    [
      `korvelUploadManagedEvidence(${wrapped}, "report_evidence", "截图.jpg")`,
      { fileId: expect.any(String), name: "截图.jpg", contentType: "image/jpeg", preview: jpegAddress },
    ],
    [
      `fetch("${jpegAddress}").then((reply) => reply.blob()).then(korvelCompressOperationalEvidence)`,
      expect.stringMatching(/^data:image\/jpeg;base64,/),
    ],
    [
      `korvelMergeTaskPublishLedger(${ledger}).map(korvelWalletLedgerMeta)`,
      ["任务：问卷 · 份数：10份 · 悬赏单价：¥2.00 · 本次合并支付：¥23.00"],
    ],
    ["korvelRealApi.getPlatform()", { blacklist: [], content: { rule: [] }, reports: [] }],
    ['korvelBuildApprovedExport("unknown")', { records: [], xml: expect.stringContaining("订单编号") }],
  ];
  for (const [call, result] of calls) expect([call, await page.evaluate(call)]).toMatchObject([call, result]);

  await page.evaluate(`korvelOpenPublisherSubmission("${first}")`);
  await expect(page.getByRole("button", { name: "下一条待审核记录" })).toBeVisible();
  const moves = [];
  for (const direction of ["prev", "next", "next"]) {
    moves.push(await page.evaluate(`korvelNavigatePublisherReview("${direction}")`));
  }
  expect(moves).toEqual([false, true, false]);

  await page.evaluate("korvelOpenPendingCenter()");
  await expect(page.getByRole("heading", { name: "待处理中心" })).toBeVisible();
  for (const open of ["korvelOpenMessageNotificationThread", "korvelOpenPlatformNotificationThread"]) {
    await page.evaluate(`${open}()`);
    await goBack(page);
    await expect(page.getByRole("heading", { name: "消息中心" })).toBeVisible();
    await goBack(page);
  }
});
