/*
 * Drives two tabs of one browser context through the same publishing form and checks how many
 * tasks and charges come of it. The `tabs` fixture funds a new publisher, fills in the form in the
 * first tab and lets the second pick it up, so a test starts with both at the steps and ¥23 to
 * pay. The tests then act in either tab, at times with one of them cut off from storage events,
 * and ask the server for the outcome.
 */
import { expect, type Page } from "@playwright/test";
import { fund } from "../server/testing/money";
import { goBack, isTold, test as journey, openTab, press } from "./helpers/journey";
import { keepSession } from "./helpers/people";
import { addPictureStep, fillBasics, named } from "./helpers/publishing-steps";

interface Tabs {
  first: Page;
  second: Page;
  /** How many tasks there are, and what is left of ¥100 */
  outcome: () => Promise<number[]>;
}

const steps = (page: Page) => page.locator("[data-step-summary] b");

/** Two tabs of one browser with the same form open, ready to be sent for ¥23 */
const test = journey.extend<{ tabs: Tabs }>({
  async tabs({ db, newMember, context }, use) {
    const publisher = await newMember();
    await fund({ db }, publisher.session.user, { bountyCents: 100_00 });
    await keepSession(context, publisher.session);
    // A tab that the phone has put to sleep hears of the others late, or never.
    await context.addInitScript(`
      const missed = [];
      addEventListener("storage", (event) => {
        if (!window.isAsleep) return;
        event.stopImmediatePropagation();
        missed.push(new StorageEvent("storage", event));
      });
      window.wake = () => {
        window.isAsleep = false;
        for (const event of missed) dispatchEvent(event);
      };
    `);
    // The script above runs in each document these pages load, so a reload also ends the sleep and
    // drops what was missed. Its listener is in place before the app's own, which is why it can
    // hold an event back. `wake` has to clear `isAsleep` before the replay: otherwise the replayed
    // events would be queued again in the very array being looped over.
    const [first, second] = [await context.newPage(), await context.newPage()];
    await first.goto("/");
    await openTab(first, "任务大厅");
    await first.locator("#hall [data-publish-entry]").first().click();
    await press(first, "简单帮忙");
    await fillBasics(first, "2");
    await press(first, /^下一步/);
    await addPictureStep(first, "收集截图", "上传截图");
    await expect(steps(first)).toHaveCount(1);
    // Nothing is clicked in this tab, so the step it shows can only come from the stored form. The
    // total is 10 × ¥2 plus 15%, or ¥23.
    await second.goto("/");
    await expect(steps(second)).toHaveCount(1);
    await expect(second.getByText("合计 ¥23.00")).toBeVisible();
    const outcome = async () => [
      (await publisher.get("/publisher/tasks")).items.length,
      (await publisher.get("/wallet")).account.bounty_balance_cents,
    ];
    await use({ first, second, outcome });
  },
});

async function submit(page: Page, told = "任务已提交平台审核") {
  await press(page, "提交上架审核");
  await isTold(page, told);
}

test("a form that a second tab has opened too is one task, charged once", async ({ tabs }) => {
  await tabs.second.evaluate("window.isAsleep = true");
  // The second tab still shows the form when its turn comes, and is told of success like the
  // first. A second charge would leave 54_00 instead of 77_00.
  for (const page of [tabs.first, tabs.second]) await submit(page);
  expect(await tabs.outcome()).toEqual([1, 77_00]);
});

test("each tab goes on where the other has stopped, and a sent form is gone from both", async ({ tabs }) => {
  const { first, second, outcome } = tabs;
  await addPictureStep(second, "图文说明", "点击注册");
  await expect(steps(first)).toHaveText(["上传截图", "点击注册"]);
  await press(first, "上一步");
  // 20 × ¥2 plus 15% is ¥46, which leaves the 54_00 expected below.
  await named(first, "quantity").fill("20");
  await expect(second.getByText("合计 ¥46.00")).toBeVisible();
  // While a word is being composed nothing is drawn, and the fields are older than the form.
  await named(second, "title").dispatchEvent("compositionstart");
  await named(first, "description").fill("改过的说明");
  await expect.poll(() => second.evaluate("korvelReadPublisherForm().description")).toBe("改过的说明");
  await named(second, "title").dispatchEvent("compositionend");
  await press(first, /^下一步/);
  await submit(first);
  expect(await outcome()).toEqual([1, 54_00]);

  await isTold(second, "该任务已在另一个页面提交");
  await second.evaluate("korvelOpenPublisherCreate()");
  await press(second, "简单帮忙");
  await expect(named(second, "title")).toHaveValue("");
});

test("a step that is open in both tabs is sent as it was saved, not as the other has left it", async ({
  tabs,
}) => {
  const { first, second } = tabs;
  await steps(first).click();
  await first.getByLabel("步骤说明").fill("写到一半");
  await second.reload();
  await expect(second.getByLabel("步骤说明")).toHaveValue("写到一半");
  // An unsaved step holds up only the tab it is left open in: the first tab can still finish, save
  // and send it.
  await goBack(second);
  await isTold(second, "第1步的修改尚未保存");
  await first.getByLabel("步骤说明").fill("写完了");
  await press(first, "保存步骤");
  await submit(first);
});

test("a tab that hears late of a sent form leaves the next one alone", async ({ tabs }) => {
  const { first, second } = tabs;
  await second.evaluate("window.isAsleep = true");
  await submit(first);
  await first.evaluate("korvelOpenPublisherCreate()");
  await press(first, "简单帮忙");
  await named(first, "title").fill("下一个任务");
  // The replayed events are about the form already sent, while storage by now holds the next one.
  // The reload shows that the late tab has not cleared it.
  await second.evaluate("wake()");
  await isTold(second, "该任务已在另一个页面提交");
  await first.reload();
  await expect(named(first, "title")).toHaveValue("下一个任务");
});

test("a form whose task another tab has paid for says so, and can then be another task", async ({ tabs }) => {
  const { first, second, outcome } = tabs;
  // The draft is made, and the balance does not suffice.
  await press(first, "上一步");
  // 50 × ¥2 plus 15% is ¥115, more than the ¥100 in the wallet.
  await named(first, "quantity").fill("50");
  await press(first, /^下一步/);
  await submit(first, "悬赏钱包余额不足");
  await press(first, "返回发布页面");
  await press(first, "上一步");
  await named(first, "quantity").fill("10");
  await press(first, /^下一步/);

  await first.evaluate("window.isAsleep = true");
  await second.reload();
  await expect(second.getByText("合计 ¥23.00")).toBeVisible();
  await submit(second);
  // The first press after the other tab's payment only informs and charges nothing. The next press
  // counts as a deliberate new task, hence a second ¥23.
  await submit(first, "该表单已在另一个页面提交过");
  expect(await outcome()).toEqual([1, 77_00]);
  await submit(first);
  expect(await outcome()).toEqual([2, 54_00]);
});
