/*
 * Takes a worker's task through the browser from sign-up to payment, with the rejections,
 * deadlines, lost replies and interruptions on the way. Most tests call the begin fixture, which
 * makes a worker, a publisher and a task of their own and opens that task. The page plays the
 * worker, while the publisher's part and whatever happens behind the worker's back go straight to
 * the server or the database. The app hears of such changes through a synchronisation, a return to
 * the page or its next request, so tests trigger one of these before they look.
 */
import { expect, type Page, type Route } from "@playwright/test";
import { eq } from "drizzle-orm";
import type { ServerApplication } from "../contract/applications";
import type { Id } from "../contract/common";
import type { OrderDispute } from "../contract/disputes";
import type { StepDetail } from "../contract/tasks";
import { maskAccount } from "../rules/masks";
import type { Database } from "../server/database/connection";
import { applications } from "../server/database/schema";
import { takeDown } from "../server/publisher/takedown";
import { phones } from "../server/starting-data/sample";
import { step } from "../server/starting-data/sample/steps";
import { displayTask } from "../server/starting-data/task";
import { endTask } from "../server/tasks/task-status";
import { jpegAddress } from "../server/testing/pictures";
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
import { beginRegistration, codeFor, newPhone, type Person, personAt, register } from "./helpers/people";
import { choose, choosePicture, heicPhoto } from "./helpers/pictures";
import { expectUncovered } from "./helpers/usable";

interface Begun {
  worker: Person;
  publisher: Person;
  task: Awaited<ReturnType<typeof displayTask>>;
  /** The app of the worker, with the task open */
  page: Page;
}

type Terms = Partial<Parameters<typeof displayTask>[1]>;

/**
 * The fixture hands out a function instead of a finished task, so that each test can choose its
 * steps and terms.
 */
const test = journey.extend<{ begin: (steps?: StepDetail[], terms?: Terms) => Promise<Begun> }>({
  begin: async ({ db, newMember, openApp }, use) => {
    await use(async (steps, terms) => {
      const [worker, publisher] = await Promise.all([newMember(), newMember()]);
      // The random number in the title lets the search in the hall find this task among those of
      // other tests.
      const title = `旅程${newPhone()}`;
      // Once its only slot is taken, the hall does not show it to other journeys.
      const values = { publisherId: publisher.session.user.id, title, totalSlots: 1, steps, ...terms };
      const task = await db.transaction((tx) => displayTask(tx, values));
      const page = await openApp(worker);
      await openTask(page, title);
      return { worker, publisher, task, page };
    });
  },
});

test("a newcomer registers, does a task with two pictures and is paid", async ({ page, baseURL }) => {
  const phone = newPhone();
  await register(page, phone);
  await openTask(page, "下载注册新用户");
  await press(page, "开始任务");
  // Where the link of its first step leads
  await expect(page.getByText("example.com", { exact: true })).toBeVisible();
  await takeTask(page);
  await choosePicture(page, 3);
  await choosePicture(page, 5);
  await page.getByLabel("第6步需要填写的信息").fill("83026417");
  await handIn(page);

  // The template string only turns the optional type of baseURL into a plain string.
  const { id } = await ownApplication(await personAt(`${baseURL}`, phone));
  await review(await personAt(`${baseURL}`, phones.publisher), id, { decision: "approve" });
  await expectIncome(page, "1.62", "下载注册新用户");
});

test("a proof that nobody reviews in time is paid", async ({ db, begin }) => {
  const { page, worker, task } = await begin();
  await takeTask(page);
  await choosePicture(page, 1);
  await handIn(page);
  // The proof is already in, so the deadline that passes here is the one for the review, not the
  // one for handing in.
  await letDeadlinePass(db, worker);
  await expectIncome(page, "1.80", task.title);
});

