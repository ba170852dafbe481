/*
 * Browser journeys through a member's gains: the refund of the yearly fee, the earnings page, the
 * game halls and the activity pages. Balances and orders are prepared through the database and the
 * API, and the pages are then walked in order, with a text expected at each stop. Where a state is
 * hard to bring about, such as a connected provider or a programme switched off, routes answer in
 * the server's place or change its reply.
 */
import { expect } from "@playwright/test";
import { eq } from "drizzle-orm";
import { inviteRelations } from "../server/database/schema";
import { recharge } from "../server/starting-data/sample/people";
import { goBack as back, button, isTold, openTab, press, test } from "./helpers/journey";
import { expectUsable, walkThrough } from "./helpers/usable";

test("a member with an inviter is told of the exception before he pays, and why it has come true", async ({
  db,
  newMember,
  openApp,
}) => {
  const [inviter, member] = await Promise.all([newMember(), newMember()]);
  const { id } = member.session.user;
  await member.post("/invites/bind", { inviterPublicId: inviter.session.user.publicId });
  // Amounts are in cents: 499_00 is ¥499.00, just the price of the yearly membership.
  await db.transaction((tx) => recharge(tx, id, 499_00));
  const page = await openApp(member);
  async function buy() {
    // The relation's start is set to now ahead of the order, and the inviter reconciles after it,
    // so the order falls under the exception.
    await db.update(inviteRelations).set({ eligibleFrom: new Date() }).where(eq(inviteRelations.userId, id));
    await member.post("/product-orders", { productId: "membership-yearly", paymentMethod: "wallet" });
    await inviter.post("/invites/reconcile", {});
  }
  // In each row the expected text comes first and the steps that lead to it follow. The purchase
  // is one of those steps, so the warning is read before it and the refusal after it.
  await walkThrough(page, [
    [/^你有邀请人/, "我的", "官方活动", /^年费会员费用返还/],
    ["开通年度会员 · ¥499.00", "立即开通年费会员"],
    [/^该订单不能返还$/, buy, back, "官方活动", /^年费会员费用返还/],
  ]);
});

test("a yearly member gets the fee back once, and 我的收益 counts it or shows no figure", async ({
  db,
  newMember,
  openApp,
}) => {
  const member = await newMember();
  await db.transaction((tx) => recharge(tx, member.session.user.id, 1000_00));
  await member.post("/product-orders", { productId: "membership-yearly", paymentMethod: "wallet" });
  const page = await openApp(member);
  await walkThrough(page, [
    ["2 项进行中", "我的", "官方活动"],
    ["按首笔真实实付金额的90%奖励", /^邀请悬赏主奖励/],
    ["邀请悬赏主奖励活动公告", back, "活动公告"],
    ["已找到可返还订单", back, /^年费会员费用返还/],
  ]);
  // The listener has to be there before the press, because Playwright dismisses a dialog that
  // nobody listens for.
  page.once("dialog", (dialog) => dialog.accept());
  await press(page, "确认返还至悬赏余额");
  await isTold(page, "费用已返还至悬赏余额 ¥499.00");
  // 1,000.00 less the fee of 499.00 left 501.00, and the refund makes it 1,000.00 again.
  await expect(page.getByText("当前悬赏余额 ¥1,000.00")).toBeVisible();
  await expect(button(page, "确认返还至悬赏余额")).toBeHidden();

  await page.route("**/api/v1/wallet*", (route) => route.abort());
  await page.reload();
  await openTab(page, "我的");
  await press(page, /^我的收益/);
  // With the wallet out of reach the page shows dashes, since a zero would read as a real sum.
  await expect(page.getByText("累计 ¥--")).toBeVisible();
  await page.unrouteAll();
  await press(page, "刷新");
  // The total adds what came in, 1,000.00 recharged and 499.00 refunded, without taking off the
  // purchase.
  await expect(page.getByText("累计 ¥1,499.00")).toBeVisible();
  await expectUsable(page, "我的收益");
  await back(page);
  for (const way of [/^消息中心/, /^消息通知/, /年费会员费用已返还/, "查看钱包"]) await press(page, way);
  await expect(page.getByRole("heading", { name: "悬赏钱包", exact: true })).toBeVisible();
});

test("a game hall opens in a window of its own once its provider is connected, and never at an unsafe address", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  await walkThrough(page, [["接口待接入", "发现", "趣玩试玩"]]);
  const answer = (path: string, json: object) =>
    page.route(`**/game-trials/${path}`, (route) => route.fulfill({ json }));
  await answer("providers", { items: [{ id: "provider-a", name: "小岛游戏", runtimeReady: true }] });
  await answer("mine", { monthIncomeCents: 1250 });
  await press(page, "刷新");
  await expect(page.getByText("已连接小岛游戏，本月游戏收入 ¥12.50")).toBeVisible();

  await answer("launch", { launchUrl: "javascript:alert(1)" });
  await press(page, /^游戏任务/);
  await isTold(page, "不安全的跳转地址");

  const launchUrl = new URL("/health", page.url()).href;
  // Of two routes for one address Playwright asks the later first, so this reply takes the place
  // of the script address.
  await answer("launch", { launchUrl });
  const opened = page.waitForEvent("popup");
  await press(page, /^游戏任务/);
  await expect(await opened).toHaveURL(launchUrl);
  // Without an opener the new window cannot reach back into the app.
  expect(await (await opened).evaluate(() => window.opener)).toBeNull();
});

test("while the operator pays for no invitations and no daily missions, their pages promise none", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  await page.route("**/api/v1/invites/mine", async (route) => {
    const json = await (await route.fetch()).json();
    // The rest of the server's reply stays as it is, so the page differs by this switch alone.
    json.programConfiguration.configuration.enabled = false;
    await route.fulfill({ json });
  });
  await page.route("**/api/v1/benefits", async (route) => {
    const { items } = await (await route.fetch()).json();
    await route.fulfill({ json: { items: items.filter(({ type }: { type: string }) => type !== "daily") } });
  });
  await walkThrough(page, [
    ["今日没有福利任务", "每日福利"],
    ["我的推广好友", back, "我的", "邀请好友"],
  ]);
  await expect(page.locator("#featurePageBody")).not.toContainText(/奖励您|十重|\d%/);
  // One fewer than the 2 a yearly member saw, as the invitation activity is not running.
  await walkThrough(page, [["1 项进行中", back, "官方活动"]]);
});
