/*
 * Exercises the publisher's center, from raising price and slots through pausing, delisting and
 * takedowns to notices and private notes. Fixtures supply a funded publisher, an administrator,
 * and functions that list tasks, open the page and read the balance; a test calls these when it
 * needs them, usually listing first and opening after. Steps of other people go straight to the
 * API, so the page often holds stale data until it syncs or is refused. Sums include a fee of 15%,
 * and comparing the wallet before and after shows whether something was charged once, twice or not
 * at all.
 */
import { expect, type Page, type Route } from "@playwright/test";
import { eq } from "drizzle-orm";
import { taskDisplayNo } from "../rules/task-number";
import { tasks } from "../server/database/schema";
import { phones } from "../server/starting-data/sample";
import { displayTask } from "../server/starting-data/task";
import { fund } from "../server/testing/money";
import { filledForm } from "../server/testing/publisher";
import {
  button,
  goBack,
  isTold,
  test as journey,
  loseReply,
  openTab,
  press,
  review,
  signUp,
  submit,
} from "./helpers/journey";
import { field } from "./helpers/money-steps";
import { enter, newPhone, type Person, personAt } from "./helpers/people";
import { openMyTasks } from "./helpers/review-steps";
import { expectUsable, walkThrough } from "./helpers/usable";

/**
 * What the fixtures below add to each test that names them. The last three are functions, so the
 * test decides when they run.
 */
interface Center {
  publisher: Person;
  administrator: Person;
  /** 2.00 × 10 on display, paid for; 100.00 are left in the wallet. */
  list: (values?: Partial<Parameters<typeof displayTask>[1]>) => ReturnType<typeof displayTask>;
  /** The app, opened on the publisher's tasks */
  open: () => Promise<Page>;
  /**
   * The bounty balance in cents, read from the server and not from the page.
   */
  balance: () => Promise<number>;
}

const test = journey.extend<Center>({
  async publisher({ db, newMember }, use) {
    const publisher = await newMember();
    // 100_00 cents are ¥100.00, the starting point of the balance checks below.
    await fund({ db }, publisher.session.user, { bountyCents: 100_00 });
    await use(publisher);
  },
  administrator: async ({ baseURL }, use) => use(await personAt(`${baseURL}`, phones.administrator)),
  list: ({ db, publisher }, use) =>
    use((values) =>
      db.transaction((tx) =>
        // Long since approved, so that it stands in no other journey's way in the hall.
        displayTask(tx, { publisherId: publisher.session.user.id, approvedAt: new Date(0), ...values }),
      ),
    ),
  // Opening is left to the test, because tasks listed beforehand are then there when the page
  // first loads.
  open: ({ openApp, publisher }, use) =>
    use(async () => {
      const page = await openApp(publisher);
      await openTab(page, "我的");
      await press(page, /^发布\/管理任务/);
      return page;
    }),
  balance: ({ publisher }, use) =>
    use(async () => (await publisher.get("/wallet")).account.bounty_balance_cents),
});

const cards = (page: Page) => page.locator(".publisher-task");
const dialog = (page: Page) => page.locator("#publisherDialog");
const chip = (page: Page, status: string) => page.locator(`[data-task-filter="${status}"]`);
/**
 * Evaluates source text in the page, which reaches the global functions that the app offers to its
 * host.
 */
const host = (page: Page, call: string) => page.evaluate(call);

/** Looks under the finger in the moment in which the dialog has closed: a real second tap may come late. */
function whatSecondTapHits() {
  // Settles once, with true if the point that was pressed lies on an app screen after the dialog
  // has changed its class.
  const isApp = new Promise<boolean>((resolve) => {
    document.addEventListener("pointerdown", ({ target, clientX, clientY }) => {
      const layer = target instanceof Element && target.closest(".dialog");
      const look = () => resolve(document.elementFromPoint(clientX, clientY)?.closest(".screen") !== null);
      // The observer reports right after the class change, before a real second tap could land.
      if (layer) new MutationObserver(look).observe(layer, { attributeFilter: ["class"] });
    });
  });
  // The promise is wrapped in an object because evaluateHandle would otherwise wait for it, and
  // the press that settles it comes only later.
  return { isApp };
}

