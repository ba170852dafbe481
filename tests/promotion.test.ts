/*
 * Takes a publisher's task through its paid promotion: refresh, pinning, quick review, timed plans
 * and recommendation. Most tests begin with equip, which puts a known stock and a displayed task
 * in place, then work the page and compare its messages with what the server holds. The later
 * tests lose replies on purpose and press or call again, to show that a repeated wish is not paid
 * twice. Small stocks make this visible, because a second charge would not be covered or would
 * shift the end time.
 */
import { type APIResponse, expect, type Page } from "@playwright/test";
import { chinaClock } from "../rules/china-time";
import { addHours } from "../rules/deadlines";
import type { Database } from "../server/database/connection";
import { giveStock } from "../server/holdings/stock";
import { displayTask } from "../server/starting-data/task";
import { button, goBack, isTold, loseReply, openTab, press, test } from "./helpers/journey";
import { openMine } from "./helpers/money-steps";
import type { Person } from "./helpers/people";
import { walkThrough } from "./helpers/usable";

/** A task on display, with two refreshes and three hours in stock */
function equip(db: Database, { session }: Person) {
  // Stock and task are written in one transaction, so a failure leaves neither behind.
  return db.transaction(async (tx) => {
    const cause = { userId: session.user.id, reason: "correction" as const };
    await giveStock(tx, { ...cause, type: "refresh" }, 2);
    await giveStock(tx, { ...cause, type: "top" }, 3);
    return displayTask(tx, { publisherId: session.user.id, title: `推广${session.user.publicId}` });
  });
}

const tool = (page: Page, action: string) => page.locator(`[data-task-action="${action}"]`);
/**
 * Returns a step that still lacks its page, so that it can stand in a walkThrough list beside
 * button names.
 */
const open = (action: string) => (page: Page) => tool(page, action).click();

test("a task is refreshed, pinned and given quick review, one right after the other", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const task = await equip(db, publisher);
  const page = await openMine(await openApp(publisher));
  await walkThrough(page, [
    ["今日免费剩余 0/0 次 · 刷新包 2 次", /发布\/管理任务/, open("refresh")],
    ["可用置顶 3 小时", "使用 1 次刷新", open("top")],
  ]);
  // Each row gives the typed hours, the button they lead to and the message after the press.
  // Nothing typed counts as 0 and is below the range, 4 exceeds the 3 hours in stock, and 2.5 is
  // cut to 2, which succeeds. That row has to come last, as it uses up stock.
  for (const [typed, label, refusal] of [
    ["", "使用 0 小时置顶", "置顶时长须为1—72小时"],
    ["4", "使用 4 小时置顶", "可用置顶仅 3 小时，请缩短时长或先购买置顶包"],
    ["2.5", "使用 2 小时置顶", "任务已真实置顶 2 小时"],
  ] as const) {
    await page.getByLabel("置顶时长").fill(typed);
    await press(page, label);
    await isTold(page, refusal);
  }
  await expect(button(page, "置顶中")).toHaveAttribute("aria-pressed", "true");

  await walkThrough(page, [["每日 07:00–23:00 生效", open("quick-review")]]);
  await expect(page.getByLabel(/^1小时/)).toBeChecked();
  await page.getByLabel(/^30分钟/).check();
  await press(page, "确认开启");
  await expect(button(page, "快审中")).toBeVisible();
  const worker = await openApp(await newMember());
  await openTab(worker, "任务大厅");
  const row = worker.locator("#hallTasks .task-row").filter({ hasText: task.title });
  await expect(row).toContainText("置顶");
  await row.click();
  await expect(worker.getByText("30分钟内必审核")).toBeVisible();

  await press(page, "快审中");
  await goBack(page);
  await expect(page.locator("#publisherDialog")).toBeHidden();

  // The pause goes past the page, which still believes the task to be running. The version must
  // match what the task has reached after the refresh, the pinning and the quick review, so a
  // further change before this line may shift the number.
  await publisher.post(`/publisher/tasks/${task.id}/pause`, { expectedVersion: 4 });
  await press(page, "快审中");
  await press(page, "保存设置");
  // Saving new settings needs a running task, but switching quick review off must still work while
  // it is paused.
  await expect(button(page, "请先开启任务")).toBeDisabled();
  await walkThrough(page, [[/^关闭后，新报名订单/, "关闭快审"]]);
  await press(page, "确认关闭");
  await isTold(page, "快审已关闭，新报名订单恢复普通审核");
});

