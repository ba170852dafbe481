/*
 * Browser journeys around the frame that holds the app's layers: which one is in front, what
 * closes it, and what survives when things are drawn again. The first test opens hall, detail and
 * chat over one another and then walks back out of the app, so its steps depend on the order
 * before them. The second changes the profile in the middle of a composition and expects the field
 * to keep its text and focus.
 */
import { expect, type Page } from "@playwright/test";
import { displayTask } from "../server/starting-data/task";
import { button, openTab, press, signUp, test } from "./helpers/journey";

/**
 * Asks what is really topmost at a point halfway across the 390 pixel wide screen, so a layer that
 * is open but covered does not count.
 */
const inFront = (page: Page) =>
  page.evaluate(() => document.elementFromPoint(195, 400)?.closest(".screen, .page")?.id);

test("what is opened last lies on top, and the browser's back and Escape close it", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  const task = await db.transaction((tx) => displayTask(tx, { publisherId: publisher.session.user.id }));
  await signUp(worker, task);
  const page = await openApp(worker);
  await openTab(page, "任务大厅");
  const row = page.locator(`#hall [data-task-id="${task.id}"]`);
  await row.click();
  await press(page, "联系TA");
  await page.getByLabel("输入消息").fill("还没写完");
  // The detail is already open beneath the chat, so this brings it forward again.
  await page.locator(".chat-task > button").click();
  await expect.poll(() => inFront(page)).toBe("detail");
  await press(page, "联系TA");
  await expect.poll(() => inFront(page)).toBe("chat");

  await page.goBack();
  await expect.poll(() => inFront(page)).toBe("detail");
  // Closing the chat gives the focus back to the button that opened it, which is why Enter alone
  // can open it again.
  await expect(button(page, "联系TA")).toBeFocused();
  await page.keyboard.press("Enter");
  await expect(page.getByLabel("输入消息")).toHaveValue("还没写完");
  await expect(page.locator("#detail")).toHaveAttribute("inert");
  // On its side, the phone is as wide as a small window.
  await page.setViewportSize({ width: 844, height: 390 });
  await expect.poll(async () => (await page.locator(".app").boundingBox())?.width).toBe(844);
  await page.setViewportSize({ width: 390, height: 844 });
  await page.keyboard.press("Escape");
  // Though detail and chat were each opened more than once, one step back from the detail reaches
  // the hall: they were raised, not stacked twice.
  await page.goBack();
  await expect.poll(() => inFront(page)).toBe("hall");
  // With nothing left to close, one press leaves the app.
  await page.goBack();
  await expect(page).toHaveURL("about:blank");
});

test("Chinese is typed undisturbed while the form around it is drawn anew", async ({
  newMember,
  openApp,
}) => {
  const member = await newMember();
  const page = await openApp(member);
  await openTab(page, "我的");
  await press(page, "个人信息");
  await page.getByRole("button", { name: "支付宝" }).click();
  await page.locator("#personalAlipayInput").focus();
  const keyboard = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send("Input.imeSetComposition", {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await compose("ce");
  // The server's reply is altered so that the next sync brings a changed name and the form has to
  // be drawn again.
  await page.route("**/api/v1/profile", async (route) => {
    const { profile } = await (await route.fetch()).json();
    await route.fulfill({ json: { profile: { ...profile, realNameMasked: "新**" } } });
  });
  await page.evaluate("korvelRealApi.sync()");
  // The composition goes on after the sync, which works only if the field was not replaced.
  await compose("ceshi");
  await keyboard.send("Input.insertText", { text: "测试" });
  await expect(page.getByText("新**")).toBeVisible();
  await expect(page.locator("#personalAlipayInput")).toHaveValue("测试");
  await expect(page.locator("#personalAlipayInput")).toBeFocused();
});
