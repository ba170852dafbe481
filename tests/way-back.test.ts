/*
 * Follows a user who is sent away in the middle of something, to verify himself, to pay or to
 * authorise, and checks that he ends up where he was going. Reloads in between show that this does
 * not hang on the memory of the page. Each test registers a fresh phone number, so nothing is left
 * over from another run.
 */
import { expect, test } from "@playwright/test";
import { newPhone, register } from "./helpers/people";

test("a withdrawal waits for the verification, and a payment for its payer, also after a reload", async ({
  page,
}) => {
  const phone = newPhone();
  await register(page, phone);
  const openWallet = async (wallet: "income" | "bounty") => {
    await page.locator('[data-page="mine"]').click();
    await page.locator(`[data-mine-action="${wallet}-wallet"]`).click();
  };
  await openWallet("income");
  // Exact, because the name would otherwise also match longer ones that contain it, such as 提现记录,
  // and Playwright refuses to click when several match.
  await page.getByRole("button", { name: "提现", exact: true }).click();
  await page.getByRole("button", { name: "确认提现" }).click();
  await expect(page.getByRole("heading", { name: "实名认证" })).toBeVisible();

  await page.reload();
  await page.locator('[data-page="mine"]').click();
  await page.getByRole("button", { name: "个人信息" }).click();
  await page.getByRole("button", { name: "待认证" }).click();
  await page.getByLabel("姓名").fill("归来");
  // Ten fixed digits, the last seven of the phone and the x make the 18 characters, different for
  // each phone.
  await page.getByLabel("身份证号码").fill(`1101011990${phone.slice(-7)}x`);
  await page.getByLabel("支付宝账号").fill(phone);
  await page.getByRole("button", { name: "下一步" }).click();
  await page.locator('[data-personal-action="finish-real-name"]').click();
  // He came here through his profile and not through the wallet, yet the end of the verification
  // leads to the withdrawal that he had begun before the reload.
  await expect(page.getByRole("heading", { name: "收益提现" })).toBeVisible();
  await page.locator("#walletPageBack").click();
  await page.locator("#walletPageBack").click();

  await openWallet("bounty");
  await page.getByRole("button", { name: "充值", exact: true }).click();
  await page.getByLabel("充值金额").fill("20");
  // Listening starts before the click that opens the window. The promise can be awaited again
  // later and gives the same page.
  const provider = page.waitForEvent("popup");
  await page.getByRole("button", { name: "确认充值" }).click();
  await (await provider).getByText("支付成功").click();
  await expect((await provider).getByText("已存入悬赏钱包")).toBeVisible();
  await page.reload();
  await expect(page.getByText("充值已由服务端确认到账")).toBeVisible();
});

test("whoever binds his WeChat inside WeChat comes back to the page that he has left", async ({
  browser,
}) => {
  // The MicroMessenger mark in the user agent is what tells a site that it runs inside WeChat.
  const context = await browser.newContext({ userAgent: "Mozilla/5.0 Chrome/116.0 MicroMessenger/8.0" });
  const page = await context.newPage();
  const phone = newPhone();
  await register(page, phone);
  await page.locator('[data-page="mine"]').click();
  for (const name of ["个人信息", /^微信账户/, "微信授权绑定", "在微信中继续"]) {
    await page.getByRole("button", { name }).click();
  }
  await page.getByLabel("微信昵称").fill(phone);
  for (const name of ["同意授权", "是我的账号，确认绑定"]) await page.getByRole("button", { name }).click();
  await page.getByText("返回榕帆集").click();
  // The nickname is the phone number, so it can be recognised. It stands beside its label, hence
  // the step up to the parent.
  await expect(page.getByText("微信昵称").locator("..")).toContainText(phone);
});
