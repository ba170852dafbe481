/*
 * Checks that saving a form which is out of date keeps what was saved elsewhere in the meantime.
 * The browser page is one device, and API calls by the same member are the other. Tests open a
 * form, change the stored data behind its back, then press save. They compare both what the page
 * sends and what the server holds afterwards, as the two are meant to differ.
 */
import { expect, type Page } from "@playwright/test";
import { defaultPreferences } from "../rules/preferences";
import { giveStock } from "../server/holdings/stock";
import { button, goBack, isTold, openTab, press, test } from "./helpers/journey";
import { openMyTasks, tap, taskOf } from "./helpers/review-steps";

/* The laptop has a form open while its user saves something on the phone. */

async function openTool(page: Page, name: string) {
  await tap(page, 'data-task-action="workspace"');
  await press(page, name);
}

/** The whole form, for servers that know no `changes` */
const isSent = async (page: Page, path: string, whole: Record<string, unknown>, run: () => Promise<void>) => {
  // The wait begins before run presses the button, so the request cannot be missed. PUT sets the
  // save apart from reads of the same address, and toMatchObject lets the body carry further
  // fields, such as the changes.
  const request = page.waitForRequest((asked) => asked.method() === "PUT" && asked.url().endsWith(path));
  await run();
  expect((await request).postDataJSON()).toMatchObject(whole);
};

test("a form tells what was changed in it, and undoes nothing that was saved on the phone", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const task = await taskOf(db, publisher);
  const settings = `/publisher/tasks/${task.id}/settings`;
  await publisher.put(settings, { quickReplies: ["谢谢", "稍等"] });
  const laptop = await openApp(publisher);
  await openMyTasks(laptop);
  await openTool(laptop, "快捷回复");
  const autoReply = { enabled: true, message: "收到，稍后回复" };
  await expect(laptop.getByText("稍等")).toBeVisible();
  await publisher.put(settings, { addedReplies: ["请补一张主页截图"], autoReply });
  // The answer is lost: the laptop has to see for itself that its changes have arrived.
  await laptop.route("**/settings", (route) =>
    route.request().postData()?.includes("addedReplies")
      ? route.fetch().then(() => route.abort())
      : route.fallback(),
  );
  // Removes 谢谢, the first reply. The laptop still shows only the two replies it loaded, not the
  // one added on the phone.
  await laptop.getByRole("button", { name: "删除" }).first().click();
  await laptop.getByLabel("新增回复").fill("已通过");
  // The form as the laptop knows it, without the phone's reply and with the automatic answer off.
  // Stored as it stands, it would undo both.
  const replies = { quickReplies: ["稍等", "已通过"], autoReply: { enabled: false, message: "" } };
  await isSent(laptop, "/settings", replies, () => press(laptop, "保存快捷回复和自动回复"));

  await openTool(laptop, "时间设置");
  await laptop.getByLabel(/^到期暂停/).check();
  // The phone switches the schedule on from 08:00 while the laptop still holds 00:00. The laptop
  // sends its old start in the whole form, yet 08:00 has to survive because only the end was
  // edited there.
  await publisher.put(settings, { displaySchedule: { enabled: true, start: "08:00" } });
  await laptop.getByLabel("结束时间").fill("22:00");
  const hours = { enabled: true, mode: "daily", start: "00:00", end: "22:00" };
  const times = { displaySchedule: hours, expiryPauseAt: expect.any(String) };
  await isSent(laptop, "/settings", times, () => press(laptop, "确认设置"));
  await expect(button(laptop, "确认设置")).toBeHidden();
  await isTold(laptop, "设置已保存");
  // Both devices' work is merged: 谢谢 is gone, the phone's reply stands after 稍等, and 已通过 comes
  // last. The schedule takes its start from the phone and its end from the laptop.
  expect((await publisher.get(settings)).settings).toMatchObject({
    quickReplies: ["稍等", "请补一张主页截图", "已通过"],
    autoReply,
    displaySchedule: { enabled: true, start: "08:00", end: "22:00" },
    expiryPauseAt: expect.any(String),
  });

  await goBack(laptop);
  await openTab(laptop, "我的");
  await press(laptop, /^设置中心/);
  await press(laptop, /^通知设置/);
  await laptop.getByLabel(/^站内业务通知/).uncheck();
  const night = { quietHoursStart: "22:00", quietHoursEnd: "07:30", smsEnabled: true };
  await publisher.put("/notification-preferences", night);
  // The laptop loaded the defaults and changed one switch, so its whole form knows nothing of the
  // night hours just saved on the phone. The stored result has to hold both.
  const silent = { ...defaultPreferences, inAppEnabled: false };
  await isSent(laptop, "/notification-preferences", silent, () => press(laptop, "保存通知设置"));
  await isTold(laptop, "通知偏好已保存");
  const { preferences } = await publisher.get("/notification-preferences");
  expect(preferences).toMatchObject({ ...night, inAppEnabled: false });
});

test("days of recommendation are spent, and given up, only by who sees what runs", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  const { id } = await taskOf(db, publisher);
  const cause = { userId: publisher.session.user.id, reason: "correction" as const };
  // Ten days in stock. The phone spends 3 of them, which leaves the 7 the laptop shows after its
  // own attempt is turned down.
  await db.transaction((tx) => giveStock(tx, { ...cause, type: "recommend" }, 10));
  const recommendOnPhone = () => publisher.post(`/publisher/tasks/${id}/recommendation`, { days: 3 });
  const laptop = await openApp(publisher);
  await openMyTasks(laptop);
  await openTool(laptop, "推荐悬赏");
  await laptop.getByLabel("加入推荐位").check();
  await recommendOnPhone();
  await press(laptop, "保存推荐设置");
  await isTold(laptop, "推荐时间已变化，请核对后再操作");
  await expect(laptop.getByText("可用推荐时长 7 天")).toBeVisible();

  await laptop.getByLabel("加入推荐位").uncheck();
  await press(laptop, "保存推荐设置");
  // Spends another 3 days while the laptop's question is open. The first confirmation was given
  // for a shorter run, so it closes the question without stopping anything.
  await recommendOnPhone();
  await press(laptop, "确认停止");
  await expect(laptop.getByText("停止后剩余的推荐时长不会退回")).toBeHidden();
  // Asked and confirmed again with the new run in view, the stop is now accepted.
  await press(laptop, "保存推荐设置");
  await press(laptop, "确认停止");
  await isTold(laptop, "推荐展示已停止");
});
