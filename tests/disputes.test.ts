/*
 * Follows a rejected order through its dispute, with publisher and worker each in an app of their
 * own, against a server whose database the tests can reach. openDispute sets up the case, the two
 * sides argue or give in on screen, and the platform's decision is sent as a request by the
 * administrator. The tests also upset the traffic on purpose, with a lost reply, a late one and a
 * refused query, to check that words, pictures and turns are neither lost nor spent twice.
 */
import { expect, type Page } from "@playwright/test";
import { eq } from "drizzle-orm";
import type { Id } from "../contract/common";
import { cases } from "../server/database/schema";
import { phones } from "../server/starting-data/sample";
import {
  goBack as back,
  button,
  isTold,
  loseReply,
  openDispute,
  openTab,
  press,
  review,
  test,
} from "./helpers/journey";
import { field } from "./helpers/money-steps";
import { personAt } from "./helpers/people";
import { choose } from "./helpers/pictures";
import { expectUsable, walkThrough } from "./helpers/usable";

/**
 * Needs the case open and a turn left. It waits for the statement to be listed with its picture
 * and then for the chosen screenshot to leave the form, so a following call starts from an empty
 * one.
 */
async function argue(page: Page, statement: string) {
  await field(page, "文字说明").fill(statement);
  await choose(button(page, /^上传截图证据/));
  await press(page, "提交文字和截图");
  await expect(page.getByRole("listitem").filter({ hasText: statement }).getByRole("img")).toBeVisible();
  await expect(page.getByRole("button", { name: "删除第1张截图" })).toBeHidden({ timeout: 5000 });
}

test("a dispute goes to and fro until the platform decides, and both sides read how", async ({
  db,
  newMember,
  openApp,
  baseURL,
}) => {
  const [publisher, worker] = [await newMember(), await newMember()];
  const id = await openDispute(db, publisher, worker);
  const accused = await openApp(publisher);
  await openTab(accused, "我的");
  await press(accused, /^消息中心/);
  await press(accused, /^消息通知/);
  await press(accused, /查看申诉/);
  await expect(accused.getByText("24小时未答辩的自动结果")).toBeVisible();
  await expect(button(accused, "截图证据1")).toBeVisible();
  await expectUsable(accused, "订单辩诉");
  await press(accused, "查看会员提交与驳回原因");
  await expect(accused.getByText("未通过：截图不完整")).toBeVisible();
  await back(accused);
  // Words without a picture are turned down and cost no turn, as both turns of the publisher are
  // still used below.
  await field(accused, "文字说明").fill("只有文字");
  await press(accused, "提交文字和截图");
  await isTold(accused, "请同时上传一张截图证据");
  // Its reply is lost: left in the form, it would cost the last turn too.
  await loseReply(accused, "**/arguments");
  await argue(accused, "截图缺少订单号");
  await expect(field(accused, "文字说明")).toBeEmpty();
  // The notice of what happens without a defence goes away with the first one.
  await expect(accused.getByText("24小时未答辩的自动结果")).toBeHidden();

  const member = await openApp(worker);
  await walkThrough(member, [
    ["当前身份 做单人 · 发起方", "我的", /^申诉维权/],
    ["03 · 客服介入", "规则说明"],
    ["截图缺少订单号", "返回申诉维权", /^整理旧书清单 辩诉中/],
  ]);
  // The case is read again before the answer comes: the sent words must not wait in the form of the last turn.
  await member.route("**/arguments", async (route) => {
    // Once fetch returns, the server has stored the statement, but the page gets no answer before
    // fulfill. In between, the event makes it load the case, which then shows one turn left.
    const response = await route.fetch();
    await member.evaluate('document.dispatchEvent(new Event("visibilitychange"))');
    await expect(member.getByText("剩余 1 次")).toBeVisible();
    await route.fulfill({ response });
  });
  await argue(member, "订单号在第二张");
  await isTold(member, "本次文字和截图已保存到订单辩诉记录");
  await expect(field(member, "文字说明")).toBeEmpty();
  // The handler waits for a count of one, which the next statement uses up, so it has to go first.
  await member.unroute("**/arguments");
  await argue(member, "再附一张原图");
  // Each side has two turns of its own: the worker is done here, while the publisher can still
  // answer.
  await expect(button(member, "提交文字和截图")).toBeDisabled();
  await argue(accused, "第二张也看不清");
  await expect(accused.getByText("双方辩诉机会已用完")).toBeVisible();

  // The template turns a base URL that may be undefined into the string that the helper takes.
  const staff = await personAt(`${baseURL}`, phones.administrator);
  await staff.post(`/admin/appeals/${id}/review`, { decision: "reject", resolution: "维持驳回" });
  // Both pages were open during the decision, so each is refreshed before it is read.
  for (const page of [accused, member]) {
    await press(page, "刷新");
    await expect(page.getByText("已结案", { exact: true })).toBeVisible();
    await expect(page.getByRole("complementary")).toHaveText("案件已经结束维持驳回");
    await expect(button(page, "订单已处理")).toBeDisabled();
  }
  // The list opens on the tab that holds a case.
  for (const leave of [() => back(member), () => back(member).then(() => press(member, /^申诉维权/))]) {
    // The first way goes from the case back to the list; the second leaves the list as well and
    // enters it afresh.
    await leave();
    await expect(button(member, /^整理旧书清单 已结案/)).toBeVisible();
  }
});

