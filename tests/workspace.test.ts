/*
 * Drives the app in a browser as a publisher and compares what the screens did with the server's
 * settings and the exported workbook. The first test goes through the tools of one task, reads
 * back what was saved, and ends by stopping the recommendation. The second approves orders,
 * exports them, and reads the workbook as downloaded and as built inside the page. Most steps
 * start from the screen the one before left open, so their order matters.
 */
import { readFileSync } from "node:fs";
import { type Download, expect, type Page } from "@playwright/test";
import { readWorkbook } from "../rules/workbook/workbook-testing";
import { button, goBack, isTold, press, signUp, test } from "./helpers/journey";
import { handIn, openMyTasks, play, tap, taskOf } from "./helpers/review-steps";
import { expectUsable } from "./helpers/usable";

/**
 * Takes the promise of a download, because waiting for it has to begin before the press that
 * starts it. `path()` resolves once the file is complete.
 */
const opened = async (download: Promise<Download>) =>
  readWorkbook(readFileSync(await (await download).path()));

async function openTool(page: Page, name: string) {
  await tap(page, 'data-task-action="workspace"');
  await press(page, name);
}

test("a task's center tells why it cannot end, and its tools keep what is typed until it is saved", async ({
  db,
  newMember,
  openApp,
}) => {
  const [publisher, member] = await Promise.all([newMember(), newMember()]);
  const task = await taskOf(db, publisher, { recommendationUntil: new Date(Date.now() + 86_400_000) });
  // A cancelled sign-up still counts among the records of the last 24 hours, and is the one that
  // the rules name below.
  await member.post(`/applications/${await signUp(member, task)}/cancel`, { expectedRevision: 0 });
  const settings = async () => (await publisher.get(`/publisher/tasks/${task.id}/settings`)).settings;
  const page = await openApp(publisher);
  await openMyTasks(page);
  await openTool(page, "查看下架退款规则");
  await expect(page.getByText("当前限制：最近24小时内有 1 条报名记录")).toBeVisible();
  await expect(page.getByText("预计可退 ¥23.00，其中剩余赏金 ¥20.00、对应平台手续费 ¥3.00")).toBeAttached();
  await expectUsable(page, "the rules of ending");
  await press(page, "知道了");
  await expectUsable(page, "the management center");

  await press(page, "快捷回复");
  await page.getByLabel("新增回复").fill("请补一张主页截图");
  await page.getByLabel("首次消息自动回复").check();
  await page.getByLabel("自动回复内容").fill("收到，稍后回复");
  // Refreshes the data between typing and saving. The reply found on reopening shows that the
  // typed text survived.
  await page.evaluate("korvelRealApi.sync()");
  await press(page, "保存快捷回复和自动回复");
  await openTool(page, "快捷回复");
  await expect(page.getByText("请补一张主页截图")).toBeVisible();
  await expectUsable(page, "quick replies");
  // Saving takes along what stands in this field, so with the older reply deleted the stored list
  // is 谢谢 alone.
  await page.getByLabel("新增回复").fill("谢谢");
  await press(page, "删除");
  await press(page, "保存快捷回复和自动回复");

  await openTool(page, "时间设置");
  for (const [time, checked] of [
    ["08:00", true],
    ["", false],
  ] as const) {
    // A start time ticks the box, and emptying it clears the box. The start stays empty after the
    // loop, yet ticking the box again gives 00:00, as the saved schedule shows.
    await page.getByLabel("开始时间").fill(time);
    await expect(page.getByLabel("启用展示时间")).toBeChecked({ checked });
  }
  await page.getByLabel("启用展示时间").check();
  await page.getByLabel(/^单次模式/).check();
  await page.getByLabel("结束时间").fill("00:00");
  const pausesItself = page.getByText(/^只在 .* 00:00 至 .* 00:00 展示一次，之后任务自动暂停。$/);
  await expect(pausesItself).toBeVisible();
  await page.getByLabel("启用展示时间").uncheck();
  await expect(pausesItself).toBeHidden();
  await page.getByLabel("启用展示时间").check();
  await page.getByLabel(/^循环模式/).check();
  await page.getByLabel(/^到期暂停/).check();
  await page.getByLabel("暂停时间").fill("");
  await expectUsable(page, "times");
  await press(page, "确认设置");
  await isTold(page, "请选择到期暂停时间");
  await page.getByLabel("暂停时间").fill("2099-01-01T08:00");
  await press(page, "确认设置");

  // Saving while a recommendation runs costs or loses days, so it asks.
  await openTool(page, "推荐悬赏");
  // Arrays must match in full, so a deleted reply that lingered would fail here. The pause time is
  // computed in the page, because the browser's time zone decides which instant 08:00 is.
  expect(await settings()).toMatchObject({
    quickReplies: ["谢谢"],
    autoReply: { enabled: true, message: "收到，稍后回复" },
    displaySchedule: { enabled: true, mode: "daily", start: "00:00", end: "00:00" },
    expiryPauseAt: await page.evaluate(() => new Date(2099, 0, 1, 8).toISOString()),
  });
  await expectUsable(page, "recommendation");
  await press(page, "保存推荐设置");
  await press(page, "确认延长");
  await isTold(page, "推荐时长不足");
  await press(page, "取消");
  await page.getByLabel("加入推荐位").uncheck();
  await press(page, "保存推荐设置");
  await press(page, "确认停止");
  await isTold(page, "推荐展示已停止");
  expect((await settings()).recommendationUntil).toBeNull();
});

