/*
 * Fills an administrator's queues through the API and the database, then works through them in the
 * browser. The first test makes two tasks, a withdrawal, a dispute, a real-name request and a
 * support ticket, decides them in the console, and then adds a report and a violation appeal about
 * the tasks approved by then. One generated name runs through many of these records and is how
 * their cards are found again. The second test cuts the price out of the product list on its way
 * to the page and checks that the form is not saved until a price is typed in.
 */
import { expect, type Locator } from "@playwright/test";
import { eq } from "drizzle-orm";
import { files } from "../server/database/schema";
import { fund } from "../server/testing/money";
import { uploadedProof } from "../server/testing/orders";
import { jpegAddress } from "../server/testing/pictures";
import { filledForm } from "../server/testing/publisher";
import { openBasicServer } from "./helpers/basic-server";
import { body, drawer, openConsole, send } from "./helpers/console-steps";
import { openDispute, press, test } from "./helpers/journey";
import { bindAlipay, verified } from "./helpers/money-steps";
import { newPhone } from "./helpers/people";

/**
 * Waiting for the toast means that a decision has been answered before the next one starts. The
 * toast text is compared in full, so another outcome fails at the decision that caused it.
 */
async function decide(card: Locator, name: string, told: string) {
  await card.getByRole("button", { name, exact: true }).click();
  await expect(card.page().locator("#kvlAdminPage .toast")).toHaveText(told);
}

test("before a basic server, an administrator opens every page and decides each queue", async ({
  db,
  newMember,
  openApp,
}) => {
  const [administrator, publisher, worker, newcomer] = await Promise.all([
    newMember({ role: "admin" }),
    newMember(verified),
    newMember(),
    newMember({ identityStatus: "unverified" }),
  ]);
  await fund({ db }, publisher.session.user, { bountyCents: 400_00 });
  const name = `基本${newPhone()}`;
  // Review takes the id and the version that the creation returned, so the two requests have to
  // run in this order.
  async function post(title: string): Promise<string> {
    const form = { ...filledForm, title, bountyName: name, intent: "create" };
    const { task } = await publisher.post("/tasks", form);
    await publisher.post(`/tasks/${task.id}/submit-review`, { expectedVersion: task.version });
    return task.id;
  }
  const [first, second] = [await post("基本甲任务"), await post("基本乙任务")];
  const bindingId = await bindAlipay(db, publisher);
  await publisher.post("/wallet/withdrawals", { walletType: "bounty", bindingId, amount: "150" });
  const disputeId = await openDispute(db, publisher, worker);
  // The two sides speak in turn, the publisher first, twice each. The turn number, 0 to 3, makes
  // each statement different.
  for (const [turn, side] of [publisher, worker, publisher, worker].entries()) {
    const argument = { statement: `我坚持自己的看法，请看截图${turn}`, evidence: [jpegAddress] };
    await side.post(`/order-disputes/${disputeId}/arguments`, argument);
  }
  const { publicId } = newcomer.session.user;
  // The public id makes the id number and the account this newcomer's own. The identity and
  // binding reviews approved near the end are both found in this member's row.
  await newcomer.post("/profile/real-name", {
    name: "王待审",
    idNumber: `110101199001${publicId}`,
    alipayAccount: `${publicId}@example.com`,
  });
  const question = { category: "other", subject: name, message: "请帮我查一下", attachments: [] };
  await worker.post("/support/tickets", { ...question, clientRequestId: newPhone() });

  const page = await openApp(administrator);
  await openBasicServer(page);
  const answers = await openConsole(page, "报名 / 申诉");
  await page.setViewportSize({ width: 1280, height: 800 });
  const card = (text: string) => page.locator(".kvl-admin-case", { hasText: text });
  await decide(page.locator(`[data-admin-task="${first}"]`), "审核通过", "任务已通过并上架");
  // The second task goes through the checkbox and the batch button, so both ways of approving are
  // exercised.
  await page.locator(`[data-admin-task="${second}"]`).getByRole("checkbox").check();
  await decide(body(page), "批量通过", "批量审核完成");
  await decide(card(worker.session.user.publicId), "接受并退回复核", "申诉已完成真实复核");
  // Of the ¥150 asked for, ¥148.50 is to be paid out: ¥1.50, or one per cent, is held back. The
  // amount is part of the filter because the publisher's id alone need not single out the
  // withdrawal.
  const payment = card(publisher.session.user.publicId).filter({ hasText: "提现 ¥148.50" });
  answers.push(newPhone());
  await decide(payment, "确认已线下打款", "提现复核状态已更新");

  const evidence = await uploadedProof(db, worker.session.user.id);
  // The file was stored as a proof; its purpose is changed directly in the database because the
  // report below hands it in as evidence.
  await db.update(files).set({ purpose: "report_evidence" }).where(eq(files.id, evidence));
  const report = { category: "诱导私下交易", description: name, evidence: [evidence] };
  await worker.post("/reports", { targetType: "task", targetId: first, ...report });
  const charges = { code: "OUTSIDE", reason: "引导站外交易", penalty: "停止展示", canRectify: true };
  await administrator.post(`/admin/tasks/${second}/violation`, charges);
  await publisher.post(`/publisher/tasks/${second}/violation/appeal`, {
    statement: `${name}没有站外联系方式`,
  });
  // The report and the appeal were sent through the API after the console had opened, so it has to
  // read its queues again before their cards can be found.
  await press(page, "刷新数据");
  // Both cards carry the generated name, the report in its description and the appeal in its
  // statement, so the second filter is what tells them apart.
  await decide(card(name).filter({ hasText: "举报 ·" }), "处理完成", "举报工单已处理");
  await decide(card(name).filter({ hasText: "违规申诉" }), "通过恢复", "任务违规复核结果已保存");

  await press(page, "用户与认证");
  const checks = body(page).locator(".row", { hasText: publicId });
  for (const kind of ["identity", "binding"]) {
    await checks.locator(`[data-phase6-admin-review="${kind}"][data-decision="approve"]`).click();
    // The locator leaves out the decision, so a count of zero means that every button of this
    // review has gone, not just the approving one. Waiting for that also keeps the next click from
    // landing while the row still shows the earlier review.
    await expect(checks.locator(`[data-phase6-admin-review="${kind}"]`)).toHaveCount(0);
  }
  await press(page, "消息 / 客服");
  await press(page, new RegExp(name));
  await send(page.locator("[data-phase6-admin-support-message]"), { message: "已为你查到" });
  await expect(drawer(page)).toContainText("客服回复已为你查到");
  await press(page, "关闭详情");

  // The buttons are listed once, before the first click. The negative check retries, so a page may
  // show its loading text for a while, but a failure text, "undefined" or "NaN" that stays fails
  // the test.
  for (const entry of await page.locator("#kvlAdminSidebar button").all()) {
    await entry.click();
    await expect(body(page)).not.toContainText(/正在读取|读取失败|无法显示|undefined|NaN/);
  }
});

