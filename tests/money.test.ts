/*
 * Follows money and identity through the wallet screens: binding a payee, withdrawing, recharging,
 * and changing the account's own details. Balances are funded in the database and the platform's
 * decisions are made through a helper, while the member's side goes through the page. Many steps
 * leave a half-filled form and come back, since the forms must keep what was typed. Payment and
 * WeChat authorisation run in windows of their own, and the app learns their outcome afterwards.
 */
import { expect } from "@playwright/test";
import { maskAccount } from "../rules/masks";
import { fund } from "../server/testing/money";
import { forgetPasswordProof, typePassword } from "./helpers/account-steps";
import { button, goBack, isTold, loseReply, press, test } from "./helpers/journey";
import { bindAlipay, bindPayee, decide, field, openMine, records, verified } from "./helpers/money-steps";
import { codeFor, keepSession, newPhone, personAt } from "./helpers/people";
import { choose } from "./helpers/pictures";
import { expectUsable } from "./helpers/usable";

test("a verified worker binds Alipay, withdraws and is paid", async ({ db, newMember, openApp }) => {
  const worker = await newMember(verified);
  // Amounts are in cents, with the underscore at the decimal point: ¥128.60. This wallet pays out
  // whole yuan, so 128.00 leaves and 0.60 remains at the end.
  await fund({ db }, worker.session.user, { incomeCents: 128_60 });
  forgetPasswordProof(worker);
  const page = await openMine(await openApp(worker));
  await press(page, "个人信息");
  await press(page, /^支付宝账户/);
  // 40 letters and the 15 characters after them make 55, five over the limit. Typed key by key,
  // the text must be refused with a reason, not silently cut short.
  await field(page, "新的支付宝账号").pressSequentially(`${"a".repeat(40)}@example.com.cn`);
  await press(page, "提交绑定资料");
  await isTold(page, "支付宝账号不能超过50个字符");
  const account = newPhone();
  await field(page, "新的支付宝账号").fill(account);
  await press(page, "提交绑定资料");
  await press(page, "忘记密码？");
  await expect(field(page, "新密码")).toBeVisible();
  await goBack(page);
  // A wrong password leaves the prompt open for another try. Going back from it cancels the
  // request, yet the form beneath still holds the account, so it can be sent again without
  // retyping.
  await typePassword(page, "not-the-password");
  await isTold(page, "当前密码不正确");
  await goBack(page);
  await isTold(page, "已取消，操作未提交");
  await expect(field(page, "新的支付宝账号")).toHaveValue(account);
  await press(page, "提交绑定资料");
  await typePassword(page);
  await expect(page.getByRole("button", { name: /^支付宝账户/ })).toContainText("待核验");
  await decide(page, "bindings", worker, { decision: "reject", reason: "账户姓名不符" });
  await press(page, /^支付宝账户/);
  await expect(page.getByText("原因：账户姓名不符")).toBeVisible();
  await field(page, "新的支付宝账号").fill(newPhone());
  // No password is typed this time: the proof given for the rejected attempt has to serve for this
  // one too.
  await press(page, "提交绑定资料");
  await expect(page.getByRole("button", { name: /^支付宝账户/ })).toContainText("待核验");
  await goBack(page);

  await press(page, /^收益余额/);
  await press(page, "提现");
  await press(page, "全部提现");
  await press(page, "确认提现");
  // An account under review can be chosen but not yet paid to. The form stays open with its
  // amount, so after approval the same button is enough.
  await isTold(page, "支付宝账户正在审核，通过后即可提现");
  await decide(page, "bindings", worker, { decision: "approve" });
  await press(page, "确认提现");
  await expect(records(page)).toContainText("-128.00元处理中");
  // A payment needs a reference from the provider; a fresh phone number serves as one.
  await decide(page, "withdrawals", worker, { decision: "mark_paid", providerReference: newPhone() });
  await goBack(page);
  await press(page, /^收益余额 ¥0\.60/);
  await press(page, "提现记录");
  await expect(records(page)).toContainText("-128.00元已到账");
});

