/*
 * Opens several tabs in one browser context, where they share cookies and local storage, and
 * checks that sign-ins, drafts, unsent messages and purchases stay in step. The first two tests
 * open their own tabs because they sign in by hand; the others get two signed-in tabs from
 * openTabs. Trouble is staged with routes on a single tab, so the other one still reaches the
 * server. Where something is sent or bought, the API is asked at the end whether it happened
 * exactly once.
 */
import { expect, type Page } from "@playwright/test";
import { step } from "../server/starting-data/sample/steps";
import { displayTask } from "../server/starting-data/task";
import { fund } from "../server/testing/money";
import { filter, openConsole, send } from "./helpers/console-steps";
import { button, isTold, test as journey, loseReply, openTab, press, signUp } from "./helpers/journey";
import { field, openMine } from "./helpers/money-steps";
import { enter, keepSession, newPhone, type Person, signIn } from "./helpers/people";
import { choose } from "./helpers/pictures";

/** Two tabs of one browser */
const test = journey.extend<{ openTabs: (person: Person) => Promise<[Page, Page]> }>({
  async openTabs({ context }, use) {
    await use(async ({ session }) => {
      // The session and the script go into the context before a page exists, because an init
      // script runs only in documents loaded after it was added.
      await keepSession(context, session);
      await context.addInitScript(() => localStorage.setItem("korvel-newbie-guide-dismissed", "1"));
      const tabs: [Page, Page] = [await context.newPage(), await context.newPage()];
      for (const tab of tabs) await tab.goto("/");
      return tabs;
    });
  },
});

test("two people in two tabs keep their own accounts and their own word of the password", async ({
  context,
  newMember,
}) => {
  const phones = [newPhone(), newPhone()] as const;
  const [she, he] = await Promise.all([newMember({ phone: phones[0] }), newMember({ phone: phones[1] })]);
  const [hers, his] = [await context.newPage(), await context.newPage()];
  // His tab is loaded before she signs in, so it stands without an account while hers gets one.
  // Each then signs in with a separate number.
  await his.goto("/");
  await signIn(hers, phones[0]);
  await enter(his, phones[1]);

  await she.patch("/profile", { displayName: "改了名字" });
  await hers.evaluate("korvelRealApi.sync()");
  await isBelieved(hers);
  // A reload makes the tab find its account anew. It has to come back as his, although she signed
  // in within the same browser.
  await his.reload();
  await openTab(his, "我的");
  await expect(his.locator("#mine")).toContainText(he.session.user.displayName);
});

test("who signs out in one tab has left the other too, though the server was not told; nobody else has", async ({
  context,
  newMember,
}) => {
  const phones = [newPhone(), newPhone()] as const;
  await Promise.all(phones.map((phone) => newMember({ phone })));
  const [his, hers, alsoHers] = [await context.newPage(), await context.newPage(), await context.newPage()];
  await his.goto("/");
  await signIn(hers, phones[0]);
  // Opened after her sign-in, this tab takes it over without asking. His was loaded earlier and
  // stays out of it.
  await alsoHers.goto("/");
  await expect(gate(alsoHers)).toBeHidden();
  // The call to the server fails, so the other tab can learn of the sign-out only within the
  // browser.
  await hers.route("**/auth/logout", (route) => route.abort());
  await hers.evaluate("korvelRealApi.logout()");
  await expect(gate(alsoHers)).toContainText("登录已失效，请重新登录");

  // Each tab has a sign-in of its own by then, and its own word of the password.
  for (const tab of [alsoHers, hers]) await enter(tab, phones[0]);
  // The tab hers signed in last. That must not take away what alsoHers gained from its own
  // password a moment earlier.
  await isBelieved(alsoHers);
  await enter(his, phones[1]);
  await his.evaluate("korvelRealApi.logout()");
  // He has signed in and out in the same browser meanwhile. Her tab asks the server again and must
  // still be signed in.
  await alsoHers.evaluate("korvelRealApi.sync()");
  await expect(gate(alsoHers)).toBeHidden();
});

/**
 * Declared below tests that use it, which works because test bodies run only after the whole
 * module has been evaluated.
 */
const gate = (tab: Page) => tab.locator("#kvlAuthGate");

/** A payee is set without another question for the password. */
async function isBelieved(tab: Page) {
  const request = JSON.stringify({ method: "PUT", body: { account: newPhone() } });
  // The request is pasted into the script as JSON, which is valid source text. The page answers
  // done only if the call succeeds; a rejection fails the test at the await.
  const done = tab.evaluate(`korvelApi("/profile/bindings/alipay", ${request}).then(() => "done")`);
  expect(await done).toBe("done");
}

async function openFeedback(tab: Page) {
  await openTab(tab, "我的");
  await press(tab, /^消息中心/);
  await press(tab, /^意见反馈/);
}