test("price and slots are raised for the sum on the button, and the task is paused and resumed", async ({
  db,
  newMember,
  publisher,
  list,
  open,
  balance,
}) => {
  const task = await list();
  const order = async () => submit(db, await newMember(), task);
  // Two of ten slots are approved and thereby settled at the old price, so a raise concerns the
  // remaining eight.
  for (const id of [await order(), await order()]) await review(publisher, id, { decision: "approve" });
  const waiting = await order();
  await signUp(await newMember(), task);
  const page = await open();

  await press(page, "加价");
  await expect(page.locator("#publisherPriceAffected")).toHaveText("8 份");
  await expect(dialog(page)).toContainText("普通用户 · 15%");
  // Typing without a click shows that the field has the focus. The comma is read as a decimal
  // point: 2.00 + 0.20 = 2.20.
  await page.keyboard.type("0,2");
  await expect(page.locator("#publisherPriceNew")).toHaveText("¥2.20");
  await page.locator("#publisherIncreasePrice").fill("2.01");
  await expect(button(page, "请输入 0.10–2.00 元")).toBeDisabled();
  // 0.495 is rounded to 0.50, so eight slots cost 8 × 0.50 = 4.00, with the fee 4.60.
  await page.locator("#publisherIncreasePrice").fill("0.495");
  await expectUsable(page, "提高赏金");

  // After this rejection there is one order less to pay for than the button says.
  await review(publisher, waiting, { decision: "reject", reason: "截图不清楚", evidence: [] });
  // The button still names the old sum. The press must charge nothing and bring the new one: 7 ×
  // 0.50 = 3.50, with the fee 4.025, rounded to 4.03.
  await press(page, "确认支付 ¥4.60");
  await isTold(page, "费用已更新");
  expect(await balance()).toBe(100_00);
  await press(page, "确认支付 ¥4.03");
  await expect(cards(page)).toContainText("（¥2.50）");

  await press(page, "加量");
  await expect(dialog(page)).toContainText("现有总名额10 个");
  // A full-width comma between thousands is skipped: 1000 × 2.50 = 2,500.00.
  await page.keyboard.type("1，000");
  await expect(page.locator("#publisherIncreaseReward")).toHaveText("¥2,500.00");
  // For 40 slots 40 × 2.50 × 1.15 = 115.00 is due, but the wallet holds 100.00 − 4.03 = 95.97,
  // hence 19.03 short. The typed 2.9 is cut to 2 slots, which cost 5.75.
  for (const [typed, label] of [
    ["", "请输入加量名额"],
    ["40", "悬赏钱包余额不足"],
    ["2.9", "确认支付 ¥5.75"],
  ] as const) {
    await page.locator("#publisherIncreaseCount").fill(typed);
    // With enabled set to false the check demands a disabled button, so one loop covers both
    // outcomes; visible works alike below.
    await expect(button(page, label)).toBeEnabled({ enabled: typed === "2.9" });
    await expect(button(page, "还差 ¥19.03 去充值")).toBeVisible({ visible: typed === "40" });
  }
  await expectUsable(page, "增加名额");
  // Must be installed before the press, whose pointerdown it listens for.
  const hit = await page.evaluateHandle(whatSecondTapHits);
  await press(page, "确认支付 ¥5.75");
  await expect(cards(page)).toContainText("悬赏名额：12 个");
  expect(await hit.evaluate(({ isApp }) => isApp)).toBe(false);
  expect(await balance()).toBe(100_00 - 4_03 - 5_75);

  // Keeps the last state that the app announces to its host in a global of the page, where the
  // test can poll it.
  await host(
    page,
    `told = null; addEventListener("korvel:publisher-state-changed", ({ detail }) => (told = detail.tasks))`,
  );
  // An impatient second tap does not open the card in which the busy button stands.
  const sent = new Promise<Route>((hold) => void page.route("**/pause", hold));
  // The request is now held by the route, so the button stays busy while the next lines tap and
  // press around it.
  await press(page, "暂停");
  const { x, y } = (await button(page, "暂停").boundingBox()) ?? { x: 0, y: 0 };
  await page.touchscreen.tap(x + 20, y + 20);
  // What the finger has gone on to press when the answer comes still works.
  await button(page, /^已暂停/).hover();
  // The mouse button goes down before the answer and up after it. The click only counts if the
  // redraw in between leaves the pressed element in place.
  await page.mouse.down();
  await (await sent).continue();
  await expect(button(page, "已暂停 1")).toBeVisible();
  await expect.poll(() => host(page, "told")).toMatchObject([{ status: "paused", unitReward: 2.5 }]);
  await page.mouse.up();
  await press(page, "下架退款");
  // Delisting is refused while people are at work. The four sign-ups are the two approved orders,
  // the rejected one and the member who has only signed up.
  await expect(dialog(page)).toContainText(/!进行中 1 人!24小时报名 4 条!待处理 1 条.*最早重试/s);
  await expect(button(page, "确认下架退款")).toBeDisabled();
  await expectUsable(page, "下架任务并退款");
  await goBack(page);
  await press(page, "开启");
  await press(page, "展示中 1");
  await expect(button(page, "暂停")).toBeVisible();
});

