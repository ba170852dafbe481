/*
 * Calls the app's globals from evaluated strings, as an embedding page would, and checks both what
 * they return and which screens they open. The first test prepares one task with two submissions
 * and one bare sign-up, then runs a table of calls in order on a single page, so the state left by
 * one row is there for the next. The second follows one task in the publisher state as it gains
 * fields from the screens that read them. The third puts a foreign button and dialog into the page
 * and checks which of them a back press reaches.
 */
import { expect } from "@playwright/test";
import { displayTask } from "../server/starting-data/task";
import { jpegAddress } from "../server/testing/pictures";
import { hostNames, readHostNames } from "./helpers/host-names";
import { goBack, press, signUp, submit, test } from "./helpers/journey";

test("a host sends, uploads and reads through the app's globals, and opens its pages", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, one, other, third] = await Promise.all([
    newMember(),
    newMember(),
    newMember(),
    newMember(),
  ]);
  const task = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  const first = await submit(db, one, task);
  await submit(db, other, task);
  // This member signs up but hands nothing in, so the review list further down holds two
  // submissions, not three, and the counts after approval add up to two.
  const unfinished = await signUp(third, task);
  const page = await openApp(publisher);
  expect(await readHostNames(page)).toEqual(hostNames);

  const booked = { task_id: task.id, created_at: "2026-08-25T04:00:00.000Z" };
  // The two entries share task and moment but spell their fields differently, one with underscores
  // and one in camel case, and must still merge: 2000 + 300 cents give ¥23.00, and 2000 cents over
  // 10 slots give ¥2.00 apiece.
  const ledger = JSON.stringify([
    {
      ...booked,
      kind: "task_reward_freeze",
      amount_cents: -2000,
      detail: { taskName: "问卷", slots: 10 },
    },
    { taskId: task.id, createdAt: booked.created_at, kind: "task_service_fee", amountCents: -300 },
  ]);
  // Breaks the picture's address after each full 76 characters, as mail encoders do. The upload
  // has to cope with the breaks and give back the unbroken address as its preview. JSON.stringify
  // escapes them so that the text can stand inside evaluated source.
  const wrapped = JSON.stringify(jpegAddress.replace(/.{76}/g, "$&\r\n"));
  // Promises are awaited by evaluate, so a row lists the settled value. Two rows expect less than
  // one might think: the localStorage key reads undefined right after being set, and the ledger
  // note keeps the textual fee 免费 as it is while dropping an order id that is an object and a plan
  // id that is null.
  const calls: [call: string, result: unknown][] = [
    [
      `korvelApi("/profile", { method: "patch", body: '{"displayName":"宿主起名"}' })`,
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
    [
      `korvelWalletLedgerMeta({ detail: { taskId: "${task.id}", feeCents: "免费", orderId: {}, planId: null } })`,
      `任务记录：${task.id.slice(0, 8)} · 服务费：免费`,
    ],
    ["korvelTaskDisplayNo(12345678)", "12345678"],
    [
      `korvelRecordTaskView(korvelCriticalStateSync.getTaskIndex("${task.id}"), "discovery")
        .then((isRecorded) => [isRecorded, korvelRealApi.getPlatform().views])`,
      [true, [{ taskId: task.id, source: "discovery" }]],
    ],
    ["korvelRecordTaskView(-1)", false],
    ['localStorage.setItem("korvel-mine-config-v1", "x"); localStorage["korvel-mine-config-v1"]', undefined],
    [
      "korvelRealApi.getPlatform()",
      {
        blacklist: [],
        content: { rule: [] },
        reports: [],
        systemConfig: { settings: { registrationEnabled: true } },
      },
    ],
    [
      "korvelGetCommercialState().state",
      { orders: [], topBuckets: [], useRecords: [], ownedTasks: [{ id: task.id, topUntil: null }] },
    ],
    ['korvelBuildApprovedExport("unknown")', { records: [], xml: expect.stringContaining("订单编号") }],
  ];
  // The call stands on both sides so that a failure names its row. Replies may carry more fields
  // than listed, but arrays must agree in length, which is what makes the empty lists above mean
  // empty.
  for (const [call, result] of calls) expect([call, await page.evaluate(call)]).toMatchObject([call, result]);

  await page.evaluate(`korvelOpenPublisherSubmission("${first}")`);
  await expect(page.getByRole("button", { name: "下一条待审核记录" })).toBeVisible();
  const told = () => page.evaluate<unknown[]>("korvelGetPublisherState().submissions");
  await expect.poll(told).toHaveLength(2);
  const moves = `["prev", "next", "next"].map((direction) => korvelNavigatePublisherReview(direction))`;
  // The opened submission is the first of two: nothing lies before it, one step forward succeeds,
  // and the next finds the end.
  expect(await page.evaluate(moves)).toEqual([false, true, false]);
  // One submission is named twice, beside an id that belongs to a task. Just one approval may come
  // of it, leaving one pending.
  const named = JSON.stringify({ submissionIds: [first, first, task.id] });
  const approvals = `korvelPublisherBulkApprove(${named})
    .then((approved) => [approved, korvelGetPublisherState().tasks[0].applicationCounts])`;
  expect(await page.evaluate(approvals)).toMatchObject([[{ id: first }], { pending: 1, approved: 1 }]);

  await page.evaluate("korvelOpenPendingCenter()");
  await expect(page.getByRole("heading", { name: "待处理中心" })).toBeVisible();
  const waysBack = [
    ["korvelOpenMessageNotificationThread()", "消息中心"],
    ["korvelOpenPlatformNotificationThread()", "消息中心"],
    ['korvelOpenPublisherReviewFilter("approved")', "管理悬赏"],
    ['korvelOpenPublisherCreate("data")', "发布数据"],
    [`korvelOpenPublisherMemberChat({ id: "${unfinished}" })`, "任务审核"],
  ] as const;
  // One step back must uncover the page listed beside the call, not the page the previous call had
  // opened. The second step leaves that page too, so pages do not pile up from row to row.
  for (const [open, beneath] of waysBack) {
    await page.evaluate(open);
    await goBack(page);
    await expect(page.getByRole("heading", { name: beneath })).toBeVisible();
    await goBack(page);
  }
});

