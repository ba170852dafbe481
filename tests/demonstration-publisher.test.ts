/*
 * These journeys build the demonstration once, open it from disk and drive it partly by its
 * buttons and partly through the global functions a host page would call. Its clock is fixed
 * before loading, so deadlines, automatic approvals and planned pauses fall due exactly when a
 * test moves the time. Every test loads the page afresh and starts from the same samples. What the
 * host is told is collected from the page's custom events and compared in order.
 */
import { pathToFileURL } from "node:url";
import { expect, type Page, test } from "@playwright/test";
import { TAKEDOWN_APPEAL_HOURS } from "../rules/deadlines";
import { buildDemonstration } from "./helpers/demonstration";
import { demonstrationHostNames, hostNames, readHostNames } from "./helpers/host-names";
import { press } from "./helpers/journey";

// One after the other, because they share one build. The other demonstration journeys have their own.
test.describe.configure({ mode: "default" });

const outDir = "test-results/demonstration-publisher";
/**
 * The offset is written out, so the start is the same moment on a machine in any time zone.
 */
const MORNING = new Date("2027-01-05T10:00:00+08:00").getTime();
const HOUR_MS = 3_600_000;
const BUSY = "T_DEMO_ACTIVE_01";

// One build serves every test of the file, which is why they must not run in separate workers that
// would write to the same directory.
test.beforeAll(() => buildDemonstration(outDir));

test.beforeEach(async ({ page }) => {
  // The clock must be in place before the page loads, or its scripts would date the samples by the
  // real time.
  await page.clock.install({ time: MORNING });
  await page.goto(pathToFileURL(`${outDir}/index.html`).href);
});

/** Calls a global function as the page's host does. */
const call = (page: Page, name: string, ...given: unknown[]) =>
  page.evaluate(`${name}(...${JSON.stringify(given)})`);

/** From now on, gives the details of these events in the order in which they came. */
async function listen(page: Page, ...names: string[]) {
  // The handle keeps the array alive inside the page, where the listeners go on filling it after
  // this call has returned.
  const heard = await page.evaluateHandle((names) => {
    const details: [string, unknown][] = [];
    for (const name of names) {
      addEventListener(`korvel:${name}`, (event) => {
        if (event instanceof CustomEvent) details.push([name, event.detail]);
      });
    }
    return details;
  }, names);
  // Copies the array as it stands at the moment of asking, so it is called after the acts whose
  // events are wanted. Events from before the listeners were added are missing.
  return () => heard.jsonValue();
}

const card = (page: Page, id: string) => page.locator(`.publisher-task[data-task-id="${id}"]`);

test("six hours later every list of the samples still has records, and each member his own messages", async ({
  page,
}) => {
  await call(page, "korvelOpenPublisherReviewFilter", "approved");
  await expect(page.getByText("系统超时自动通过")).toHaveCount(4);
  await page.clock.fastForward(6 * HOUR_MS);
  // Four submissions had passed by timeout at the start. Moving on six hours approves more of
  // them, yet none of the four lists may run empty.
  await expect(page.locator("[data-review-filter]")).toHaveText([
    "进行中 3",
    "待审核 4",
    "已通过 25",
    "未通过 2",
  ]);

  const messages = page.locator(".kvl-real-message");
  await call(page, "korvelOpenPublisherSubmission", "S_DEMO_LIVE_D01");
  await press(page, "发送");
  await expect(page.locator("#publisherToast")).toHaveText("请输入消息内容");
  await page.getByLabel("消息内容").fill("加微信说");
  await press(page, "发送");
  await expect(page.locator("#publisherToast")).toHaveText("请勿发送联系方式、验证码或私下交易信息");
  // A refused message stays in the field for correction.
  await expect(page.getByLabel("消息内容")).toHaveValue("加微信说");
  await page.getByLabel("消息内容").fill("截结果页即可");
  await page.locator("[data-member-message-send]").click();
  await expect(page.locator("#publisherToast")).toHaveText("消息已发送给会员");
  await page.clock.fastForward(1000);
  await expect(messages).toHaveText([/截哪一个页面/, /截结果页即可/]);
  // Another submission shows its own two messages, without the one just sent in the first thread.
  await call(page, "korvelOpenPublisherSubmission", "S_DEMO_LIVE_D02");
  await expect(messages).toHaveText([/请带上账号标识/, /做完马上提交/]);
});