test("a rejected proof is corrected with what was kept of it, and paid", async ({ begin }) => {
  const steps = [screenshot("上传首页截图"), screenshot("上传订单截图"), info("填写订单号")];
  const { page, worker, publisher, task } = await begin(steps);
  await takeTask(page);
  await choosePicture(page, 1);
  await choosePicture(page, 2);
  const orderNo = page.getByLabel("第3步需要填写的信息");
  await orderNo.fill("1001");
  // One press is enough, although two of the answers to the uploads are lost.
  for (const part of ["content", "confirm"]) await loseReply(page, `**/files/*/${part}`);
  await handIn(page);
  const { id } = await ownApplication(worker);
  const rejection = { decision: "reject", reason: "订单号与截图不符", evidence: [jpegAddress] };
  await review(publisher, id, rejection);

  await openRejected(page);
  await press(page, "修改并提交 复审（1/2）");
  await expect(page.getByText("驳回原因：「订单号与截图不符」")).toBeVisible();
  await expect(page.getByText(/^请在 \d\d\/\d\d \d\d:\d\d 前修改并重新提交/)).toBeVisible();
  await press(page, "放大查看驳回凭证1");
  await expect(page.getByRole("dialog", { name: "驳回凭证" }).getByRole("img")).toBeVisible();
  await press(page, "关闭图片查看");

  await expect(orderNo).toHaveValue("1001");
  await orderNo.fill("1002");
  await press(page, "复审（1/2） · 提交任务");
  await press(page, "提交复审（1/2）");
  await expect(page.getByText(SUBMITTED)).toBeVisible();
  // The first submission is revision 1 and the correction is revision 2. The approval names the
  // one it means.
  const approval = { decision: "approve", expectedRevision: 2 };
  const { application }: { application: ServerApplication } = await review(publisher, id, approval);
  expect(application.payload?.stepValues).toMatchObject([{ value: "1002" }]);
  // No picture was chosen for the correction, so both must have been kept from the rejected proof.
  expect(application.proofFiles).toHaveLength(2);
  await expectIncome(page, "1.80", task.title);
});

test("the third rejection is appealed, and the publisher sees the dispute", async ({ begin }) => {
  const { page, worker, publisher, task } = await begin([info("填写订单号")]);
  const id = await signUp(worker, task);
  // Each submission names the revision it builds on and raises it by one, so the review names one
  // more: 0 then 1, 1 then 2, 2 then 3. The third rejection is the one that opens the appeal.
  for (const expectedRevision of [0, 1, 2]) {
    const stepValues = [{ stepNumber: 1, value: "1001" }];
    const proof = { proofs: [], note: "", stepValues, expectedRevision };
    await worker.post(`/applications/${id}/submissions`, proof);
    const rejection = { decision: "reject", reason: "没有这个订单", evidence: [] };
    await review(publisher, id, { ...rejection, expectedRevision: expectedRevision + 1 });
  }

  await openRejected(page);
  await press(page, "发起申诉");
  await page.getByRole("radio", { name: "审核结果有误" }).check();
  await page.getByLabel("申诉说明").fill("订单号来自订单详情，截图里也能看到");
  await choose(button(page, /^上传截图/));
  await expect(page.getByRole("img", { name: "申诉证据截图1" })).toBeVisible();
  await press(page, "提交申诉");
  await expect(page.getByRole("button", { name: "申诉已提交" })).toBeDisabled();

  const { items }: { items: OrderDispute[] } = await publisher.get("/order-disputes?direction=involved");
  expect(items).toMatchObject([{ taskId: task.id, status: "awaiting_defense" }]);
  // The chosen reason and the typed explanation arrive as one text, joined by a full-width colon.
  expect(items[0]?.reason).toBe("审核结果有误：订单号来自订单详情，截图里也能看到");
  const { dispute } = await publisher.get(`/order-disputes/${items[0]?.id}`);
  // Fetching the file shows that the address in the dispute leads to a stored picture. The request
  // carries the cookies of the worker's page.
  const evidence = await page.request.get(dispute.evidence[0]);
  expect(evidence.headers()["content-type"]).toBe("image/jpeg");
});

test("the gate names a wrong captcha and does not take a used code", async ({ page, browser }) => {
  const phone = newPhone();
  // A page taken from the browser has a context of its own, so this registration does not sign in
  // the page under test.
  await register(await browser.newPage(), phone);
  const usedCode = await codeFor(`短信验证码 ${maskAccount(phone)}`);

  await beginRegistration(page, phone);
  const status = page.locator("#kvlAuthStatus");
  await page.getByLabel("图形验证码", { exact: true }).fill("----");
  await press(page, "获取验证码");
  await expect(status).toHaveText("图形验证码不正确，请重新输入");
  await page.getByLabel("图形验证码", { exact: true }).fill("----");
  // This code has already served for the first registration, and this page has got none of its
  // own, since the captcha was wrong. It must be turned away even though the phone matches.
  await page.getByLabel("短信验证码").fill(usedCode);
  await page.getByLabel("我已阅读并同意").check();
  await press(page, "注册并登录");
  await expect(status).toHaveText("请先获取并输入短信验证码");
});

