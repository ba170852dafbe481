/*
 * Checks the message center against notifications written straight into the database. The first
 * test keeps a running count: 120 notifications and one official message are read singly, in bulk
 * and by opening the thread, and the badges are compared after the main steps. The second walks a
 * sample account through the center's screens.
 */
import { expect, type Page } from "@playwright/test";
import { notices } from "../server/database/schema";
import { phones } from "../server/starting-data/sample";
import { goBack as back, button, openTab, press, test } from "./helpers/journey";
import { personAt } from "./helpers/people";
import { walkThrough } from "./helpers/usable";

const rows = (page: Page) => page.locator("[data-phase6-notification-id]");

test("notifications are read one by one and all at once, and every badge agrees", async ({
  db,
  newMember,
  openApp,
}) => {
  const member = await newMember();
  const notice = { userId: member.session.user.id, type: "wallet" as const, body: "第一行\n第二行" };
  const older = Array.from({ length: 118 }, (_, number) => ({ ...notice, title: `通知${number}` }));
  await db
    .insert(notices)
    .values([
      ...older,
      { ...notice, title: "充值已到账", entityType: "payment", entityId: "1" },
      { ...notice, title: "请留意余额", severity: "warning" },
    ]);
  const page = await openApp(member);
  await openTab(page, "我的");
  // The tab's badge stops at 99+ while the entry shows the full number, hence two texts. An empty
  // second text asks for no visible badge at all.
  const expectTotal = async (onEntry: string, onTab = onEntry) => {
    await expect(page.locator("#mineUnread")).toHaveText(onEntry);
    await expect(page.locator("#mineTabUnread:not(.hidden)")).toHaveText(onTab ? [onTab] : []);
  };
  // 120 notifications and the official message that greets every account
  await expectTotal("121", "99+");
  await press(page, /^消息中心/);
  await expect(page.getByText("2 个会话")).toBeVisible();
  await press(page, /^消息通知 请留意余额.*120条未读$/);
  await press(page, "未读");
  await expect(rows(page)).toHaveCount(20);

  // Without a connection the notification opens all the same, and stays unread.
  await page.route("**/notifications/*/read", (route) => route.abort(), { times: 1 });
  await rows(page).first().click();
  await expect(page.getByText(/ · 请留意$/)).toBeVisible();
  await expect(page.getByText("无法连接后端")).toBeVisible();
  await press(page, "返回消息通知");
  // The route failed a single request, so this second opening can reach the server and be
  // recorded.
  await rows(page).first().click();
  await back(page);
  // 120 less the one just read. The official message counts in the badges but not here.
  await expect(page.getByText("未读 119")).toBeVisible();
  await expect(rows(page).first()).toContainText("请留意余额");
  await expect(rows(page).first()).not.toHaveClass(/unread/);

  // Following the payment notification to the wallet reads it as well, which takes the total from
  // 120 to 119.
  await press(page, "查看钱包");
  await expect(button(page, "充值")).toBeVisible();
  await back(page);
  await expectTotal("119", "99+");
  await rows(page).last().scrollIntoViewIfNeeded();
  // Scrolling has fetched more than the first 20. The two rows read meanwhile keep their places
  // above 通知117, so index 20 is 117 - 18 = 99; had they been dropped, 通知97 would stand here.
  await expect(rows(page).nth(20)).toContainText("通知99");

  // What the reader has not been shown stays unread.
  await db.insert(notices).values({ ...notice, title: "刚刚到达" });
  // Registered before the press, because Playwright dismisses a dialog that nobody listens for.
  page.once("dialog", (dialog) => dialog.accept());
  await press(page, "全部已读");
  await expect(page.getByText("已标记 118 条通知")).toBeVisible();
  // The newcomer and the official message are left.
  await expectTotal("2");
  await expect(page.getByText("未读 1", { exact: true })).toBeVisible();
  await expect(rows(page)).toHaveText([/刚刚到达/]);
  await back(page);
  const official = { ...notice, channel: "official" as const, readAt: new Date() };
  // These are already read and leave the count alone. They fill the thread, so that seeing the
  // newest in view shows where it opens.
  await db.insert(notices).values(Array.from({ length: 9 }, () => ({ ...official, title: "较早的消息" })));
  await db.insert(notices).values({ ...official, title: "最近的消息" });
  await page.locator("[data-kvl-official-thread]").click();
  await expect(page.getByText("最近的消息", { exact: true })).toBeInViewport();
  await press(page, /新消息/);
  await expectTotal("1");
  await press(page, "返回消息中心");
  await expect(button(page, /^消息通知 刚刚到达.* 1条未读$/)).toBeVisible();
  await back(page);
  await expect(page.locator("#kvlRealServicePage")).toBeHidden();
});

test("everybody can use every screen of the message center", async ({ openApp, baseURL }) => {
  const page = await openApp(await personAt(`${baseURL}`, phones.worker));
  // Gives back a step instead of clicking now, so the element is looked up when the walk gets
  // there.
  const first = (selector: string) => (page: Page) => page.locator(selector).first().click();
  // The rows form one journey, and their order matters: the two backs in the fourth, for instance,
  // leave the detail and the list that the rows before it opened.
  await walkThrough(page, [
    ["6 个入口", "我的", /^消息中心/],
    ["通知记录", /^消息通知/],
    ["消息详情", first("[data-phase6-notification-id]")],
    ["官方联系通道", back, back, /官方联系用户/],
    ["请确认任务信息填写完整", back, /^帮助中心/, first("summary")],
    ["违规公示", "返回消息中心", /^违规公示/],
    ["公告详情", back, /^系统公告/, first("[data-kvl-message-content]")],
    ["系统公告", "返回列表"],
    ["6 个入口", back],
  ]);
});
