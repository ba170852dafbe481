/*
 * Takes a publisher through the publishing form in a real page, from choosing a type to paying,
 * correcting and publishing again, and checks the result against the server. The `begin` fixture
 * supplies a publisher with a given balance, an open page and an administrator's decision. Page
 * helpers do the pressing, while `tasksOf` and `balanceOf` read tasks and money past the page, so
 * a message on screen is not taken as proof. Several tests abort requests or replies on the page
 * only, which leaves those direct readings working.
 */
import { expect, type Page } from "@playwright/test";
import sharp from "sharp";
import type { TaskBody } from "../contract/publishing";
import type { OwnTask } from "../contract/tasks";
import { phones } from "../server/starting-data/sample";
import { fund } from "../server/testing/money";
import { filledForm } from "../server/testing/publisher";
import { button, goBack, isTold, test as journey, openTab, press, review, submit } from "./helpers/journey";
import { type Person, personAt } from "./helpers/people";
import { choose, heicPhoto, picture } from "./helpers/pictures";
import { addPictureStep, beginStep, fillBasics, named } from "./helpers/publishing-steps";
import { expectSecondTapCaught, expectUsable } from "./helpers/usable";

interface Begun {
  publisher: Person;
  page: Page;
  /** The platform's word on a listing */
  decide: (task: { id: string }, decision: "approve" | "reject") => Promise<unknown>;
}

const test = journey.extend<{ begin: (bountyCents: number) => Promise<Begun> }>({
  begin: async ({ db, newMember, openApp, baseURL }, use) => {
    // A test receives a function instead of a ready publisher, so that it can name its own
    // balance. The wallet is funded before the app is opened, so the page can load with the money
    // already there.
    await use(async (bountyCents) => {
      const [publisher, administrator] = await Promise.all([
        newMember(),
        personAt(`${baseURL}`, phones.administrator),
      ]);
      await fund({ db }, publisher.session.user, { bountyCents });
      const decide: Begun["decide"] = ({ id }, decision) =>
        administrator.post(`/admin/tasks/${id}/review`, { decision, reason: "步骤不清楚" });
      return { publisher, decide, page: await openApp(publisher) };
    });
  },
});

const SUBMITTED = "任务已提交平台审核，可在“待上架”列表查看";

const heading = (page: Page) => page.locator("#publisherPageTitle");
const cards = (page: Page) => page.locator("[data-step-summary] b");
const fault = (page: Page) => page.locator(".publishing-fault");
/**
 * These two ask the server directly, so they still work while the page's own requests are being
 * aborted. Balances are in cents.
 */
const tasksOf = async (publisher: Person): Promise<OwnTask[]> =>
  (await publisher.get("/publisher/tasks")).items;
const balanceOf = async (publisher: Person) => (await publisher.get("/wallet")).account.bounty_balance_cents;

async function openTypes(page: Page) {
  await openTab(page, "任务大厅");
  await page.locator("#hall [data-publish-entry]").first().click();
}

async function openList(page: Page, chip: string) {
  await openTab(page, "我的");
  await press(page, /^发布\/管理任务/);
  // The chip is matched by its beginning, so more text may follow it on the button. It goes into
  // the pattern as it stands and must not contain characters special to a regular expression.
  await press(page, new RegExp(`^${chip}`));
}

/**
 * Lists a task without the page, in the two requests this takes: the draft is created first, and
 * its version then has to accompany the submission. What `body` does not name comes from
 * `filledForm`.
 */
async function submitted(publisher: Person, body: Partial<TaskBody>): Promise<OwnTask> {
  const { task } = await publisher.post("/tasks", { ...filledForm, ...body, intent: "create" });
  return (await publisher.post(`/tasks/${task.id}/submit-review`, { expectedVersion: task.version })).task;
}