test("a proof without its picture, with a broken one or after the deadline is refused", async ({
  db,
  begin,
}) => {
  const { page, worker } = await begin();
  await takeTask(page);
  await press(page, /^提交任务/);
  await expect(page.getByText("第1步需要上传完成截图，请上传后再提交")).toBeVisible();
  await choose(button(page, "上传第1步验证图"), heicPhoto);
  await expect(page.getByText("图片无法读取，请截屏后上传截图")).toBeVisible();

  await choosePicture(page, 1);
  await isTold(page, "图片已压缩，提交时将写入后端");
  // The picture is ready and the page still believes that it is in time, so it is the server that
  // refuses.
  await letDeadlinePass(db, worker);
  await press(page, /^提交任务/);
  await press(page, "确认提交");
  await isTold(page, "提交时限已过，报名已取消，名额已退回");
  expect(await ownApplication(worker)).toMatchObject({ status: "expired", submittedAt: null });

  // The app may learn of it first, while its question is open.
  await press(page, /^重新报名/);
  await expect(page.getByText(/^报名成功/)).toBeVisible();
  await choosePicture(page, 1);
  await press(page, /^提交任务/);
  await letDeadlinePass(db, worker);
  // The synchronisation brings the expiry while the question is still open. Confirming it
  // afterwards must give the same explanation as when the server refuses.
  await page.evaluate("korvelRealApi.sync()");
  await expect(page.locator(".detail-apply")).toContainText("重新报名");
  await press(page, "确认提交");
  await isTold(page, "提交时限已过，报名已取消，名额已退回");
  await expect(page.locator("#detailRejection")).toHaveText("提交时限已过，报名已取消，名额已退回");
});

test("a daily task opens again at midnight for the worker who looks at it", async ({ db, begin }) => {
  // Two slots replace the single one of the fixture, which this worker's first round uses up.
  const daily = { repeatMode: "daily", repeatMax: 2, totalSlots: 2 } as const;
  const { page, worker, publisher, task } = await begin(undefined, daily);
  const id = await submit(db, worker, task);
  await review(publisher, id, { decision: "approve" });
  await page.evaluate("korvelRealApi.sync()");
  await expect(page.locator(".detail-apply")).toContainText("今日已完成");
  // Instead of waiting for midnight, the sign-up is moved back by 24 hours (86,400,000 ms), so
  // that it counts for the day before.
  const yesterday = new Date(Date.now() - 86_400_000);
  await db
    .update(applications)
    .set({ createdAt: yesterday })
    .where(eq(applications.id, id as Id<"application">));
  // Who comes back to the page reads the news, which are read each half minute anyway.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.locator(".detail-apply")).toContainText("立即报名");
});

