/*
 * Takes a publisher through the review screens in a real browser: single decisions, batches, the
 * list over all tasks, and replies that are lost or come too late. A test seeds a task and its
 * submissions, opens the app and alternates presses with checks of what the page tells. What was
 * really stored is then read from the server, past the page. Order matters within a test, as its
 * steps go on from the screen and the counts that earlier ones left. Changes from elsewhere are
 * played into the database between two presses, or while a request is held.
 */
import { expect, type Page } from "@playwright/test";
import { button, goBack, isTold, loseReply, openTab, press, test } from "./helpers/journey";
import type { Person } from "./helpers/people";
import { choose } from "./helpers/pictures";
import { expectProofsOf, handIn, openMyTasks, play, tap, taskOf } from "./helpers/review-steps";
import { expectUsable } from "./helpers/usable";

const rows = (page: Page) => page.locator("[data-submission-open]");
const dialog = (page: Page) => page.locator("#publisherDialogCard");
/**
 * Asks the server with the publisher's own session, so a check holds for what was stored even
 * where the page still shows an older state. The counts span all tasks of the publisher.
 */
const countsOf = async (publisher: Person) => (await publisher.get("/publisher/tasks")).applicationCounts;

/**
 * The first press only opens the dialog and the second one decides. A test that needs something to
 * happen in between presses the two buttons itself.
 */
async function approve(page: Page) {
  await press(page, "通过");
  await press(page, "确认通过");
}