test("a task is posted over a recharge and a reload, listed, done and paid", async ({
  db,
  begin,
  newMember,
}) => {
  const { page, publisher, decide } = await begin(10_00);
  await openTypes(page);
  await press(page, "下载体验");
  await fillBasics(page, "2");
  // No other press leads to the steps here, so this check has to move the form on as well as try
  // the second tap.
  await expectSecondTapCaught(button(page, "下一步：设置步骤"));
  await addPictureStep(page, "收集截图", "上传完成页面");
  await addPictureStep(page, "图文说明", "点击注册");
  // The step added last moves up, so the order becomes 点击注册, 上传完成页面. The same order is expected
  // again after the recharge.
  await button(page, "上移").last().click();
  await expect(page.locator("#publisherCost")).toContainText(/15\.00% · .*¥3\.00\s*提交审核时支付¥23\.00/);

  await press(page, "提交上架审核");
  // 10 × ¥2 plus 15% is ¥23. The wallet holds ¥10, so the proposed recharge is the missing ¥13.
  await expect(page.getByLabel("充值金额")).toHaveValue("13.00");
  await goBack(page);
  await isTold(page, "已返回发布页面，填写内容已保留");
  // The wait is set up before the press, or a quick request could be missed. A PATCH shows that
  // the draft from the first attempt is changed and not made twice, and its body must not carry
  // the picture inline again.
  const edited = page.waitForRequest((request) => request.method() === "PATCH");
  await press(page, "提交上架审核");
  expect((await edited).postData()).not.toContain("data:image");

  // The provider's page takes the place of the app's.
  await page.evaluate(() => void Object.assign(window, { open: () => null }));
  await press(page, "确认充值 ¥13.00");
  await page.getByRole("link", { name: "支付成功" }).click();
  await page.getByRole("link", { name: "返回榕帆集" }).click();
  await isTold(page, "充值已处理，已返回发布页面，请核对余额后重新提交");
  await expect(cards(page)).toHaveText(["点击注册", "上传完成页面"]);
  await expect(page.locator("#publisherCost")).toContainText("悬赏钱包可用余额¥23.00");
  await press(page, "提交上架审核");
  await isTold(page, SUBMITTED);
  await expect(page.locator(".publisher-task")).toContainText("待平台审核");

  const tasks = await tasksOf(publisher);
  expect(tasks).toMatchObject([{ status: "platform_review", hideSameBountyAfterCompletion: true }]);
  // 10 + 13 − 23 leaves nothing. The worker's approved submission below brings in ¥1.80 of the ¥2
  // reward.
  expect(await balanceOf(publisher)).toBe(0);
  const task = { id: `${tasks[0]?.id}` };
  await decide(task, "approve");
  const worker = await newMember();
  await review(publisher, await submit(db, worker, (await worker.get(`/tasks/${task.id}`)).task), {
    decision: "approve",
  });
  expect((await worker.get("/wallet")).account.income_balance_cents).toBe(1_80);
});