test("a price that a server does not tell is not saved as nothing", async ({ newMember, openApp }) => {
  const administrator = await newMember({ role: "admin" });
  const id = `basic-${newPhone()}`;
  const pack = { name: "基本刷新包", quantity: 5, durationDays: null, sortOrder: 99, metadata: {} };
  const terms = { ...pack, priceCents: 88_00, enabled: false };
  await administrator.post("/admin/products", { id, type: "refresh_pack", ...terms });
  const page = await openApp(administrator);
  // Passes on the server's real answer with each price removed, together with the comma after it
  // so that the JSON stays valid. It is set up before the console opens, so even the first read
  // lacks the price.
  await page.route("**/admin/products", async (route) => {
    const response = await route.fetch();
    const text = (await response.text()).replace(/"priceCents":\d+,/g, "");
    await route.fulfill({ response, body: text });
  });
  await openConsole(page, "商品套餐");
  const editor = page.locator(`[data-product-id="${id}"]`);
  await send(editor, { name: "基本包" });
  // A missing price must not turn into zero. Sending only a new name leaves the price empty and
  // the version at 1; with 80 typed in, the save goes through and the version becomes 2.
  await expect(editor.getByLabel("价格（元）")).toHaveValue("");
  await expect(editor).toHaveAttribute("data-version", "1");
  await send(editor, { priceYuan: "80" }, "商品配置新版本已保存");
  await expect(editor).toHaveAttribute("data-version", "2");
});
