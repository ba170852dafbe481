/*
 * Browser journeys that look for tasks, posts and stores: by search, type and scrolling, from a
 * list that has grown old, with an input method, and with replies that come late or not at all.
 * The tests make their members through the fixtures, change rows directly in the database where
 * needed, and judge by what the page shows. The hall is shared with other journeys, so the two
 * tests that add tasks search by a bounty name of their own and pause those tasks when they
 * finish. Failed or delayed replies are staged with routes that act on one request and then step
 * aside.
 */
import { expect, type Page } from "@playwright/test";
import { eq } from "drizzle-orm";
import { tasks } from "../server/database/schema";
import { post as writePost } from "../server/starting-data/sample/talk";
import { displayTask } from "../server/starting-data/task";
import { button, goBack, openTab, press, test } from "./helpers/journey";
import { expectUsable } from "./helpers/usable";

const hallRows = (page: Page) => page.locator("#hallTasks .task-row");

/** Keeps the replies to some requests back until the function given back is called. */
async function holdBack(page: Page, address: string) {
  // The promise runs its callback at once, so the real resolver has replaced this empty function
  // before the route is set.
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  // Just the first matching request waits. A later one to the same address goes straight through.
  await page.route(address, (route) => released.then(() => route.continue()), { times: 1 });
  return async () => {
    // The wait for the reply starts before the request is let go, or a quick reply could pass
    // unnoticed.
    const reply = page.waitForResponse(address);
    release();
    await (await reply).finished();
    // Gives the page time to handle the reply.
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)));
  };
}

test("the last of many tasks is found by search, type and scrolling", async ({ db, newMember, openApp }) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const publisherId = publisher.session.user.id;
  await db.transaction(async (tx) => {
    // Old ones: they push no task of another journey off the first page.
    const old = { publisherId, bountyName: "长尾", approvedAt: new Date("2020-01-01") };
    // Made ahead of the other 105 and approved at the same moment, this one falls outside the
    // first 100 rows.
    await displayTask(tx, { ...old, title: "最后一个", category: "后续回收" });
    for (let number = 0; number < 105; number++) await displayTask(tx, { ...old, title: `第${number}个` });
  });
  const page = await openApp(worker);
  const last = hallRows(page).filter({ hasText: "最后一个" });
  await openTab(page, "任务大厅");
  // The full first page is awaited before the absence of the last task is checked; in a hall still
  // loading, that check would pass for nothing.
  await expect(hallRows(page)).toHaveCount(100);
  await expect(last).toHaveCount(0);

  await page.getByRole("searchbox").fill("最后一个");
  await expect(hallRows(page)).toHaveText([/最后一个/]);
  // The bounty name fits all 106 tasks: 100 come at first, and scrolling to the end brings the
  // other 6.
  await page.getByRole("searchbox").fill("长尾");
  await expect(hallRows(page)).toHaveCount(100);
  await hallRows(page).last().scrollIntoViewIfNeeded();
  await expect(hallRows(page)).toHaveCount(106);

  // The first request with a type fails, so the page has to offer a reload, and the reload gets
  // through. The search word is still in place, so type and search apply together.
  await page.route("**/tasks?*category=*", (route) => route.abort(), { times: 1 });
  await press(page, "类型");
  await press(page, "后续回收");
  await press(page, "重新加载");
  await expect(hallRows(page)).toHaveText([/最后一个/]);
  await last.click();
  await expect(button(page, /立即报名/)).toBeEnabled();
  // Paused tasks leave the hall, so these 106 are not in the way of other journeys.
  await db.update(tasks).set({ status: "paused" }).where(eq(tasks.publisherId, publisherId));
});

