/*
 * Drives the demonstration build in a browser, opened straight from disk, and checks what a
 * worker, a publisher and a host get to see. One build serves the whole run, while each test has a
 * fresh page whose sample data start from the same balances; the sums expected here are worked out
 * from those. Steps go through the screen or through functions that the page puts on window.
 * Reloads prove that state outlives the page, and a fake clock is moved instead of waiting for
 * reviews, quotas and pins.
 */
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { expect, type Page, test } from "@playwright/test";
import { readWorkbook } from "../rules/workbook/workbook-testing";
import { buildDemonstration } from "./helpers/demonstration";
import { goBack, isTold, openTab, press } from "./helpers/journey";
import { field, records } from "./helpers/money-steps";
import { choose } from "./helpers/pictures";
import { addPictureStep, fillBasics } from "./helpers/publishing-steps";

/**
 * Gives types to functions named inside callbacks that are handed to evaluate. Code handed over as
 * a string is not type checked, so what is called that way needs no entry here.
 */
declare global {
  interface Window {
    korvelExpireReview(): boolean;
    setHomeBanners(banners: object[]): void;
  }
}

// One after the other, because they share one build.
test.describe.configure({ mode: "default" });

// Playwright runs this hook once per worker process, so tests spread over several workers would
// write to one folder while others read it.
test.beforeAll(() => buildDemonstration("dist-demo"));

/** The app as a file of the phone's own, which is how a phone shell opens it. */
test.beforeEach(async ({ page }) => {
  // Must come before the page is opened, so that its first scripts already get the fake Date and
  // timers. Time still runs on by itself until a test moves or pauses it.
  await page.clock.install();
  await page.goto(pathToFileURL("dist-demo/index.html").href);
});

test("a worker signs up, submits two pictures, and is paid when the review time runs out", async ({
  page,
}) => {
  await signUp(page, "下载注册新用户");
  await addPictures(page, 2);
  await page.locator(".required-info").fill("10086123");
  await submit(page);

  // What has been submitted survives the app being closed, and it opens again on the task.
  await page.reload();
  await expect(page.locator(".detail-apply")).toContainText("审核中 · 剩余");
  // Ends the review at once, so the test need not know how long a review lasts.
  await page.evaluate(() => window.korvelExpireReview());
  await expect(page.locator("#submitSuccessText")).toContainText("系统已自动审核通过，奖励已到账");
  await page.clock.fastForward(SUCCESS_SHOWN_MS);

  await page.locator("#detailBack").click();
  await page.locator('[data-page="mine"]').click();
  // 86.40 before, and 90 % of 1.80
  await expect(page.locator(".task-wallet")).toContainText("¥88.02");
});

// The wallet starts at 19,163.49. Ten more slots for 34.50 leave 19,128.99, and the refund of
// 200.10 brings it to 19,329.09.
test("the sample publisher pays for more slots, and a delisting gives back what is unused", async ({
  page,
}) => {
  await page.locator('[data-page="mine"]').click();
  await page.locator('[data-mine-action="publish-center"]').click();
  await expect(page.locator('.publisher-task[data-task-id="T_DEMO_ACTIVE_01"]')).toContainText(
    "已完成：11 个剩余：30 个",
  );
  await page.locator('[data-task-filter="paused"]').click();
  const card = page.locator('.publisher-task[data-task-id="T_DEMO_PAUSED_READY"]');
  await card.getByText("加量").click();
  await page.getByText("确认支付 ¥34.50").click();
  // Adding slots to a task already counts as one of the day's publish operations.
  expect(await page.evaluate("korvelCheckPublishPermission().used")).toBe(1);
  await card.getByText("下架退款").click();
  await expect(page.getByText("预计退款 ¥200.10")).toBeVisible();
  await page.getByText("确认下架退款").click();
  await expect(card).toBeHidden();

  await page.reload();
  // Sends the event straight to the element, without the checks for visibility and overlap that
  // click() makes first.
  await page.locator('[data-page="mine"]').dispatchEvent("click");
  // 20,000.00 less 836.51 for the samples
  await expect(page.locator(".bounty-wallet")).toContainText("¥19,329.09");
  await page.locator('[data-mine-action="bounty-wallet"]').click();
  // An array makes Playwright match rows in this order, newest first, while further rows may be
  // present. The s flag lets a dot cross line breaks.
  await expect(records(page).locator(".row")).toContainText([
    /^任务下架退款.*合并退款¥200.10.*已退款$/s,
    /^任务加量支付增加10份.*-34.50元已支付$/s,
    /^交互测试任务支付预置 7 个多状态任务.*已支付$/s,
  ]);
});