test("a proof can be stopped and corrected while its pictures are on their way", async ({ begin }) => {
  const { page, worker, publisher } = await begin([screenshot("上传首页截图"), info("填写订单号")]);
  await takeTask(page);
  await choosePicture(page, 1);
  const orderNo = page.getByLabel("第2步需要填写的信息");
  await orderNo.fill("1001");

  // An old phone takes seconds to make another picture smaller.
  await page.evaluate(() => {
    // The original decode is kept and called once the shrink event arrives. Until then the page
    // stays in the state of compressing, for as long as the test needs.
    const { decode } = HTMLImageElement.prototype;
    HTMLImageElement.prototype.decode = async function () {
      await new Promise((resolve) => addEventListener("shrink", resolve, { once: true }));
      return decode.call(this);
    };
  });
  await choose(button(page, "上传第1步验证图"));
  await press(page, /^提交任务/);
  await expect(page.getByText("第1步的图片正在压缩，请稍候再提交")).toBeVisible();
  await page.evaluate(() => dispatchEvent(new Event("shrink")));
  await expect(button(page, "上传第1步验证图")).toContainText("验证图已上传");

  const held: Route[] = [];
  // The handler returns without answering, so the upload hangs until the test continues it. The
  // route stays for the rest of the test and would hold any further upload too.
  await page.route("**/files/*/content", (route) => void held.push(route));
  await press(page, /^提交任务/);
  // Turns off the question for later submissions, which is why the next press starts sending at
  // once and handIn cannot be used below.
  await page.getByLabel("不再提醒").check();
  await press(page, "确认提交");
  await expect(page.locator("#submitConfirm").getByRole("progressbar")).toBeVisible();
  await press(page, "取消");
  await orderNo.fill("1002");

  // Without the question, back stops it.
  await press(page, /^提交任务/);
  await expect(page.locator("#detailSteps .sending")).toBeVisible();
  await expect(orderNo).toBeDisabled();
  await goBack(page);
  await expect(page.getByText(/^已取消提交/)).toBeVisible();
  // Two submissions were started and stopped, but they share one upload.
  await expect.poll(() => held.length).toBe(1);
  // The upload may finish although the submission was cancelled. The wait stands first, so that
  // the confirmation is not missed.
  await Promise.all([page.waitForResponse("**/files/*/confirm"), held[0]?.continue()]);

  await press(page, /^进入我的报名/);
  await press(page, "继续任务");
  await orderNo.fill("1003");
  // This can succeed only without uploading the picture again, because a new upload would be held
  // by the route.
  await press(page, /^提交任务/);
  await expect(page.getByText(SUBMITTED)).toBeVisible();
  const { id } = await ownApplication(worker);
  const { submission } = await worker.get(`/applications/${id}`);
  expect(submission).toMatchObject({ stepValues: [{ value: "1003" }], proofs: { length: 1 } });

  // Rejected, the same proof does not go out again by one tap where the button changes under the finger.
  await review(publisher, id, { decision: "reject", reason: "没有这个订单", evidence: [] });
  await page.evaluate("korvelRealApi.sync()");
  await press(page, /^查看原因并修改/);
  // The question comes back after a rejection, in spite of the box ticked before. Once it is
  // cancelled, the next press sends without it.
  await press(page, /提交任务$/);
  await page.locator("#submitConfirm").getByRole("button", { name: "取消" }).click();
  await orderNo.fill("1004");
  await press(page, /提交任务$/);
  await expect.poll(async () => (await ownApplication(worker)).revision).toBe(2);
});

test("a refused proof goes out again as it was uploaded, unless that is what was refused", async ({
  begin,
}) => {
  const { page } = await begin();
  await takeTask(page);
  await choosePicture(page, 1);
  let uploads = 0;
  page.on("request", (request) => {
    // Counts the requests for upload credentials, one for each picture sent.
    if (request.url().endsWith("/sts-credentials")) uploads++;
  });
  // The first refusal has nothing to do with the picture, so the second attempt reuses the upload
  // and the count stays at 1. The second refusal names the picture, so handIn uploads it anew and
  // the count becomes 2.
  for (const message of ["当前记录不能提交", "验证图无效或已被使用，请重新上传"]) {
    const json = { error: { code: "STATE_CONFLICT", message } };
    await page.route("**/submissions", (route) => route.fulfill({ status: 409, json }), { times: 1 });
    await press(page, /^提交任务/);
    await press(page, "确认提交");
    await isTold(page, message);
    expect(uploads).toBe(1);
  }
  await handIn(page);
  expect(uploads).toBe(2);
});

test("who signs up stays with his task, also when he had asked for another", async ({ begin }) => {
  const { page, worker, task } = await begin();
  // Both lists are fetched before the route is set: one holds this task alone, the other holds
  // what the hall really offers.
  const [listed, { items }] = [await worker.get(`/tasks/${task.id}`), await worker.get("/tasks")];
  const held: Route[] = [];
  // The first page of the hall shows only this task and promises more, so asking for another has
  // to load the next page, which is held back.
  await page.route("**/api/v1/tasks?*", (route) =>
    route.request().url().includes("before=")
      ? void held.push(route)
      : route.fulfill({ json: { items: [listed.task], nextBefore: "next" } }),
  );
  await page.evaluate("korvelRealApi.sync()");
  await press(page, "换一个");
  await expect.poll(() => held.length).toBe(1);
  await takeTask(page);
  for (const route of held) await route.fulfill({ json: { items, nextBefore: null } });
  // The late reply must have been dealt with before the title is compared. Otherwise the check
  // could pass while the switch is still to come.
  await expect(page.locator("#switchTask")).not.toHaveClass(/busy/);
  await expect(page.locator("#detailTitle")).toHaveText(task.title);
});