test("a task that has left the offer since the hall was read takes no sign-up", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const { id: publisherId, publicId: bountyName } = publisher.session.user;
  // Each text serves twice, as the title of a task and as the words its sign-up button must show
  // after the change beside it.
  const changes = [
    ["任务已暂停", { status: "paused" }],
    ["任务已结束", { status: "ended" }],
    ["任务已下架", { status: "violated" }],
    ["名额已抢完", { availableSlots: 0 }],
  ] as const;
  for (const [title] of changes)
    await db.transaction((tx) => displayTask(tx, { publisherId, bountyName, title }));
  const page = await openApp(worker);
  await openTab(page, "任务大厅");
  await page.getByRole("searchbox").fill(bountyName);
  await expect(hallRows(page)).toHaveCount(changes.length);

  for (const [text, change] of changes) {
    // The hall was read before this change, so the row can still be pressed and the detail has to
    // tell the new state.
    await db.update(tasks).set(change).where(eq(tasks.title, text));
    await hallRows(page).filter({ hasText: text }).click();
    // The title holds the same words, so the class narrows the match to the sign-up button.
    await expect(button(page, new RegExp(text)).and(page.locator(".detail-apply"))).toBeDisabled();
    await goBack(page);
  }
  // By now all four have left the offer, and the search still in the box finds nothing.
  await expect(page.getByText("未找到符合条件的任务")).toBeVisible();
  await db
    .update(tasks)
    .set({ status: "paused", availableSlots: 10 })
    .where(eq(tasks.publisherId, publisherId));
});

test("Chinese is typed undisturbed into the searches, and closing one takes its filter away", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  // Playwright's own keyboard cannot compose text as an input method does; the browser's debugging
  // protocol can.
  const keyboard = await page.context().newCDPSession(page);
  // The text given appears when a search finds nothing, so seeing it tells that a search has run.
  const typeWord = async (none: string) => {
    await page.getByRole("searchbox").focus();
    for (const text of ["c", "ce", "ceshi"]) {
      // Each call replaces the letters composed so far, so the field goes from "c" to "ce" to
      // "ceshi".
      await keyboard.send("Input.imeSetComposition", {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      });
      // A sync amid the composition must leave the field alone, since replacing it would break off
      // the typing.
      await page.evaluate("korvelRealApi.sync()");
    }
    // Longer than the pause after which a search begins
    await page.waitForTimeout(400);
    await expect(page.getByText(none)).toBeHidden();
    // This commits the word in place of the composed letters. The field must hold the word alone,
    // and now the search may run.
    await keyboard.send("Input.insertText", { text: "测试无果" });
    await expect(page.getByRole("searchbox")).toHaveValue("测试无果");
    await expect(page.getByText(none)).toBeVisible();
  };
  await openTab(page, "任务大厅");
  await typeWord("未找到符合条件的任务");
  await openTab(page, "发现");
  await press(page, "搜索");
  await typeWord("暂时没有符合条件的内容");
  await press(page, "搜索");
  await expect(page.getByText("暂时没有符合条件的内容")).toBeHidden();
});

test("no late reply opens a store or comments, and people lead to their stores", async ({
  db,
  newMember,
  openApp,
}) => {
  const [reader, author, fan] = await Promise.all([newMember(), newMember(), newMember()]);
  const { id: authorId, displayName } = author.session.user;
  // Gives the author the one follower that the store counts further down.
  await fan.post(`/users/${authorId}/follow`);
  const page = await openApp(reader);
  await expect(page.locator("#homeTasks .task-row").first()).toBeVisible();
  await db.transaction((tx) =>
    writePost(tx, { type: "publisher", authorId, title: "上新", content: "刚刚写的" }),
  );
  await openTab(page, "发现");
  const post = page.getByRole("article").filter({ hasText: displayName });

  for (const [name, address, layer] of [
    [/店铺/, "**/store*", "#store"],
    [/评论/, "**/comments", "#mineSheet"],
  ] as const) {
    // The reader has gone back before the reply comes, so it must not open the layer any more.
    const release = await holdBack(page, address);
    await post.getByRole("button", { name }).click();
    await goBack(page);
    await release();
    await expect(page.locator(layer)).toBeHidden();

    // Now the request fails outright: the reload must fill the layer, with the empty notice of
    // either comments or tasks.
    await page.route(address, (route) => route.abort(), { times: 1 });
    await post.getByRole("button", { name }).click();
    await press(page, "重新加载");
    await expect(page.locator(layer)).toContainText(/暂无评论|暂时没有在线任务/);
    await goBack(page);
  }

  await press(page, `进入${displayName}店铺`);
  await press(page, "粉丝 1");
  const fansRow = button(page, new RegExp(fan.session.user.displayName));
  await expect(fansRow).toBeVisible();
  await expectUsable(page, "粉丝");
  await fansRow.click();
  await expect(page.getByRole("heading", { name: `${fan.session.user.displayName}的店铺` })).toBeVisible();
  await goBack(page);
  await expect(fansRow).toBeVisible();
});
