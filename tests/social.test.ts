/*
 * Plays members in browser pages and checks what each side of a chat, a store, a rating or a
 * report gets to see. Tests create fresh members, seed tasks or posts in a database transaction,
 * then open pages and press controls by their Chinese labels. The order of steps matters: badge
 * numbers and message totals add up what earlier steps left behind. Some steps hold back or lose a
 * server answer, and the closing checks often ask the API directly, because a page could show a
 * state that was never saved.
 */
import { expect, type Page } from "@playwright/test";
import { inArray } from "drizzle-orm";
import { notices } from "../server/database/schema";
import { phones } from "../server/starting-data/sample";
import { post as writePost } from "../server/starting-data/sample/talk";
import { displayTask } from "../server/starting-data/task";
import { button, goBack, isTold, loseReply, press, review, signUp, submit, test } from "./helpers/journey";
import { personAt } from "./helpers/people";
import { choose, picture, video } from "./helpers/pictures";

test("worker and publisher talk: everything arrives once, in order, without a reload", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const task = await db.transaction(async (tx) => {
    // Badges shall count the messages of this conversation only.
    await tx
      .delete(notices)
      .where(inArray(notices.userId, [worker.session.user.id, publisher.session.user.id]));
    return displayTask(tx, { publisherId: publisher.session.user.id });
  });
  // The path below reaches the chat through 我的接单 and 继续任务, so the worker needs a sign-up for this
  // task first.
  await signUp(worker, task);
  const [mine, theirs] = await Promise.all([openApp(worker), openApp(publisher)]);
  const { displayName } = worker.session.user;
  // A locator is looked up anew at each use, so this one function serves both pages and follows
  // the list as it grows. The publisher's page names the region the same way.
  const shown = (page: Page) => page.getByRole("region", { name: "与发布者会话" }).locator(".chat-message");

  // The worker writes from the task
  await press(mine, /待处理/);
  await press(mine, /我的接单/);
  await press(mine, "继续任务");
  await press(mine, "联系TA");
  const say = async (page: Page, text: string) => {
    await page.getByLabel("输入消息").fill(text);
    await press(page, "发送");
  };
  await say(mine, "您好");
  // A single pattern makes Playwright insist on one matching element, so this also fails if the
  // bubble is shown twice.
  await expect(shown(mine)).toHaveText(/您好/);

  // The publisher sees the news in every list, and no more once it is read
  const unread = (page: Page) => page.locator("[aria-label$=条未读]:visible");
  await press(theirs, /待处理/);
  await expect(unread(theirs)).toHaveText("1");
  await press(theirs, new RegExp(displayName));
  await expect(shown(theirs)).toHaveText(/您好/);
  await expect(theirs.getByRole("button", { name: /查看任务/ })).toBeVisible();
  await goBack(theirs);
  // Opening the chat is what marks it read. Back in the list, the badge has to be gone altogether,
  // not merely show a zero.
  await expect(unread(theirs)).toHaveCount(0);
  await goBack(theirs);
  await press(theirs, "我的");

  for (const [kind, file] of [
    ["图片", picture],
    ["视频", video],
  ] as const) {
    // Waiting for the confirmation at the end of each round keeps the picture ahead of the video.
    // The final check relies on them standing at positions 1 and 2.
    await press(mine, "发送图片或视频");
    await choose(button(mine, kind), file);
    await expect(mine.getByText(`${kind}已发送`)).toBeVisible();
  }
  // The server keeps the message, but its reply never comes
  await loseReply(mine, "**/messages");
  await say(mine, "都发给您了");
  await expect(shown(mine).last()).toHaveText(/都发给您了$/);
  // A lost reply must not bring the sent words back into the field or take the focus from it, or
  // the worker would send them again.
  await expect(mine.getByLabel("输入消息")).toBeFocused();
  await expect(mine.getByLabel("输入消息")).toHaveValue("");

  await press(theirs, /消息中心/);
  // On the entry, and on the row behind it
  await expect(unread(theirs)).toHaveText(["3", "3"]);
  await press(theirs, new RegExp(displayName));
  // The one message read earlier and the three new ones make four. Had the text with the lost
  // reply been stored twice, there would be five.
  await expect(shown(theirs)).toHaveCount(4);
  await say(theirs, "收到，谢谢");

  for (const page of [mine, theirs]) {
    // Given an array, toHaveText compares the number and the order of the bubbles as well as their
    // text. Both pages have to agree, the sender's as well as the receiver's.
    await expect(shown(page)).toHaveText([/您好$/, "", "", /都发给您了$/, /收到，谢谢$/]);
    const [image, film] = [shown(page).nth(1).getByAltText("图片"), shown(page).nth(2).locator("video")];
    // naturalWidth and videoWidth are 0 as long as a file has not loaded, so these values show
    // that the media arrived and could be decoded, not just that the tags exist.
    await expect(image).toHaveJSProperty("naturalWidth", 1);
    await expect(film).toHaveJSProperty("videoWidth", 16);
  }
  // The worker had the chat open when the answer came, so it has to count as read without another
  // press. Polling allows for the read mark reaching the server a little later.
  await expect.poll(async () => (await worker.get("/conversations/unread-count")).count).toBe(0);
});