test("the sample user is verified, and posts a task over a recharge and within the daily quota", async ({
  page,
}) => {
  // Far from the midnight at which the quota begins anew
  await page.clock.setSystemTime(new Date("2027-01-02T12:00:00+08:00"));
  await page.evaluate("korvelOpenPublisherCreate()");
  // Pressed twice in this test: the first time the page asks for verification, and after verify
  // has led back here the choice is made again.
  await press(page, "其他");
  await press(page, "马上认证");
  await verify(page);
  await press(page, "其他");
  await fillBasics(page, "10000");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  await press(page, "提交上架审核");
  await press(page, /^确认充值/);
  // What the wallet could not pay has not counted against the quota, and an id counts once.
  await expect(page.getByText("今日发布/修改剩余 5/5 次 · 普通用户")).toBeVisible();
  // A block run as a string yields its last expression, and its constants stay out of the page's
  // globals. The loop takes "123455" character by character: six calls but five ids, so the second
  // 5 fires no event and the count runs from 4 to 0.
  const remaining = await page.evaluate(`{
    const heard = [];
    addEventListener("korvel:membership-publish-quota-used", ({ detail }) => heard.push(detail.remaining));
    for (const operationId of "123455") korvelRecordPublishOperation({ operationId });
    heard;
  }`);
  expect(remaining).toEqual([4, 3, 2, 1, 0]);
  // The money is there now, but the loop above has spent the quota. The form stays open, so the
  // same button is pressed again a day later.
  await press(page, "提交上架审核");
  await isTold(page, "今日发布/修改次数已用完（5/5）");
  await page.clock.fastForward(DAY_MS);
  await press(page, "提交上架审核");
  await expect(page.locator(".publisher-task").first()).toContainText("¥10,000.00");
  // The recharge covered just the shortfall, so paying for the task leaves the wallet empty.
  expect(await page.evaluate("korvelApi('/wallet')")).toMatchObject({ account: { bounty_balance_cents: 0 } });
  expect(await page.evaluate("korvelCheckPublishPermission()")).toMatchObject({ used: 1, remaining: 4 });
});

test("both wallets pay out without a real name, never more than they hold, and one is recharged", async ({
  page,
}) => {
  await openTab(page, "我的");
  // A row holds the wallet, the refusal, a valid amount, the message and the record to expect. The
  // 20000 typed first is more than either wallet has (86.40 and 19,163.49). The income wallet pays
  // no fee and keeps 0.40; the other pays 1 %, so 2.50 of the 250 is held back and 247.50 arrives.
  for (const [wallet, tooMuch, amount, told, row] of [
    ["income", "不能超过可提现余额", "86", "本次免手续费", /^微信提现.*-86.00元处理中/],
    ["bounty", "不能超过悬赏钱包余额", "250", "预计到账 ¥247.50", /^悬赏钱包提现手续费2.50元.*-250.00元/],
  ] as const) {
    await page.locator(`[data-mine-action="${wallet}-wallet"]`).click();
    await press(page, "提现");
    await page.locator('[data-wallet-method="wechat"]').click();
    await page.getByPlaceholder("请输入整数金额").fill("20000");
    await press(page, "确认提现");
    await isTold(page, tooMuch);
    await page.getByPlaceholder("请输入整数金额").fill(amount);
    await press(page, "确认提现");
    await isTold(page, told);
    await expect(records(page).locator(".row").first()).toHaveText(row);
    // Returns to the page that lists both wallets, where the next round begins.
    await goBack(page);
  }

  await page.locator('[data-mine-action="bounty-wallet"]').click();
  await press(page, "充值");
  await page.getByPlaceholder("请输入充值金额").fill("12.5");
  await press(page, /^确认充值/);
  await isTold(page, "充值成功 ¥12.50");
  // Takes the ledger entries off the balance one by one. Zero means that each cent is explained by
  // an entry, the opening sum included; counting in whole cents keeps rounding out of it.
  const unexplained =
    await page.evaluate(`korvelApi("/wallet?walletType=bounty").then(({ account, ledger }) =>
    ledger.reduce((rest, entry) => rest - entry.amount_cents, account.bounty_balance_cents))`);
  expect(unexplained).toBe(0);

  // 19,163.49 less 250 plus 12.50 is 18,925.99, which shows that the fee came out of the amount
  // and was not charged on top.
  await page.reload();
  await openTab(page, "我的");
  await expect(page.locator(".task-wallet")).toContainText("¥0.40");
  await expect(page.locator(".bounty-wallet")).toContainText("¥18,925.99");
});