test("nothing typed or chosen is lost, and every fault is named at its field", async ({ begin }) => {
  const { page } = await begin(1_00);
  await openTypes(page);
  await expectUsable(page, "types");
  await press(page, "网页注册");
  await expectUsable(page, "empty form");
  await press(page, "下一步：设置步骤");
  await expect(fault(page)).toHaveText("请填写悬赏单价");
  // This price is too low, but that is reported only once the fields before it are in order: the
  // missing project name takes the focus first, and the price fault follows after the regions are
  // chosen.
  await named(page, "unitReward").fill("0.094");
  await named(page, "quantity").fill("10");
  await press(page, "下一步：设置步骤");
  await expect(button(page, /^项目名称/)).toBeFocused();
  await expectUsable(page, "fault");

  await press(page, /^项目名称/);
  await page.getByLabel("搜索项目名称").fill("云");
  await press(page, "新增");
  await expect(page.getByText("名称至少需要2个字符。")).toBeVisible();
  await page.getByLabel("搜索项目名称").fill("云雀");
  await expect(button(page, /^云雀网盘/)).toBeVisible();
  await expectUsable(page, "names");
  // The space does not make this a new name: adding it selects the approved 云雀网盘 that is already
  // in the library.
  await page.getByLabel("搜索项目名称").fill("云雀 网盘");
  await press(page, "新增");
  await expect(button(page, /^项目名称/)).toContainText("云雀网盘名称库已审核");
  await named(page, "title").fill("注册并截图");
  await named(page, "description").fill("仅限新用户");
  await named(page, "repeatMode").selectOption("每人一次");
  await expect(named(page, "hideSameBountyAfterCompletion")).not.toBeChecked();
  await named(page, "repeatMode").selectOption("每日一次");
  await page.getByLabel("重复天数").selectOption("7天");
  await press(page, /^地区/);
  // The whole of 上海市 counts as the one province, 深圳市 and 广州市 as the two cities. Pressing 广东省 again
  // afterwards must not undo its cities, as the form later still speaks of three regions.
  for (const name of ["广东省", "深圳市", "广州市", "上海市", "全市"]) await press(page, name);
  await expect(page.getByText("已选择：1个省份，2个城市")).toBeVisible();
  await press(page, "广东省");
  await expectUsable(page, "regions");
  await press(page, "我选好了");
  await press(page, "下一步：设置步骤");
  await expect(fault(page)).toHaveText("单份赏金不能低于0.10元");
  // The price is rounded to the cent before it is multiplied: 0.145 becomes 0.15, times 10 is
  // 1.50, and 15% of that is 0.225, shown as 0.23, so 1.73 in all. Without the first rounding the
  // total would be 1.67.
  await named(page, "unitReward").fill("0.145");
  await expect(page.getByLabel("费用预估")).toContainText(/¥0\.23\s*提交审核时支付¥1\.73/);
  await expectUsable(page, "filled form");
  await press(page, "下一步：设置步骤");
  await expectUsable(page, "no steps");

  await press(page, "添加步骤");
  await expectUsable(page, "step types");
  await goBack(page);
  await beginStep(page, "文字说明", "写到一半");
  // Leaving a step by going back keeps its text for when the same kind is opened again. 取消 below
  // is what gives it up, so that the address step can be begun.
  await goBack(page);
  await press(page, "添加步骤");
  await press(page, /^文字说明/);
  await expect(page.getByLabel("步骤说明")).toHaveValue("写到一半");
  await press(page, "取消");
  await beginStep(page, "输入网址", "打开页面");
  await page.getByLabel("填写网址").fill("ftp://example.com");
  await press(page, "保存步骤");
  await expect(fault(page)).toHaveText("请填写以 http:// 或 https:// 开头的完整网址");
  await expectUsable(page, "address step");
  await page.getByLabel("填写网址").fill("https://example.com");
  await press(page, "保存步骤");
  // The sheet would show the corrected address, and the old one would be published.
  await cards(page).click();
  await page.getByLabel("填写网址").fill("https://example.com/new");
  await goBack(page);
  const unsaved = "第1步的修改尚未保存，请打开该步骤保存或取消";
  await isTold(page, unsaved);
  await press(page, "提交上架审核");
  await expect(fault(page)).toHaveText(unsaved);
  await expectUsable(page, "unsaved step");
  // While a step has unsaved changes, this button leads back to that step instead of offering the
  // types. Saving it lifts the fault.
  await press(page, "添加步骤");
  await expect(page.getByLabel("填写网址")).toHaveValue("https://example.com/new");
  await press(page, "保存步骤");
  await beginStep(page, "传二维码", "扫码进入");
  await choose(button(page, "选择图片"), heicPhoto);
  await expect(fault(page)).toHaveText("图片无法读取，请截屏后上传截图");
  await choose(button(page, "选择图片"));
  await expect(page.getByAltText("已上传图片")).toBeVisible();
  await page.getByLabel("推荐扫码方式").fill("浏览器");
  await expectUsable(page, "picture step");

  // The picture step has not been saved yet, so the reload has to restore an open step together
  // with its picture. A `naturalWidth` of 0 would mean an image element whose picture does not
  // load.
  await page.reload();
  await expect(page.getByAltText("已上传图片")).not.toHaveJSProperty("naturalWidth", 0);
  await press(page, "保存步骤");
  const writes: string[] = [];
  // Collects the address of each request from here on that is not a GET. The list must still be
  // empty at the end: previewing, removing a step, leaving the form and failing its checks send
  // nothing to be written.
  page.on("request", (request) => request.method() === "GET" || writes.push(request.url()));
  await press(page, "预览");
  await expect(page.locator("#detail")).toContainText(/任务预览[\s\S]*推荐扫码方式：浏览器[\s\S]*仅供查看/);
  await expectUsable(page, "preview");
  await goBack(page);
  await press(page, "提交上架审核");
  await expect(fault(page)).toContainText("至少要添加一步“收集截图”");
  await addPictureStep(page, "收集截图", "上传完成页面，画面须清晰并带有手机时间。".repeat(4));
  // Reading the rules and coming back must not tick the box again. That it is still clear shows at
  // the very end, where it is the last fault standing in the way.
  await named(page, "rulesAccepted").uncheck();
  await press(page, "《任务发布规范》");
  await goBack(page);
  await expectUsable(page, "steps");
  await button(page, "删除").first().click();
  await expectUsable(page, "removal");
  await press(page, "确认移除");

  // A sync redraws from the server's data, and what was typed has to survive it, as well as the
  // way back to the types and into the same type again.
  await page.evaluate("korvelRealApi.sync()");
  await goBack(page);
  await expect(heading(page)).toHaveText("发布悬赏（网页注册）");
  await goBack(page);
  await press(page, "网页注册");
  await expect(named(page, "description")).toHaveValue("仅限新用户");
  await expect(page.getByLabel("重复天数")).toHaveValue("7");
  await expect(button(page, /^地区/)).toContainText("上海市、广州市等3个地区");
  await press(page, "下一步：设置步骤");
  await expect(cards(page)).toHaveText(["扫码进入", /^上传完成页面/]);
  await press(page, "提交上架审核");
  await expect(fault(page)).toHaveText("请先阅读并同意任务发布与退款规则");
  expect(writes).toEqual([]);
});

