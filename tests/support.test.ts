/*
 * Tries the support desk from both sides, with the member in the browser and staff mostly working
 * through API calls. Each test walks to a ticket or feedback form, then puts a reload, a lost
 * reply or a change by the other side in the way. Typed words and pictures have to outlast that,
 * and a message must arrive once. Staff writes quote the version of the ticket they expect, so
 * their order is fixed. The last test fills a ticket through the database to page through a long
 * history.
 */
import { expect, type Page } from "@playwright/test";
import { newId } from "../server/base/ids";
import { messages } from "../server/database/schema";
import { phones } from "../server/starting-data/sample";
import { drawer, openConsole } from "./helpers/console-steps";
import { goBack as back, button, isTold, loseReply, openTab, press, test } from "./helpers/journey";
import { field } from "./helpers/money-steps";
import { personAt } from "./helpers/people";
import { choose } from "./helpers/pictures";
import { expectUsable } from "./helpers/usable";

async function openHub(page: Page, entry: RegExp) {
  // The walk starts from the 我的 tab, so it serves equally after a reload and after going back.
  await openTab(page, "我的");
  await press(page, /^消息中心/);
  await press(page, entry);
}

test("a ticket is written with a picture, answered, resolved and rated across a conflict", async ({
  newMember,
  openApp,
  baseURL,
}) => {
  const member = await newMember();
  const staff = await personAt(`${baseURL}`, phones.administrator);
  const page = await openApp(member);
  await openHub(page, /^联系客服/);
  await page.getByLabel("问题类型").selectOption("提现问题");
  await field(page, "问题主题").fill("提现没有到账");
  await field(page, "问题说明").fill("昨天的提现还没有到账\n".repeat(30));
  await choose(button(page, /^添加图片/));
  await expect(page.getByAltText("工单图片1")).toBeVisible();
  // The draft and its picture have to outlast two ways of leaving: going back twice, out of the
  // form and the message centre, and reloading the page.
  for (const leave of [() => back(page).then(() => back(page)), () => page.reload()]) {
    await leave();
    await openHub(page, /^联系客服/);
    // The option was chosen by its label 提现问题; the field reports the value behind it.
    await expect(page.getByLabel("问题类型")).toHaveValue("withdrawal");
    await expect(page.getByAltText("工单图片1")).toBeVisible();
  }
  // This filter is pressed before the ticket is submitted, and must still be on when the member
  // comes back to the list further down.
  await press(page, "待受理");
  await expect(page.getByText("暂无客服工单")).toBeVisible();
  await expectUsable(page, "在线客服");
  await press(page, "提交真实工单");
  await press(page, "工单图片1");
  await expect(page.locator("#taskExampleImage")).toBeVisible();
  // Closes only the enlarged picture. The next press needs the ticket still open underneath.
  await back(page);
  await press(page, "返回工单列表");
  await expect(button(page, "待受理")).toHaveClass(/\bon\b/);
  await expect(field(page, "问题说明")).toBeEmpty();
  await expect(button(page, /^添加图片/)).toContainText("0/3");
  await press(page, /^提现没有到账 提现问题/);

  // The member is new, so the first ticket in the list is the one just written.
  const [{ id }] = (await member.get("/support/tickets")).items;
  // Each accepted write raises the ticket's version by one, so the calls below quote 1, 2 and 3 in
  // turn. The request id is made from the version and therefore differs from call to call.
  const act = (path: string, expectedVersion: number, body: object) =>
    staff.post(`/admin/support/tickets/${id}/${path}`, {
      expectedVersion,
      clientRequestId: `${expectedVersion}`,
      internal: false,
      ...body,
    });
  await act("messages", 1, { message: "正在为你核实" });
  await act("status", 2, { status: "resolved", priority: "high", resolution: "已补发", reason: "已核实" });
  // Nothing is pressed here: the open page has to pick up the staff's answer by itself, and gets
  // up to 15 seconds for it.
  await expect(page.getByText("处理结果：已补发")).toBeVisible({ timeout: 15_000 });
  await expect(button(page, "回复并在7天内重开")).toBeVisible();
  await expectUsable(page, "工单");

  await field(page, "评价内容").fill("处理得很快");
  // Moves the ticket from version 3 to 4 while the member is writing a rating. The first 提交评价 is
  // therefore stopped with a notice and keeps the words; the second, made after the member has
  // been told, goes through.
  await act("messages", 3, { message: "款项已经打出" });
  // The single star does not match a slash, so only reads of the ticket itself fail, not calls to
  // addresses below it.
  await page.route("**/support/tickets/*", (route) => route.abort());
  // A failed read must not replace the message of an earlier success, so that has to be gone first.
  await expect(page.locator(".toast.show")).toHaveCount(0);
  await expect(page.locator(".toast > span:visible")).toHaveCount(0);
  await press(page, "刷新");
  await isTold(page, "无法连接");
  await page.unroute("**/support/tickets/*");
  await press(page, "刷新");
  await expect(page.getByText("款项已经打出")).toBeVisible();
  await press(page, "提交评价");
  await isTold(page, "工单已有新的进展");
  await expect(field(page, "评价内容")).toHaveValue("处理得很快");
  await press(page, "提交评价");
  await expect(button(page, "提交评价")).toBeHidden();
  // The test never presses a star, so the 5 is what the form sends by itself.
  expect((await staff.get(`/admin/support/tickets/${id}`)).ticket).toMatchObject({
    satisfactionRating: 5,
    ratingComment: "处理得很快",
  });

  await back(page);
  await back(page);
  await press(page, /^消息通知/);
  await button(page, /查看工单/)
    .first()
    .click();
  await expect(page.getByText("正在为你核实", { exact: true })).toBeVisible();
  // Checks the viewport and not just visibility: coming from a notice, the member has to see the
  // latest answers without scrolling.
  for (const answer of ["款项已经打出", "处理结果：已补发"])
    await expect(page.getByText(answer, { exact: true })).toBeInViewport();
});

