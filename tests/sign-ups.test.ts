/*
 * Follows a member's sign-up from the first proof to rejection, correction, appeal, rating or
 * cancellation, with reloads and lost replies in between. The signedUp fixture prepares a worker,
 * a publisher, a task and the worker's open page. Tests work in that page, while send and reject
 * act past it, as another device and the publisher would. Drafts live in the browser's IndexedDB,
 * so tests wait until they are written before they reload.
 */
import { expect, type Page } from "@playwright/test";
import { eq } from "drizzle-orm";
import type { StepDetail } from "../contract/tasks";
import { APPEAL_TIME_OVER } from "../rules/applications";
import { APPEAL_HOURS } from "../rules/deadlines";
import { applications } from "../server/database/schema";
import { step } from "../server/starting-data/sample/steps";
import { displayTask } from "../server/starting-data/task";
import { button, goBack, isTold, test as journey, openTab, press, review, signUp } from "./helpers/journey";
import { newPhone, type Person } from "./helpers/people";
import { choose, choosePicture } from "./helpers/pictures";
import { expectSecondTapCaught, expectUsable } from "./helpers/usable";

interface SignedUp {
  id: string;
  worker: Person;
  publisher: Person;
  page: Page;
  /**
   * Takes the revision to be judged, while send takes the one it builds on. A first proof is
   * therefore send(0) and its rejection reject(1), followed by send(1) and reject(2).
   */
  reject: (expectedRevision: number) => Promise<unknown>;
  /** The order number is handed in from another device. */
  send: (expectedRevision: number) => Promise<unknown>;
}

const orderNo = step("info")("填写订单号");

/**
 * Hands out a function instead of a finished sign-up, so that a test can choose the steps of its
 * task. Nothing is made until it is called.
 */
const test = journey.extend<{ signedUp: (steps?: StepDetail[]) => Promise<SignedUp> }>({
  signedUp: async ({ db, newMember, openApp }, use) => {
    await use(async (steps = [orderNo]) => {
      const [worker, publisher] = await Promise.all([newMember(), newMember()]);
      const values = {
        publisherId: publisher.session.user.id,
        title: `报名${newPhone()}`,
        totalSlots: 1,
        steps,
      };
      const id = await signUp(worker, await db.transaction((tx) => displayTask(tx, values)));
      // Answers step 1 alone and brings no pictures, so send fits the default single step and not
      // a task with screenshots.
      const proof = { proofs: [], note: "", stepValues: [{ stepNumber: 1, value: "1001" }] };
      const rejection = { decision: "reject", reason: "没有这个订单", evidence: [] };
      return {
        id,
        worker,
        publisher,
        page: await openApp(worker),
        reject: (expectedRevision) => review(publisher, id, { ...rejection, expectedRevision }),
        send: (expectedRevision) =>
          worker.post(`/applications/${id}/submissions`, { ...proof, expectedRevision }),
      };
    });
  },
});

test("a proof survives a reload while it is prepared, is seen once sent, and a correction starts from it", async ({
  signedUp,
}) => {
  const screenshot = step("screenshot")("上传截图");
  const { id, page, worker, reject } = await signedUp([
    orderNo,
    screenshot,
    screenshot,
    step("phone")("手机号"),
  ]);
  const [text, phone] = [page.getByLabel("第1步需要填写的信息"), page.getByLabel("第4步需要填写的手机号")];
  const sentPictures = async () => (await worker.get(`/applications/${id}`)).submission.proofs;
  await openWaiting(page, "继续任务");
  await text.fill("1001");
  await phone.fill("13812345678");
  await choosePicture(page, 2);
  // The text, the phone number and the picture of step 2 make three. They are written in the
  // background, and a reload before that would lose them.
  await expect.poll(() => draftsOnDevice(page)).toBe(3);

  await page.reload();
  await expect(text).toHaveValue("1001");
  await expect(button(page, "上传第2步验证图")).toContainText("验证图已上传");
  await choosePicture(page, 3);
  await handIn(page);
  // Once handed in, the drafts must leave the device, so what the next reload shows comes from the
  // server.
  await expect.poll(() => draftsOnDevice(page)).toBe(0);

  await page.reload();
  await expect(text).toHaveValue("1001");
  // Only the masked number comes back. That is why the correction below has to ask for the full
  // one again, while the text is simply filled in.
  await expect(phone).toHaveValue("138****5678");
  await press(page, "上传第3步验证图");
  await expect(page.getByRole("img", { name: "第3步验证图" })).toBeVisible();
  await goBack(page);
  const [kept, replaced] = await sentPictures();

  await reject(1);
  await page.reload();
  await expectSecondTapCaught(button(page, /^查看原因并修改/));
  await expect(page.getByText("上次提交 138****5678，请重新输入完整手机号")).toBeVisible();
  await phone.fill("13812345678");
  await choose(button(page, "上传第3步验证图"));
  // Two, for the number and the new picture of step 3. The text and the picture of step 2 are
  // unchanged and need no draft.
  await expect.poll(() => draftsOnDevice(page)).toBe(2);
  await page.reload();
  await expect(text).toHaveValue("1001");
  await handIn(page);
  const [first, second] = await sentPictures();
  // The untouched picture keeps its file, and only the one chosen anew gets another.
  expect([first.fileId === kept.fileId, second.fileId === replaced.fileId]).toEqual([true, false]);
});