test("pausing and resuming ask first, and a task whose time has come leaves the open list", async ({
  page,
}) => {
  const heard = await listen(page, "task-expiry-paused");
  await call(page, "korvelOpenPublisherTaskFilter", "active");
  await card(page, BUSY).getByText("暂停").click();
  await press(page, "确认暂停");
  await expect(page.locator("#publisherToast")).toHaveText(
    /^任务已暂停，不再对外展示。已报名的 \d+ 单照常进行，逾期未审核将自动付款$/,
  );
  await page.locator('[data-task-filter="paused"]').click();
  await card(page, BUSY).getByText("开启").click();
  await press(page, "确认恢复");
  // Paused and resumed again, the task is back in the open list, from which the timed pause must
  // remove it.
  await page.locator('[data-task-filter="active"]').click();

  // Nothing else is due before these pauses, so the list is not read again for another reason.
  const pauseAt = (id: string, at: number) =>
    call(page, "korvelApi", `/publisher/tasks/${id}/settings`, {
      method: "PUT",
      body: { expiryPauseAt: new Date(at).toISOString() },
    });
  // The first pause is due in five minutes, the other in an hour and for a task that is already
  // paused.
  const soon = MORNING + 5 * 60_000;
  await pauseAt(BUSY, soon);
  await pauseAt("T_DEMO_PAUSED_READY", MORNING + HOUR_MS);
  // Stops two seconds before the pause is due, when the card must still show. The next four
  // seconds carry the clock two seconds past it, and the card goes without a press.
  await page.clock.pauseAt(soon - 2000);
  await expect(card(page, BUSY)).toBeVisible();
  await page.clock.runFor(4000);
  await expect(card(page, BUSY)).toBeHidden();

  const skipped = [{ taskId: "T_DEMO_PAUSED_READY", status: "skipped", taskStatus: "paused" }];
  // The host runs the later pause itself by naming the time. A task already paused is reported as
  // skipped and keeps its status.
  expect(await call(page, "korvelProcessExpiryPauses", MORNING + HOUR_MS)).toEqual(skipped);
  // The first event comes from the page's own timer, the second from the host's call, so both ways
  // tell the host the same kind of result.
  expect(await heard()).toMatchObject([
    ["task-expiry-paused", { results: [{ taskId: BUSY, status: "paused" }] }],
    ["task-expiry-paused", { processedAt: MORNING + HOUR_MS, results: skipped }],
  ]);
});

test("the workspace's tools say what they have done", async ({ page }) => {
  for (const [presses, told] of [
    [["快捷回复", "保存快捷回复和自动回复"], "快捷回复已保存"],
    [["时间设置", "确认设置"], "时间设置已保存"],
    [["刷新", "使用 1 次刷新"], "已使用 1 次刷新包"],
    [["一键审核", "确认全部通过并发放佣金"], "已批量通过 9 条待审核"],
  ] as const) {
    // Each tool starts again from the list of open tasks, so no round depends on a window left
    // open by the one before.
    await call(page, "korvelOpenPublisherTaskFilter", "active");
    await card(page, BUSY).getByRole("button", { name: "打开任务管理中心" }).click();
    for (const name of presses) await press(page, name);
    await expect(page.locator("#publisherToast")).toHaveText(told);
    // Having done its work, a tool must return to the workspace and not to the list.
    await expect(page.locator("#publisherPage")).toHaveAttribute("data-kind", "workspace");
  }
});