test("what has to be read before a sign-up is gone once that is on its way", async ({ begin }) => {
  const { page, task } = await begin();
  const prompt = { taskAuditStatus: "approved", items: ["请先核对商品"] };
  // The prompts are keyed by the title of the task and written as JSON, so that they can stand
  // inside the evaluated expression.
  const prompts = JSON.stringify({ [task.title]: prompt });
  await page.evaluate(`setTaskAuditSpecialPrompts(${prompts}, "customer-service")`);
  const held: Route[] = [];
  await page.route("**/applications", (route) => void held.push(route));
  await press(page, /^立即报名/);
  await press(page, "确认报名");
  await expect.poll(() => held.length).toBe(1);
  // The request is still held here, so the prompt has to vanish on the press and not on the reply.
  await expect(page.locator("#signupPrompt")).toBeHidden();
  await expect(page.locator(".detail-apply")).toHaveClass(/busy/);
  await held[0]?.continue();
  await expect(button(page, "提交任务")).toBeVisible();
});

test("a task that has ended meanwhile takes nobody", async ({ db, begin }) => {
  const { page, worker, task } = await begin();
  // The page was opened before this and still offers the task, so the press meets a task that is
  // already over.
  await db.transaction((tx) => endTask(tx, task, task.publisherId));
  await press(page, /^立即报名/);
  await expect(page.getByText("任务未展示或已暂停")).toBeVisible();
  expect(await ownApplication(worker)).toBeUndefined();
});

test("a sign-up whose reply is lost, pressed again, is one sign-up", async ({ begin }) => {
  const { page, worker } = await begin();
  // The connection breaks after the server has carried out the request.
  await page.route("**/api/v1/**", async (route) => {
    // Only a POST is carried out before its reply is lost. Readings are cut off too, so the app
    // cannot find out by itself that the sign-up went through.
    if (route.request().method() === "POST") await route.fetch();
    await route.abort();
  });
  await press(page, /^立即报名/);
  await expect(page.getByText(/^无法连接后端/)).toBeVisible();
  await page.unroute("**/api/v1/**");
  await takeTask(page);
  expect((await worker.get("/applications/mine")).items).toHaveLength(1);
});

test("what happened meanwhile shows after an hour in the pocket, and when the network is back", async ({
  db,
  begin,
}) => {
  const { page, worker, publisher, task } = await begin([info("填写订单号")]);
  const id = await signUp(worker, task);
  const hide = (isHidden: boolean) =>
    page.evaluate((hidden) => {
      // Covers the browser's own value with a fixed one. It has to be configurable, or the second
      // call could not replace it.
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    }, isHidden);
  await hide(true);
  const charges = { code: "R01", reason: "描述与实际不符", penalty: "下架整改", canRectify: true };
  await db.transaction((tx) => takeDown(tx, task, charges, task.publisherId));
  // Moves the clock on by one hour (3,600,000 ms) without firing the timers in between, like a
  // phone that slept.
  await page.clock.setSystemTime(Date.now() + 3_600_000);
  await hide(false);
  await expect(page.getByRole("button", { name: /^提交任务/ })).toBeVisible();
  await expect(page.getByText("该任务已被平台下架。你的报名仍然有效")).toBeVisible();

  // Only the browser goes offline. The worker's and the publisher's requests below do not pass
  // through it, so the page misses both the submission and the rejection.
  await page.context().setOffline(true);
  const stepValues = [{ stepNumber: 1, value: "1001" }];
  await worker.post(`/applications/${id}/submissions`, {
    proofs: [],
    note: "",
    stepValues,
    expectedRevision: 0,
  });
  await review(publisher, id, { decision: "reject", reason: "没有这个订单", evidence: [] });
  await page.context().setOffline(false);
  await expect(page.getByText("驳回原因：「没有这个订单」")).toBeVisible();
});