test("what is paused over the hall is gone from it", async ({ publisher, list, openApp }) => {
  const { id } = await list();
  const page = await openApp(publisher);
  await openTab(page, "任务大厅");
  // Searching by number finds the task although its approval date puts it far from the newest.
  await page.locator("#taskSearch").fill(taskDisplayNo(id));
  await expect(page.locator("#hallTasks .task-row")).toHaveCount(1);
  await host(page, "korvelOpenPublisherCenter('tasks')");
  await press(page, "暂停");
  await expect(button(page, "已暂停 1")).toBeVisible();
  await goBack(page);
  // The hall underneath must drop the task by itself; the search is not typed again.
  await expect(page.locator("#hallTasks")).toContainText("未找到");
});

test("the center's tabs lead back to what was left there; its counts and the next user begin anew", async ({
  newMember,
  list,
  open,
}) => {
  await list({ status: "paused" });
  const page = await open();
  const search = page.locator("#publisherTaskSearch");
  const chosen = (status: string) => expect(chip(page, status)).toHaveAttribute("aria-pressed", "true");
  // Goes through the center's start page each time, so what a tab shows afterwards was remembered
  // and not merely left open.
  const turnTo = async (name: string | RegExp) => {
    await host(page, "korvelOpenPublisherCenter()");
    await press(page, name);
  };
  await press(page, "已暂停 1");
  await search.fill("没有这个");
  await expect(page.getByText("没有匹配的任务")).toBeVisible();
  await turnTo("待我审核");
  await press(page, "已通过 0");
  await turnTo("待我审核");
  await expect(button(page, "已通过 0")).toHaveAttribute("aria-pressed", "true");
  await press(page, "返回任务管理");
  await chosen("paused");
  await expect(search).toHaveValue("没有这个");

  // Entering by the count instead of the tab starts afresh, with its own filter, and also clears
  // the filter and search of the task list.
  await turnTo(/^审核提交/);
  await expect(button(page, "待审核 0")).toHaveAttribute("aria-pressed", "true");
  await press(page, "返回任务管理");
  await chosen("active");
  await expect(search).toHaveValue("");

  await press(page, "已暂停 1");
  // The filter left on paused belongs to the first user and must not greet the next one in the
  // same page.
  await host(page, "korvelRealApi.logout()");
  const phone = newPhone();
  await newMember({ phone });
  await enter(page, phone);
  await turnTo("我的发布");
  await chosen("active");
});

test("a raise whose reply is lost is charged once, whatever is read before the next press", async ({
  list,
  open,
  balance,
}) => {
  await list();
  const page = await open();
  // The page cannot ask what became of its write, so it has to find out in another way.
  await page.route("**/writes/*", (route) => route.abort());
  // The raise is carried out on the server, but its answer is replaced by a 502, once only.
  await page.route("**/adjust", (route) => route.fetch().then(() => route.fulfill({ status: 502 })), {
    times: 1,
  });
  await press(page, "加价");
  await press(page, "确认支付 ¥5.75");
  await isTold(page, "502");
  await host(page, "korvelRealApi.sync()");
  await expect(page.locator("#publisherPriceOld")).toHaveText("¥2.50");
  // The sync has already brought the new price, so the press looks like a second raise from 2.50.
  // It must be recognized as the first: 10 × 0.50 × 1.15 = 5.75 is charged a single time.
  await press(page, "确认支付 ¥5.75");
  await isTold(page, "刚才的加价（每份 ");
  await expect(dialog(page)).toBeHidden();
  expect(await balance()).toBe(100_00 - 5_75);
});