test("a host's member is held to the regions and the blacklist, and his appeal needs a reason and evidence", async ({
  page,
}) => {
  const member = { taskId: "T_DEMO_ACTIVE_03", memberId: "700001" };
  // The id is taken inside the page, so only a string crosses over. A refusal thrown there rejects
  // this promise and can be matched by its words.
  const signUp = (memberRegion: string) =>
    page.evaluate<string>(`korvelPublisherRegisterTask(${JSON.stringify({ ...member, memberRegion })}).id`);
  await expect(signUp("北京市")).rejects.toThrow("当前地区不符合任务限制");
  const submissionId = await signUp("浙江省杭州市");
  const proof = JSON.stringify({ submissionId, payload: { text: "已完成" } });
  const rejection = JSON.stringify({ submissionId, approved: false, reason: "不清晰" });
  // Three rounds of proof and rejection bring the submission to the point where an appeal is
  // accepted.
  for (let round = 0; round < 3; round++) {
    await call(page, "korvelRealApi.sync");
    // At once, while the app's lists still hold the sign-up without this proof.
    await page.evaluate(`korvelPublisherSubmit(${proof}), korvelPublisherReviewSubmission(${rejection})`);
  }

  const appeal = (reason: string, evidence: string[]) =>
    call(page, "korvelPublisherAppealSubmission", { submissionId, reason, evidence });
  // Ten characters, exactly the minimum: without the first one there are nine and the appeal is
  // refused. The second refusal has a valid reason and fails for its missing evidence.
  const reason = "我已按要求完成了任务";
  await expect(appeal(reason.slice(1), ["证据.png"])).rejects.toThrow("申诉理由至少填写10个字");
  await expect(appeal(reason, [])).rejects.toThrow("申诉必须上传证据");
  expect(await appeal(reason, ["证据.png"])).toMatchObject({ status: "appealed", appeal: { reason } });

  await call(page, "korvelPublisherSetBlacklist", member);
  // The region is the one that was admitted above, so this refusal comes from the blacklist.
  await expect(signUp("浙江省杭州市")).rejects.toThrow("该会员已被当前悬赏主限制报名");
});

test("a host reads every sign-up, is refused in words, and finds in the log what was used", async ({
  page,
}) => {
  const state = await page.evaluate<{ submissions: unknown[] }>("korvelGetPublisherState()");
  expect(state.submissions).toHaveLength(51);
  const decide = (id: string, body: object) =>
    call(page, "korvelApi", `/publisher/applications/${id}/review`, { method: "POST", body });
  const [closed, corrected] = ["S_DEMO_A25", { payload: { text: "已补交" } }];
  // Four refusals by two routes, the global functions and the API path. Each must reject with
  // words fit to be shown, not with a bare failure.
  for (const [refused, words] of [
    [call(page, "korvelPublisherSubmit", { submissionId: closed, ...corrected }), "24小时补交期限已过"],
    [call(page, "korvelPublisherReviewSubmission", { submissionId: "S_DEMO_A02" }), "驳回原因必填"],
    [decide(closed, { decision: "approve" }), "该任务单名额已经释放，不能重新通过"],
    [decide("S_DEMO_A01", { decision: "approve" }), "当前记录不是补交期内可重新通过的任务单"],
  ] as const) {
    await expect(refused).rejects.toThrow(words);
  }

  await call(page, "korvelSetMembershipState", { planId: "yearly", expiresAt: MORNING + 24 * HOUR_MS });
  // The yearly member has a free daily refresh, yet an automated refresh draws on the package.
  // Only the one made by hand uses the daily allowance.
  for (const [automation, refreshSource] of [
    [true, "refresh-package"],
    [false, "membership-daily"],
  ]) {
    const refreshed = await call(page, "korvelUseTaskRefresh", { taskId: BUSY, automation });
    expect(refreshed).toMatchObject({ refreshSource });
  }
  await call(page, "korvelPublisherSetQuickReview", { taskId: BUSY, minutes: 30 });
  const { operations } = await page.evaluate<{ operations: object[] }>("korvelGetPublisherState()");
  // Newest first and exactly three entries: the quick review, the free refresh and the seed. The
  // automated refresh has no entry in this list.
  expect(operations).toMatchObject([
    { detail: expect.stringMatching(/ · 07:00–23:00 · 30分钟 · 仅新报名订单生效$/) },
    { detail: expect.stringMatching(/ · 会员每日免费刷新$/) },
    { type: "demo-seed" },
  ]);
});

