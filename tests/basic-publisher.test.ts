/*
 * Follows a publisher through two journeys on a page prepared by openBasicServer. In the first he
 * posts a task, has it approved, refreshes and enlarges it, and ends it for a refund; in the
 * second he reviews five submissions, exports data and appeals against a takedown. The
 * administrator's part is done through the API, while the publisher's decisions are made on
 * screen. The counts and amounts build on one another, so changing an early step changes what the
 * later ones must expect.
 */
import { expect, type Page } from "@playwright/test";
import { giveStock } from "../server/holdings/stock";
import { phones } from "../server/starting-data/sample";
import { fund } from "../server/testing/money";
import { openBasicServer } from "./helpers/basic-server";
import { button, goBack, isTold, press, test } from "./helpers/journey";
import { personAt } from "./helpers/people";
import { addPictureStep, fillBasics } from "./helpers/publishing-steps";
import { handIn, openMyTasks, tap, taskOf } from "./helpers/review-steps";

const card = (page: Page) => page.locator(".publisher-task");

test("before a basic server, a publisher posts a task, promotes and enlarges it, and takes his money back", async ({
  db,
  newMember,
  openApp,
  baseURL,
}) => {
  // The publisher is new, so the tabs count only his tasks, while the administrator is the one
  // from the sample data, reached by phone number.
  const [publisher, administrator] = await Promise.all([
    newMember(),
    personAt(`${baseURL}`, phones.administrator),
  ]);
  await fund({ db }, publisher.session.user, { bountyCents: 100_00 });
  const stock = { userId: publisher.session.user.id, reason: "correction" as const };
  // Two refreshes are given: one is spent by hand below, which leaves one in stock when the
  // automatic plan is added.
  await db.transaction((tx) => giveStock(tx, { ...stock, type: "refresh" }, 2));
  const page = await openApp(publisher);
  await openBasicServer(page);
  await openMyTasks(page);
  await press(page, "发布任务");
  await press(page, "下载体验");
  await fillBasics(page, "2");
  await press(page, "下一步：设置步骤");
  await addPictureStep(page, "收集截图", "上传完成页面");
  await press(page, "提交上架审核");
  await isTold(page, "任务已提交平台审核");
  await expect(button(page, "待上架 1")).toBeVisible();

  // A new publisher has just this one task, so the first item is the task posted above.
  const { id } = (await publisher.get("/publisher/tasks")).items[0];
  await administrator.post(`/admin/tasks/${id}/review`, { decision: "approve" });
  await press(page, /^展示中/);
  await press(page, "刷新");
  await press(page, "使用 1 次刷新");
  await isTold(page, "刷新库存已真实扣减并生效");
  await press(page, "加量");
  // This ¥23.00 is half of the ¥46.00 refunded at the end for 20 slots. At ¥2.30 a slot it pays
  // for ten more, beside the ten that the task was published with.
  await press(page, "确认支付 ¥23.00");
  await expect(card(page)).toContainText("悬赏名额：20 个");
  await press(page, "自动刷新");
  await press(page, "添加计划");
  await expect(page.locator(".publisher-plan")).toContainText("每30分钟刷新");
  await press(page, "暂停");
  await isTold(page, "执行计划状态已更新");
  // The plan and the task each have a button named "暂停". Going back first makes the next press
  // pause the task and not the plan.
  await goBack(page);
  await press(page, "暂停");
  await press(page, "已暂停 1");
  await press(page, "下架退款");
  await press(page, "确认下架退款");
  // Nobody has signed up, so the whole sum for the 20 slots comes back: 20 × ¥2.30 = ¥46.00.
  await isTold(page, "任务已下架，真实退款 ¥46.00");
  await expect(button(page, "已下架 1")).toBeVisible();
});

test("before a basic server, a publisher reviews, exports and answers a takedown", async ({
  db,
  newMember,
  openApp,
  baseURL,
}) => {
  const [publisher, administrator] = await Promise.all([
    newMember(),
    personAt(`${baseURL}`, phones.administrator),
  ]);
  // The tasks are made one after the other, which fixes their order in the list: the later one,
  // with a single submission, is expected first, hence 1 before 4.
  const [task, other] = [await taskOf(db, publisher), await taskOf(db, publisher)];
  await handIn(db, task.id, ["第一位", "第二位", "第三位", "第四位"]);
  await handIn(db, other.id, ["别处的"]);
  const page = await openApp(publisher);
  await openBasicServer(page);
  await openMyTasks(page);
  await expect(button(page, /^待审核 \(\d\)$/)).toHaveText(["待审核 (1)", "待审核 (4)"]);
  await expect(button(page, /^其他任务还有/)).toHaveCount(0);

  // The empty tab hides both tasks, and only then does the hint about other tasks appear. It
  // counts all five submissions, 4 + 1.
  await press(page, "已暂停 0");
  await press(page, "其他任务还有 5 条待审核 ›");
  await expect(button(page, "待审核 5")).toBeVisible();
  await tap(page, 'data-review-action="detail"');
  await press(page, "通过");
  await press(page, "确认通过");
  // After a decision the next submission opens by itself, so the rejection below needs no new tap
  // on a detail button.
  await isTold(page, "审核通过，真实结算已完成，已自动进入下一条");
  await press(page, "不通过");
  await page.getByLabel("不通过理由").fill("截图不完整");
  await press(page, "确认不通过");
  await isTold(page, "已驳回并写入真实审核记录，已自动进入下一条");

  await page.evaluate("korvelOpenPublisherCenter('reviews')");
  await expect(button(page, "未通过 1")).toBeVisible();
  await press(page, "全选待审核");
  // One of the five was approved and one rejected, which leaves three for the batch. The total
  // approved is then 1 + 3 = 4.
  await press(page, "批量通过 3");
  await press(page, "确认通过");
  await isTold(page, "已通过 3 条真实审核记录");
  await page.evaluate("korvelOpenPublisherCenter('overview')");
  await expect(page.locator("#publisherPageBody")).toContainText("累计审核通过4");

  await administrator.post(`/admin/tasks/${task.id}/violation`, {
    code: "OUTSIDE",
    reason: "引导私下交易",
    penalty: "停止展示",
    canRectify: true,
  });
  await page.evaluate("korvelOpenPublisherCenter('tasks')");
  await press(page, /^打开任务管理中心/);
  await press(page, "导出数据");
  await page.getByRole("checkbox").check();
  // The wait begins before the press, since a download that starts sooner than its listener would
  // be missed. It is awaited only afterwards, or the test would stand still here.
  const download = page.waitForEvent("download");
  await press(page, "开始导出（1 条）");
  expect((await download).suggestedFilename()).toContain(".xlsx");

  await page.evaluate("korvelOpenPublisherCenter('tasks')");
  await press(page, "违规下架 1");
  await press(page, "提交申诉");
  // The sheet has a button with the same name as the one that opened it, so the search is kept
  // inside the sheet.
  const sheet = page.locator("#mineSheet");
  await sheet.getByRole("button", { name: "提交申诉" }).click();
  await expect(sheet).toContainText("审核中 · 请平台重新核验该任务");
});