test("a store is followed from a discover card, and a comment comes and goes", async ({
  db,
  newMember,
  openApp,
}) => {
  const [reader, author] = await Promise.all([newMember(), newMember()]);
  const { id: authorId, displayName } = author.session.user;
  await db.transaction((tx) =>
    writePost(tx, { type: "publisher", authorId, title: "上新", content: "今天有新任务" }),
  );
  const page = await openApp(reader);

  await press(page, "发现");
  await press(page, `进入${displayName}店铺`);
  const store = page.getByRole("region", { name: `${displayName}的店铺` });
  // Told as a failure, it would be pressed again, and undone.
  await loseReply(page, "**/follow");
  await store.getByRole("button", { name: "＋关注" }).click();
  await isTold(page, "关注关系已保存");
  // The author is new, so this follow is the only one. A second press that undid it would bring
  // the figure back to 0.
  await expect(store).toContainText("粉丝 1");
  await goBack(page);
  await press(page, "关注");
  const posts = page.getByRole("region", { name: "发现" }).getByRole("article");
  // The s flag lets the dot cross line breaks between the author's name and the text. One pattern
  // in the array means one post: the reader follows nobody else.
  await expect(posts).toHaveText([new RegExp(`${displayName}.*今天有新任务`, "s")]);

  await press(page, "评论 0");
  // On a slow line he writes on, and closes the sheet: neither takes his words.
  const comment = page.getByLabel("评论内容");
  // The empty function only gives the variable something callable to start with. The Promise
  // constructor runs its callback at once, so answer is the resolver by the next statement.
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => (answer = resolve));
  // Holds the first matching request until answer is called. With times set to 1 the second
  // comment goes through undisturbed.
  await page.route("**/comments", (route) => isAnswered.then(() => route.fallback()), { times: 1 });
  await comment.fill("等了很久");
  await press(page, "发布评论");
  // Typed while the first comment still waits for its answer. When that answer comes, it may clear
  // only what was sent, not these words.
  await comment.fill("还有一句");
  answer();
  const comments = page.getByRole("dialog", { name: "动态评论" }).getByRole("article");
  await expect(comments).toHaveText(/等了很久/);
  // Closes the sheet with the second comment unsent. The card now counts 1, and opening it again
  // has to bring the draft back.
  await goBack(page);
  await press(page, "评论 1");
  await expect(comment).toHaveValue("还有一句");
  await press(page, "发布评论");
  await expect(comments).toHaveText([/还有一句/, /等了很久/]);
  await expect(comment).toHaveValue("");
  // Has to be registered before the click: without a listener Playwright dismisses a dialog, and
  // the comment would stay.
  page.on("dialog", (dialog) => dialog.accept());
  // The newest comment stands first, so this deletes 还有一句 and leaves 等了很久. The count on the card
  // then falls from 2 to 1.
  await comments.getByRole("button", { name: "删除" }).first().click();
  await expect(comments).toHaveText([/等了很久/]);
  await goBack(page);
  await expect(posts.getByRole("button", { name: "评论 1" })).toBeVisible();
});