test("a pause that ends a recommendation asks first; delisting gives back what was shown", async ({
  list,
  open,
  balance,
}) => {
  // The recommendation still runs for a minute, which is what makes the pause ask for
  // confirmation.
  await list({ recommendationUntil: new Date(Date.now() + 60_000) });
  const page = await open();
  await walkThrough(page, [
    ["剩余天数不退回", /^暂停$/],
    ["当前分类暂无任务", "确认暂停"],
    ["预计退款 ¥23.00", "已暂停 1", /^下架退款$/],
  ]);
  await loseReply(page, "**/end");
  await press(page, "确认下架退款");
  await isTold(page, "真实退款 ¥23.00");
  // Nobody took a slot, so 10 × 2.00 with the fee comes back: 100.00 + 23.00 = 123.00.
  expect(await balance()).toBe(123_00);

  await press(page, "已下架 1");
  // Registered before the press, as Playwright would otherwise dismiss the question and the record
  // would stay.
  page.once("dialog", (question) => question.accept());
  await press(page, "删除记录");
  await expect(chip(page, "ended")).toHaveText("已下架 0");
  await expect(button(page, "发布任务")).toBeVisible();
});

test("a rejected listing gives the money back and says why", async ({
  publisher,
  administrator,
  open,
  balance,
}) => {
  const { task } = await publisher.post("/tasks", { ...filledForm, unitReward: "1.50", intent: "create" });
  await publisher.post(`/tasks/${task.id}/submit-review`, { expectedVersion: 1 });
  // 17.25 fits ten slots at 1.50 with the fee of 15% on top.
  expect(await balance()).toBe(100_00 - 17_25);
  const page = await open();
  await press(page, "待上架 1");
  await expect(cards(page)).toContainText("审核：待平台审核");

  await administrator.post(`/admin/tasks/${task.id}/review`, { decision: "reject", reason: "步骤不清楚" });
  await chip(page, "rejected").click();
  await expect(cards(page)).toContainText("审核意见：步骤不清楚");
  await goBack(page);
  // The rejection happened on the server; the sync makes the wallet on the page show the refund.
  await host(page, "korvelRealApi.sync()");
  await expect(page.locator(".bounty-wallet")).toContainText("¥100.00");
});

test("a takedown is answered too where its case does not come with the task", async ({
  administrator,
  list,
  open,
}) => {
  const { id } = await list();
  const charges = { code: "OUTSIDE", reason: "引导私下交易", penalty: "停止展示", canRectify: true };
  await administrator.post(`/admin/tasks/${id}/violation`, charges);
  const page = await open();
  await page.route(/\/publisher\/tasks\?|\/tasks\/[\w-]+$/, async (route) => {
    const response = await route.fetch();
    // A replacer that returns undefined drops the property at whatever depth it stands, so both
    // the list and the single task arrive without their case.
    const text = JSON.stringify(await response.json(), (name, value) =>
      name === "violation" ? undefined : value,
    );
    await route.fulfill({ response, body: text });
  });
  await press(page, "违规下架 1");
  await press(page, "查看处置");
  await field(page, "申诉说明").fill("步骤中没有任何站外联系方式");
  // A sync while the form is filled in must not take away the typed appeal.
  await host(page, "korvelCriticalStateSync.syncPublisher()");
  await page.locator('[data-mine-violation-form="appeal"] button').click();
  await expect(page.locator("#mineSheet")).toContainText("审核中 · 步骤中没有任何站外联系方式");
  // Waits for handlers still fetching, which would fail if the page closed under them.
  await page.unrouteAll({ behavior: "wait" });
});