test("feedback becomes a ticket, a message whose reply is lost arrives once, and the user closes it", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  await openHub(page, /^意见反馈/);
  await field(page, "反馈主题").fill("字有点太小");
  await field(page, "详细内容").fill("希望任务大厅的字更大");
  await page.reload();
  await openHub(page, /^意见反馈/);
  await expect(field(page, "反馈主题")).toHaveValue("字有点太小");
  await expect(field(page, "详细内容")).toHaveValue("希望任务大厅的字更大");
  await page.getByLabel("反馈类型").selectOption("使用体验");
  await expectUsable(page, "意见反馈");
  await press(page, "提交意见反馈");
  // The subject of the ticket is put together from the kind of entry, the chosen type and the
  // typed subject.
  await expect(page.getByText("意见反馈｜使用体验｜字有点太小")).toBeVisible();

  await loseReply(page, "**/support/tickets/*/messages");
  await field(page, "追加说明").fill("还有详情页");
  await press(page, "发送给客服");
  await isTold(page, "消息已发送给平台客服");
  await expect(field(page, "追加说明")).toBeEmpty();
  // Two entries, the feedback itself and the follow-up. If the lost reply had led to a second
  // copy, there would be three.
  await expect(page.getByRole("log").getByRole("article")).toHaveText([/字更大/, /还有详情页/]);

  // What is written while the picture is on its way has not been sent.
  let letThrough = () => {};
  const held = new Promise<void>((resolve) => (letThrough = resolve));
  // Holds the last step of the upload until letThrough is called. The handler stays in place, but
  // once the promise is resolved it lets later requests pass at once.
  await page.route("**/files/*/confirm", (route) => held.then(() => route.continue()));
  await choose(button(page, /^添加图片/));
  await field(page, "追加说明").fill("见图");
  await press(page, "发送给客服");
  // 见图 is already on its way and waits for the picture. These words replace it in the field and
  // have to stay there as the next draft when the waiting message goes out.
  await field(page, "追加说明").fill("图里是首页");
  letThrough();
  await expect(page.getByRole("log").getByRole("article").last()).toContainText("见图");
  await expect(button(page, /^添加图片/)).toContainText("0/3");
  await expect(field(page, "追加说明")).toHaveValue("图里是首页");

  // What became of the next one is learned only after a reload.
  await page.route("**/writes/*", (route) => route.abort());
  await loseReply(page, "**/support/tickets/*/messages");
  await field(page, "追加说明").fill("钱包里也是");
  // Waits until the page has asked what became of its message, so that the question fails while
  // the block is still in place. If the block were lifted earlier, the page could learn the
  // outcome without the reload.
  await Promise.all([page.waitForRequest("**/writes/*"), press(page, "发送给客服")]);
  await page.unroute("**/writes/*");
  await page.reload();
  await openHub(page, /^联系客服/);
  await press(page, /字有点太小/);
  await expect(page.getByRole("log")).toContainText("钱包里也是");
  // The message is in the log, so its words must not come back as a draft, or the member would
  // send them twice.
  await expect(field(page, "追加说明")).toBeEmpty();

  // The listener comes before the press because closing asks for confirmation, and Playwright
  // dismisses a dialog that has no listener.
  page.once("dialog", (dialog) => dialog.accept());
  await loseReply(page, "**/close");
  await press(page, "主动关闭工单");
  await isTold(page, "客服工单已关闭");
  await expect(button(page, "提交评价")).toBeVisible();
  await expect(field(page, "追加说明")).toBeHidden();
});