test("whoever is not verified is led through it and back to the filled form", async ({
  db,
  newMember,
  openApp,
}) => {
  const worker = await newMember({ identityStatus: "unverified" });
  await fund({ db }, worker.session.user, { incomeCents: 50_00 });
  const page = await openMine(await openApp(worker));
  await press(page, /^收益余额/);
  await press(page, "提现");
  await field(page, "提现金额").fill("12");
  await press(page, "确认提现");
  await isTold(page, "请先完成实名认证");
  const phone = newPhone();
  await field(page, "姓名").fill("林不符");
  // Ten fixed digits, seven from the phone number and the final x make the 18 characters of an
  // identity number, which thus varies with the phone. The x is given in lower case.
  await field(page, "身份证号码").fill(`1101011990${phone.slice(-7)}x`);
  await field(page, "支付宝账号").fill(phone);
  await press(page, "下一步");
  await expect(page.getByText("原因：姓名与身份证号不一致")).toBeVisible();
  // Just the name is corrected: the number and the account typed before the refusal must still be
  // in their fields.
  await field(page, "姓名").fill("林小满");
  await press(page, "下一步");
  await expect(page.getByText("认证成功")).toBeVisible();
  await page.getByText("返回", { exact: true }).click();

  await expect(field(page, "提现金额")).toHaveValue("12");
  // The Alipay account given during verification has become a payee under review, so no separate
  // binding form is needed before approval.
  await expect(page.getByRole("button", { name: /^支 支付宝/ })).toContainText("审核中");
  await decide(page, "bindings", worker, { decision: "approve" });
  await press(page, "确认提现");
  await expect(records(page)).toContainText("-12.00元处理中");
});

test("where WeChat cannot be paid, whoever has bound only that is led to Alipay", async ({
  db,
  newMember,
  openApp,
}) => {
  const worker = await newMember(verified);
  await fund({ db }, worker.session.user, { incomeCents: 50_00 });
  await bindPayee(db, worker, "wechat");
  const page = await openApp(worker);
  // Passes the server's own reply on with a single setting changed, so the rest of the
  // configuration stays real.
  await page.route("**/system/config", async (route) => {
    const response = await route.fetch();
    const { settings, ...others } = await response.json();
    await route.fulfill({
      response,
      json: { ...others, settings: { ...settings, wechatPayoutsEnabled: false } },
    });
  });
  // The app was opened before the route existed and has read the true configuration; loading it
  // again makes it read the altered one.
  await page.reload();
  await openMine(page);
  await press(page, "个人信息");
  await expect(page.getByRole("button", { name: /^微信账户/ })).toContainText(
    /\*{4}\d{4} · 暂不支持提现到微信/,
  );
  await goBack(page);
  await press(page, /^收益余额/);
  await press(page, "提现");
  await expect(page.getByText("暂不支持提现到微信，请提现到支付宝", { exact: true })).toBeVisible();
  await field(page, "提现金额").fill("12");
  // With no usable payee, confirming opens the binding form instead of withdrawing. The amount
  // must survive that detour.
  await press(page, "确认提现");
  await field(page, "新的支付宝账号").fill(newPhone());
  await press(page, "提交绑定资料");
  await isTold(page, "账户资料已提交，等待平台核验");
  await goBack(page);
  await expect(field(page, "提现金额")).toHaveValue("12");
  await decide(page, "bindings", worker, { decision: "approve" });
  await press(page, "确认提现");
  await expect(records(page)).toContainText("-12.00元处理中");
});

test("a recharge is credited on return, once, and an open one can be finished later", async ({
  db,
  newMember,
  openApp,
}) => {
  const publisher = await newMember();
  await fund({ db }, publisher.session.user, { bountyCents: 5_00 });
  const page = await openMine(await openApp(publisher));
  await press(page, /^悬赏余额/);
  const wallet = page.getByRole("region", { name: "悬赏钱包", exact: true });
  // The amount is given with two decimals because it also has to match the label of the confirming
  // button.
  const recharge = async (yuan: string) => {
    await press(page, "充值");
    await field(page, "充值金额").fill(yuan);
    // Waiting starts before the press, or a window that opens quickly would be missed.
    const opened = page.waitForEvent("popup");
    await press(page, `确认充值 ¥${yuan}`);
    return opened;
  };
  // Here all windows have the focus at once, so that going back to the app does not tell it.
  const comeBack = () => page.evaluate(() => dispatchEvent(new Event("focus")));

  const paid = await recharge("20.50");
  await paid.getByRole("link", { name: "支付成功" }).click();
  // The press closes the window, which can be gone before the browser has answered the press.
  const back = paid.getByRole("link", { name: "返回榕帆集" });
  await Promise.all([paid.waitForEvent("close", { timeout: 15_000 }), back.click().catch(() => {})]);
  await comeBack();
  // 5.00 + 20.50. Crediting the same payment twice would show ¥46.00.
  await expect(wallet).toContainText("¥25.50");

  const cancelled = await recharge("30.00");
  await cancelled.getByRole("link", { name: "取消支付" }).click();
  await comeBack();
  await isTold(page, "支付订单已关闭");
  await goBack(page);
  // A closed order adds nothing, so the balance is the one from before.
  await expect(wallet).toContainText("¥25.50");

  const open = await recharge("40.00");
  // The window opens before there is a payment to ask about.
  await expect(open.getByRole("link", { name: "支付成功" })).toBeVisible();
  // Listening has to begin before the focus event that sets off the question. The answer is
  // awaited before paying, which makes sure the app has once heard "pending" and must ask again
  // later.
  const asked = page.waitForResponse("**/reconcile");
  await comeBack();
  expect(await (await asked).json()).toEqual({ payment: { status: "pending" } });
  await open.getByRole("link", { name: "支付成功" }).click();
  // Loading the result page again repeats the return from payment. The wallet must still end at
  // 25.50 + 40.00 = ¥65.50, not at ¥105.50.
  await open.reload();
  await expect(open.getByText("¥40.00 已存入悬赏钱包")).toBeVisible();
  await comeBack();
  await expect(wallet).toContainText("¥65.50");
});