test("a publisher works through a task's submissions, and the member sees each decision", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, member] = await Promise.all([newMember(), newMember({ displayName: "林间小鹿" })]);
  const task = await taskOf(db, publisher);
  // Ids come back in the order of the names, so `last` belongs to 最晚的一位, whose submission is
  // changed behind the page's back further down.
  const [, , last] = await handIn(db, task.id, ["最早的一位", member, "最晚的一位"]);
  const [page, memberPage] = [await openApp(publisher), await openApp(member)];
  await openMyTasks(page);
  await tap(page, 'data-workspace-target="pending"');
  await expect(rows(page)).toHaveCount(3);
  await expectUsable(page, "the waiting list");
  const forHost = await page.evaluate("korvelGetPublisherState().submissions");
  const payload = { text: expect.stringContaining("139****1234"), evidence: [] };
  // While a submission waits, approvedAt is 0 and not absent.
  const times = { deadline: expect.any(Number), submittedAt: expect.any(Number), approvedAt: 0 };
  const waiting = { taskId: task.id, status: "pending", ...times, payload };
  expect(forHost).toMatchObject([waiting, waiting, waiting]);
  let fetched = 0;
  // Set up before the first submission is opened, so that no download goes uncounted. A submission
  // has two pictures here, so 4 means that the next one's two have arrived as well, and only then
  // may the downloads be cut off.
  page.on("requestfinished", (request) => request.url().includes("/files/downloads/") && fetched++);
  await rows(page).first().click();
  await expectProofsOf(page, "最早的一位");
  await expect(page.getByText("139****1234", { exact: true })).toBeVisible();
  await expectUsable(page, "a submission");
  await press(page, "上一条待审核记录");
  await isTold(page, "已是第一条");

  // The next one's pictures are there already: it shows them although no picture can be fetched any more.
  await expect.poll(() => fetched).toBe(4);
  await page.route("**/files/downloads/*", (route) => route.abort());
  await approve(page);
  await isTold(page, "审核通过，真实结算已完成，已自动进入下一条");
  await expectProofsOf(page, "林间小鹿");

  await press(page, "不通过");
  await expect(dialog(page)).toContainText("会员可在24小时内重新提交，届时未按时审核将自动通过并付款");
  // One character is below the minimum of two. The refusal leaves the dialog open, and the steps
  // below go on in it.
  await page.getByLabel("不通过理由").fill("差");
  await press(page, "确认不通过");
  await isTold(page, "请填写至少2个字的驳回原因");
  await page.getByLabel("不通过理由").fill("");
  await choose(button(page, "上传图片"));
  // A tap at the very edge of the screen must neither close the dialog nor cost the chosen
  // picture: the next steps use both without opening anything again.
  await page.touchscreen.tap(4, 400);
  await expect(page.locator("#publisherRejectEvidenceCount")).toHaveText("1/3");
  // A quick reason takes the place of another, and not of what was typed.
  await page.getByLabel("不通过理由").fill("账号不对");
  await press(page, "内容不符");
  await press(page, "图片不清晰");
  await page.touchscreen.tap(4, 400);
  await goBack(page);
  await expect(dialog(page)).toBeHidden();
  await press(page, "不通过");
  // The typed 账号不对 stays as the first line. 内容不符 was pressed first and is replaced by 图片不清晰, so
  // one quick reason is left below it. Text and picture have also outlived the closing of the
  // dialog by the way back.
  const reason = "账号不对\n资料不清晰，请重新提交";
  await expect(page.getByLabel("不通过理由")).toHaveValue(reason);
  await expect(page.locator("#publisherRejectEvidenceCount")).toHaveText("1/3");
  await expectUsable(page, "the rejection");
  await press(page, "确认不通过");
  await isTold(page, "已驳回并写入真实审核记录，已自动进入下一条");
  const [rejected] = (await member.get("/applications/mine")).items;
  expect([rejected.rejectionReason, rejected.rejectionEvidence.length]).toEqual([reason, 1]);

  // The downloads were cut off after the first two submissions had their four pictures, so the
  // third is the first to go without, and both of its pictures read as failed.
  await expect(button(page, /^加载失败/)).toHaveCount(2);
  await page.unroute("**/files/downloads/*");
  // The button is gone if a synchronisation has already tried again by itself.
  await page.evaluate('document.querySelector("[data-review-proof-retry]")?.click()');
  await expectProofsOf(page, "最晚的一位");
  await press(page, "放大查看验证图2");
  await expectUsable(page, "a proof");
  // The wait begins before the press, as a download that starts at once would otherwise be missed.
  const saved = page.waitForEvent("download");
  await press(page, "保存原图");
  expect((await saved).suggestedFilename()).toMatch(/^任务截图-\d{6}-2\.png$/);
  await press(page, "关闭原图");

  // Rejected in another window and corrected: what is on the screen can no longer be approved.
  await press(page, "通过");
  // Rejecting and submitting again leaves the submission waiting as before, but it is no longer
  // the one the open dialog asks about. The status alone would therefore not give the change away.
  await play(db, async (orders) => last && orders.reject(last, "截图不完整").then(() => orders.submit(last)));
  await press(page, "确认通过");
  await expect(page.getByText("会员已重新提交资料")).toBeVisible();
  await expect(page.getByText("上次驳回原因：截图不完整")).toBeVisible();
  await expect(dialog(page)).toBeHidden();
  // Still 1 approved, so the confirmation just pressed has paid nothing.
  expect(await countsOf(publisher)).toMatchObject({ pending: 1, approved: 1 });
  await expectProofsOf(page, "最晚的一位");
  await approve(page);
  await isTold(page, "本任务待审核已处理完");
  await expect(page.getByText("待审核暂无记录")).toBeVisible();

  await press(page, "未通过 1");
  await expectUsable(page, "the rejected");
  await press(page, "重新通过");
  await press(page, "确认通过并结算");
  await isTold(page, "重新审核通过并完成真实结算");
  // Three are the first submission, the resubmitted last one and the rejection that has just been
  // overturned.
  await expect(button(page, "已通过 3")).toBeVisible();
  await openTab(memberPage, "我的");
  // The member's page has been open since before the first decision and is not reloaded, so the
  // amount has to reach it by itself.
  await expect(memberPage.locator("#minePage, .page:not(.hidden)").getByText("1.80").first()).toBeVisible();
  await goBack(page);
  await expect(page.locator("#publisherPageTitle")).toHaveText("管理悬赏");
});

