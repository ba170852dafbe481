import { expect, type Page } from "@playwright/test";
import { maskAccount } from "../rules/masks";
import { field, forgetPasswordProof, gateSays, nextCaptcha, typePassword } from "./helpers/account-steps";
import { goBack, isTold, loseReply, openTab, press, test } from "./helpers/journey";
import { beginRegistration, codeFor, newPhone, signIn } from "./helpers/people";
import { expectUsable } from "./helpers/usable";

const smsTo = (phone: string) => codeFor(`短信验证码 ${maskAccount(phone)}`);

async function openPersonalPage(page: Page) {
  await openTab(page, "我的");
  await page.getByRole("button", { name: "个人信息" }).click();
}

test("a newcomer whose replies are lost registers with the SMS that came, and is led to the sign-in", async ({
  page,
}) => {
  const phone = newPhone();
  const captchaId = await beginRegistration(page, phone);
  await field(page, "图形验证码").fill(await codeFor(`图形验证码 ${captchaId}`));
  await loseReply(page, "**/auth/sms/send");
  await press(page, "获取验证码");
  await gateSays(page, /无法连接/);

  await field(page, "短信验证码").fill(await smsTo(phone));
  await page.getByLabel("我已阅读并同意").check();
  await loseReply(page, "**/auth/register");
  await Promise.all([page.waitForRequest("**/auth/register"), press(page, "注册并登录")]);
  await gateSays(page, /无法连接/);
  await press(page, "注册并登录");
  await gateSays(page, "注册已成功，请直接登录");
  await expect(page.locator(".kvl-auth-submit")).toHaveText("登录");
  await page.locator(".kvl-auth-submit").click();
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
});

test("a typed invitation code comes back with its number, unless a newer link or its owner says otherwise", async ({
  page,
}) => {
  const phone = newPhone();
  const captchaId = await beginRegistration(page, phone, "/register?inviteCode=111111");
  const code = field(page, "邀请码（选填）");
  await code.fill("222222");
  await field(page, "图形验证码").fill(await codeFor(`图形验证码 ${captchaId}`));
  await press(page, "获取验证码");
  await gateSays(page, /验证码已发送/);

  const comesBack = async (address: string, number: string) => {
    await page.evaluate(() => sessionStorage.clear());
    await page.goto(address);
    await field(page, "手机号").fill(number);
    return code.inputValue();
  };
  expect(await comesBack("/", phone)).toBe("222222");
  await field(page, "手机号").fill(newPhone());
  await expect(code).toHaveValue("");
  expect(await comesBack("/register?inviteCode=111111", phone)).toBe("222222");
  expect(await comesBack("/register?inviteCode=333333", phone)).toBe("333333");
  await code.fill("");
  expect(await comesBack("/", phone)).toBe("");
});

test("the first page tells who runs the platform, and no button moves when that arrives", async ({
  page,
}) => {
  const company = `${"榕帆网络科技有限公司".repeat(12)} ${"a".repeat(60)}@example.com`;
  const icpNumber = "琼ICP备2026012345号-1";
  let answer = () => {};
  const isAsked = new Promise<void>((goOn) => {
    answer = goOn;
  });
  await page.route("**/system/config", async (route) => {
    const reply = await route.fetch();
    await isAsked;
    await route.fulfill({ json: { ...(await reply.json()), company, icpNumber } });
  });
  await page.setViewportSize({ width: 320, height: 568 });
  await page.goto("/");
  const placeOfButton = () => page.locator(".kvl-auth-submit").boundingBox();
  const before = await placeOfButton();
  answer();
  const link = page.getByRole("link", { name: icpNumber });
  await expect(link).toBeInViewport({ ratio: 1 });
  expect(await placeOfButton()).toEqual(before);
  await expect(link).toHaveAttribute("href", "https://beian.miit.gov.cn/");
  await expectUsable(page, "the gate with who runs the platform");
  await press(page, "《隐私政策》");
  await expect(page.locator("#kvlAuthLegalBody")).toContainText(company);
});

test("who has begun the registration's picture can sign in all the same", async ({ page, newMember }) => {
  const phone = newPhone();
  await newMember({ phone });
  await beginRegistration(page, phone);
  await field(page, "图形验证码").pressSequentially("ab");
  await page.locator('[data-auth-mode="login"]').click();
  await page.locator(".kvl-auth-submit").click();
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
});

test("the phone is changed once the password is typed, also when the replies are lost", async ({
  newMember,
  openApp,
}) => {
  const [oldPhone, phone] = [newPhone(), newPhone()];
  const member = await newMember({ phone: oldPhone });
  forgetPasswordProof(member);
  const page = await openApp(member);
  await openPersonalPage(page);
  const captchaCode = await nextCaptcha(page, () => press(page, /^登录手机/));
  await field(page, "新手机号").fill(phone);
  await field(page, "图形验证码").fill(captchaCode);

  await press(page, "获取验证码");
  await expectUsable(page, "请输入登录密码");
  await loseReply(page, "**/auth/sms/send");
  await typePassword(page);
  await isTold(page, /无法连接/);
  // The same captcha learns of the first SMS. Then it is spent, and makes room for another.
  await nextCaptcha(page, () => press(page, "获取验证码"));
  await isTold(page, "短信验证码已发送");
  await expect(field(page, "图形验证码")).toHaveValue("");

  await field(page, "短信验证码").fill(await smsTo(phone));
  await loseReply(page, "**/profile/phone");
  await press(page, "确认更换手机号");
  await isTold(page, "手机号已安全更换");
  await expect(page.locator('[data-personal-action="phone"]')).toContainText(maskAccount(phone));
});

test("a password that was typed counts in the other window too, and not for a copy of the session", async ({
  page,
  context,
  browser,
  newMember,
}) => {
  const phone = newPhone();
  await newMember({ phone, identityStatus: "verified" });
  await signIn(page, phone);
  const bind = (asker: Page) => {
    const request = JSON.stringify({ method: "PUT", body: { account: newPhone() } });
    return asker.evaluate(`korvelApi("/profile/bindings/alipay", ${request}).then(() => "done")`);
  };
  const other = await context.newPage();
  await other.goto("/");
  expect(await bind(other)).toBe("done");

  const stored = await context.storageState();
  const thief = await (await browser.newContext({ storageState: stored })).newPage();
  await thief.goto("/");
  void bind(thief).catch(() => {});
  await expectUsable(thief, "请输入登录密码");
});

test("the personal page tells nothing as a fact that it could not read", async ({ newMember, openApp }) => {
  const page = await openApp(await newMember());
  const body = page.locator("#personalPageBody");
  for (const address of ["**/api/v1/profile", "**/invites/mine"]) {
    await page.route(address, (route) => route.abort());
  }
  await page.reload();
  await openPersonalPage(page);
  await expect(body).toHaveText(/^无法连接.*重新加载$/);

  await page.unroute("**/api/v1/profile");
  await press(page, "重新加载");
  await expect(body).toContainText("已实名");
  await expect(body).not.toContainText("官方");
  await press(page, /^我的邀请人/);
  await expect(body).toHaveText(/^无法连接.*重新加载$/);
  await page.unroute("**/invites/mine");
  await goBack(page);
  await expect(body).toContainText("官方");
});
