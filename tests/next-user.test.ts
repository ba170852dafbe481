/*
 * Checks what a change of user leaves behind in a page that is not loaded afresh, and what a
 * reloaded one says about it. In the first test a worker fills the page with private figures,
 * cases and drafts and signs out, then the publisher signs in on the same page. The others cover
 * changing accounts while a request hangs, and a session replaced under an open tab.
 */
import { expect } from "@playwright/test";
import { PASSWORD } from "../server/starting-data/sample";
import { fund } from "../server/testing/money";
import { button, goBack, openDispute, openTab, press, test } from "./helpers/journey";
import { enter, keepSession, newPhone, signIn } from "./helpers/people";

test("nothing of one user stays in the page for the next", async ({ db, newMember, openApp }) => {
  const phone = newPhone();
  const [worker, publisher] = await Promise.all([newMember(), newMember({ phone })]);
  // An unusual sum, so that finding it in the page later can only mean it was left over.
  await fund({ db }, worker.session.user, { incomeCents: 731_59 });
  await openDispute(db, publisher, worker);
  const page = await openApp(worker);
  await openTab(page, "任务大厅");
  await page.locator("#taskSearch").fill("只有我搜过");
  await expect(page.locator("#hallTasks")).toContainText("未找到");
  await openTab(page, "我的");
  // The private texts must have been on the page first; otherwise their absence after signing out
  // would prove nothing.
  for (const [entry, shown, text] of [
    [/^收益余额/, "#walletPage", "731.59"],
    [/^申诉维权/, "#kvlRealServicePage", "整理旧书清单"],
  ] as const) {
    await press(page, entry);
    await expect(page.locator(shown)).toContainText(text);
    await goBack(page);
  }
  const message = page.getByLabel("详细内容");
  const openFeedback = async () => {
    await press(page, /^消息中心/);
    await press(page, /^意见反馈/);
  };
  await openFeedback();
  await message.fill("只有我写过");
  await goBack(page);
  await goBack(page);
  // Left before its reply, the list of cases must not choose a tab for whoever opens it next.
  const late = page.waitForResponse(/order-disputes\?direction=sent/);
  // Opening and leaving happen in one evaluation, which leaves the reply no chance to be handled
  // in between.
  await button(page, /^申诉维权/).evaluate((entry: HTMLElement) => {
    entry.click();
    document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  });
  await late;
  await openTab(page, "任务大厅");

  // The hall is kept from loading: behind the gate it would show the task's title, as it does to any visitor.
  const hall = /\/api\/v1\/tasks(\?|$)/;
  await page.route(hall, (route) => route.abort());
  await page.evaluate("korvelRealApi.logout()");
  // The markup includes hidden screens, which a check of visible text would pass over. What was
  // typed into fields is not part of it, so the search and the feedback are checked separately
  // below.
  expect((await page.content()).match(/731\.59|整理旧书清单/g)).toBeNull();
  // The next user needs the hall again: its first task row is awaited after signing in.
  await page.unroute(hall);
  await page.getByLabel("手机号", { exact: true }).first().fill(phone);
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  await page.locator(".kvl-auth-submit").first().click();
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
  await expect(page.locator("#taskSearch")).toHaveValue("");
  await expect(page.locator("#hallTasks .task-row").first()).toBeVisible();
  await openTab(page, "首页");
  await expect(page.locator(".poster.on")).toBeVisible();
  await openTab(page, "我的");
  await press(page, /^申诉维权/);
  // The publisher is on the receiving side of the case. A tab left on the worker's sent cases
  // would not show it.
  await expect(page.locator("[data-kvl-rights-case]")).toContainText("被举报方");
  await goBack(page);
  await openFeedback();
  await expect(message).toHaveValue("");
});

test("who has signed in with the wrong account changes it at once, however slow the line is", async ({
  newMember,
  page,
}) => {
  const phones = [newPhone(), newPhone()] as const;
  await Promise.all(phones.map((phone) => newMember({ phone })));
  // A handler that does nothing leaves the request open for good, so whatever waits for it would
  // wait forever.
  await page.route("**/membership-plans", () => {});
  await signIn(page, phones[0]);
  await page.evaluate("korvelRealApi.logout()");
  // The button has to be free again although that request is still unanswered; the second sign-in
  // depends on it.
  await expect(page.locator(".kvl-auth-submit")).not.toHaveClass(/busy/, { timeout: 5000 });
  await enter(page, phones[1]);
});

test("a tab in which another has signed in names him when it is loaded again", async ({
  newMember,
  openApp,
}) => {
  const [she, he] = await Promise.all([newMember(), newMember()]);
  const page = await openApp(she);
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
  await page.reload();
  await expect(page.getByText("这台设备已换成")).toHaveCount(0);
  // Replaces the stored session while the page still runs as the first user. The reload is where
  // the two are found to differ, and the reload before it shows that the same user gets no such
  // notice.
  await keepSession(page, he.session);
  await page.reload();
  await expect(page.getByText(`这台设备已换成「${he.session.user.displayName}」登录`)).toBeVisible();
});
