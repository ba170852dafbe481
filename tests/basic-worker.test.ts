/*
 * Follows a worker through the app on a page prepared by openBasicServer. The first test goes from
 * searching the hall through a rejected and corrected submission to payment, a cancelled sign-up
 * and the lists that record them; the second keeps a task, visits the publisher's store and
 * comments on a post. Tasks and posts are written straight to the database, and the publisher
 * reviews through the API, so the page is reloaded to show what he decided. A fresh name or title
 * in each test narrows the search to its own tasks.
 */
import { expect, type Page } from "@playwright/test";
import { step } from "../server/starting-data/sample/steps";
import { post as writePost } from "../server/starting-data/sample/talk";
import { displayTask } from "../server/starting-data/task";
import { openBasicServer } from "./helpers/basic-server";
import { button, goBack, isTold, openTab, press, review, test } from "./helpers/journey";
import { newPhone } from "./helpers/people";
import { choosePicture } from "./helpers/pictures";

const rows = (page: Page) => page.locator("#hallTasks .task-row");

test("before a basic server, a worker finds a task, corrects its proof, is paid and reads his lists", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const name = `基本${newPhone()}`;
  // Two slots leave one free after the worker has finished the task. The refusal checked later
  // therefore comes from his own limit and not from a full task.
  const values = { publisherId: publisher.session.user.id, bountyName: name, totalSlots: 2 };
  const steps = [step("screenshot")("上传截图"), step("info")("填写订单号")];
  await db.transaction(async (tx) => {
    // The cheap task is written first and the dear one second, at ¥1.00 and ¥3.00. Their
    // categories differ too, so that the price order and the type filter can each be seen to work.
    await displayTask(tx, { ...values, title: "便宜的", category: "游戏试玩", unitRewardCents: 100, steps });
    await displayTask(tx, { ...values, title: "贵的", category: "其他", unitRewardCents: 300 });
  });
  const page = await openApp(worker);
  await openBasicServer(page);

  await openTab(page, "任务大厅");
  await page.getByRole("searchbox").fill(name);
  await expect(rows(page)).toHaveCount(2);
  await press(page, "高价");
  // An array of patterns checks the order and the number of rows together: both rows with the dear
  // one first, then only the game once the type is chosen.
  await expect(rows(page)).toHaveText([/贵的/, /便宜的/]);
  await press(page, "类型");
  await press(page, "游戏试玩");
  await expect(rows(page)).toHaveText([/便宜的/]);
  await rows(page).click();

  await press(page, /^立即报名/);
  await isTold(page, "报名成功");
  await choosePicture(page, 1);
  // The first step takes a picture and the second this text. The number changes from 1001 to 1002
  // in the correction, which answers the reason given for the rejection.
  await page.getByLabel("第2步需要填写的信息").fill("1001");
  await press(page, /^提交任务/);
  await press(page, "确认提交");
  await isTold(page, "提交成功");

  const [application] = (await worker.get("/applications/mine")).items;
  await review(publisher, application.id, { decision: "reject", reason: "订单号与截图不符", evidence: [] });
  await page.reload();
  await press(page, /^查看原因并修改/);
  await choosePicture(page, 1);
  await page.getByLabel("第2步需要填写的信息").fill("1002");
  await press(page, /提交任务$/);
  await press(page, "提交复审（1/2）");
  await isTold(page, "提交成功");

  // The corrected proof is the second submission, so the approval names revision 2.
  await review(publisher, application.id, { decision: "approve", expectedRevision: 2 });
  await page.reload();
  await openTab(page, "任务大厅");
  await page.getByRole("searchbox").fill(name);
  await rows(page).filter({ hasText: "便宜的" }).click();
  await expect(button(page, "已达到完成次数")).toBeVisible();
  await goBack(page);
  await rows(page).filter({ hasText: "贵的" }).click();
  await press(page, /^立即报名/);
  // The submit button stands for a completed sign-up here. Waiting for it keeps the test from
  // leaving the task before the request has been answered.
  await expect(button(page, "提交任务")).toBeVisible();
  await goBack(page);
  await press(page, /^进入我的报名/);
  await press(page, "取消报名");
  await press(page, "确认取消");
  await isTold(page, "报名已取消");
  await press(page, "已完成 1");
  // The task offered ¥1.00 and the worker receives ¥0.90, so a tenth is held back.
  await expect(page.getByText("奖励已结算：¥0.90")).toBeVisible();
  await press(page, "浏览记录");
  await press(page, "取消报名记录");
  await expect(page.getByText("用户主动取消")).toBeVisible();
});

test("before a basic server, a worker keeps a task, looks into its store and says what he thinks", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const { id: publisherId } = publisher.session.user;
  const title = `旅程${newPhone()}`;
  await db.transaction(async (tx) => {
    await displayTask(tx, { publisherId, title: `${title}甲`, totalSlots: 1 });
    await displayTask(tx, { publisherId, title: `${title}乙`, totalSlots: 1 });
    // The post shares the title with the two tasks, so one fresh value finds all three records.
    await writePost(tx, { type: "publisher", authorId: publisherId, title, content: title });
  });
  const page = await openApp(worker);
  await openBasicServer(page);

  const openTask = (name: string) =>
    rows(page)
      .filter({ hasText: title + name })
      .click();
  await openTab(page, "任务大厅");
  await page.getByRole("searchbox").fill(title);
  await openTask("甲");
  await press(page, "更多操作");
  await press(page, "收藏任务");
  await isTold(page, "任务已收藏");
  await goBack(page);
  await openTask("乙");
  await press(page, "更多操作");
  // Only the first task was kept. The second must still offer to be kept, which shows that the
  // state belongs to the task and is not left over from the one opened before.
  await expect(button(page, "收藏任务")).toBeVisible();
  await goBack(page);
  await press(page, "进入发布者店铺");
  // The publisher is new, so the two tasks written above are all that his store can count.
  await expect(page.locator("#storePublished")).toHaveText("2");
  // Goes back until goBack reports that there is nothing left to leave. The loop has no body,
  // because the call in its condition does the work, and the tab below is opened from the bottom
  // of the stack.
  while (await goBack(page));

  await openTab(page, "发现");
  await page.getByRole("article").filter({ hasText: title }).getByRole("button", { name: "评论 0" }).click();
  await page.getByLabel("评论内容").fill("等了很久");
  await press(page, "发布评论");
  await isTold(page, "评论已写入");
  await expect(page.getByRole("dialog", { name: "动态评论" }).getByRole("article")).toHaveText(/等了很久/);
});
