/*
 * Follows one report from the form to the stored picture. A worker fills in the report on another
 * member's task, leaves it and returns, adds and removes screenshots, and submits while the
 * confirmation of the uploads is still held back. The evidence id from the outgoing request is
 * then used to download the stored picture and measure it.
 */
import { expect, type Page } from "@playwright/test";
import sharp from "sharp";
import { createLimitedLink } from "../server/files/downloads";
import { displayTask } from "../server/starting-data/task";
import { goBack, isTold, openTab, press, test } from "./helpers/journey";
import { expectUsable } from "./helpers/usable";

async function screenshot(width: number, height: number, background: string) {
  const buffer = await sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer();
  return { name: "screenshot.png", mimeType: "image/png", buffer };
}

async function openReport(page: Page) {
  await press(page, "更多操作");
  await press(page, "举报任务");
}

test("a report waits for its pictures and carries those that it shows", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  // The publisher's public id makes the title unique, so the hall shows the right task even beside
  // those of other tests.
  const title = `可疑任务${publisher.session.user.publicId}`;
  await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id, title }));
  const page = await openApp(worker);
  await openTab(page, "任务大厅");
  await page.getByText(title).filter({ visible: true }).first().click();
  const picker = page.locator("#taskReportUpload");
  const previews = page.locator("#taskReportPreviews img");
  const small = await screenshot(300, 300, "teal");

  let letThrough = () => {};
  // Confirm requests wait on this promise until letThrough is called, which keeps the uploads
  // unfinished for as long as the test needs.
  const held = new Promise<void>((resolve) => (letThrough = resolve));
  await page.route("**/files/*/confirm", (route) => held.then(() => route.continue()));

  // One step back loses nothing of it.
  await openReport(page);
  await picker.setInputFiles(small);
  await page.getByText("虚假或欺诈").click();
  await page.locator("#taskReportDescription").fill("要求先私下转账");
  await expect(previews).toHaveCount(1);
  await goBack(page);
  await openReport(page);
  await expect(page.getByLabel("虚假或欺诈")).toBeChecked();
  await expect(page.locator("#taskReportDescription")).toHaveValue("要求先私下转账");
  await expect(previews).toHaveCount(1);

  // One byte above 8 MB. It is refused while the valid picture chosen along with it is still
  // taken, hence two progress bars afterwards.
  const tooLarge = { ...small, buffer: Buffer.alloc(8 * 1024 * 1024 + 1) };
  await picker.setInputFiles([tooLarge, await screenshot(1080, 7800, "orange")]);
  await expect(page.locator("#taskInfoToast")).toHaveText("单张截图不能超过8MB");
  await expect(page.getByRole("progressbar")).toHaveText(["100%", "100%"]);
  await expectUsable(page, "a report with pictures on their way");
  await press(page, "删除第1张截图");
  await expect(previews).toHaveCount(1);
  await expect(page.locator("#taskReportCount")).toHaveText("7");

  // The wait begins before the press, or a quick request could be missed. The uploads are released
  // only after the press, so the submission has to wait for them.
  const sent = page.waitForRequest("**/reports");
  await press(page, "提交举报");
  letThrough();
  await isTold(page, "举报已提交到平台真实工单");
  await expect(page.locator("#taskInfoPage")).toBeHidden();
  const { evidence } = (await sent).postDataJSON();
  expect(evidence).toHaveLength(1);
  const address = await createLimitedLink(db, evidence[0], { seconds: 60, downloads: 1 });
  const arrived = await sharp(await (await page.request.get(address)).body()).metadata();
  // The size tells which picture survived: 1080 × 7800 scaled to a width of 750 gives 7800 × 750 /
  // 1080 ≈ 5417, while the removed one was 300 × 300.
  expect(arrived).toMatchObject({ width: 750, height: 5417 });
});