test("a reload keeps favourites, nickname, picture, phone, real name and Alipay account", async ({
  page,
}) => {
  await page.evaluate('korvelApi("/tasks/8360224/favorite", { method: "PUT" })');
  const open = (view: string) => page.locator(`[data-personal-action="${view}"]`).click();
  const openProfile = async () => {
    await openTab(page, "我的");
    await page.locator('[data-mine-action="profile"]').click();
  };
  await openProfile();
  await open("nickname");
  await field(page, "新昵称").fill("小满同学");
  await press(page, "保存昵称");
  await open("avatar");
  await choose(page.getByText("我已了解，选择头像"));
  await isTold(page, "头像已更新");
  await open("phone");
  await field(page, "新手机号").fill("13912345678");
  await press(page, "获取验证码");
  // The button goes dead once a code is requested, so this waits for the request to take effect
  // before a code is typed.
  await expect(page.locator("#personalSendCode")).toBeDisabled();
  await field(page, "短信验证码").fill("123456");
  await press(page, "确认更换手机号");
  // verify ends with a step back to the profile, which is where the next entry is opened.
  await open("payee");
  await verify(page);
  await open("alipay");
  await field(page, "新的支付宝账号").fill("man@example.com");
  await press(page, "确认换绑");

  await page.reload();
  // toMatchObject also compares the length of an array, so a second favourite would fail here.
  expect(await page.evaluate('korvelApi("/task-favorites/mine")')).toMatchObject({
    items: [{ id: "8360224" }],
  });
  await openProfile();
  // The values come back masked: the phone number keeps its first three and last four digits.
  await expect(page.locator("#personalPageBody")).toContainText(
    /小满同学.*139\*{4}5678.*man\*{4}\.com.*实名收款人.*林\*\*/s,
  );
  // A data URL carries the picture itself, whereas an object URL would not outlive the page that
  // made it.
  await expect(page.getByAltText("当前头像")).toHaveAttribute("src", /^data:image/);
  // The verification survives the reload, yet neither the full name nor the identity number may be
  // found in what is stored.
  expect(await page.evaluate("JSON.stringify(localStorage)")).not.toMatch(/林小满|11010119900307001X/);
});

test("after the third rejection only the appeal is left", async ({ page }) => {
  await signUp(page, "游戏试玩十分钟");
  await addPictures(page, 1);
  await page.locator(".required-info").fill("20260818");
  const apply = page.locator(".detail-apply");
  // Each round submits, is rejected and presses the button that the rejection leaves. The first
  // two presses reopen the task for another submission; the third opens the appeal form used
  // below.
  for (const next of ["复审（1/2）", "复审（2/2）", "查看驳回并申诉"]) {
    await submit(page);
    // Source text, not a result: it is pasted into the next call and finds the submission under
    // review inside the page.
    const sent = 'korvelCriticalStateSync.getApplications().find(({ status }) => status === "reviewing")';
    await page.evaluate(`korvelRejectTask(${sent}.taskIndex)`);
    await expect(apply).toContainText(next);
    await apply.click();
  }

  await page.locator("#appealSubmit").click();
  await isTold(page, "请选择申诉理由");
  await page.getByText("审核结果有误").click();
  await page.locator("#appealDescription").fill("我已按要求完成全部步骤，请核对截图");
  await choose(page.locator("#appealUploadButton"));
  await expect(page.locator("#appealPreviews img")).toHaveCount(1);
  await page.locator("#appealSubmit").click();
  await expect(page.locator("#appealSubmit")).toHaveText("申诉已提交");
  await page.locator("#appealBack").click();
  await expect(apply).toContainText("申诉处理中");
});