test("a rating changes the store's figure, and a report reaches the administrators with its picture", async ({
  db,
  baseURL,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const publisherId = publisher.session.user.id;
  const task = await db.transaction((tx) => displayTask(tx, { publisherId }));
  // The rating is reached through 已完成, so the work has to be submitted and approved before the
  // page opens.
  await review(publisher, await submit(db, worker, task), { decision: "approve" });
  const page = await openApp(worker);

  await press(page, "我的");
  await press(page, /我的报名/);
  await press(page, /已完成/);
  await press(page, "评价");
  await page.getByRole("radio", { name: "2星" }).click();
  await press(page, "审核久");
  await press(page, "提交评价");
  await expect(page.getByRole("button", { name: "已评价 · 2星" })).toBeVisible();
  await press(page, "查看详情");
  await press(page, "进入发布者店铺");
  // The publisher is new, so the 2-star rating is the only one. It does not count as favourable,
  // which makes 0 out of 1.
  await expect(page.getByRole("region", { name: /的店铺/ })).toContainText("0%好评率");
  await goBack(page);

  await press(page, "更多操作");
  await press(page, "举报任务");
  await page.getByLabel("诱导私下交易").check();
  // The task id makes the text unique, so the report can be picked out of the administrators'
  // list, which may hold others.
  const description = `要求在平台外交易 ${task.id}`;
  await page.getByRole("textbox", { name: "举报说明" }).fill(description);
  // The wait starts before the file is chosen and is awaited afterwards. Started later it could
  // miss the request; awaited here it would never end.
  const announced = page.waitForRequest("**/files/sts-credentials");
  await choose(button(page, /^上传证据截图/));
  expect((await announced).postDataJSON()).toMatchObject({ originalName: picture.name });
  await expect(page.getByAltText("举报证据截图1")).toBeVisible();
  await press(page, "提交举报");
  await isTold(page, "举报已提交到平台真实工单");

  const administrator = await personAt(`${baseURL}`, phones.administrator);
  const { items } = await administrator.get("/admin/reports");
  const report = items.find((item: { description: string }) => item.description === description);
  expect(report).toMatchObject({ category: "诱导私下交易", evidence: [expect.any(String)] });
  // page.request sends the cookies of the worker's browser context. Fetching the stored link shows
  // that the evidence can be opened as a picture, not merely that some string was saved.
  expect((await page.request.get(report.evidence[0])).headers()["content-type"]).toBe("image/jpeg");
});

test("back closes one layer after the other, and what was typed is still there", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const { id: publisherId, displayName } = publisher.session.user;
  const task = await db.transaction(async (tx) => {
    await writePost(tx, { type: "publisher", authorId: publisherId, title: "上新", content: "今天有新任务" });
    return displayTask(tx, { publisherId });
  });
  await signUp(worker, task);
  const page = await openApp(worker);
  await press(page, "发现");
  await press(page, "搜索");
  await page.getByLabel("搜索发现").fill(displayName);

  const layer = (name: string | RegExp) => page.getByRole("region", { name });
  const store = layer(`${displayName}的店铺`);
  // Ordered from the bottom layer to the top one. closeOne relies on this order, so a new layer
  // belongs at the place where it opens.
  const layers = [
    store,
    layer("任务详情"),
    layer("与发布者会话"),
    page.getByRole("heading", { name: "聊天举报" }),
  ];
  await press(page, `进入${displayName}店铺`);
  await store.locator("[data-task-id]").click();
  await press(page, "联系TA");
  await page.getByLabel("输入消息").fill("还没写完");
  await press(page, "举报");
  const reason = page.getByRole("textbox", { name: "举报说明" });
  await reason.fill("截图还在聊天里");
  // Expects exactly the first left layers to be visible, then goes back once. closeOne(3), for
  // example, wants store, task and chat shown and the report form gone. goBack has to answer true
  // as long as it closed something.
  const closeOne = async (left: number) => {
    const shown = () => Promise.all(layers.map((each) => each.isVisible()));
    await expect.poll(shown).toEqual(layers.map((_, position) => position < left));
    expect(await goBack(page)).toBe(true);
  };
  await closeOne(4);
  await closeOne(3);
  const menu = page.getByRole("dialog", { name: "任务更多操作" });
  const question = page.getByRole("dialog", { name: "屏蔽任务" });
  // The menu and the question lie on top of the task without being in layers. Going back may close
  // only them, which closeOne(2) then confirms by finding both store and task still there.
  await press(page, "更多操作");
  await goBack(page);
  await expect(menu).toBeHidden();
  await press(page, "更多操作");
  await press(page, "屏蔽任务");
  await goBack(page);
  await expect(question).toBeHidden();
  await closeOne(2);
  await closeOne(1);
  // No layer is left, so goBack answers false, and the search text typed before the first layer
  // opened is unharmed.
  expect(await goBack(page)).toBe(false);
  await expect(page.getByLabel("搜索发现")).toHaveValue(displayName);
  // Leaving the question by going back must not count as a yes: the server holds no blocked task.
  expect((await worker.get("/task-blocks/mine")).items).toEqual([]);

  // Reaches the same chat by another way, through the message centre, to show that the drafts
  // belong to the conversation and not to the path that led there.
  await press(page, "我的");
  await press(page, /消息中心/);
  await press(page, new RegExp(displayName));
  await expect(page.getByLabel("输入消息")).toHaveValue("还没写完");
  await press(page, "举报");
  await expect(reason).toHaveValue("截图还在聊天里");
  // The restored text 截图还在聊天里 has 7 characters, so the counter has to follow a restored draft as
  // it follows typing.
  await expect(page.locator("#chatReportCount")).toHaveText("7");
  await page.getByLabel("私下交易").check();
  await choose(button(page, /^上传截图/));
  await press(page, "提交举报");
  await isTold(page, "举报已提交到平台真实工单");
  // Once the report is sent its draft is used up: the form opens again without the old words or
  // the old picture.
  await press(page, "举报");
  await expect(reason).toHaveValue("");
  await expect(page.getByAltText("举报证据1")).toHaveCount(0);
});