test("the time to appeal runs on card and page, beside what was sent, and its end is told", async ({
  db,
  signedUp,
}) => {
  const { page, worker, send, reject } = await signedUp();
  // Three rounds: send(0) and reject(1), send(1) and reject(2), send(2) and reject(3). After the
  // third the sign-up is locked and the page offers the appeal.
  for (const revision of [0, 1, 2]) {
    await send(revision);
    await reject(revision + 1);
  }
  // Opening a tab reads the news.
  await openTab(page, "首页");
  await expect
    .poll(() => page.evaluate("korvelCriticalStateSync.getApplications()[0]"))
    .toMatchObject({
      locked: true,
      status: "rejected",
      backendStatus: "member_rejected",
      remainingSeconds: expect.any(Number),
    });
  await openWaiting(page);
  // The clock has just started, so it reads one hour less than the limit and 59 minutes. This
  // holds for the first minute after the last rejection.
  const timeLeft = new RegExp(`^申诉剩余 ${APPEAL_HOURS - 1}时59分`);
  await expect(page.locator("[data-application-card]").getByText(timeLeft)).toBeVisible();
  await press(page, "发起申诉");
  const appeal = page.getByRole("region", { name: "任务申诉" });
  await expect(appeal.getByText("1001", { exact: true })).toBeVisible();
  const shown = await appeal.getByText(timeLeft).innerText();
  // The text has to change while the pattern still matches, so the seconds are seen to run.
  await expect(appeal.getByText(timeLeft)).not.toHaveText(shown);
  await expectUsable(page, "appeal");

  await appeal.getByLabel("审核结果有误").check();
  await appeal.getByLabel("申诉说明").fill("订单号就在截图的第一行");
  await choose(button(page, /^上传截图/));
  await expect(appeal.getByAltText("申诉证据截图1")).toBeVisible();
  // The phone drops the page while it still makes the second one smaller.
  await page.evaluate("HTMLImageElement.prototype.decode = () => new Promise(() => {})");
  await choose(button(page, /^上传截图/));
  await expect(appeal.getByRole("progressbar")).toBeVisible();
  await page.reload();
  await openWaiting(page, "发起申诉");
  await expect(appeal.getByLabel("申诉说明")).toHaveValue("订单号就在截图的第一行");
  await expect(appeal.getByLabel("审核结果有误")).toBeChecked();
  // The second picture was never made smaller, yet it is back as well, so it must be kept from the
  // moment it is chosen. The reload has also undone the replaced decode.
  await expect(appeal.getByRole("img")).toHaveCount(2);

  await db
    .update(applications)
    .set({ dueAt: new Date() })
    .where(eq(applications.memberId, worker.session.user.id));
  await page.evaluate("korvelRealApi.sync()");
  await expect(appeal.getByText(APPEAL_TIME_OVER)).toBeVisible();
  await expect(button(page, "提交申诉")).toBeDisabled();
});

test("an unchanged correction after a lost reply is accepted", async ({ signedUp }) => {
  const { page, reject } = await signedUp();
  await openWaiting(page, "继续任务");
  await page.getByLabel("第1步需要填写的信息").fill("1001");
  // Writes reach the server but their replies do not come back, and reads are cut off altogether.
  // The page thus has no way to learn that its proof was accepted.
  await page.route("**/api/v1/**", async (route) => {
    if (route.request().method() === "POST") await route.fetch();
    await route.abort();
  });
  await press(page, /^提交任务/);
  await press(page, "确认提交");
  await expect(page.getByText(/^无法连接后端/)).toBeVisible();
  await goBack(page);
  // Works only because the proof whose reply was lost has been stored as revision 1.
  await reject(1);
  await page.unroute("**/api/v1/**");
  await page.evaluate("korvelRealApi.sync()");
  await press(page, /^查看原因并修改/);
  await handIn(page);
});