test("a rating is told to the host, once, and stays", async ({ page }) => {
  // Not awaited here, because the promise settles when the rating arrives; awaiting it now would
  // hang. It is awaited after the rating has been sent.
  const told = page.evaluate(
    () => new Promise((resolve) => (window.korvelOnRatingSubmitted = (rating) => resolve(rating))),
  );
  const openPaid = async () => {
    await page.locator('[data-page="mine"]').click();
    await page.locator('[data-mine-action="applications"]').click();
    await page.locator('[data-application-tab="completed"]').click();
  };
  await openPaid();
  await page.getByRole("button", { name: "评价", exact: true }).first().click();
  await page.getByRole("radio", { name: "4星" }).click();
  await page.getByRole("button", { name: "任务简单" }).click();
  await page.locator("#applicationsRatingSubmit").click();
  expect(await told).toMatchObject({ taskIndex: 14, taskNo: "8369877", stars: 4, tags: ["任务简单"] });

  await page.reload();
  await openPaid();
  await expect(page.getByRole("button", { name: "已评价 · 4星" })).toBeDisabled();
  await expect(page.getByText("任务提示：已评价：4星 · 任务简单")).toBeVisible();
});

/**
 * Long enough to let the success message run out. Both constants may stand below the tests, since
 * test bodies run after the whole module has loaded.
 */
const SUCCESS_SHOWN_MS = 2600;
/**
 * 24 × 60 × 60 × 1000 milliseconds.
 */
const DAY_MS = 86_400_000;

/**
 * Expects the verification form to be open, and leaves the caller on the page from which it was
 * opened.
 */
async function verify(page: Page) {
  await field(page, "姓名").fill("林小满");
  await field(page, "身份证号码").fill("11010119900307001X");
  await field(page, "支付宝账号").fill("13800000001");
  await press(page, "下一步");
  await goBack(page);
}

/**
 * Counts on the beginner's guide appearing over the task; without it the last click would wait
 * until it times out.
 */
async function openTask(page: Page, title: string) {
  await page.locator('[data-page="hall"]').click();
  await page.locator("#hallTasks").getByText(title).click();
  await page.locator("#newbieGuide").getByRole("button").last().click();
}

/**
 * One button carries a task through signing up, submitting, a new review and the appeal, so its
 * label is what tells that the sign-up is done.
 */
async function signUp(page: Page, title: string) {
  await openTask(page, title);
  await page.locator(".detail-apply").click();
  await expect(page.locator(".detail-apply")).toContainText("提交任务");
}

/**
 * The number of tiles is checked first, so a task that asks for more pictures than are given fails
 * here and not at the submission. Each picture must show before the next is chosen.
 */
async function addPictures(page: Page, count: number) {
  const tiles = page.locator("[data-proof-step]");
  await expect(tiles).toHaveCount(count);
  for (let position = 0; position < count; position++) {
    await choose(tiles.nth(position));
    await expect(tiles.nth(position)).toHaveClass(/has-image/);
  }
}

/**
 * Needs the pictures and the required text in place. The message is awaited before the clock
 * moves, because a timer not yet started would not be run out by the jump.
 */
async function submit(page: Page) {
  await page.locator(".detail-apply").click();
  await page.locator("#submitConfirmOk").click();
  await expect(page.locator("#submitSuccessText")).toContainText("提交成功");
  await page.clock.fastForward(SUCCESS_SHOWN_MS);
}

test("a membership is bought, a plan pins a task at its time, and a pause gives back the rest", async ({
  page,
}) => {
  await openTab(page, "我的");
  await press(page, /查看权益/);
  await press(page, "开通月度会员 · ¥59.00");
  await press(page, /^悬赏钱包/);
  await press(page, "确认钱包支付");
  await expect(page.getByText("会员已开通，悬赏钱包已扣款")).toBeAttached();
  await goBack(page);
  await expect(page.locator("#mineTopHours")).toHaveText("11");

  await press(page, /发布\/管理任务/);
  // A locator searches anew at each use, so the same call finds the button again after the list
  // has been redrawn.
  const lastOf = (action: string) => page.locator(`[data-task-action="${action}"]`).last();
  await lastOf("schedule-top").click();
  await press(page, "添加计划");
  // A plan that was paused and enabled again must still fire at its time.
  await press(page, "暂停");
  await press(page, "启用");
  await goBack(page);
  // A string with one colon means minutes and seconds: six minutes here and twenty below, not
  // hours.
  await page.clock.fastForward("06:00");
  await expect(lastOf("top")).toHaveText("置顶中");
  await page.clock.fastForward("20:00");
  await lastOf("pause").click();
  await press(page, "确认暂停");
  await goBack(page);
  // The pin ran for at least 20 and about 26 minutes at most, or 0.33 to 0.43 of an hour, and the
  // pause returns the rest of the 11 hours: 10.6 when rounded.
  await expect(page.locator("#mineTopHours")).toHaveText("10.6");
  // The pin took the gifted hour, whose rest lapses with the membership.
  await page.clock.setSystemTime(Date.now() + 31 * DAY_MS);
  await page.reload();
  await openTab(page, "我的");
  await expect(page.locator("#mineTopHours")).toHaveText("10");
});

