/*
 * Two browser journeys take an administrator through the console's work queues. Members first
 * create listings, reports, disputes and withdrawals through the API, then the administrator
 * decides them in the page and the result is checked in the page, the API or the audit log. Each
 * journey shares one page and one list of prepared prompt answers, so its steps depend on those
 * before them: versions, balances and leftover answers carry over. Between steps a colleague acts
 * behind the page's back, or requests are cut off, to show that a decision holds for what was seen
 * and is not made twice.
 */
import { expect, type Locator, type Page } from "@playwright/test";
import { eq } from "drizzle-orm";
import { taskDisplayNo } from "../rules/task-number";
import { files } from "../server/database/schema";
import { fund } from "../server/testing/money";
import { uploadedProof } from "../server/testing/orders";
import { jpegAddress } from "../server/testing/pictures";
import { filledForm } from "../server/testing/publisher";
import { body, drawer, expectInAudit, filter, openConsole, send } from "./helpers/console-steps";
import { goBack, loseReply, openDispute, press, test } from "./helpers/journey";
import { bindAlipay, verified } from "./helpers/money-steps";
import { newPhone, type Person } from "./helpers/people";
import { expectUsable } from "./helpers/usable";

/** Journeys share the queues: each finds its own cards by a user's number. */
const cardsOf = (page: Page, { session }: Person) =>
  page.locator(".kvl-admin-case", { hasText: session.user.publicId });

/**
 * The name must match exactly, so that 处置 does not also hit 用户处置. The toast is looked for in the
 * whole console and not in the card, because a decided card may be gone by the time the message
 * shows. A larger region such as the console's body or drawer can be passed in place of a card.
 */
async function decide(card: Locator, name: string, told: string) {
  await card.getByRole("button", { name, exact: true }).click();
  await expect(card.page().locator("#kvlAdminPage .toast")).toHaveText(told);
}