test("a host is told of a task's tools what the app has read, and nothing of the others", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  const page = await openApp(publisher);
  // A field that is undefined counts as absent for toEqual, so {} below means that none of the
  // four has been read yet.
  const told = () =>
    page.evaluate<object>(`(({ displaySchedule, expiryPause, scheduleTopPlans, scheduleRefreshPlans }) =>
      ({ displaySchedule, expiryPause, scheduleTopPlans, scheduleRefreshPlans }))(korvelGetPublisherState().tasks[0])`);
  await page.evaluate("korvelRealApi.sync()");
  expect(await told()).toEqual({});
  await page.evaluate(`korvelOpenPublisherSchedulePlanner("${id}")`);
  await expect.poll(told).toEqual({ scheduleTopPlans: [] });

  await page.evaluate("korvelOpenPublisherTaskFilter()");
  await press(page, /^打开任务管理中心/);
  await press(page, "时间设置");
  await page.getByLabel("启用展示时间").check();
  await press(page, "确认设置");
  // scheduleRefreshPlans stays undefined to the end. An empty list there would fail the match,
  // since it would claim knowledge the app does not have.
  await expect.poll(told).toEqual({
    scheduleTopPlans: [],
    displaySchedule: { enabled: true, mode: "daily", start: "00:00", end: "23:59" },
    expiryPause: { enabled: false, at: 0, triggeredAt: null },
  });
});

test("back over a tab closes the host's dialog, then presses its 返回, but neither the button that asks nor the app's", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  // The two inserted elements are picked by position, as the last children of body. The button's
  // value collects the answers to back calls made from within its own click, one at once and one
  // from a timer. The banner's title also starts with 返回, to tempt a search by text.
  await page.evaluate(`
    setHomeBanners([{ title: "返回有礼" }]);
    document.body.insertAdjacentHTML(
      "beforeend",
      '<button aria-label="返回商城">返回</button><div role="dialog"><button>关闭</button></div>',
    );
    const [back, dialog] = [...document.body.children].slice(-2);
    // At once, and by way of the phone.
    back.onclick = () => {
      back.value += __kvlHandleAndroidBack();
      setTimeout(() => (back.value += __kvlHandleAndroidBack()));
    };
    dialog.onclick = () => dialog.remove();
    // What a shell sends arrives at the window, which is no element.
    onmessage = () => __kvlHandleAndroidBack();
    postMessage("back");
  `);
  await expect(page.getByRole("dialog")).toHaveCount(0);
  const hosts = page.getByLabel("返回商城");
  // The back that closed the dialog must stop there: an empty value shows that the button beneath
  // was not pressed as well.
  await expect(hosts).toHaveJSProperty("value", "");
  expect(await goBack(page)).toBe(true);
  // Both nested calls answered false. Had either pressed the button again, the value would have
  // grown beyond two answers.
  await expect(hosts).toHaveJSProperty("value", "falsefalse");
  await hosts.evaluate((button) => button.remove());
  // With the host's button gone just the banner still says 返回, and that must not count as a way
  // back.
  expect(await goBack(page)).toBe(false);
});