test("a host pays an order after a reload, and the member's packs cost less", async ({ page }) => {
  const orderId = await page.evaluate('korvelCreateMembershipOrder("yearly").id');
  await page.reload();
  const orders = () => page.evaluate("korvelGetCommercialState().state.orders");
  expect(await orders()).toMatchObject([{ id: orderId, status: "pending" }]);
  // The order is confirmed twice, yet one activation is expected: toMatchObject wants exactly two
  // events. The pack costs 60 % of 45, which is 27, and its hours are added to the ones already
  // held and those that the membership brings.
  const heard = await page.evaluate(`{
    const heard = [];
    for (const name of ["membership-activated", "promotion-package-purchased"])
      addEventListener("korvel:" + name, ({ detail }) => heard.push(detail));
    korvelConfirmMembershipPayment({ orderId: "${orderId}" });
    korvelConfirmMembershipPayment({ orderId: "${orderId}" });
    korvelBuyTopPackage("t10");
    heard;
  }`);
  expect(heard).toMatchObject([
    { membership: { planId: "yearly", lastOrderId: orderId }, benefits: { dailyPublishLimit: 40 } },
    { order: { amount: 27, originalAmount: 45 }, inventory: { topSeconds: (10 + 50 + 10) * 3600 } },
  ]);
  expect(await orders()).toMatchObject([{ status: "paid" }, { kind: "top-package", amount: 27 }]);
  // An id from the other kind of pack must be refused, and no order or payment may come of it.
  await expect(page.evaluate('korvelBuyRefreshPackage("t10")')).rejects.toThrow("推广包不存在或已下架");

  // Only the packs are paid from the wallet: 19,163.49 less 27 and less 3 is 19,133.49. The
  // membership was confirmed by the host and takes nothing from it.
  await page.evaluate('openCommercePage("refresh")');
  await expect(page.locator('[data-refresh-package="r10"]')).toHaveText("10次¥3.00平台售价省¥2.00");
  await press(page, "确认购买 · ¥3.00");
  await press(page, "确认扣款");
  await expect(page.locator("#commercePage")).toContainText("悬赏钱包余额¥19,133.49");
});

// Pages of one context share their storage, so either tab can overwrite what the other has saved.
test("what is bought in one tab stays bought while an idle one counts on", async ({ page, context }) => {
  const idle = await context.newPage();
  await idle.goto(page.url());
  await page.evaluate('korvelCreateMembershipOrder("yearly")');
  const orders = () => idle.evaluate("korvelGetCommercialState().state.orders");
  // Polled, because news of the order reaches the other tab a little later.
  await expect.poll(orders).toHaveLength(1);
  // Makes the idle tab save its own state. Had it kept the old one, this would wipe out the order,
  // which the reload below would show.
  await idle.evaluate('korvelRecordPublishOperation({ operationId: "1", type: "publish" })');
  await page.reload();
  expect(await page.evaluate("korvelGetCommercialState().state.orders")).toHaveLength(1);
  expect(await page.evaluate("korvelCheckPublishPermission().used")).toBe(1);
});

test("it starts over a dispute whose task is gone, and leaves the real app's user signed in", async ({
  page,
}) => {
  // Kept as one string, so that the comparison at the end would notice even a rewritten but equal
  // value.
  const signedIn = JSON.stringify({ token: "real", user: { id: "1" } });
  await page.evaluate(
    ([user, dispute]) => {
      localStorage.setItem("korvel-real-auth-v1", user);
      localStorage.setItem("korvel-member-review-workflow-v1", dispute);
    },
    [
      signedIn,
      JSON.stringify({
        applications: [],
        disputes: [{ applicationId: "gone", status: "awaiting_defense", defenseDeadline: "2026-01-01" }],
      }),
    ] as const,
  );
  await page.reload();
  await expect(page.locator("#home .task-row").first()).toBeVisible();
  expect(await page.evaluate('localStorage.getItem("korvel-real-auth-v1")')).toBe(signedIn);
});