test("a batch and everything: exactly what a dialog has counted is paid", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  // Room for the 133 submissions and for the one that arrives late, 134 in all.
  const task = await taskOf(db, publisher, { totalSlots: 140 });
  const names = Array.from({ length: 133 }, (_, at) => `会员${at + 1}`);
  const [first] = await handIn(db, task.id, names);
  const page = await openApp(publisher);
  // Ticks outlast a look at another chip, however many there are, but not the way out.
  await page.evaluate('korvelOpenPublisherCenter("reviews")');
  await press(page, "全选待审核");
  await expect(button(page, "批量通过 133")).toBeVisible();
  await press(page, /^已通过/);
  await press(page, /^待审核/);
  await expect(button(page, "批量通过 133")).toBeVisible();
  await page.evaluate("korvelOpenPublisherCenter()");
  await press(page, "待我审核");
  await expect(button(page, "批量通过")).toBeVisible();
  await goBack(page);
  await goBack(page);
  await openMyTasks(page);
  await tap(page, 'data-task-action="workspace"');
  await press(page, /^任务审核/);
  await press(page, "批量审核");
  await press(page, /^全选/);
  // Selecting all stops at 30 of the 133, so this tick would be the thirty-first and is refused.
  // 会员1 is among the 30, which is why its rejection below brings the selection down to 29.
  await press(page, "选择 会员31 的任务单");
  await isTold(page, "单次最多选择 30 个订单");
  await expectUsable(page, "a selection");

  // One of them is rejected elsewhere: nothing is paid, and the others stay selected.
  await press(page, "通过选中项 (30)");
  await play(db, async (orders) => first && orders.reject(first, "截图不完整"));
  await press(page, "通过选中订单");
  await isTold(page, "部分审核记录已变化");
  await press(page, "通过选中项 (29)");
  await press(page, "通过选中订单");
  await isTold(page, "已通过 29 条真实审核记录");

  // The list of all reviews lies over the task's, and that over its center.
  await goBack(page);
  await goBack(page);
  await press(page, "一键审核");
  await expect(dialog(page)).toContainText("共 103 条");
  // Arrives after the dialog has counted 103. The confirmation covers those alone, so this one
  // must still be waiting afterwards.
  await handIn(db, task.id, ["刚到的一位"]);
  await press(page, "确认全部通过并发放佣金");
  await isTold(page, "已通过 103 条真实审核记录");
  // Of 133, one was rejected and 29 were paid by selection, which left 103 for the dialog. 29 +
  // 103 makes 132 approved, and the latecomer is the 1 that waits.
  expect(await countsOf(publisher)).toMatchObject({ pending: 1, approved: 132 });

  // A long list is read on as it is scrolled, and is returned to at its place.
  await press(page, "已通过 132");
  // The end anchor keeps 会员20 to 会员29 out. 会员1 was rejected, so 会员2 is the earliest of those
  // approved.
  const oldest = page.locator("article", { has: page.getByRole("heading", { name: /会员2$/ }) });
  // Entries are added while scrolling, so the distance is not known beforehand. Each try scrolls
  // 3000 pixels and allows 100 ms for the heading to come into view, until it does or 20 seconds
  // are over.
  await expect(async () => {
    await page.locator("#publisherPageBody").evaluate((body) => body.scrollBy(0, 3000));
    await expect(oldest).toBeInViewport({ timeout: 100 });
  }).toPass({ intervals: [50], timeout: 20_000 });
  await oldest.getByRole("button", { name: "查看记录" }).click();
  await expectProofsOf(page, "会员2");
  await expect(button(page, "下一条待审核记录")).toBeDisabled();
  await goBack(page);
  await expect(oldest).toBeInViewport();
});

