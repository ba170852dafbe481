/*
 * Checks conversations and unread badges under slow, broken and late traffic. Each test builds its
 * tasks and conversations with talk, opens the worker's app and lets the publisher act through the
 * API. Held and aborted requests fix the order of events that would otherwise depend on timing,
 * and in two tests a controlled clock replaces waiting for the next poll. What arrived is checked
 * on the server as well as on screen, so a message shown in the wrong place or sent twice is
 * noticed.
 */
import { expect, type Page } from "@playwright/test";
import { eq } from "drizzle-orm";
import type { Database } from "../server/database/connection";
import { notices } from "../server/database/schema";
import { displayTask } from "../server/starting-data/task";
import { button, goBack, isTold, openTab, press, review, signUp, submit, test } from "./helpers/journey";
import type { Person } from "./helpers/people";
import { choose, heicPhoto } from "./helpers/pictures";

/** A task of the publisher, the worker's sign-up, and their conversation as the publisher has it. */
async function talk(db: Database, worker: Person, publisher: Person, join = signUp) {
  const task = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  const applicationId = await join(worker, task);
  const { conversation } = await publisher.post("/conversations", {
    taskId: task.id,
    peerId: worker.session.user.id,
  });
  const path = `/conversations/${conversation.id}/messages`;
  return {
    applicationId,
    path,
    row: (page: Page) => page.locator(`#pendingCenterPage [data-real-conversation="${conversation.id}"]`),
    // The text doubles as the request id, so messages said in one conversation should have
    // different words.
    say: (content: string) => publisher.post(path, { type: "text", content, clientRequestId: content }),
    received: async () => (await publisher.get(path)).items.map(({ type }: { type: string }) => type),
  };
}

/** Keeps requests back until the function given back is called. */
async function holdBack(page: Page, address: string, method: string) {
  let release = () => {};
  // The promise runs its callback at once, so release is already the real function when holdBack
  // returns it. Once called, the promise stays resolved, and later requests pass without delay.
  const released = new Promise<void>((resolve) => (release = resolve));
  await page.route(address, async (route) => {
    if (route.request().method() === method) await released;
    // Falling back hands the request to routes registered earlier, so a hold can be laid over a
    // route that aborts.
    await route.fallback();
  });
  return release;
}

test("on a slow line, words and pictures reach the person for whom they were meant", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, one, other] = await Promise.all([newMember(), newMember(), newMember()]);
  const [slow, quick] = [await talk(db, worker, one), await talk(db, worker, other)];
  const page = await openApp(worker);
  const releaseThread = await holdBack(page, `**${slow.path}*`, "GET");
  await press(page, /^待处理/);
  await slow.row(page).click();
  // The chat may open before its messages have come or wait for them. Going back only when it is
  // visible allows for both.
  if (await page.locator("#chat").isVisible()) await goBack(page);
  await quick.row(page).click();
  await page.getByLabel("输入消息").fill("只给第二位");
  // The listener is set before the release. Waiting until the late answer has arrived in full
  // gives it the chance to overwrite the second chat before the name is checked.
  const late = page.waitForResponse(`**${slow.path}*`);
  releaseThread();
  await (await late).finished();
  await expect(page.locator("#chatPublisherName")).toHaveText(other.session.user.displayName);
  await press(page, "发送");
  await expect.poll(quick.received).toEqual(["text"]);

  // A picture shows at once, and waits in its own conversation for another try.
  let cuts = 1;
  // Only a POST uses up the one cut, because the method is tested first; reads leave the counter
  // alone. The first picture sent is lost and the next attempt gets through.
  await page.route(`**${quick.path}`, (route) =>
    route.request().method() === "POST" && cuts-- > 0 ? route.abort() : route.fallback(),
  );
  // Registered last, so it runs first: the picture is held, and on release it falls to the route
  // above, which aborts it. This leaves time to move to the other conversation before the failure.
  const releasePicture = await holdBack(page, `**${quick.path}`, "POST");
  await press(page, "发送图片或视频");
  await choose(button(page, "图片"), heicPhoto);
  await isTold(page, "图片无法读取，请截屏后上传截图");
  await press(page, "发送图片或视频");
  await choose(button(page, "图片"));
  await expect(page.locator(".chat-message.mine").last().getByAltText("图片")).toBeVisible();
  await expect(page.getByRole("progressbar")).toBeVisible();
  await goBack(page);
  await slow.row(page).click();
  releasePicture();
  await expect(page.getByText("无法连接后端")).toBeVisible();
  // The worker is told of the failure wherever he is, but the unsent picture must not appear among
  // the messages of the conversation now open.
  await expect(page.locator(".chat-message")).toHaveCount(0);
  await goBack(page);
  await quick.row(page).click();
  // The thread is read at the same address, so the method has to be part of the test to catch the
  // new attempt and not a read.
  const again = page.waitForRequest(
    (request) => request.url().endsWith(quick.path) && request.method() === "POST",
  );
  await press(page, "重新发送");
  expect((await again).postDataJSON().content).toMatch(/^data:image\/jpeg;/);
  await expect(page.getByText("图片已发送")).toBeVisible();
  // The retry leaves exactly one picture behind the text, and the first person has received
  // nothing at all.
  expect([await quick.received(), await slow.received()]).toEqual([["text", "image"], []]);
});