test("listings are refused and let through as they were seen; a reported one is taken down and restored", async ({
  db,
  newMember,
  openApp,
}) => {
  const [administrator, publisher, worker] = await Promise.all([
    newMember({ role: "admin" }),
    newMember(),
    newMember(),
  ]);
  await fund({ db }, publisher.session.user, { bountyCents: 100_00 });
  // Read from the server at each call, so a later check sees what the holds have changed since.
  const balance = async () => (await publisher.get("/wallet")).account.bounty_balance_cents;
  // The version is read right before it is sent, so the same helper serves for a first submission
  // and for one after a rejection, when the number has moved on.
  const hand = async (id: string) =>
    publisher.post(`/tasks/${id}/submit-review`, {
      expectedVersion: (await publisher.get(`/tasks/${id}`)).task.version,
    });
  async function post(title: string): Promise<string> {
    const { task } = await publisher.post("/tasks", { ...filledForm, title, intent: "create" });
    await hand(task.id);
    return task.id;
  }
  // The three are awaited one after the other, so they are created and submitted in this order.
  const [first, second, third] = [
    await post("队列甲任务"),
    await post("队列乙任务"),
    await post("队列丙任务"),
  ];
  const page = await openApp(administrator);
  // Prompts in the console take their words from this list in the order in which they were pushed.
  // Answers therefore have to be in it before the press that opens the prompt, and one too many
  // would slip into a later question.
  const answers = await openConsole(page, "报名 / 申诉");
  const card = (id: string) => page.locator(`[data-admin-task="${id}"]`);
  await expect(card(first).getByAltText("步骤图片 1").first()).toBeVisible();
  await expectUsable(page, "队列");

  // Two answers for two presses: the single character is refused as shorter than 2, and the second
  // press gets the proper reason.
  answers.push("a", "标题不清");
  await decide(card(first), "驳回", "驳回原因至少2个字");
  // Registered after the first refusal, so it catches the prompt of the second press. Waiting for
  // the prompt type passes over other kinds of dialog.
  const proposal = page.waitForEvent("dialog", (dialog) => dialog.type() === "prompt");
  await decide(card(first), "驳回", "任务已驳回");
  expect((await proposal).defaultValue(), "too short to be proposed again").toBe("");
  await expect(card(first)).toBeHidden();
  // Each listing holds 23.00, which is 20.00 of bounty plus the 15% fee. Of 100.00 funded, three
  // holds left 31.00; the rejection has given one back, so two remain and the balance is 54.00.
  expect(await balance()).toBe(100_00 - 2 * 23_00);

  // Corrected behind the page's back, a listing is shown again before it can pass.
  await administrator.post(`/admin/tasks/${second}/review`, { decision: "reject", reason: "另一位管理员" });
  // The page still shows the second listing as it was before the colleague's rejection, while the
  // server holds a newer submission. Approving from the old card must fail, or the administrator
  // would pass a text he has not seen.
  await hand(second);
  await decide(card(second), "审核通过", "任务状态已变化，请刷新后重试");
  // Version 2 is creation followed by submission, as first shown. Any other number means that the
  // card was read again after the refusal.
  await expect(card(second).getByRole("checkbox")).not.toHaveAttribute("data-version", "2");

  await page.setViewportSize({ width: 1280, height: 800 });
  // With nothing ticked the question still opens and counts 0 tasks; only the toast then asks for
  // a selection.
  const early = page.waitForEvent("dialog");
  await decide(body(page), "批量通过", "请先勾选待审核任务");
  expect((await early).message()).toContain("共0个任务");
  // Both are ticked, but the filter then hides the third. The batch must take what is ticked and
  // visible: the dialog counts 1 task and 1 is updated, which leaves the third pending for its own
  // approval below.
  for (const id of [second, third]) await card(id).getByRole("checkbox").check();
  await page.getByLabel("全局筛选").fill("队列乙");
  const batch = page.waitForEvent("dialog");
  await decide(body(page), "批量通过", "批量审核完成，已更新 1 条");
  expect((await batch).message()).toContain("共1个任务：队列乙任务");
  await page.getByLabel("全局筛选").fill("");
  await decide(card(third), "审核通过", "任务已通过并上架");
  const form = page.locator("[data-admin-task-violation]");
  // The approved listing can be chosen for a takedown without the page being refreshed.
  await expect(form.getByRole("option", { name: /队列丙任务/ })).toBeAttached();

  const picture = await uploadedProof(db, worker.session.user.id);
  // The helper's upload is given the purpose of report evidence, so that the complaint can cite
  // it.
  await db.update(files).set({ purpose: "report_evidence" }).where(eq(files.id, picture));
  const complaint = {
    category: "诱导私下交易",
    description: "步骤里要求加好友私下转账",
    evidence: [picture],
  };
  await worker.post("/reports", { targetType: "task", targetId: third, ...complaint });
  // Version 3 follows from creation, submission and approval. The pause matters further down:
  // after takedown and restoration the task is expected as 已暂停, so restoring does not put a paused
  // task back on show.
  await publisher.post(`/publisher/tasks/${third}/pause`, { expectedVersion: 3 });
  await press(page, "举报与违规");
  await expect(cardsOf(page, worker)).toContainText(
    new RegExp(`队列丙任务.*${publisher.session.user.publicId}`, "s"),
  );
  await form.getByRole("combobox").selectOption(third);
  const takedown = page.waitForEvent("dialog");
  const charges = { code: "OUTSIDE", reason: "引导站外交易", penalty: "停止展示" };
  // Both waits are needed to compare the two requests: this one takes the aborted attempt, the
  // next is registered only after the form is idle again and so takes the repetition.
  const unheard = page.waitForRequest("**/violation");
  await page.route("**/violation", (route) => route.abort(), { times: 1 });
  await send(form, charges);
  await expect(form.locator(".busy")).toHaveCount(0);
  const repeated = page.waitForRequest("**/violation");
  await send(form, charges, "任务违规案件已真实建立");
  // The repetition must carry the same body, deadline included. A deadline worked out afresh at
  // each press would make it a different request from the one whose outcome was unknown.
  expect((await repeated).postDataJSON()).toEqual((await unheard).postDataJSON());
  // The deadline leaves the page as a UTC time, whatever zone the form shows it in.
  expect((await repeated).postDataJSON().appealDeadline).toMatch(/Z$/);
  expect((await takedown).message()).toMatch(new RegExp(`队列丙任务.*${publisher.session.user.publicId}`));
  await decide(cardsOf(page, worker), "处理完成", "举报工单已处理");
  await publisher.post(`/publisher/tasks/${third}/violation/appeal`, {
    statement: "步骤里没有任何站外联系方式",
  });
  // The appeal was filed through the API, so the page is refreshed before its card is looked for.
  await press(page, "刷新数据");
  await decide(
    page.locator(".kvl-admin-case", { hasText: "任务违规 · 队列丙任务" }),
    "通过恢复",
    "任务违规复核结果已保存",
  );

  await press(page, "任务与审核");
  await send(filter(page), { q: taskDisplayNo(third) });
  await expect(body(page).getByRole("row").last()).toContainText(
    new RegExp(`队列丙任务.*${taskDisplayNo(third)}.*已暂停`, "s"),
  );
  await press(page, "查看详情");
  await expect(drawer(page)).toContainText(/剩余 ¥20.00.*费率 15%.*platform-approved/s);
  await expectUsable(page, "任务详情");
  await goBack(page);
  await press(page, "操作审计");
  await send(filter(page), { actorId: administrator.session.user.publicId });
  for (const action of [
    "task-reject",
    "task-approve",
    "task-take-down",
    "report-resolved",
    "task_violation-approve",
  ]) {
    await expect(body(page)).toContainText(action);
  }

  // A ban pauses the publisher's tasks, and says so.
  await hand(first);
  await press(page, "报名 / 申诉");
  await expect(card(first)).not.toContainText("已被停用");
  await send(page.locator("[data-admin-user-search]"), { q: publisher.session.user.publicId });
  answers.push("封禁", "先看看");
  // The server's demand for a new sign-in is imitated once. Cancelling that dialog gives the ban
  // up, and its two answers are used up by then.
  const refusal = { error: { code: "SIGN_IN_AGAIN", details: { operation: "处置用户" } } };
  await page.route("**/admin/violations", (route) => route.fulfill({ status: 403, json: refusal }), {
    times: 1,
  });
  await press(page, "处置");
  await page.getByRole("dialog").getByRole("button", { name: "取消" }).click();
  // A ban that was thought better of is not proposed again.
  const action = page.waitForEvent("dialog", (dialog) => dialog.type() === "prompt");
  answers.push("封禁", "多次引导站外交易");
  // This filter picks the prompt for the reason, since the prompt for the action comes before it
  // and would otherwise be caught.
  const question = page.waitForEvent("dialog", (dialog) => dialog.message().includes("处置原因"));
  await decide(body(page), "处置", "用户处置已写入真实后端");
  // The proposal is back at the mild choice, so pressing on without reading would warn the user
  // and not ban him.
  expect((await action).defaultValue()).toBe("warn");
  expect((await question).message()).toContain("暂停展示");
  await expect(card(first)).toContainText("已被停用");
  // A score adjustment asks for three things in turn: action, reason and amount. A numeral in
  // words is refused, while the full-width －５ is accepted as a number.
  answers.push("score_adjust", "多次引导站外交易", "五");
  await decide(body(page), "处置", "调整值“五”不是数字，请填写如 -5");
  answers.push("score_adjust", "多次引导站外交易", "－５");
  await decide(body(page), "处置", "用户处置已写入真实后端");
  answers.push("恢复", "申诉属实");
  const lifted = page.waitForEvent("dialog", (dialog) => dialog.message().includes("处置原因"));
  await press(page, "处置");
  // Before a ban is lifted, the question repeats the reason it was given for, here the one typed
  // above.
  expect((await lifted).message()).toMatch(/将解除封禁（.*）：多次引导站外交易/);
  await expect(card(first)).not.toContainText("已被停用");
});