test("inside WeChat, the link is copied and paid in another browser, and the page left open shows the money", async ({
  browser,
  newMember,
}) => {
  const publisher = await newMember();
  // The MicroMessenger part of the user agent marks this browser as WeChat's. It is a context of
  // its own, so the session has to be put there by hand before the page is loaded.
  const wechat = await browser.newPage({
    userAgent:
      "Mozilla/5.0 (Linux; Android 13; wv) AppleWebKit/537.36 Chrome/116.0 Mobile MicroMessenger/8.0",
    permissions: ["clipboard-read", "clipboard-write"],
  });
  await keepSession(wechat, publisher.session);
  await wechat.goto("/");
  await openMine(wechat);
  await press(wechat, /^悬赏余额/);
  await press(wechat, "充值");
  await field(wechat, "充值金额").fill("20");
  await press(wechat, "确认充值 ¥20.00");
  await expect(wechat.getByText("微信里打不开支付宝")).toBeVisible();
  await expectUsable(wechat, "付款链接");
  await press(wechat, "复制付款链接");
  await isTold(wechat, "付款链接已复制");
  const link = await wechat.evaluate(() => navigator.clipboard.readText());
  // Where nothing may be copied for the user, he does it by hand.
  await wechat.getByText(link).click();
  // One click must select the link whole, with nothing around it, or a copy made by hand would not
  // open.
  expect(await wechat.evaluate(() => String(getSelection()))).toBe(link);

  // A new page from the browser shares no session with the first, so the link must be payable by
  // itself, without signing in.
  const elsewhere = await browser.newPage();
  await elsewhere.goto(link);
  await elsewhere.getByRole("link", { name: "支付成功" }).click();
  await expect(elsewhere.getByText("¥20.00 已存入悬赏钱包")).toBeVisible();
  await wechat.evaluate(() => dispatchEvent(new Event("focus")));
  await isTold(wechat, "充值已由服务端确认到账");
  await expect(wechat.getByRole("region", { name: "悬赏钱包", exact: true })).toContainText("¥20.00");
});

/**
 * Both wallets hold ¥50.00, which the amounts are set against: 51 and 50.01 go just beyond it, and
 * 9.99 falls one fen short of the lowest recharge. A transfer draws on the income wallet, though
 * its form opens from the other. The last row must stay last, as its three withdrawals spend money
 * and use up the day's allowance.
 */
const refusals = [
  { wallet: "收益余额", form: "提现", amount: "0", says: "收益钱包1元起提，请输入整数金额" },
  { wallet: "收益余额", form: "提现", amount: "51", says: "提现金额不能超过可提现余额" },
  { wallet: "悬赏余额", form: "提现", amount: "1", says: "提现金额需大于手续费" },
  { wallet: "悬赏余额", form: "提现", amount: "51", says: "提现金额不能超过悬赏钱包余额" },
  { wallet: "悬赏余额", form: "充值", amount: "9.99", says: "悬赏钱包最低10元起充" },
  { wallet: "悬赏余额", form: "充值", amount: "10.555", says: "最多两位小数" },
  { wallet: "悬赏余额", form: "划转", amount: "0", says: "请输入正确的划转金额" },
  { wallet: "悬赏余额", form: "划转", amount: "50.01", says: "请输入不超过收益钱包余额的金额" },
  { wallet: "收益余额", form: "提现", amount: "1", says: "今日提现次数已用完，请明天再试", earlierToday: 3 },
];