test("a takedown is answered with remediation and appeal, and the task comes back", async ({
  publisher,
  administrator,
  list,
  open,
  balance,
}) => {
  const { id } = await list();
  const charges = { code: "OUTSIDE", reason: "引导私下交易", penalty: "停止展示", canRectify: true };
  await administrator.post(`/admin/tasks/${id}/violation`, charges);
  const violation = () => publisher.get(`/publisher/tasks/${id}/violation`);
  const page = await open();
  await press(page, "违规下架 1");
  await expect(cards(page)).toContainText(`违规编号${(await violation()).case.caseNo}`);

  // On a small screen the button that closes the sheet must stay within reach.
  await page.setViewportSize({ width: 360, height: 640 });
  await press(page, "提交申诉");
  await expect(page.locator("#mineSheetClose")).toBeInViewport();
  await goBack(page);
  await press(page, "提交整改");
  await expectUsable(page, "违规处置");
  await field(page, "整改说明").fill("已删除全部站外联系方式");
  // The unsent remediation text has to survive a full reload, not just closing the sheet.
  await page.reload();
  await openMyTasks(page);
  await press(page, "违规下架 1");
  await press(page, "提交整改");
  await expect(field(page, "整改说明")).toHaveValue("已删除全部站外联系方式");
  await press(page, "提交整改资料");
  await expect(page.locator("#mineSheet")).toContainText("审核中 · 已删除全部站外联系方式");
  // The two forms keep separate drafts, so the remediation text must not turn up in the appeal.
  await expect(field(page, "申诉说明")).toHaveValue("");
  const sendAppeal = page.locator('[data-mine-violation-form="appeal"] button');
  // Nine characters and a space: the space does not count, so the text is one short of the
  // required ten.
  await field(page, "申诉说明").fill("一二三四五六七八九 ");
  await sendAppeal.click();
  await isTold(page, "说明至少填写10个字");
  await field(page, "申诉说明").fill("步骤中没有任何站外联系方式");
  await sendAppeal.click();
  await expect(page.locator("[data-mine-violation-form]")).toHaveCount(0);
  await goBack(page);
  await expect(button(page, "整改审核中")).toBeDisabled();
  await expect(button(page, "提交申诉")).toBeHidden();
  await expectUsable(page, "违规下架");
  await press(page, /^打开任务管理中心/);
  await expect(page.locator(".publisher-center-violation")).toContainText("处置状态整改资料审核中");

  await host(page, "korvelOpenPublisherCenter()");
  // The center offers the note, but a task that was taken down accepts nothing besides viewing the
  // case, remediation and appeal.
  await press(page, "私有备注");
  await isTold(page, "违规下架任务仅可查看处置、提交整改或申诉");
  await expect(dialog(page)).toBeHidden();

  // The latest submission comes first, and the appeal was sent after the remediation. Approving it
  // alone puts the task back on display.
  const [appeal] = (await violation()).submissions;
  await administrator.post(`/admin/task-violation-submissions/${appeal.id}/review`, {
    decision: "approve",
    resolution: "复核通过",
  });
  await press(page, "我的发布");
  await press(page, "展示中 1");
  await expect(button(page, "暂停")).toBeVisible();
  expect(await balance()).toBe(100_00);
});