test("a user is found and warned; a dispute, a real name and a withdrawal are decided, and none twice", async ({
  db,
  newMember,
  openApp,
}) => {
  const [administrator, colleague, publisher, worker, newcomer] = await Promise.all([
    newMember({ role: "admin" }),
    newMember({ role: "admin", displayName: "另一位管理员" }),
    newMember(verified),
    newMember(),
    newMember({ identityStatus: "unverified" }),
  ]);
  const disputeId = await openDispute(db, publisher, worker);
  // Turns 0 and 2 are the publisher's, 1 and 3 the worker's. Each side thus speaks twice, which is
  // why the card is later expected to show the publisher's second statement.
  for (const [turn, side] of [publisher, worker, publisher, worker].entries()) {
    await side.post(`/order-disputes/${disputeId}/arguments`, {
      statement: `我坚持自己的看法，请看截图${turn}`,
      evidence: [jpegAddress],
    });
  }
  const { publicId } = newcomer.session.user;
  await newcomer.post("/profile/real-name", {
    name: "王待审",
    idNumber: `110101199001${publicId}`,
    alipayAccount: `${publicId}@example.com`,
  });
  const payee = await newMember(verified);
  for (const person of [publisher, payee]) {
    await fund({ db }, person.session.user, { bountyCents: 600_00 });
    await bindAlipay(db, person);
  }
  async function withdraw(amount: string, person = publisher) {
    const [{ id: bindingId }] = (await person.get("/profile/bindings")).items;
    return person.post("/wallet/withdrawals", { walletType: "bounty", bindingId, amount });
  }
  // The queue shows what is to be paid after a 1% fee: 250 becomes 247.50, 150 becomes 148.50 and
  // 100 becomes 99.00. The cards are found by these net sums below.
  await withdraw("250");
  await withdraw("150");
  const { withdrawal } = await withdraw("100");
  const returned = (await withdraw("50", payee)).withdrawal;
  const quicker = (await withdraw("60", payee)).withdrawal;

  const page = await openApp(administrator);
  const answers = await openConsole(page, "总览工作台");
  await press(page, "近14天");
  await expect(page.locator(".kvl-admin-chart > div")).toHaveCount(14);
  await page.locator(".kvl-admin-legend").evaluate((legend) => legend.scrollIntoView());
  await expect(page.locator(".kvl-admin-chart > div").last()).toBeInViewport();
  await expectUsable(page, "总览");
  await page.locator("#kvlAdminBell.has-unread").click();
  await expect(drawer(page).locator(".unread").first()).toBeVisible();
  await expectUsable(page, "管理员通知");
  await decide(drawer(page), "全部标记已读", "管理员通知已全部标记为已读");
  await goBack(page);

  await page.getByLabel("全局搜索").fill(worker.session.user.publicId);
  await page.keyboard.press("Enter");
  // What was typed on a bad line is offered again.
  answers.push("warn", "多次提交无关截图");
  // The first attempt is cut off and uses up both answers. The second press has nothing prepared,
  // so it succeeds only if the prompts propose the earlier words again.
  await page.route("**/admin/violations", (route) => route.abort(), { times: 1 });
  await page.getByRole("button", { name: "用户处置" }).click();
  await expect(page.getByRole("button", { name: "用户处置" })).not.toHaveClass(/busy/);
  await decide(body(page), "用户处置", "用户处置已写入真实后端");
  await expectUsable(page, "全局搜索");
  await press(page, "违规历史");
  await expect(drawer(page)).toContainText("多次提交无关截图");
  await goBack(page);

  await press(page, "用户与认证");
  // Its success is learned after the failure was told: then nothing asks for it any more.
  const approval = body(page)
    .locator(".row", { hasText: publicId })
    .locator('[data-phase6-admin-review="identity"][data-decision="approve"]');
  await loseReply(page, "**/review");
  // With this route closed as well, the page cannot find out what became of the approval whose
  // reply was lost. Once it is open again the button must vanish without another press.
  await page.route("**/writes/*", (route) => route.abort());
  await approval.click();
  await expect(approval).not.toHaveClass(/busy/);
  await page.unroute("**/writes/*");
  await expect(approval).toBeHidden();
  await send(filter(page), { q: publicId });
  await press(page, "查看详情");
  await expect(drawer(page)).toContainText("verified · 王**");
  await expectUsable(page, "用户详情");
  await goBack(page);

  // A second withdrawal of the same sum by the same payee, needed below to tell a new payment from
  // a repeated one.
  await withdraw("50", payee);
  await press(page, "报名 / 申诉");
  await expect(cardsOf(page, worker)).toContainText(/会员提交.*截图不完整.*悬赏主第2次辩诉/s);
  // The words of a rejection that failed are not proposed for the acceptance.
  answers.push("证据不足");
  await page.route("**/review", (route) => route.abort(), { times: 1 });
  const refusal = cardsOf(page, worker).getByRole("button", { name: "驳回" });
  await refusal.click();
  await expect(refusal).not.toHaveClass(/busy/);
  const resolution = page.waitForEvent("dialog", (dialog) => dialog.type() === "prompt");
  // Here the reply is lost but the way to ask for the outcome stays open, so the page can still
  // report success.
  await loseReply(page, "**/review");
  await decide(cardsOf(page, worker), "接受并退回复核", "申诉已完成真实复核");
  expect((await resolution).defaultValue()).toContain("接受申诉");

  const payout = (sum: string) => cardsOf(page, publisher).filter({ hasText: `提现 ¥${sum}` });
  await expect(payout("247.50")).toContainText("林小满");
  const theft = { userId: payee.session.user.id, action: "suspend", reason: "账号被盗" };
  await colleague.post("/admin/violations", theft);
  const payment = { decision: "mark_paid", providerReference: newPhone() };
  await colleague.post(`/admin/withdrawals/${quicker.id}/review`, payment);
  // The event makes the page look at the queue again, as it does for someone returning to its tab.
  // The long timeout leaves room for a slower regular reading.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect(cardsOf(page, payee).first()).toContainText("该账号已被停用", { timeout: 40_000 });
  // Whoever comes back from paying the same finds no button any more that would tell him.
  await expect(cardsOf(page, payee).nth(1)).toContainText(/已打款.*重复支付/s);
  // What has been paid must not go on asking to be paid, whichever reply is lost.
  answers.push(...Array.from({ length: 4 }, newPhone));
  // The payment itself gets through and the reading of the list after it fails. The card must lose
  // its buttons from the answer to the payment alone.
  await page.route("**/admin/withdrawals", (route) => route.abort(), { times: 1 });
  const question = page.waitForEvent("dialog", (dialog) => dialog.type() === "prompt");
  await decide(payout("247.50"), "确认已线下打款", "提现复核状态已更新");
  expect((await question).message()).toMatch(
    new RegExp(`付款凭据编号\\n.*${publisher.session.user.publicId}.*支付宝 1.*林小满.*¥247.50`, "s"),
  );
  await expect(payout("247.50").getByRole("button")).toHaveCount(0);
  await loseReply(page, "**/review");
  // Neither the reply nor the later inquiry arrives, so the page cannot say whether the payment
  // was recorded. It has to warn against paying again, and corrects itself when the route is free.
  await page.route("**/writes/*", (route) => route.abort());
  const doubt = page.waitForEvent("dialog", (dialog) => dialog.type() === "alert");
  await payout("148.50").getByRole("button", { name: "确认已线下打款" }).click();
  expect((await doubt).message()).toContain("请勿再次打款");
  await page.unroute("**/writes/*");
  await expect(page.getByText("刚才的审核已成功")).toBeVisible();
  await expect(payout("148.50").getByRole("button")).toHaveCount(0);
  // Nothing has moved away under the finger.
  await expect(cardsOf(page, publisher).getByRole("heading")).toHaveText([/247.50/, /148.50/, /99.00/]);
  // A page in the background does not hear at once of what a colleague does.
  await page.evaluate(() => Object.defineProperty(document, "hidden", { value: true }));
  const providerReference = newPhone();
  await colleague.post(`/admin/withdrawals/${withdrawal.id}/review`, {
    decision: "mark_paid",
    providerReference,
  });
  const warning = page.waitForEvent("dialog", (dialog) => dialog.type() === "alert");
  // The page is still showing this withdrawal as open, though the colleague has marked it paid.
  // The alert must name the colleague and his reference, so that the administrator can tell
  // whether the money went out twice.
  await payout("99.00").getByRole("button", { name: "确认已线下打款" }).click();
  expect((await warning).message()).toMatch(new RegExp(`另一位管理员.*${providerReference}`));
  await expect(payout("99.00").getByRole("button")).toHaveCount(0);
  await colleague.post(`/admin/withdrawals/${returned.id}/review`, {
    decision: "reject",
    reason: "姓名不符",
  });
  // Cards that still have a button. The colleague's return is not known to the page yet, so the
  // first of the two is the returned withdrawal, and the second is the later one of the same sum.
  const waiting = cardsOf(page, payee).filter({ has: page.getByRole("button") });
  // Both waits stand before the press, because the prompt for the reference and the alert about
  // the loss follow from it without a further step.
  async function payReturned() {
    const question = page.waitForEvent("dialog", (dialog) => dialog.type() === "prompt");
    const loss = page.waitForEvent("dialog", (dialog) => dialog.type() === "alert");
    await waiting.first().getByRole("button", { name: "确认已线下打款" }).click();
    // The same sum to the same account is another payment.
    expect((await question).defaultValue()).toBe("");
    return (await loss).message();
  }
  // The administrator says he has paid, yet the sum is already back in the user's wallet. He has
  // to be told to recover it.
  expect(await payReturned()).toMatch(/另一位管理员.*已退回用户钱包.*追回/);
  await expect(waiting).toHaveCount(1);
  // A payment's reference behind 退回 would send the money back as well, a reason behind the other tell of a payment.
  for (const [name, wrong] of [
    ["退回", newPhone()],
    ["确认已线下打款", "姓名不符"],
  ] as const) {
    answers.push(wrong);
    const notSent = page.waitForEvent("dialog", (dialog) => dialog.type() === "alert");
    await waiting.getByRole("button", { name }).click();
    expect((await notSent).message()).toContain("仍待处理");
  }
  // One's own return, told as failed, and then paid all the same
  await loseReply(page, "**/review");
  // The return reaches the server, but its reply, the inquiry and the list are all kept from the
  // page. The card therefore still offers payment, and the two answers serve the return and then
  // that payment.
  await page.route(/\/writes\/|\/admin\/withdrawals$/, (route) => route.abort());
  answers.push("姓名不符", newPhone());
  const refund = waiting.getByRole("button", { name: "退回" });
  await refund.click();
  await expect(refund).not.toHaveClass(/busy/);
  expect(await payReturned()).toMatch(/已退回用户钱包.*追回/);
  await page.unroute(/\/writes\/|\/admin\/withdrawals$/);

  // The newest entry comes first. The two payments are 247.50 and 148.50; 99.00 was the
  // colleague's and does not count among this administrator's acts.
  await expectInAudit(page, administrator, [
    "withdrawal-reject",
    "withdrawal-mark_paid",
    "withdrawal-mark_paid",
    "order_dispute-approve",
    "identity_verification-approve",
    "warn",
  ]);

  // A session that has ended must take the console's contents with it: behind the sign-in gate no
  // user number, sum or reference of six digits may be left.
  await page.route("**/admin/**", (route) => route.fulfill({ status: 401, json: {} }));
  await press(page, "刷新数据");
  await expect(page.locator("#kvlAuthGate")).toBeVisible();
  await expect(page.locator("#kvlAdminPage")).not.toContainText(/\d{6}|提现复核状态/);
});