test("lost replies make neither a second draft nor a second charge", async ({ begin }) => {
  const { page, publisher } = await begin(100_00);
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "1");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  // The request does reach the server through `route.fetch()`, and only the reply is thrown away.
  // `then` runs between the two, when the server has acted but the page does not know it yet. The
  // route serves one request and then steps aside.
  const loseReply = (address: string, then = async () => {}) =>
    page.route(
      address,
      (route) =>
        route
          .fetch()
          .then(then)
          .then(() => route.abort()),
      { times: 1 },
    );

  await page.route("**/writes/*", (route) => route.abort());
  await loseReply("**/api/v1/tasks");
  await press(page, "提交上架审核");
  await isTold(page, "无法连接后端");
  await page.reload();
  await press(page, "上一步");
  await named(page, "quantity").fill("20");
  await press(page, "下一步：设置步骤");
  // The server has taken the payment for 20 places when this reply is lost. Blocking the task's
  // own address straight afterwards keeps the page from finding that out by looking.
  await loseReply(
    "**/submit-review",
    async () => void (await page.route("**/api/v1/tasks/*", (route) => route.abort())),
  );
  await press(page, "提交上架审核");
  await isTold(page, "无法连接后端");
  // Changed while it is in doubt: what stands is what was sent first.
  await press(page, "上一步");
  await named(page, "quantity").fill("30");
  await press(page, "下一步：设置步骤");
  await page.unrouteAll();
  await press(page, "提交上架审核");
  // 20 × ¥1 plus 15% is ¥23, whereas the 30 places typed since would cost ¥34.50. The message
  // names what was really paid, and the 20 places and the 77_00 confirm it.
  await isTold(page, "支付了¥23.00；之后的修改没有提交");
  expect(await tasksOf(publisher)).toMatchObject([{ status: "platform_review", totalSlots: 20 }]);
  expect(await balanceOf(publisher)).toBe(77_00);

  // Who does not press again is told all the same, also when he has left the form.
  while (await goBack(page));
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "1");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  // This time the whole API is cut off once the submission has gone through, so the page stays in
  // doubt until the routes are lifted.
  await loseReply(
    "**/submit-review",
    async () => void (await page.route("**/api/v1/**", (route) => route.abort())),
  );
  await press(page, "提交上架审核");
  await expect(page.locator(".toast.show")).toContainText("无法连接后端");
  // Goes back until there is nothing left to go back from. The form is closed when the connection
  // returns, and the success message has to appear without another press.
  while (await goBack(page));
  await page.unrouteAll();
  await expect(page.locator(".toast.show")).toHaveText(SUBMITTED);
  // The second task costs 10 × ¥1 plus 15%, or ¥11.50, and 77.00 − 11.50 is 65.50. A repeated
  // charge would show here.
  expect(await balanceOf(publisher)).toBe(65_50);
});