test("what is typed in one tab is in the other, and what is sent is gone from both", async ({
  newMember,
  openTabs,
}) => {
  const member = await newMember();
  const [first, second] = await openTabs(member);
  // Both forms are open before a word is typed, so the text has to reach the second tab live and
  // not by being loaded with the form.
  for (const tab of [first, second]) await openFeedback(tab);
  await field(first, "反馈主题").fill("字有点太小");
  await field(first, "详细内容").fill("希望任务大厅的字更大。".repeat(20));
  const message = field(second, "详细内容");
  // Waits for the text to arrive before adding to it. The addition is typed key by key, because
  // fill would replace the words from the first tab.
  await expect(message).toHaveValue(/字更大/);
  await message.press("End");
  await message.pressSequentially("谢谢");
  await expect(field(first, "详细内容")).toHaveValue(/字更大。谢谢$/);
  await press(second, "提交意见反馈");
  await isTold(second, "意见反馈已提交");
  await expect(field(first, "详细内容")).toHaveValue("");
  // Two tabs held the same draft, but only one ticket may come of it.
  expect((await member.get("/support/tickets")).items).toHaveLength(1);
});

test("a form with a picture whose answer was lost in one tab is emptied in both by a press in the other", async ({
  newMember,
  openTabs,
}) => {
  const member = await newMember();
  const [first, second] = await openTabs(member);
  for (const tab of [first, second]) await openFeedback(tab);
  await field(first, "反馈主题").fill("字有点太小");
  await field(first, "详细内容").fill("希望任务大厅的字更大。");
  await choose(button(first, /^添加图片/));
  for (const tab of [first, second]) await expect(tab.getByAltText("工单图片1")).toBeVisible();
  // With this and the next line the first tab gets neither the answer to its form nor word of what
  // became of it, so it can only report 无法连接.
  await first.route("**/writes/*", (route) => route.abort());
  await loseReply(first, "**/support/tickets");
  await press(first, "提交意见反馈");
  await isTold(first, /无法连接/);
  // The second tab presses the same form. It has to find out that the first attempt arrived and
  // say so, instead of writing another ticket.
  await press(second, "提交意见反馈");
  await isTold(second, "刚才的消息发送已成功");
  for (const tab of [first, second]) {
    await expect(field(tab, "详细内容")).toHaveValue("");
    await expect(tab.getByAltText("工单图片1")).toBeHidden();
  }
  expect((await member.get("/support/tickets")).items).toHaveLength(1);
});

