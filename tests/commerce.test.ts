/*
 * Buys memberships and packs in the app and checks that the buyer is neither charged twice nor
 * shown the wrong price when answers are late, lost or out of date. The wallets are filled in the
 * database, and intercepted requests create the failures at exact moments. Expected amounts follow
 * from the starting balance and each purchase, and the last test also relies on the version number
 * that the task gains with each change.
 */
import { expect, type Page, type Route } from "@playwright/test";
import { versions } from "../server/database/schema";
import type { ConfiguredProduct } from "../server/holdings/configured-product";
import { configuration } from "../server/records/configuration";
import { displayTask } from "../server/starting-data/task";
import { fund } from "../server/testing/money";
import { button, goBack, isTold, press, test } from "./helpers/journey";
import { openMine } from "./helpers/money-steps";
import { expectSecondTapCaught, walkThrough } from "./helpers/usable";

const synchronise = (page: Page) => page.evaluate("korvelRealApi.sync()");

test("a membership is bought from the balance and renewed by Alipay", async ({ db, newMember, openApp }) => {
  const buyer = await newMember();
  await fund({ db }, buyer.session.user, { bountyCents: 100_00 });
  const page = await openMine(await openApp(buyer));
  await walkThrough(page, [
    ["赠送的置顶时长在本次开通的会员期结束时失效", /查看权益/],
    ["支付后余额", "开通月度会员 · ¥59.00", /^悬赏钱包/],
  ]);
  // The reads after the purchase hang, and are lost: who is told nothing, or reads "尚未开通" over the old balance, pays
  // again.
  const reads = /\/(commerce\/mine|wallet)$/;
  const hanging: Route[] = [];
  // The handler keeps each route and does nothing with it, so the reads stay open until they are
  // aborted below. The success message therefore has to come from the purchase itself.
  await page.route(reads, (route) => void hanging.push(route));
  await press(page, "确认钱包支付");
  await isTold(page, "购买成功");
  // Waits until at least two reads are hanging before losing them; aborting sooner would let a
  // later one remain open.
  await expect.poll(() => hanging.length).toBeGreaterThan(1);
  for (const route of hanging) await route.abort();
  await page.unroute(reads);
  await walkThrough(page, [["生效中"]]);

  await press(page, /^季度会员/);
  await press(page, "开通季度会员 · ¥169.00");
  // The first purchase left ¥100.00 - ¥59.00 = ¥41.00, and ¥169.00 - ¥41.00 is the ¥128.00 that is
  // lacking.
  await expect(page.getByText("余额不足，还差 ¥128.00")).toBeVisible();
  await expect(button(page, "去充值")).toBeVisible();
  await press(page, /^支付宝/);
  // The wait for the new window starts together with the press, because a window that opens before
  // anyone listens would be missed.
  const [provider] = await Promise.all([page.waitForEvent("popup"), press(page, "前往支付宝")]);
  await provider.getByRole("link", { name: "支付成功" }).click();
  await expect(provider.getByText("所购权益已生效")).toBeVisible();
  // The first question after the return is lost.
  await page.route("**/reconcile", (route) => route.abort(), { times: 1 });
  // The event stands for the buyer's return to the app's window. The question it sets off is
  // aborted once, so the confirmation can only come from asking again.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await isTold(page, "支付已由服务端确认，权益与任务价格已同步");
  await expect(button(page, "续费季度会员 · ¥169.00")).toBeVisible();

  await walkThrough(page, [[/订单号：\d+ · 支付宝支付/, "购买记录"]]);
  await goBack(page);
  await expect(page.locator("#commercePageTitle")).toHaveText("会员中心");
  await goBack(page);
  await expect(page.locator("#mineClub")).toHaveText(
    /会员生效中季卡会员有效期至 [\d/]+ \d\d:\d\d.*库存 1 次.*库存 6 小时/s,
  );
  // The quarterly membership was paid through Alipay, so the wallet still holds what the first
  // purchase left.
  await expect(page.locator("#mineWallets")).toContainText("41.00");
});

test("who waits for a purchase is not led to pay for it in another way", async ({
  db,
  newMember,
  openApp,
}) => {
  const buyer = await newMember();
  await fund({ db }, buyer.session.user, { bountyCents: 100_00 });
  const page = await openMine(await openApp(buyer));
  for (const name of [/查看权益/, "开通月度会员 · ¥59.00", /^悬赏钱包/]) await press(page, name);
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => (answer = resolve));
  // Only the first order is held. An order sent for the second way of paying would go straight
  // through, so the message below has to come while the first is still open.
  await page.route("**/product-orders", (route) => isAnswered.then(() => route.fallback()), { times: 1 });
  await press(page, "确认钱包支付");
  await press(page, /^支付宝/);
  await press(page, "前往支付宝");
  await isTold(page, "刚才的购买还在处理，请稍候");
  answer();
  await isTold(page, "购买成功");
  // No payment window may have opened beside the app, even after the first purchase went through.
  expect(page.context().pages()).toHaveLength(1);
});