test("a listing that is rejected before its publisher hears that it went out says so, once", async ({
  begin,
}) => {
  const { page, publisher, decide } = await begin(100_00);
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "1");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  const goOffline = () => page.route("**/api/v1/**", (route) => route.abort());
  await page.route("**/submit-review", (route) =>
    route
      .fetch()
      .then(goOffline)
      .then(() => route.abort()),
  );
  await press(page, "提交上架审核");
  await isTold(page, "无法连接后端");
  // The page is offline, but these requests do not pass through its routes, so the rejection
  // happens without the page hearing of it.
  for (const task of await tasksOf(publisher)) await decide(task, "reject");
  await page.unrouteAll();
  // This press only delivers the news of the rejection, and the balance is back at the full ¥100.
  // The next one sends the same task again, so there is still a single task in the list.
  await press(page, "提交上架审核");
  await isTold(page, "上次提交的内容未通过平台审核：步骤不清楚");
  expect(await balanceOf(publisher)).toBe(100_00);
  await press(page, "提交上架审核");
  await isTold(page, SUBMITTED);
  expect(await tasksOf(publisher)).toMatchObject([{ status: "platform_review" }]);
});

test("a rejected listing is corrected and sent again; ended, it is published anew", async ({ begin }) => {
  const { page, publisher, decide } = await begin(10_00);
  const terms = { title: "六个字的标题", device: "ios", submitLimitMinutes: 30 } as const;
  const task = await submitted(publisher, { ...terms, unitReward: "0.15" });
  await decide(task, "reject");
  await openList(page, "审核失败");
  await press(page, "修改");
  await expect(heading(page)).toHaveText("修改悬赏（下载体验）");
  // The 30 minutes set outside the form are offered as an option of their own, so that a
  // correction does not change them unasked.
  await expect(page.getByLabel("提交时间").locator(":checked")).toHaveText("原设置 · 0.5小时");
  await named(page, "unitReward").fill("0.2");
  // One press is enough, although the reply to the change is lost.
  await page.route("**/publisher/tasks/*", (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await press(page, "下一步：设置步骤");
  await press(page, "提交上架审核");
  await isTold(page, SUBMITTED);
  expect(await tasksOf(publisher)).toMatchObject([{ ...terms, id: task.id, status: "platform_review" }]);
  // The rejected listing's ¥1.73 has come back, and the new one costs 10 × ¥0.20 plus 15%, or
  // ¥2.30: 10.00 − 2.30 is 7.70.
  expect(await balanceOf(publisher)).toBe(7_70);

  await decide(task, "approve");
  // The version is read again because ending the task requires the current one, and the task has
  // been changed and reviewed since it was first submitted.
  const { version } = (await publisher.get(`/tasks/${task.id}`)).task;
  await publisher.post(`/publisher/tasks/${task.id}/end`, { expectedVersion: version });
  const statuses = async () => (await tasksOf(publisher)).map(({ status }) => status).sort();
  await press(page, /^已下架/);
  // Publishing anew makes a draft on the server at once. Going back without a change removes it,
  // while the changed quantity further down makes it stay.
  await press(page, "重新发布");
  await expect.poll(statuses).toEqual(["draft", "ended"]);
  await goBack(page);
  await expect.poll(statuses).toEqual(["ended"]);

  await press(page, "重新发布");
  await expect(heading(page)).toHaveText("克隆悬赏（下载体验）");
  await named(page, "quantity").fill("30");
  await goBack(page);
  // Its draft is deleted on another phone.
  await expect.poll(statuses).toEqual(["draft", "ended"]);
  const draft = (await tasksOf(publisher)).find(({ status }) => status === "draft");
  await page.request.delete(`/api/v1/publisher/tasks/${draft?.id}`, {
    headers: { Authorization: `Bearer ${publisher.session.token}` },
    failOnStatusCode: true,
  });
  // The listener has to exist before the button is pressed, as the open dialog holds up the page
  // until it is answered. Dismissing it keeps the record, so the copy can still be sent.
  const question = page.waitForEvent("dialog").then(async (dialog) => {
    await dialog.dismiss();
    return dialog.message();
  });
  await press(page, "删除记录");
  expect(await question).toContain("尚未提交的“重新发布”内容也会一并丢失");
  await press(page, "重新发布");
  await press(page, "下一步：设置步骤");
  await press(page, "提交上架审核");
  // The draft was deleted on the server, yet the quantity typed into it is still sent. The copy
  // takes 60 minutes where the original had 30, so that old setting is kept for a correction but
  // not for a new task.
  await expect.poll(statuses).toEqual(["ended", "platform_review"]);
  const copy = (await tasksOf(publisher)).find(({ id }) => id !== task.id);
  expect(copy).toMatchObject({ ...terms, submitLimitMinutes: 60, totalSlots: 30 });
});

test("a correction never comes back over a newer one from another device", async ({ begin }) => {
  const { page, publisher, decide } = await begin(100_00);
  const task = await submitted(publisher, { unitReward: "0.15" });
  await decide(task, "reject");
  // Stands for the other device: it reads the current version just before it writes, so its change
  // is accepted and the version held by the page becomes outdated.
  const correctOnPhone = async (unitReward: string, title: string) => {
    const { version } = (await publisher.get(`/tasks/${task.id}`)).task;
    const body = { ...filledForm, unitReward, title, expectedVersion: version };
    await publisher.patch(`/publisher/tasks/${task.id}`, body);
  };
  await openList(page, "审核失败");
  await press(page, "修改");
  await named(page, "unitReward").fill("0.2");
  await named(page, "title").fill("电脑上写的");
  await correctOnPhone("0.5", "手机上写的");
  await press(page, "下一步：设置步骤");
  await press(page, "提交上架审核");
  // The outdated correction is refused, and the form takes over the newer values. The earlier text
  // is only offered, and filling it in brings back the title but not the price, which stays at
  // 0.50.
  await isTold(page, "该任务已在其他设备上修改");
  await press(page, "上一步");
  await expect(named(page, "unitReward")).toHaveValue("0.50");
  await expect(named(page, "title")).toHaveValue("手机上写的");
  await press(page, "填入之前的文字");
  await expect(named(page, "title")).toHaveValue("电脑上写的");
  await expect(named(page, "unitReward")).toHaveValue("0.50");

  await goBack(page);
  // A second change from the phone arrives while the form is closed. Opening it must show the
  // newest price, with the text from this device still on offer beside it.
  await correctOnPhone("0.6", "又改了一次");
  await page.evaluate("korvelRealApi.sync()");
  await press(page, "修改");
  await expect(named(page, "unitReward")).toHaveValue("0.60");
  await expect(page.getByText("电脑上写的")).toBeVisible();
});

test("a picture with too many details for a step is made narrower, not refused", async ({ begin }) => {
  const { page } = await begin(0);
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "2");
  await press(page, "下一步：设置步骤");
  await beginStep(page, "图文说明", "照图填写");
  const noise = { type: "gaussian", mean: 128, sigma: 128 } as const;
  // Random noise hardly compresses, so even as a JPEG this picture stays very large for its
  // dimensions.
  const photo = sharp({ create: { width: 2400, height: 2400, channels: 3, background: "gray", noise } });
  await choose(button(page, "选择图片"), { ...picture, buffer: await photo.jpeg().toBuffer() });
  await expect(page.getByAltText("已上传图片")).toBeVisible();
});

test("the estimate follows the plan that is bought on the way", async ({ begin }) => {
  const { page, publisher } = await begin(600_00);
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "2");
  await press(page, "降低服务费");
  await expect(button(page, /^年度会员/)).toBeVisible();
  // The plan is bought past the page, which learns of it through the sync below. The fee falls
  // from 15% to 10%: ¥20 plus ¥2 is ¥22, and the purchase leaves ¥101 of the ¥600.
  await publisher.post("/product-orders", { productId: "membership-yearly", paymentMethod: "wallet" });
  await page.evaluate("korvelRealApi.sync()");
  await goBack(page);
  await expect(page.getByLabel("费用预估")).toContainText(
    /10\.00% · 年度会员¥2\.00[\s\S]*¥22\.00[\s\S]*¥101\.00/,
  );
});