test("outside its display hours a task is nowhere said to be on display, and takes no stock", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await equip(db, publisher);
  // The window starts two hours from now, so the present is outside it at whatever time the test
  // runs. It may cross midnight: at 21:30 it becomes 23:30 to 00:30.
  const [start, end] = [2, 3].map((hours) => chinaClock(addHours(new Date(), hours)));
  await publisher.put(`/publisher/tasks/${id}/settings`, { displaySchedule: { enabled: true, start, end } });
  const page = await openMine(await openApp(publisher));
  await walkThrough(page, [
    ["请在展示时段内推广", /发布\/管理任务/, open("refresh")],
    ["名额已满或不在展示时段时也不暂停", goBack, open("top")],
  ]);
  await expect(button(page, "使用 1 小时置顶")).toBeDisabled();
  await press(page, "购买置顶包 ›");
  await expect(page.locator("#commercePageBody")).toContainText(new RegExp(`暂不展示.*${start} 起展示`));
  await expect(button(page, "立即置顶")).toBeDisabled();
  await page.evaluate('korvelOpenPublisherCenter("data")');
  await expect(page.locator("#publisherPageBody .pill")).toHaveText("暂不展示");
});

test("the planner keeps what is typed, and a saved edit makes room for the next plan", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  await equip(db, publisher);
  const page = await openMine(await openApp(publisher));
  const [start, hours] = [page.getByLabel("开始时间"), page.getByLabel("置顶时长")];
  const plans = page.locator(".publisher-plan");
  await walkThrough(page, [
    ["每30分钟刷新 · 单次执行", /发布\/管理任务/, open("auto-refresh"), "添加计划"],
    ["1小时置顶 · 单次执行", goBack, open("schedule-top"), "添加计划"],
  ]);
  // The same plan a second time falls on the time of the first and must be refused.
  await press(page, "添加计划");
  await isTold(page, "与已有计划时间冲突，请调整执行时间");

  await start.fill("2099-01-01T08:00");
  await hours.fill("5.5");
  // Syncing, pausing a plan and a visit to the shop may each redraw the form. The typed start and
  // hours must outlast all three, as the plan added afterwards shows.
  await page.evaluate("korvelRealApi.sync()");
  await press(page, "暂停");
  await expect(plans).toContainText("计划已暂停，暂停期间不会执行");
  await press(page, "购买置顶包");
  await goBack(page);
  await press(page, "添加计划");
  // The typed 5.5 hours are cut to 5. The s flag lets the pattern run across line breaks between
  // duration and date.
  await expect(plans.nth(1)).toContainText(/5小时置顶.*下次 2099-01-01 08:00:00/s);

  await plans.nth(1).getByRole("button", { name: "编辑" }).click();
  await expect(hours).toHaveValue("5");
  await hours.fill("6");
  await press(page, "保存修改");
  // After saving, the form leaves editing and returns to its default of one hour, so the next
  // press adds a plan instead of changing the old one again.
  await expect(hours).toHaveValue("1");
  await press(page, "添加计划");
  await expect(plans).toContainText(["已暂停", "6小时置顶", "1小时置顶"]);

  // Playwright dismisses dialogs that nobody listens for, which would cancel the deletion.
  page.on("dialog", (question) => question.accept());
  await plans.first().getByRole("button", { name: "删除" }).click();
  await expect(plans).toHaveCount(2);
  await goBack(page);
  await expect(tool(page, "schedule-top")).toHaveText("定时置顶中");
  await expect(tool(page, "auto-refresh")).toHaveText("自动刷新中");
});

test("a plan or a recommendation whose reply was lost is told, and can be had again once it is gone", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await equip(db, publisher);
  const cause = { userId: publisher.session.user.id, reason: "correction" as const };
  // Two are needed: the first recommendation uses one and is ended by the pause, and the second
  // uses the other.
  await db.transaction((tx) => giveStock(tx, { ...cause, type: "recommend" }, 2));
  const read = (what: string) => publisher.get(`/publisher/tasks/${id}/${what}`);
  const page = await openMine(await openApp(publisher));
  page.on("dialog", (question) => question.accept());
  await press(page, /发布\/管理任务/);

  await tool(page, "schedule-top").click();
  const addPlan = async () => {
    await page.getByLabel("开始时间").fill("2099-01-01T08:00");
    await press(page, "添加计划");
  };
  // The loss is arranged before the press that it is to hit. The success message must still come,
  // since the plan did reach the server.
  await loseReply(page, "**/schedule-plans");
  await addPlan();
  await isTold(page, "执行计划已保存");
  await loseReply(page, "**/schedule-plans/*");
  await press(page, "暂停");
  await isTold(page, "执行计划状态已更新");
  expect((await read("schedule-plans")).items).toMatchObject([{ enabled: false }]);
  await press(page, "删除");
  await isTold(page, "执行计划已删除");
  // The same plan once more, after its deletion. It must be created anew and not be taken for a
  // repeat of the first request, so the server has to list exactly one.
  await addPlan();
  await isTold(page, "执行计划已保存");
  expect((await read("schedule-plans")).items).toHaveLength(1);
  await goBack(page);

  const recommend = async () => {
    await tool(page, "workspace").first().click();
    await press(page, "推荐悬赏");
    await page.getByLabel("加入推荐位").check();
    await press(page, "保存推荐设置");
  };
  await loseReply(page, "**/recommendation");
  await recommend();
  await isTold(page, "推荐位已真实开通 1 天");
  for (const operation of ["pause", "resume"]) {
    // The version is read again in each round, because the pause before may have raised it.
    const [task] = (await publisher.get("/publisher/tasks")).items;
    await publisher.post(`/publisher/tasks/${id}/${operation}`, { expectedVersion: task.version });
  }
  // The page has not seen the pause and resume, and learns of the ended recommendation here.
  await page.evaluate("korvelRealApi.sync()");
  await recommend();
  await expect.poll(async () => (await read("settings")).settings.recommendationUntil).not.toBeNull();
});