test("what is typed for a proof stays while a tab that has not heard of that sign-up makes another", async ({
  db,
  newMember,
  openTabs,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const values = {
    publisherId: publisher.session.user.id,
    totalSlots: 1,
    steps: [step("info")("填写订单号")],
  };
  const [first, second] = await openTabs(worker);
  // Keeps the second tab from reading the member's sign-ups, so it never hears of the one made in
  // the first tab.
  await second.route("**/applications/mine*", (route) => route.abort());
  // Each call makes a task of its own and finds it in the hall by name. The names come from
  // newPhone, which serves here as a source of distinct strings.
  const signUpIn = async (tab: Page, name: string) => {
    await db.transaction((tx) => displayTask(tx, { ...values, title: name, bountyName: name }));
    await openTab(tab, "任务大厅");
    await tab.getByLabel("搜索任务").fill(name);
    await tab.locator("#hallTasks").getByRole("button", { name }).click();
    await press(tab, /^立即报名/);
  };
  const [name, other] = [newPhone(), newPhone()];
  await signUpIn(first, name);
  const orderNo = first.getByLabel("第1步需要填写的信息");
  await orderNo.fill("1001");
  // The second tab now signs up for another task with an incomplete list in hand. It must not drop
  // the draft of a sign-up it does not know.
  await signUpIn(second, other);
  await expect(button(second, "提交任务")).toBeVisible();
  await first.reload();
  await first.evaluate("korvelOpenApplicationsPage()");
  await first.getByLabel(`查看${name}任务详情`).click();
  await expect(orderNo).toHaveValue("1001");
});

test("a membership whose answer hangs in one tab is not bought again in the other", async ({
  db,
  newMember,
  openTabs,
}) => {
  const buyer = await newMember();
  await fund({ db }, buyer.session.user, { bountyCents: 200_00 });
  const tabs = await openTabs(buyer);
  // Both tabs are brought to the last step before either pays, so the second one still offers a
  // purchase that the first has already made.
  for (const tab of tabs) {
    await openMine(tab);
    await press(tab, /查看权益/);
    await press(tab, "开通月度会员 · ¥59.00");
    await press(tab, /^悬赏钱包/);
  }
  const [first, second] = tabs;
  // The purchase is passed on to the server, but its response is never handed to the page, so the
  // first tab goes on waiting. The promise resolves once the server has answered.
  const arrived = new Promise<void>((resolve) =>
    first.route("**/product-orders", (route) => route.fetch().then(() => resolve())),
  );
  await press(first, "确认钱包支付");
  // Without this wait the second press could reach the server first, and the test would not show a
  // repeated purchase.
  await arrived;
  await press(second, "确认钱包支付");
  await isTold(second, "购买成功");
  await expect(button(first, "确认钱包支付")).toBeHidden();
  // 200.00 less one membership at 59.00 leaves 141.00. Paid twice, it would be 82.00.
  expect((await buyer.get("/wallet")).account.bounty_balance_cents).toBe(141_00);
});

test("what an administrator writes stays while another tab shows a colleague's newer version", async ({
  newMember,
  openTabs,
}) => {
  const [administrator, colleague] = await Promise.all([
    newMember({ role: "admin" }),
    newMember({ role: "admin" }),
  ]);
  const text = {
    ...{ slug: "two-tabs", title: "夜间维护", summary: "", content: "今晚维护" },
    ...{ audience: "all", published: false, sortOrder: 0, scheduledPublishAt: null },
  };
  await colleague.post("/admin/content", { ...text, type: "announcement" });
  const [{ id }] = (await colleague.get("/admin/content?q=two-tabs")).items;
  const [first, second] = await openTabs(administrator);
  const open = async (tab: Page) => {
    await openConsole(tab, "内容与公告");
    await send(filter(tab), { q: "two-tabs" });
    await press(tab, "编辑");
    return tab.locator("[data-phase6-content-editor] form");
  };
  // This form is opened before the colleague's change and the next one after it, so the two tabs
  // show versions 1 and 2 of the same entry.
  const older = await open(first);
  await colleague.patch(`/admin/content/${id}`, { ...text, title: "今晚维护", expectedVersion: 1 });
  const newer = await open(second);
  const title = older.getByLabel("标题");
  await title.press("End");
  // The keys come 40 milliseconds apart, so the exchange between the tabs happens while the typing
  // is still going on.
  await title.pressSequentially("改到本周日凌晨两点至四点", { delay: 40 });
  // The newer form shows the words written on the older version beside its own fields. Neither
  // title field is overwritten by the other tab.
  await expect(newer.locator(".older-words")).toContainText("凌晨两点至四点");
  await expect(title).toHaveValue("夜间维护改到本周日凌晨两点至四点");
  await expect(newer.getByLabel("标题")).toHaveValue("今晚维护");
});

test("a message that failed and a half typed one outlast a reload, and are sent once", async ({
  db,
  newMember,
  openTabs,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const task = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  await signUp(worker, task);
  const peerId = worker.session.user.id;
  // The conversation is created first because its id is needed for the address to block and for
  // the row to open.
  const { conversation } = await publisher.post("/conversations", { taskId: task.id, peerId });
  const path = `/conversations/${conversation.id}/messages`;
  const [first, second] = await openTabs(worker);
  const openChat = async (tab: Page) => {
    await press(tab, /^待处理/);
    await tab.locator(`#pendingCenterPage [data-real-conversation="${conversation.id}"]`).click();
  };
  await openChat(first);
  // Only sending fails; reading the chat goes on. The route outlasts the reload below, so from
  // here on only the second tab can send.
  await first.route(`**${path}`, (route) =>
    route.request().method() === "POST" ? route.abort() : route.fallback(),
  );
  const input = (tab: Page) => tab.getByLabel("输入消息");
  await input(first).fill("截图已经补上");
  await press(first, "发送");
  await expect(first.getByText("发送失败")).toBeVisible();
  await input(first).fill("请再看");
  // The second tab had no chat open while the first was typing. After a reload both have to show
  // the failed message as well as the half typed one.
  for (const tab of [first, second]) {
    await tab.reload();
    await openChat(tab);
    await expect(tab.locator(".chat-message.mine")).toContainText("截图已经补上");
    await expect(tab.getByText("发送失败")).toBeVisible();
    await expect(input(tab)).toHaveValue("请再看");
  }
  await press(second, "重新发送");
  // The retry was made in the other tab, yet the mark has to vanish here too, or the worker could
  // send the message again.
  await expect(first.getByText("发送失败")).toBeHidden();
  // The draft is already in the second tab's field, so pressing send is enough, and it has to
  // empty the first tab's field as well.
  await press(second, "发送");
  await expect(input(first)).toHaveValue("");
  // Read from the publisher's side: the exact list shows that each message arrived once and in the
  // order it was written.
  await expect
    .poll(async () => (await publisher.get(path)).items.map(({ content }: { content: string }) => content))
    .toEqual(["截图已经补上", "请再看"]);
});