test("whoever is not verified meets the gate, and comes back to the types", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember({ identityStatus: "unverified" }));
  await openTypes(page);
  await press(page, "游戏试玩");
  await expect(page.getByText("悬赏主实名认证")).toBeVisible();
  await expectUsable(page, "gate");
  await goBack(page);
  await press(page, "游戏试玩");
  await press(page, "马上认证");
  await expect(page.getByLabel("身份证号码")).toBeVisible();
  // Going back from the identity page skips the gate and ends at the types, and one more step back
  // closes the publishing page.
  await goBack(page);
  await expect(heading(page)).toHaveText("选择发布类型");
  await goBack(page);
  await expect(page.locator("#publisherPage")).toBeHidden();
});

test("what a host writes into the hidden fields counts, and what it reads can be sent", async ({ begin }) => {
  const { page, publisher } = await begin(100_00);
  /** In one script: all of a group are written first, and each then fires. */
  const write = (...groups: object[]) =>
    page.evaluate(`for (const values of ${JSON.stringify(groups)}) for (const part of [(field, value) => { field.value = value; }, (field) => field.dispatchEvent(new Event("input", { bubbles: true }))])
      for (const [name, value] of Object.entries(values)) part(document.querySelector(\`#publisherForm [name=\${name}]\`), value);`);
  const regions = button(page, /^地区/);
  await openTypes(page);
  await press(page, "其他");
  // Values that amount to an empty form do not count as something typed, so leaving it must not
  // announce that anything was kept.
  await write({ bountyName: "", taskUrl: "", regionMode: "all", regions: "" });
  await goBack(page);
  await expect(page.getByText("填写内容已保留")).not.toBeAttached();
  await press(page, "其他");
  await fillBasics(page, "1");
  await write({ regions: "上海市" }, { regionMode: "all" }, { taskUrl: "https://example.com/start" });
  await expect(regions).toContainText("不限");
  // Switching to "all" has dropped 上海市, so asking for specified regions again finds none and is
  // refused.
  await write({ bountyName: "宿主项目", regionMode: "specified" });
  await press(page, "下一步：设置步骤");
  await expect(fault(page)).toHaveText("选择指定地区后必须填写允许地区");
  await write({ regions: "上海市、江苏省" });
  await page.evaluate("korvelRealApi.sync()");
  await expect(regions).toContainText("上海市、江苏省");
  await regions.click();
  // Takes 上海市 out again and leaves 江苏省. Writing the mode that is already set, a few lines below,
  // must not clear that choice.
  await press(page, "全市");
  await press(page, "我选好了");
  await expect(regions).toHaveText(/江苏省$/);
  await write({ regionMode: "specified" });
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");

  // What the page hands out as the form goes straight back in as a new task. The picture must
  // arrive as a stored file's address, with its step's text beside it.
  await page.evaluate("korvelPublisherCreateTask(korvelReadPublisherForm(), { submit: true })");
  const sent = { bountyName: "宿主项目", taskUrl: "https://example.com/start", regions: "江苏省" };
  const picture = { instruction: "上传完成页面", asset: expect.stringContaining("/files/pictures/") };
  expect(await tasksOf(publisher)).toMatchObject([{ ...sent, stepDetails: [picture] }]);
});