test("a host hears of every outcome, once", async ({ page }) => {
  expect(await readHostNames(page)).toEqual([...hostNames, ...demonstrationHostNames].sort());
  // Seven and a half hours on, the sample deadlines and the top planned for one hour from now are
  // due. The time is handed to the functions, and the clock itself is not moved.
  const [later, taskId] = [MORNING + 7.5 * HOUR_MS, "T_DEMO_REVIEW"];
  const startsAt = new Date(MORNING + HOUR_MS).toISOString();
  const plan = { type: "top", startsAt, repeatMode: "once", durationHours: 2 };
  await call(page, "korvelApi", `/publisher/tasks/${BUSY}/schedule-plans`, { method: "POST", body: plan });
  const samples = (ids: string) => ({ submissionIds: ids.split(" ").map((id) => `S_DEMO_${id}`) });
  // Each row holds a call, its arguments and the events it must cause. The bulk approval names
  // five submissions and reports three, since A02 was approved in the row before and LIVE_F02 is
  // passed over as well. The takedown asks for 0 appeal hours, but the deadline follows the common
  // rule, with a tolerance of 500,000 ms. The last three rows need their order, as they lead one
  // task through approval, takedown and restoration.
  const acts: [name: string, given: unknown[], told: Record<string, object>][] = [
    [
      "korvelPublisherReviewSubmission",
      [{ submissionId: "S_DEMO_A02", approved: true }],
      { "publisher-submission-reviewed": { id: "S_DEMO_A02", status: "approved" } },
    ],
    [
      "korvelPublisherBulkApprove",
      [samples("A02 LIVE_F02 A03 A08 A09")],
      { "publisher-submissions-bulk-approved": samples("A03 A08 A09") },
    ],
    [
      "korvelProcessPublisherDeadlines",
      [later],
      {
        "publisher-resubmissions-expired": { ...samples("A18"), processedAt: later },
        "publisher-submissions-auto-approved": { ...samples("A16 A17 FULL_P01"), processedAt: later },
      },
    ],
    [
      "korvelProcessScheduledTops",
      [later],
      { "scheduled-top-processed": { processedAt: later, results: [{ taskId: BUSY, status: "success" }] } },
    ],
    [
      "korvelPlatformReviewTask",
      [taskId, { approved: true }],
      { "task-platform-reviewed": { task: { status: "active" }, approved: true, submissionType: "publish" } },
    ],
    [
      "korvelPlatformViolateTask",
      [taskId, { reason: "含站外联系方式", appealHours: 0 }],
      {
        "task-violated": {
          task: {
            status: "violated",
            violationReason: "含站外联系方式",
            violationFundStatus: "平台核验中",
            violationAppealDeadline: expect.closeTo(MORNING + TAKEDOWN_APPEAL_HOURS * HOUR_MS, -6),
          },
        },
      },
    ],
    [
      "korvelPlatformResolveTaskViolation",
      [{ taskId, decision: "restore" }],
      { "task-violation-resolved": { task: { status: "active" }, decision: "restore" } },
    ],
  ];
  const told = acts.flatMap(([, , events]) => Object.entries(events));
  const heard = await listen(page, ...told.map(([name]) => name));
  for (const [name, given] of acts) await call(page, name, ...given);
  // Seven calls yield eight events, because the deadlines report expired and approved submissions
  // separately. The lengths must agree too, so an event told twice would fail here.
  expect(await heard()).toMatchObject(told);

  // Of two calls in a row, the second shows too.
  await call(page, "korvelOpenPublisherTaskFilter", "violated");
  // Both calls run in a single evaluation, with no pause in which the list could be drawn between
  // them.
  await page.evaluate(
    `korvelPublisherRecordView("${taskId}"); korvelPlatformViolateTask("${taskId}", { reason: "再次违规" })`,
  );
  await expect(card(page, taskId)).toBeVisible();
});