test("what is being typed stays when the staff close the ticket; one sent elsewhere shows in the list", async ({
  newMember,
  openApp,
  baseURL,
}) => {
  const member = await newMember();
  const page = await openApp(member);
  await openHub(page, /^联系客服/);
  await expect(page.getByText("暂无客服工单")).toBeVisible();
  // Written through the API after the page has shown an empty list, so the page cannot know of
  // this ticket yet.
  const question = {
    category: "other",
    subject: "在另一处提交",
    message: "请帮我看看",
    clientRequestId: "else",
  };
  const { id } = (await member.post("/support/tickets", question)).ticket;
  // Stands in for the user coming back to the page. The press that follows finds the ticket only
  // if the list was read again.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await press(page, /^在另一处提交/);

  await field(page, "追加说明").fill("还有一张截图");
  const staff = await personAt(`${baseURL}`, phones.administrator);
  // Version 1 is still right: text being typed in the page is not a write to the ticket.
  await staff.post(`/admin/support/tickets/${id}/status`, {
    expectedVersion: 1,
    status: "closed",
    priority: "normal",
    reason: "重复工单",
    resolution: "已处理",
  });
  await expect(button(page, "提交评价")).toBeVisible();
  // A closed ticket hides the reply field when it is empty, but not while it holds unsent words.
  // Emptying it below makes it go away.
  await expect(field(page, "追加说明")).toHaveValue("还有一张截图");
  await expect(page.getByText("工单已关闭")).toBeVisible();
  await expectUsable(page, "a reply to a closed ticket");
  await field(page, "追加说明").fill("");
  await expect(field(page, "追加说明")).toBeHidden();
});

test("a long ticket opens at its end, and user and staff can go back to its beginning", async ({
  newMember,
  openApp,
  db,
}) => {
  const member = await newMember();
  // The public id makes the subject unique, so staff can find this ticket among those of other
  // members.
  const subject = `很长的工单 ${member.session.user.publicId}`;
  const question = { category: "other", subject, message: "最早的消息", clientRequestId: "long" };
  const { id: threadId } = (await member.post("/support/tickets", question)).ticket;
  const authorId = member.session.user.id;
  // Each insert is awaited, so the messages are created in the order of their numbers. With the
  // opening one the ticket holds 201.
  for (let number = 1; number <= 200; number++) {
    const content = `第${number}条`;
    const message = { id: newId<"message">(), threadType: "ticket", type: "user_message", content } as const;
    await db.insert(messages).values({ ...message, threadId, authorId });
  }
  const page = await openApp(member);
  await openHub(page, /^联系客服/);
  await press(page, new RegExp(subject));
  const staffPage = await openApp(await newMember({ role: "admin" }));
  await openConsole(staffPage, "消息 / 客服");
  await press(staffPage, new RegExp(subject));

  // The same steps run for member and staff; only the element that holds the messages differs.
  for (const [reader, log] of [
    [page, page.getByRole("log")],
    [staffPage, drawer(staffPage)],
  ] as const) {
    await expect(log).toContainText("第200条");
    await press(reader, "查看更早的消息");
    await expect(log).toContainText("最早的消息");
    // The older messages take the place of the newest instead of being added to them, which is why
    // there is a way back to the end.
    await expect(log).not.toContainText("第200条");
    await press(reader, "返回最新消息");
    await expect(log).toContainText("第200条");
  }
});