test("what the fields show is sent, however a host has filled them in, and no price is paid unseen", async ({
  begin,
}) => {
  const { page, publisher } = await begin(100_00);
  // Without `event` the value is set silently, as a script would do it, and no listener learns of
  // it. The form then has to read its fields when it is asked or sent.
  const fillIn = (name: string, value: string, event?: "change") =>
    named(page, name).evaluate(
      (field, [value, event]) => {
        (field as HTMLSelectElement).value = `${value}`;
        if (event) field.dispatchEvent(new Event(event, { bubbles: true }));
      },
      [value, event] as const,
    );
  await openTypes(page);
  await press(page, "其他");
  await fillBasics(page, "1");
  await fillIn("submitLimitMinutes", "4320", "change");
  await fillIn("reviewLimitMinutes", "1440");
  expect(await page.evaluate("korvelReadPublisherForm()")).toMatchObject({ reviewLimitMinutes: 1440 });
  await fillIn("title", "宿主标题");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  await cards(page).click();
  await page.getByLabel("步骤说明").evaluate((field: HTMLTextAreaElement) => {
    field.value = "上传首页";
  });
  await press(page, "保存步骤");

  // The price changes from ¥1 to ¥2 while the steps are shown, so the total on screen is out of
  // date. The first press only brings it up to ¥23 and takes no money; the second one pays it.
  await fillIn("unitReward", "2");
  await press(page, "提交上架审核");
  await isTold(page, "费用已更新，请核对后重新提交");
  await expect(page.getByText("合计 ¥23.00")).toBeVisible();
  expect(await balanceOf(publisher)).toBe(100_00);
  await press(page, "提交上架审核");
  await isTold(page, SUBMITTED);
  const shown = { title: "宿主标题", submitLimitMinutes: 4320, reviewLimitMinutes: 1440 };
  expect(await tasksOf(publisher)).toMatchObject([{ ...shown, steps: ["上传首页"] }]);
  expect(await balanceOf(publisher)).toBe(77_00);
});