test("a chat says when it cannot be read, and marks nothing read while it lies under another page", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const { row, say, path } = await talk(db, worker, publisher);
  const unread = async () => (await worker.get("/conversations/unread-count")).count;
  await say("第一句");
  const page = await openApp(worker);
  await page.clock.install();
  // The app is loaded again after the clock is installed, so that its timers are set on the
  // controlled clock from the start.
  await page.reload();
  await page.route(`**${path}*`, (route) => route.abort());
  await press(page, /^待处理/);
  await row(page).click();
  await expect(button(page, "重新加载")).toBeVisible();
  await page.unrouteAll();
  // Nobody presses the reload button: moving the clock by three seconds is enough for the chat to
  // ask again, show the message and mark it read.
  await page.clock.runFor(3000);
  await expect(page.locator(".chat-message")).toHaveText([/第一句/]);
  await expect.poll(unread).toBe(0);

  // The reply that brings the next message is on its way when the chat is covered.
  const release = await holdBack(page, `**${path}*`, "GET");
  const asked = page.waitForRequest(`**${path}?after=*`);
  await page.clock.runFor(3000);
  // The request has to be under way before the chat is covered. It is held before it reaches the
  // server, so its answer will still include the message said afterwards.
  await asked;
  await page.locator(".chat-task > button").click();
  await say("第二句");
  release();
  await expect(page.locator(".chat-message")).toHaveCount(2);
  await page.clock.runFor(6000);
  // The second message was drawn under the other page, and six more seconds have passed there. It
  // must still count as unread until the worker returns to the chat, which the last lines check.
  expect(await unread()).toBe(1);
  await goBack(page);
  await page.clock.runFor(3000);
  await expect.poll(unread).toBe(0);
});

test("a message, a rejection and an approval show on the badges while the app stays open", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const submitted = () => talk(db, worker, publisher, (who, task) => submit(db, who, task));
  const [first, second] = [await submitted(), await submitted()];
  // Setting up the applications may leave notices for the worker. Deleting them lets the badge
  // start at nothing, so the counts below come only from this test.
  await db.delete(notices).where(eq(notices.userId, worker.session.user.id));
  const page = await openApp(worker);
  await page.clock.install();
  await page.reload();
  const [onTab, onPending] = [page.locator("#mineTabUnread"), page.locator("#homePendingNews")];
  await expect(page.locator("#homePendingCount")).toHaveText("2");
  await page.evaluate("korvelRealApi.sync()");
  await expect(onTab.or(onPending).filter({ visible: true })).toHaveCount(0);

  await first.say("在吗");
  await page.clock.fastForward(30_000);
  await expect(onTab).toHaveText("1");
  await expect(onPending).toBeVisible();

  await review(publisher, first.applicationId, { decision: "reject", reason: "截图不清晰", evidence: [] });
  await review(publisher, second.applicationId, { decision: "approve" });
  // The home tab is opened anew on every attempt. The short timeout inside makes a stale count
  // give way quickly to another try instead of using up the time on one look.
  await expect(async () => {
    await openTab(page, "首页");
    // One chat message and two review notices make 3. The pending centre then shows the same sum
    // as 2 and 1.
    await expect(onTab).toHaveText("3", { timeout: 500 });
  }).toPass();
  // Both applications were pending before. The approved one is finished, while the rejected one
  // still waits for the worker to correct it.
  await expect(page.locator("#homePendingCount")).toHaveText("1");
  await press(page, /^待处理/);
  await expect(page.locator("#pendingCenterPage [aria-label$=条未读]")).toHaveText(["2", "1"]);
  await expect(first.row(page)).toContainText("在吗");

  // The rejection starts a deadline: one tap leads to where it can be met.
  await press(page, /^消息通知/);
  await page.getByRole("listitem").filter({ hasText: "截图不清晰" }).getByText("查看报名").click();
  await expect(button(page, /^修改并提交/)).toBeVisible();
});