test("a member reads his own terms where those on sale differ by now", async ({ db, newMember, openApp }) => {
  const buyer = await newMember();
  await fund({ db }, buyer.session.user, { bountyCents: 200_00 });
  await buyer.post("/product-orders", { productId: "membership-quarterly", paymentMethod: "wallet" });
  const page = await openMine(await openApp(buyer));
  await page.route("**/membership-plans", async (route) => {
    const { items } = await (await route.fetch()).json();
    for (const { planId, benefits } of items)
      benefits.publisherServiceFeeBps = planId === "free" ? 500 : 1900;
    await route.fulfill({ json: { items } });
  });
  await page.route("**/commerce/mine", async (route) => {
    const json = await (await route.fetch()).json();
    json.membership.benefitSnapshot.publisherServiceFeeBps = 500;
    await route.fulfill({ json });
  });
  await walkThrough(page, [["发布服务费 19%", /会员生效中/]]);
  await expect(
    page.getByText("现有会员权益：发布服务费 12%。付款后立即改为：发布服务费 19%。", { exact: true }),
  ).toBeVisible();
  await press(page, /^月度会员/);
  // The quarterly membership is still running, so the monthly plan counts as a step down and
  // cannot be taken yet.
  await expect(page.locator(".commerce-hero")).toContainText(/顺延。\s*当前会员有效期内不能降级/);
});

test("a pack is bought at the price that was shown, once, and used on a task", async ({
  db,
  newMember,
  openApp,
}) => {
  const buyer = await newMember();
  const publisherId = buyer.session.user.id;
  await fund({ db }, buyer.session.user, { bountyCents: 100_00 });
  const task = await db.transaction((tx) => displayTask(tx, { publisherId }));
  // A key with the buyer's id gives the test a product of its own, whose price can be changed
  // without touching the usual packs.
  const key = `top-${publisherId}`;
  const usual = await configuration<ConfiguredProduct>(db, "product", "top-1");
  // Each call adds a new version and leaves the earlier rows alone, so a price change or the end
  // of a sale is another row with a higher number. The other settings come from an existing pack,
  // with the quantity set to 2 hours.
  const sell = (version: number, priceCents: number, enabled = true) => {
    const data = { ...usual, quantity: 2, sortOrder: 99, version, priceCents, enabled };
    return db.insert(versions).values({ type: "product", key, version, data, effectiveAt: new Date() });
  };
  await sell(1, 8_00);
  const page = await openMine(await openApp(buyer));
  await walkThrough(page, [
    ["立即用于我的任务", /^置顶包/],
    ["自到账起365天内有效"],
    ["当前置顶包库存不足", "立即置顶"],
  ]);
  await press(page, "先购买置顶包");
  await page.locator(`[data-top-package="${key}"]`).click();
  // Fresh data arrives while the dialog is open, and the dialog has to survive it with its price.
  await synchronise(page);
  // The dialog's own button opens under the finger.
  await expectSecondTapCaught(button(page, "确认购买 · ¥8.00"));
  await walkThrough(page, [["2小时置顶 · ¥8.00"]]);

  await sell(2, 9_00);
  // The app now knows the price of ¥9.00, while the buyer is looking at ¥8.00. Confirming must not
  // charge him the new price unseen: he is told, sees ¥9.00 and has to confirm again.
  await synchronise(page);
  await press(page, "确认扣款");
  await isTold(page, "商品价格已更新，请刷新后重试");
  await expect(page.getByText("2小时置顶 · ¥9.00")).toBeVisible();
  // The order reaches the server and only the answer is dropped, so the purchase has been made
  // although the app sees a failure. The balance of ¥91.00 below is ¥100.00 less one payment of
  // ¥9.00, which shows that it was not made twice.
  await page.route("**/product-orders", (route) => route.fetch().then(() => route.abort()));
  await press(page, "确认扣款");
  await isTold(page, "购买成功，真实权益");
  await expect(page.locator("#commercePageBody")).toContainText(/2 小时.*¥91.00/s);
  // Takes the pack off sale again once it has been bought; the hours already paid for remain
  // usable below.
  await sell(3, 9_00, false);

  // The task is changed on another phone: the refusal must not be taken for a lack of hours, which would offer more
  // for sale.
  await press(page, "立即置顶");
  // The app still holds version 1 of the task. This change moves it to version 2, so the press
  // below is refused as out of date.
  await buyer.post(`/publisher/tasks/${task.id}/boosts`, { type: "expedite", expectedVersion: 1 });
  const readAnew = page.waitForResponse(`**/tasks/${task.id}`);
  await press(page, "确认立即置顶");
  await expect(page.locator("#commerceTaskUseStatus")).toHaveText("任务状态已变化，请刷新后重试");
  // Pressing again makes sense only after the task has been read anew, since the earlier version
  // would be refused once more.
  await readAnew;
  await walkThrough(page, [
    [/置顶至\d\d\/\d\d/, "确认立即置顶"],
    ["-1小时", "使用记录"],
  ]);
  // The change from the other phone made version 2 and the top placement version 3, which is the
  // one expected here. Pausing so soon gives the hour back, shown as +1.0.
  await buyer.post(`/publisher/tasks/${task.id}/pause`, { expectedVersion: 3 });
  await walkThrough(page, [["+1.0小时", goBack, "使用记录"]]);
});