test("a host posts by the same requests, and hears a refusal", async ({ begin }) => {
  const { page, publisher } = await begin(30_00);
  // An error thrown in the page rejects the `evaluate` call, which is how the refusals below can
  // be matched by their text.
  const post = (input: object) =>
    page.evaluate(
      `korvelPublisherCreateTask(${JSON.stringify({ ...filledForm, ...input })}, { submit: true, id: "T_1" })`,
    );
  await expect(post({ rulesAccepted: false })).rejects.toThrow("请先阅读并同意");
  await expect(post({ regionMode: "specified", regions: " " })).rejects.toThrow("必须填写允许地区");
  await expect(post({ category: "" })).rejects.toThrow("请选择悬赏类型");
  // 10.5 is above the minimum and is still refused with this message, so a fraction does not pass
  // as a number of places.
  await expect(post({ quantity: 10.5 })).rejects.toThrow("悬赏名额不能少于10个");
  await expect(post({ quantity: 100 })).rejects.toThrow("余额不足");
  const posted = { status: "platform_review", unitReward: 2, frozenAmount: 23, recommendEnabled: false };
  // The task is posted before the list is fetched, since the argument of `toMatchObject` is
  // evaluated last. The arrays must be equally long, which also shows that the refused attempts
  // left no task behind.
  expect([await post({ unitReward: 2, repeatMode: "unlimited", repeatMax: 7 })]).toMatchObject(
    (await tasksOf(publisher)).map(({ id }) => ({ id, ...posted })),
  );
  expect(await balanceOf(publisher)).toBe(7_00);
  // The page's own wallet and task list have followed the posting without a sync being asked for:
  // 30.00 − 23.00 is 7.00.
  expect(await page.evaluate("korvelRealApi.getWallet().account.bounty_balance_cents")).toBe(7_00);
  expect(await page.evaluate("korvelGetPublisherState().tasks.length")).toBe(1);
});