test("writes whose replies are lost are told as done, and rated work is not offered again", async ({
  signedUp,
}) => {
  const { id, page, publisher } = await signedUp();
  // Matches the plain address and one word below an id, such as submissions. A single sign-up or
  // an address with a query does not match, so those reads still get their real answers.
  await page.route(/\/applications(\/[\w-]+\/\w+)?$/, async (route) => {
    await route.fetch();
    // The server has done the work by now, but the page is told 502 and has to find out for itself
    // that the write went through.
    await route.fulfill({ status: 502, body: "Bad Gateway" });
  });
  await openWaiting(page, "继续任务");
  await page.getByLabel("第1步需要填写的信息").fill("1001");
  await handIn(page);
  await goBack(page);
  await review(publisher, id, { decision: "approve" });
  await press(page, "审核中 1");
  await press(page, "已完成 1");
  await press(page, "评价");
  await press(page, "审核快");
  await press(page, "提交评价");
  await isTold(page, "评价已提交到真实后端");

  await page.reload();
  await openWaiting(page, "已完成 1");
  await expect(button(page, "已评价 · 5星")).toBeDisabled();
});

test("a list of sign-ups that cannot be read says so, and is read at another try", async ({ signedUp }) => {
  const { page } = await signedUp();
  await page.route("**/applications/mine*", (route) => route.abort());
  await page.reload();
  await openWaiting(page);
  // An empty list here would look like no sign-ups at all, so the failed read needs a button of
  // its own.
  await expect(button(page, "重新加载")).toBeVisible();
  await page.unroute("**/applications/mine*");
  await press(page, "重新加载");
  await press(page, "取消报名");
  await press(page, "确认取消");
  await expect(page.getByText("暂无相关任务")).toBeVisible();
  await press(page, "浏览记录");
  await press(page, "取消报名记录");
  await expect(page.getByText("用户主动取消")).toBeVisible();
});

test("a notice leads to its own of many rejected sign-ups, also where the browser does not hold the place", async ({
  signedUp,
}) => {
  const { id, page, send, reject } = await signedUp();
  await send(0);
  await reject(1);
  await page.route("**/applications/mine*", async (route) => {
    const response = await route.fetch();
    const reply = await response.json();
    // Copies the one real sign-up 100 times under the ids 0 to 99. With 60 copies before it and 40
    // after, it is the 61st of 101 and well out of sight when the list opens.
    const others = reply.items.flatMap((item: object) =>
      Array.from({ length: 100 }, (_, at) => ({ ...item, id: `${at}` })),
    );
    const items = [...others.slice(0, 60), ...reply.items, ...others.slice(60)];
    await route.fulfill({ json: { ...reply, items } });
  });
  await page.reload();
  // Turns off the browser's scroll anchoring, so the page has to keep the card in view by itself
  // while the content around it grows.
  await page.addStyleTag({ content: "* { overflow-anchor: none !important }" });
  await openTab(page, "我的");
  await press(page, /^消息中心/);
  await press(page, /^消息通知/);
  await page.getByText("查看报名").click();
  await expect(page.locator(`[data-application-card="${id}"]`)).toBeInViewport();
});

/** By 待处理, which leads to the list that holds what waits. */
async function openWaiting(page: Page, then?: string) {
  await page.locator("#homePendingOrders").click();
  await press(page, /^我的接单/);
  if (then) await press(page, then);
}

/**
 * Returns only when the success message is seen, so a caller may reload or reject right
 * afterwards.
 */
async function handIn(page: Page) {
  await press(page, /提交任务/);
  await page.locator("#submitConfirmOk").click();
  await expect(page.getByText("提交成功，手机号已脱敏并进入审核")).toBeVisible();
}

/**
 * Counts the stored proof drafts from inside the page, since the database belongs to its origin.
 * Keys without `proof:` are left out. Each call reads anew, which lets a test poll until the
 * number is right.
 */
function draftsOnDevice(page: Page) {
  return page.evaluate(
    () =>
      new Promise((resolve) => {
        const opening = indexedDB.open("korvel-drafts-v1");
        opening.onsuccess = () => {
          const keys = opening.result.transaction("drafts").objectStore("drafts").getAllKeys();
          keys.onsuccess = () => resolve(keys.result.filter((key) => String(key).includes("proof:")).length);
        };
      }),
  );
}