test("approved orders are exported, and the file opens with its pictures", async ({
  db,
  newMember,
  openApp,
  request,
}) => {
  const publisher = await newMember();
  const task = await taskOf(db, publisher);
  const ids = await handIn(db, task.id, ["先通过的", "后通过的", "还在等的"]);
  // Approved one after the other, so that the export's order, latest approval first, can be
  // checked.
  for (const id of ids.slice(0, 2)) await play(db, (orders) => orders.approve(id));
  const page = await openApp(publisher);
  await openMyTasks(page);
  await openTool(page, "导出数据");
  // Looked up anew at each use, so it finds the button only while the count is 2. The start in
  // 2099 makes that 0, and emptying the field brings the 2 back.
  const begin = button(page, "开始导出（2 条）");
  await expect(begin).toBeDisabled();
  await page.getByRole("checkbox").check();
  await page.getByLabel("开始时间").fill("2099-01-01T08:00");
  await press(page, "《会员隐私与验证资料保护须知》");
  await expectUsable(page, "the privacy notice");
  await goBack(page);
  await expect(button(page, "开始导出（0 条）")).toBeDisabled();
  await expect(page.getByText("开始时间不能晚于结束时间")).toBeVisible();
  await page.getByLabel("开始时间").fill("");
  await begin.click();
  await isTold(page, "请选择完整的起止时间");
  await page.getByLabel("开始时间").fill("2020-01-01T08:00");

  // Fails one download only, so the retry below gets the file that was already made.
  await page.route("**/download", (route) => route.abort(), { times: 1 });
  await begin.click();
  await isTold(page, "文件已生成，但下载失败");
  await expectUsable(page, "the export");
  const download = page.waitForEvent("download");
  await press(page, "重新下载");
  const { rows, links } = await opened(download);
  expect(rows.slice(2).map((cells) => cells[2])).toEqual(["后通过的", "先通过的"]);
  expect(rows[2]?.[6]).toContain("139****1234");
  expect((await request.get(links.L4 ?? "")).headers()["content-type"]).toBe("image/png");

  // Lasts until the page is loaded again, so the reload further down also ends the disguise.
  await page.evaluate(
    `Object.defineProperty(navigator, "userAgent", { value: "Mobile MicroMessenger/8.0" })`,
  );
  await press(page, "重新下载");
  await isTold(page, "微信可能不保存文件");

  // What a host has the app write holds the pictures themselves, or links into the app.
  const bytes = await page.evaluate<number[]>(
    `korvelBuildApprovedXlsx("${task.id}").then(({ blob }) => blob.arrayBuffer()).then((all) => [...new Uint8Array(all)])`,
  );
  // The bytes came out of the page as plain numbers, since a Blob cannot be returned from it. Two
  // approved orders with two pictures each make four images.
  expect(readWorkbook(Buffer.from(bytes)).parts.has("xl/media/image4.png")).toBe(true);
  const link = await page.evaluate<string>(
    `korvelBuildApprovedExport("${task.id}").then((made) => made.evidenceLinks[1])`,
  );
  await page.goto(link);
  // Going to an address that differs only after the `#` loads nothing, so the reload makes the app
  // open the picture from the address alone.
  await page.reload();
  await expect(page.getByRole("dialog", { name: "验证图 2/2" })).toBeVisible();
});