test("a long list is counted, paged and searched, and keeps its place", async ({ db, list, open }) => {
  const oldest = await list({ bountyName: "测试项目" });
  // Starts at 1 because the named task already exists, which makes 25 together.
  for (let made = 1; made < 25; made++) await list();
  const page = await open();
  await expect(chip(page, "active")).toHaveText("展示中 25");
  // Bringing the twentieth card into view makes the list load the remaining five.
  await cards(page).nth(19).scrollIntoViewIfNeeded();
  await expect(cards(page)).toHaveCount(25);

  const body = page.locator("#publisherPageBody");
  const scrolled = () => body.evaluate(({ scrollTop }) => scrollTop);
  await body.evaluate((list) => list.scrollTo(0, list.scrollHeight));
  // Read back from the element, since scrolling to the full height stops at the largest possible
  // offset.
  const before = await scrolled();
  await cards(page).last().getByRole("button", { name: "打开任务管理中心" }).click();
  await page.locator("#publisherPageBack").click();
  expect(await scrolled()).toBe(before);
  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  // The second call waits for the sync, so the list is reopened with fresh data and must still
  // keep its place.
  await host(page, "korvelRealApi.sync().then(() => korvelOpenPublisherCenter('tasks'))");
  expect(await scrolled()).toBe(before);
  // Reading the list again must not set off a request for each task.
  expect(asked.filter((address) => address.includes("/publisher/tasks/"))).toEqual([]);
  const rewards = "korvelGetPublisherState().tasks.map((task) => task.unitReward)";
  expect(await host(page, rewards)).toEqual(Array(25).fill(2));
  await press(page, "返回悬赏列表顶部");
  // Polled, as the way to the top may take a moment.
  await expect.poll(scrolled).toBe(0);

  const search = page.locator("#publisherTaskSearch");
  await search.fill(taskDisplayNo(oldest.id));
  await expect(cards(page)).toHaveText([/测试项目/]);
  await search.fill("");
  // Playwright's keyboard has no input method, so the composition is sent through the browser's
  // debugging protocol.
  const keyboard = await page.context().newCDPSession(page);
  for (const text of ["c", "ce", "ceshi"]) {
    await keyboard.send("Input.imeSetComposition", {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
    // Syncs in the middle of composing. A redraw that replaced the field would break off the
    // composition and lose the focus.
    await host(page, "korvelRealApi.sync()");
  }
  await keyboard.send("Input.insertText", { text: "测试" });
  await expect(cards(page)).toHaveText([/测试项目/]);
  await expect(search).toHaveValue("测试");
  await expect(search).toBeFocused();
  // The counts cover the whole list, whatever the search leaves visible.
  await expect(chip(page, "active")).toHaveText("展示中 25");

  await db
    .update(tasks)
    .set({ toppedUntil: new Date(Date.now() + 4000) })
    .where(eq(tasks.id, oldest.id));
  await host(page, "korvelRealApi.sync()");
  await expect(cards(page)).toContainText("置顶剩余 0小时1分");
  await expect(cards(page)).not.toContainText("置顶剩余", { timeout: 10_000 });
});

test("the floating button stays where it was dragged to, and a drag is no tap", async ({ open }) => {
  const page = await open();
  const ball = page.locator("#publisherFloatingCreate");
  await ball.hover();
  const size = await ball.boundingBox();
  await page.mouse.down();
  // Several steps make it a drag with movement in between. The target lies in the corner, beyond
  // where the button may go, so it ends at its limits of 10 and 62.
  await page.mouse.move(0, 0, { steps: 3 });
  await page.mouse.up();
  // Still the task list: letting go after a drag must not open the form for a new task.
  await expect(page.locator("#publisherPageTitle")).toHaveText("管理悬赏");
  await page.reload();
  await host(page, "korvelOpenPublisherTaskFilter('draft')");
  // Width and height are those from before the drag, and the position has outlasted the reload.
  expect(await ball.boundingBox()).toEqual({ ...size, x: 10, y: 62 });
  await expectUsable(page, "the dragged button");
  await ball.click();
  await expect(ball).toBeHidden();
});

test("notices, rules, blacklist, overview and data can be used by everybody", async ({
  db,
  newMember,
  publisher,
  list,
  open,
}) => {
  // The long name without spaces puts the layout of the following pages to the test.
  const task = await list({ bountyName: "一个名字非常非常长的项目ABCDEFGHIJKLMNOPQRSTUVWXYZ" });
  const member = await newMember();
  await review(publisher, await submit(db, member, task), { decision: "approve" });
  const page = await open();
  await host(page, `korvelPublisherSetBlacklist({ memberId: "${member.session.user.publicId}" })`);
  // In each entry the steps come after the text that they lead to. One approved order of 2.00
  // costs 2.30 with the fee, and the nine open slots leave 9 × 2.30 = 20.70 to be refunded.
  await walkThrough(page, [
    ["已完成："],
    ["悬赏主公告", "打开悬赏主公告"],
    ["公告详情", "任务下架与退款规则更新"],
    ["暂无违规公示", goBack, "悬赏主违规公示"],
    [`会员ID：${member.session.user.publicId}`, goBack, "我的黑名单"],
    ["榕帆集运营团队 · 本规则", goBack, goBack, "规则说明"],
    [/^发布规则$/, () => host(page, "korvelOpenPublisherRule('funds')")],
    ["可退 ¥20.70", () => host(page, "korvelOpenPublisherCenter()")],
    ["备注只在悬赏主", "私有备注"],
    ["内部备注：周五加量", () => field(page, "私有备注").fill("周五加量"), "保存备注"],
    [/^¥2.30$/, "发布数据"],
    ["暂无黑名单", /^移出$/],
  ]);
  // The history lists the latest change first: the removal, then the entry made through the host
  // function.
  await expect(page.getByText(/^(加入|移出)黑名单$/)).toHaveText(["移出黑名单", "加入黑名单"]);
});