test("what is claimed in the first days of a month is booked, and stays claimed", async ({ page }) => {
  // The test needs a day early in a month, whatever the date of the run. The setting also holds
  // after the reload.
  await page.clock.setSystemTime(new Date("2027-01-02T12:00:00+08:00"));
  await press(page, "推广奖励");
  await press(page, "领取上月榜单奖金 20.00元");
  await goBack(page);
  await openTab(page, "我的");
  await page.locator('[data-mine-action="invite"]').click();
  await press(page, /^福利九/);
  await press(page, "立即领取");
  await expect(page.getByRole("button", { name: "已领取到账" })).toBeDisabled();

  await page.reload();
  await press(page, "推广奖励");
  await expect(page.getByRole("button", { name: "上月奖金已领取" })).toBeDisabled();
  await goBack(page);
  await openTab(page, "我的");
  await page.locator('[data-mine-action="invite"]').click();
  await expect(page.getByText("¥83.50累计奖励")).toBeVisible();
});

test("the carousel begins again only for other posters, and they lead where they say", async ({ page }) => {
  // Stops time, so the posters move on only when the test lets it run. A pause must lie ahead of
  // the page's clock, hence the extra minute.
  await page.clock.pauseAt(Date.now() + 60_000);
  const shown = page.locator(".poster.on");
  // Builds a new array at each call, so the carousel has to compare what the posters say and not
  // whether the list is the same object. The title is passed as an argument because the callback
  // cannot see variables of the test.
  const setBanners = (last: string) =>
    page.evaluate(
      (title) => window.setHomeBanners([{ title: "公告", action: "system-announcements" }, { title }]),
      last,
    );
  await setBanners("甲");
  // A finger that has left does not hold it; the mouse that rests on it below does.
  await page.getByRole("button", { name: "切换到第2张海报" }).tap();
  await page.clock.runFor(5000);
  await expect(shown).toHaveAccessibleName("公告");
  // A mouse click this time: it picks the second poster and leaves the pointer resting there.
  // Equal posters then keep the position, while a changed title starts again from the first.
  await press(page, "切换到第2张海报");
  await setBanners("甲");
  await expect(shown).toHaveAccessibleName("甲");
  await setBanners("乙");
  await expect(shown).toHaveAccessibleName("公告");
  // The same five seconds that moved the carousel after the tap change nothing under the resting
  // mouse.
  await page.clock.runFor(5000);
  await expect(shown).toHaveAccessibleName("公告");
  await shown.click();
  await expect(page.locator("#announcementPage")).toBeVisible();
  // No room is kept for entries that the host takes away.
  await page.evaluate("setHomeFeatureEntries([])");
  await expect(page.locator("#homeEntries")).toBeHidden();
});

test("a publisher approves a sample's proof and exports it, with the picture inside the file", async ({
  page,
}) => {
  await page.evaluate('korvelOpenPublisherCenter("reviews")');
  await page.getByRole("button", { name: "审核提交" }).first().click();
  await expect(page.getByAltText("会员提交的验证图1")).toBeVisible();
  // Read while the submission is still open, before the approval changes the page.
  const taskId = await page.evaluate("korvelGetPublisherWorkspaceTaskId()");
  await page.locator("[data-review-approve-open]").click();
  await page.getByRole("button", { name: "确认通过" }).click();
  await expect(page.locator("#publisherToast")).toContainText("审核通过");

  // Listening starts before the export is asked for, or a quick download could be missed.
  const download = page.waitForEvent("download");
  // The range is wide enough to take in the approval whatever the clock says.
  await page.evaluate(
    `korvelCreateApprovedExport({ taskId: "${taskId}", startAt: "2000-01-01", endAt: "2999-01-01" })`,
  );
  const file = await (await download).path();
  // A workbook is a zip archive, and a picture with a part of its own there can be seen without a
  // connection.
  expect(readWorkbook(readFileSync(file)).parts.has("xl/media/image1.png")).toBe(true);
});