test("from the list of all reviews a proof is approved and one rejected; a member is written to and barred", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, member] = await Promise.all([newMember(), newMember({ displayName: "林间小鹿" })]);
  const [one, other] = [await taskOf(db, publisher), await taskOf(db, publisher, { title: "另一个任务" })];
  await handIn(db, one.id, [member, "第二位"]);
  await handIn(db, other.id, ["第三位", "第四位"]);
  const page = await openApp(publisher);
  const counts = /\/publisher\/tasks\?/;
  await page.route(counts, (route) => route.abort());
  // The page had already loaded its counts before the route was in place. Only a reload brings it
  // into the state where the list is known and the counts are not.
  await page.reload();
  await page.evaluate('korvelOpenPublisherCenter("reviews")');
  await expect(button(page, "审核提交")).toHaveCount(4);
  // What nobody reviews is paid: a count that is not known yet must not read as none.
  await expect(page.getByText("条待审核")).toHaveCount(0);
  await page.unroute(counts);
  // Stands in for a return to the tab, which has to fetch the counts again without a reload.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.getByText("4 条待审核")).toBeVisible();
  await expectUsable(page, "all reviews");
  await button(page, "审核提交").first().click();
  await expectProofsOf(page, "林间小鹿");

  await press(page, "联系会员");
  await page.getByLabel("输入消息").fill("请补一张主页截图");
  await press(page, "发送");
  await expect.poll(async () => (await member.get("/conversations")).unreadCount).toBe(1);
  await goBack(page);
  await press(page, "拉黑会员");
  await press(page, "确认拉黑");
  await expect(button(page, "已拉黑会员")).toBeVisible();
  expect((await publisher.get("/blacklist")).items).toHaveLength(1);
  // The same button, now under its other name, takes the bar back.
  await press(page, "已拉黑会员");
  await isTold(page, "已解除真实黑名单");
  expect((await publisher.get("/blacklist")).items).toEqual([]);

  await approve(page);
  await expectProofsOf(page, "第二位");
  await goBack(page);
  await button(page, "审核提交").first().click();
  await press(page, "不通过");
  await press(page, "内容不符");
  await press(page, "确认不通过");
  // Only this task is done: the other one's two submissions still wait and are what the batch of 2
  // pays below. With the single approval that makes 3.
  await isTold(page, "本任务待审核已处理完");
  await goBack(page);
  await press(page, "全选待审核");
  await press(page, "批量通过 2");
  await press(page, "确认通过");
  await expect(page.getByText("当前分类暂无记录")).toBeVisible();
  expect(await countsOf(publisher)).toMatchObject({ pending: 0, approved: 3, member_rejected: 1 });
});

test("a second window and a bad line: no rejection is overturned unseen, and what was paid is told as paid", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const task = await taskOf(db, publisher);
  const [, second] = await handIn(db, task.id, ["第一位", "第二位", "第三位"]);
  const page = await openApp(publisher);
  await openMyTasks(page);
  await tap(page, 'data-workspace-target="pending"');
  await rows(page).first().click();

  await loseReply(page, "**/review");
  await approve(page);
  await isTold(page, "真实结算已完成，已自动进入下一条");
  await expectProofsOf(page, "第二位");

  // The rejection gets in after the approval has left the page and before it reaches the server.
  // The page must show that rejection and its reason, and the approval must not win over it.
  await page.route("**/review", async (route) => {
    await play(db, async (orders) => second && orders.reject(second, "截图不完整"));
    await route.continue();
  });
  await approve(page);
  await expect(page.getByText("未通过：截图不完整")).toBeVisible();
  expect(await countsOf(publisher)).toMatchObject({ approved: 1, member_rejected: 1 });

  await goBack(page);
  await loseReply(page, "**/batch-review");
  await press(page, "批量审核");
  await press(page, /^全选/);
  await press(page, "通过选中项 (1)");
  await press(page, "通过选中订单");
  await isTold(page, "已通过 1 条真实审核记录");

  // The other window has approved it too, and whether more are waiting cannot be read.
  const [last] = await handIn(db, task.id, ["第四位", "第五位"]);
  // Clears the handlers of the earlier steps, so that only the two set up next take part.
  await page.unrouteAll();
  await page.route("**/review", async (route) => {
    await play(db, async (orders) => last && orders.approve(last));
    await route.continue();
  });
  // With the lists cut off, the page cannot find out what comes next.
  await page.route("**/publisher/tasks/*/applications?*", (route) => route.abort());
  await page.evaluate(`korvelOpenPublisherSubmission("${last}")`);
  await approve(page);
  // A plain string is compared with the whole text, so this also proves that the toast promises no
  // move to a next submission.
  await expect(page.locator("#publisherToast")).toHaveText("审核通过，真实结算已完成");
});