test("every refusal says why and what to do", async ({ db, newMember, openApp }) => {
  const worker = await newMember(verified);
  await fund({ db }, worker.session.user, { incomeCents: 50_00, bountyCents: 50_00 });
  const bindingId = await bindAlipay(db, worker);
  const page = await openMine(await openApp(worker));
  for (const { wallet, form, amount, says, earlierToday = 0 } of refusals) {
    for (let time = 0; time < earlierToday; time++) {
      // These go straight to the server, so the form is tried once, for the attempt that is to be
      // refused.
      await worker.post("/wallet/withdrawals", { walletType: "income", amount: "1", bindingId });
    }
    await press(page, new RegExp(`^${wallet}`));
    await press(page, form);
    // The one word names the button, part of the field's label and part of the confirming button,
    // so the same steps fit all three forms.
    await page.getByRole("textbox", { name: form }).fill(amount);
    await press(page, `确认${form}`);
    await isTold(page, says);
    // First out of the form, then out of the wallet, to where the next row begins.
    await goBack(page);
    await goBack(page);
  }
});

test("who I am changes everywhere: WeChat, nickname, picture and phone", async ({
  browser,
  newMember,
  openApp,
}) => {
  const person = await newMember();
  const page = await openMine(await openApp(person));
  const { publicId } = person.session.user;
  await press(page, "个人信息");

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await press(page, /^微信账户/);
  await press(page, "微信授权绑定");
  await press(page, "复制微信链接");
  await isTold(page, "微信授权链接已复制");
  const wechat = await browser.newPage();
  // The link is opened in a browser context without the member's session. That is why the page
  // there shows the account's ID and asks for confirmation before it binds.
  await wechat.goto(await page.evaluate(() => navigator.clipboard.readText()));
  await field(wechat, "微信昵称").fill(`微信${publicId}`);
  await press(wechat, "同意授权");
  await expect(wechat.getByText(`榕帆集账号 ID：${publicId}`)).toBeVisible();
  await press(wechat, "是我的账号，确认绑定");
  await expect(wechat.getByText("微信绑定成功")).toBeVisible();
  // Nothing is pressed in the app between the confirmation and this check: it has to notice the
  // binding by itself.
  await expect(page.getByRole("button", { name: /^微信账户/ })).toContainText(`微信${publicId}已绑定`);

  await press(page, /^昵称/);
  await field(page, "新昵称").fill("榕树下乘凉的人");
  await loseReply(page, "**/profile");
  await press(page, "保存昵称");
  await isTold(page, "昵称已保存到真实账号");
  await press(page, "更换头像");
  await choose(button(page, "我已了解，选择头像"));
  await isTold(page, "头像已保存到真实账号");

  const phone = newPhone();
  // Fails the first picture only, so the retry below gets a real one.
  await page.route("**/auth/captcha", (route) => route.abort(), { times: 1 });
  await press(page, /^登录手机/);
  const retry = page.getByText("加载失败，点击重试");
  await expect(retry).toBeVisible();
  const captcha = page.waitForResponse("**/auth/captcha");
  await retry.click();
  // The code is looked up by the id in this very reply, so the wait is set up before the click
  // that requests it.
  const { captchaId } = await (await captcha).json();
  await field(page, "新手机号").fill(phone);
  await field(page, "图形验证码").fill(await codeFor(`图形验证码 ${captchaId}`));
  await press(page, "获取验证码");
  await field(page, "短信验证码").fill(await codeFor(`短信验证码 ${maskAccount(phone)}`));
  await press(page, "确认更换手机号");
  await expect(page.getByRole("button", { name: /^登录手机/ })).toContainText(maskAccount(phone));
  // Asking for a session under the new number checks the server's record, where the lines above
  // saw only the page.
  await personAt(new URL(page.url()).origin, phone);

  // Taken here as the measure for the other places: the same address must appear in the profile
  // entry and in the store.
  const avatar = await page.getByAltText("当前头像").getAttribute("src");
  await goBack(page);
  await expect(page.getByRole("heading", { name: "榕树下乘凉的人" })).toBeVisible();
  await expect(page.getByRole("button", { name: "个人信息" }).locator("img")).toHaveAttribute(
    "src",
    `${avatar}`,
  );
  await press(page, "我的店铺");
  const store = page.getByRole("region", { name: "榕树下乘凉的人的店铺" });
  await expect(store.locator(`img[src="${avatar}"]`)).toBeVisible();
});