test("a host's boost that took the last stock is done when asked for again, also where no key can be asked about", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await equip(db, publisher);
  const page = await openApp(publisher);
  const json = { error: { code: "NOT_FOUND", message: "接口不存在" } };
  // Asking whether a key was already used finds no such endpoint, so the page can only send the
  // boost again.
  await page.route("**/writes/*", (route) => route.fulfill({ status: 404, json }));
  let first: APIResponse | undefined;
  await page.route("**/boosts", async (route) => {
    // The first boost really reaches the server and takes the three hours, but its answer is kept
    // back. Later attempts receive that kept answer without another call to the server.
    if (first) return route.fulfill({ response: first });
    first = await route.fetch();
    return route.abort();
  });
  const options = { durationHours: 3, confirmed: true, openPurchase: false, idempotencyKey: "one" };
  const boost = `korvelHandlePublisherBoost("${id}", "top", ${JSON.stringify(options)})`;
  // The array is evaluated in order, so the second call starts after the first has failed.
  expect([await page.evaluate(boost), await page.evaluate(boost)]).toEqual([false, true]);
});

test("a host's boost is paid once for each key and wish, also when its answer was lost", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await equip(db, publisher);
  const own = async () => (await publisher.get(`/tasks/${id}`)).task;
  const page = await openApp(publisher);
  // Builds source text, not a call, so that two boosts can later be put into one Promise.all
  // inside the page.
  const boost = (type: string, wish: object, idempotencyKey = "one") => {
    const options = { ...wish, confirmed: true, openPurchase: false, idempotencyKey };
    return `korvelHandlePublisherBoost("${id}", "${type}", ${JSON.stringify(options)})`;
  };
  // Set up once the boost has been carried out, this also blocks any follow-up question of the
  // page. Playwright tries the route added last first.
  const goOffline = () => page.route("**/api/v1/**", (route) => route.abort());
  await page.route("**/boosts", (route) =>
    route
      .fetch()
      .then(goOffline)
      .then(() => route.abort()),
  );
  expect(await page.evaluate(boost("top", { durationHours: 1 }))).toBe(false);
  const { toppedUntil } = await own();
  await page.unrouteAll();
  // Another key with another wish. The page first finds out that the lost boost of one hour
  // succeeded, reports it and spends nothing on the new wish.
  expect(await page.evaluate(boost("top", { durationHours: 2 }, "two"))).toBe(false);
  await isTold(page, "刚才的置顶（1小时）已成功，请核对后再操作");
  await page.reload();
  // The listener must stand before the boost is called, because an open dialog holds up the page
  // until it is answered. It is dismissed, so the boost returns false.
  const question = page.waitForEvent("dialog").then(async (dialog) => {
    await dialog.dismiss();
    return dialog.message();
  });
  expect(await page.evaluate(boost("top", { durationHours: 1 }, "two"))).toBe(false);
  expect(await question).toBe("刚才的置顶（1小时）已成功。确定要再操作一次吗？");
  // The original key with the original wish gets the original success, with no further hour taken.
  expect(await page.evaluate(boost("top", { durationHours: 1 }))).toBe(true);

  // The same key with a different wish counts as a new order.
  expect(await page.evaluate(boost("expedite", { quickReviewLimitMinutes: 30 }))).toBe(true);
  const rest = boost("top", { durationHours: 2 });
  // Two calls at once and a third afterwards share key and wish, so together they cost two hours.
  // With the one from before, that makes exactly the three in stock.
  expect(await page.evaluate(`Promise.all([${rest}, ${rest}])`)).toEqual([true, true]);
  expect(await page.evaluate(rest)).toBe(true);
  await isTold(page, "任务已真实置顶 2 小时");
  expect(await own()).toMatchObject({
    quickReviewLimitMinutes: 30,
    toppedUntil: addHours(new Date(toppedUntil), 2).toISOString(),
  });
});