test("a begun statement is kept; a publisher who gives in is asked first, and the worker is paid", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, worker] = [await newMember(), await newMember()];
  await openDispute(db, publisher, worker);
  const page = await openApp(publisher);
  // Some servers know only all cases together.
  const refusal = { error: { code: "INPUT_INVALID", message: "direction" } };
  // Refuses the queries for one direction, so the case can be found only if the app falls back to
  // asking for all of them.
  await page.route(/direction=(sent|involved)/, (route) => route.fulfill({ status: 400, json: refusal }));
  const openCase = async () => {
    await openTab(page, "我的");
    await press(page, /^申诉维权/);
    await press(page, /^整理旧书清单 待答辩/);
  };
  await openCase();
  await field(page, "文字说明").fill("还没写完");
  await choose(button(page, /^上传截图证据/));
  const screenshot = page.locator("#defenseForm img");
  await expect(screenshot).toBeVisible();
  // Leaves once within the app and once by a reload, which drops everything held in memory. Text
  // and picture must both come back.
  for (const leave of [() => back(page).then(() => back(page)), () => page.reload()]) {
    await leave();
    await openCase();
    await expect(field(page, "文字说明")).toHaveValue("还没写完");
    await expect(screenshot).toBeVisible();
  }

  // Read from the server and not from the screen, so it shows whether money has really moved.
  const income = async () => (await worker.get("/wallet")).account.income_balance_cents;
  // The handler has to be in place before the press, since Playwright dismisses a dialog that
  // nobody listens for. With once it is gone before the second dialog, which is accepted.
  page.once("dialog", (dialog) => dialog.dismiss());
  await press(page, "重新审核通过订单");
  expect(await income()).toBe(0);
  page.once("dialog", (dialog) => dialog.accept());
  await press(page, "重新审核通过订单");
  await isTold(page, "这笔订单已重新审核通过");
  expect(await income()).toBeGreaterThan(0);
});

test("an accepted appeal is told to the publisher as one, and his change of mind to who appeals again", async ({
  db,
  newMember,
  openApp,
  baseURL,
}) => {
  const [publisher, worker] = [await newMember(), await newMember()];
  const id = await openDispute(db, publisher, worker);
  // Puts the case straight before the platform, without the exchange of arguments that the first
  // test goes through.
  await db
    .update(cases)
    .set({ status: "service_review" })
    .where(eq(cases.id, id as Id<"case">));
  const staff = await personAt(`${baseURL}`, phones.administrator);
  await staff.post(`/admin/appeals/${id}/review`, { decision: "approve", resolution: "截图完整" });
  const page = await openApp(publisher);
  await page.evaluate('korvelOpenPublisherCenter("reviews")');
  await press(page, "审核提交");
  await expect(page.getByText("平台认定会员申诉成立，请重新审核")).toBeVisible();
  await expectUsable(page, "an order that has come back");

  const [order] = (await worker.get("/applications/mine")).items;
  // Sends the publisher's decisions as requests, so that they can fall while the worker has a page
  // open.
  const decide = (decision: object) => review(publisher, order.id, { ...decision, expectedRevision: 3 });
  await decide({ decision: "reject", reason: "截图不完整", evidence: [] });
  const member = await openApp(worker);
  await member.locator("#homePendingOrders").click();
  await press(member, /^我的接单/);
  await press(member, "发起申诉");
  await member.getByLabel("申诉说明").fill("截图里能看到");
  // The approval comes while the appeal is written but not sent. After the sync the open form has
  // to show the payment and close its button.
  await decide({ decision: "approve" });
  await member.evaluate("korvelRealApi.sync()");
  await expect(member.getByText("该任务已审核通过，¥1.80 已存入收益钱包")).toBeVisible();
  await expect(button(member, "已审核通过，无需申诉")).toBeDisabled();
  await expectUsable(member, "an appeal that is not needed any more");
});