test("a synchronisation takes away nothing that is typed or chosen", async ({ begin }) => {
  const { page, worker } = await begin([screenshot("上传首页截图"), info("填写订单号")]);
  await takeTask(page);
  await choosePicture(page, 1);
  const field = page.getByLabel("第2步需要填写的信息");
  await field.pressSequentially("10");
  await page.evaluate("korvelRealApi.sync()");
  // Types into whatever has the focus. The result is 1001 only if the synchronisation kept the
  // field, its focus and the place of the cursor.
  await page.keyboard.type("01");
  await expect(field).toHaveValue("1001");
  // Chinese is typed as letters first, and a word is chosen for them.
  const inputMethod = await page.context().newCDPSession(page);
  // Leaves a composition open, which ordinary typing cannot do. The selection at 8 puts the cursor
  // behind the eight letters, and the synchronisation then falls into the unfinished word.
  await inputMethod.send("Input.imeSetComposition", { text: "chaoyang", selectionStart: 8, selectionEnd: 8 });
  await page.evaluate("korvelRealApi.sync()");
  await inputMethod.send("Input.insertText", { text: "朝阳区" });
  // Gives the page one turn of its event loop after the word is committed, before the next key.
  await page.evaluate("new Promise((resolve) => setTimeout(resolve))");
  await page.keyboard.type("8");
  await expect(page.getByRole("button", { name: "上传第1步验证图" })).toContainText("验证图已上传");
  await handIn(page);
  const { submission } = await worker.get(`/applications/${(await ownApplication(worker)).id}`);
  expect(submission.stepValues).toMatchObject([{ value: "1001朝阳区8" }]);
});

const SUBMITTED = "提交成功，手机号已脱敏并进入审核";

/**
 * These constants stand below the tests that use them. That works because the test bodies run only
 * after the whole module has been loaded.
 */
const screenshot = step("screenshot");
const info = step("info");

async function openTask(page: Page, title: string) {
  await openTab(page, "任务大厅");
  await page.getByLabel("搜索任务").fill(title);
  await page.locator("#hallTasks").getByRole("button", { name: title }).click();
}

async function takeTask(page: Page) {
  await press(page, /^立即报名/);
  // Its name is without the time that runs down.
  await expect(button(page, "提交任务")).toContainText("（倒计时:");
}

/**
 * Expects the question before sending, so it fails once the user has asked not to be reminded.
 */
async function handIn(page: Page) {
  await press(page, /^提交任务/);
  await press(page, "确认提交");
  await expect(page.getByText(SUBMITTED)).toBeVisible();
  await expectUncovered(page, "the word of success");
}

async function openRejected(page: Page) {
  await goBack(page);
  await press(page, /^进入我的报名/);
  // The number is part of the name, so exactly one rejected sign-up must be listed.
  await press(page, "未通过 1");
}

async function ownApplication(worker: Person): Promise<ServerApplication> {
  // The first entry of the list, which is enough for a worker with a single sign-up. With none it
  // is undefined, in spite of the declared type.
  return (await worker.get("/applications/mine")).items[0];
}

/** Nobody waits an hour: the deadline now running has just passed. */
async function letDeadlinePass(db: Database, worker: Person) {
  const now = new Date();
  const own = eq(applications.id, (await ownApplication(worker)).id);
  // Sets both deadlines, so the same helper serves before a proof is handed in and while it waits
  // for review.
  await db.update(applications).set({ dueAt: now, submitDeadline: now }).where(own);
}

/** Reads the balance where a worker does: on the Mine tab, and with its reason in the wallet. */
async function expectIncome(page: Page, yuan: string, taskTitle: string) {
  // Goes back until there is nothing left to go back from, because the tabs are reached from the
  // bottom of the stack.
  while (await goBack(page));
  await openTab(page, "我的");
  const balance = page.getByRole("button", { name: "收益余额" });
  await expect(balance).toContainText(`¥${yuan}`);
  await balance.click();
  const walletPage = page.getByRole("region", { name: "收益钱包" });
  await expect(walletPage).toContainText(`可提现余额（元） ¥${yuan}`);
  await expect(walletPage).toContainText(taskTitle);
}
