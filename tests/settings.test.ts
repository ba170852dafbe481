/*
 * Checks the login gate and the settings where an account has more than one session or a reply
 * gets lost: password reset and change, signing out, the data copy, deletion and notifications.
 * Pages of one browser context share their local storage and so the stored session, while members
 * made by the helpers stand for other devices. Tests hold or drop replies on purpose and call the
 * page's sync by hand, so that a page learns of a change at a known moment.
 */
import { readFileSync } from "node:fs";
import { expect, type Page, type Route } from "@playwright/test";
import { eq } from "drizzle-orm";
import { maskAccount } from "../rules/masks";
import { users } from "../server/database/schema";
import { PASSWORD } from "../server/starting-data/sample";
import { fund } from "../server/testing/money";
import { field, gateSays, nextCaptcha } from "./helpers/account-steps";
import { goBack, isTold, loseReply, openTab, press, test } from "./helpers/journey";
import { codeFor, enter, newPhone, type Person, personAt, signIn } from "./helpers/people";
import { expectUsable, walkThrough } from "./helpers/usable";

/**
 * The spaces at both ends belong to the password. If they were trimmed when it is set but not at
 * sign-in, or the other way round, the sign-in after the reset would fail.
 */
const NEW_PASSWORD = " another password ";

const sync = (page: Page) => page.evaluate("korvelRealApi.sync()");
/**
 * Passes only if the server turns the session down with one of these two messages. Any other
 * failure, such as a broken connection, fails the test.
 */
const isRefused = ({ get }: Person) => expect(get("/auth/me")).rejects.toThrow(/登录(已失效|密码已更改)/);

async function openSetting(page: Page, name: RegExp) {
  // Without a listener Playwright dismisses native dialogs, which would answer a confirmation with
  // no.
  page.on("dialog", (question) => question.accept());
  await openTab(page, "我的");
  await press(page, /^设置中心/);
  await press(page, name);
}

async function changePassword(page: Page) {
  await field(page, "当前密码").fill(PASSWORD);
  await field(page, "新密码").fill(NEW_PASSWORD);
  await field(page, "确认新密码").fill(NEW_PASSWORD);
  await press(page, "确认修改密码");
}

test("who has lost the password is back in, also over a bad line, and whoever had it is out", async ({
  page,
  newMember,
  openApp,
}) => {
  const phone = newPhone();
  const intruder = await openApp(await newMember({ phone }));
  const status = page.locator("[data-phase6-reset-status]");

  await page.goto("/");
  await field(page, "手机号").fill(phone);
  await nextCaptcha(page, () => press(page, "忘记密码？"));
  await expectUsable(page, "重置登录密码");
  await page.locator("#kvlResetCaptcha").fill("----");
  // The wrong captcha is refused and a new one takes its place. Its code is caught here, because
  // the one shown when the panel opened no longer serves.
  const captchaCode = await nextCaptcha(page, () => press(page, "获取验证码"));
  await expect(status).toHaveText(/图形验证码.*(不正确|错误)/);
  await page.locator("#kvlResetCaptcha").fill(captchaCode);
  await loseReply(page, "**/auth/sms/send");
  await press(page, "获取验证码");
  await expect(status).toHaveText(/无法连接/);
  // Pressed again with the captcha field left as it is: the member cannot know that only the reply
  // was lost, so this must end as sent and not as a refusal.
  await press(page, "获取验证码");
  await expect(status).toHaveText("验证码已发送，请注意查收");

  // Back closes the panel, not the gate, and the SMS still counts afterwards.
  await goBack(page);
  await nextCaptcha(page, () => press(page, "忘记密码？"));
  await field(page, "短信验证码").fill(await codeFor(`短信验证码 ${maskAccount(phone)}`));
  await field(page, "新密码").fill(NEW_PASSWORD);
  await field(page, "确认新密码").fill(NEW_PASSWORD);
  await loseReply(page, "**/auth/password/reset");
  await press(page, "验证并重置密码");
  await expect(status).toHaveText(/无法连接/);
  // The second try carries the same SMS code and the same password as the first, and has to end as
  // a success.
  await press(page, "验证并重置密码");
  await gateSays(page, "密码已重置，请使用新密码登录");
  await expect(page.locator('#kvlPasswordReset [name="newPassword"]')).toHaveValue("");

  await sync(intruder);
  await gateSays(intruder, "登录密码已更改，请用新密码重新登录");
  await field(page, "密码").fill(NEW_PASSWORD);
  await page.locator(".kvl-auth-submit").click();
  await openSetting(page, /^账户安全/);
  // An array asks for exactly that many rows, so the session just opened is the only one left.
  await expect(page.locator("[data-phase6-sessions] .row")).toHaveText([/当前/]);
});

test("other devices are signed out, but no open page is, nor by a new password", async ({
  page,
  context,
  newMember,
  baseURL,
}) => {
  const phone = newPhone();
  const elsewhere = await newMember({ phone });
  const secondPage = await context.newPage();
  // Opened before the first page signs in, so it stands at the gate and can later sign in for a
  // session of its own, although both pages share their storage.
  await secondPage.goto("/");
  await signIn(page, phone);
  await openSetting(page, /^账户安全/);
  await press(page, "退出");
  await isTold(page, "该设备已退出登录");
  await isRefused(elsewhere);
  await press(page, "退出其他设备");
  // The only other device was signed out one step earlier, so none is left to count.
  await isTold(page, "已退出 0 台其他设备");
  // It has a session of its own, which is refused while the answer is on its way, and goes on with the first page's.
  await enter(secondPage, phone);
  await page.route("**/revoke-others", async (route) => {
    const response = await route.fetch();
    await sync(secondPage);
    await route.fulfill({ response });
  });
  await press(page, "退出其他设备");
  await isTold(page, "已退出 1 台其他设备");
  for (const open of [secondPage, page]) {
    await sync(open);
    await expect(open.locator("#kvlAuthGate")).toBeHidden();
  }

  // A device outside this browser, which the new password has to shut out while both open pages
  // stay signed in.
  const another = await personAt(`${baseURL}`, phone);
  // Both pages are refused with the old token while the new one is still on its way.
  await page.route("**/auth/password/change", async (route) => {
    const response = await route.fetch();
    for (const open of [page, secondPage]) {
      // The wait is set up before the sync is started, or a quick refusal could be missed.
      const refusal = open.waitForResponse((reply) => reply.status() === 401);
      // `void` keeps evaluate from waiting for the sync to finish. The sync may itself wait for
      // the new token, which this handler holds back until both pages were refused.
      await open.evaluate("void korvelRealApi.sync()");
      await refusal;
    }
    await route.fulfill({ response });
  });
  await changePassword(page);
  await isTold(page, "密码修改成功，新登录会话已生效");
  await expect(field(page, "当前密码")).toHaveValue("");
  await isRefused(another);
  await sync(secondPage);
  await expect(secondPage.locator("#kvlAuthGate")).toBeHidden();
  await page.reload();
  await openSetting(page, /^退出当前账号/);
  // The device forgets the account while the line stands still.
  const signOut = new Promise<Route>((held) => void page.route("**/auth/logout", held));
  await press(page, "确认退出");
  await gateSays(page, "已退出当前账号");
  expect(await page.evaluate('localStorage.getItem("korvel-real-auth-v1")')).toBeNull();
  // The request does reach the server and only its answer is withheld. The page therefore speaks
  // of a failure while the session is in fact over, which the second page finds out below.
  await (await signOut).fetch();
  await (await signOut).abort();
  await gateSays(page, /^本机已退出，服务器会话撤销失败/);
  await sync(secondPage);
  await gateSays(secondPage, "登录已失效，请重新登录");
});

test("who is signed out can read why for as long as he likes", async ({ db, newMember, openApp }) => {
  const member = await newMember();
  const page = await openApp(member);
  await openTab(page, "我的");
  await press(page, /^收益余额/);
  await expect(page.locator("#walletPage")).toContainText("¥0.00");
  // Written straight to the database, so the page hears of it only with the next sync.
  await db.update(users).set({ status: "disabled" }).where(eq(users.id, member.session.user.id));
  await sync(page);
  await gateSays(page, "账号已停用，已退出登录。重新登录可查看原因");
  // A message that fades like a toast would be gone by now.
  await page.waitForTimeout(2500);
  await gateSays(page, "账号已停用，已退出登录。重新登录可查看原因");
});

test("after a change of the password without an answer, the gate names the new one", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember());
  await openSetting(page, /^账户安全/);
  await loseReply(page, "**/auth/password/change");
  await changePassword(page);
  // Without an answer the page cannot tell which password counts, so the gate has to mention that
  // the new one may already do.
  await gateSays(page, /新密码可能已经生效/);
});

test("a copy is downloaded; a deletion says what it waits for, is asked for and taken back", async ({
  db,
  newMember,
  openApp,
}) => {
  const member = await newMember();
  const page = await openApp(member);
  await openSetting(page, /^隐私政策/);
  await field(page, "我已重新阅读并同意以上版本").check();
  await press(page, "确认新协议版本");
  await expect(page.locator("[data-phase6-agreement-record]")).toHaveText([/用户协议.*重新确认/, /隐私政策/]);

  await press(page, "生成JSON数据副本");
  const [download] = await Promise.all([page.waitForEvent("download"), press(page, "读取/下载")]);
  expect(download.suggestedFilename()).toMatch(/^korvel-data-[\w-]{36}\.json$/);
  const { account } = JSON.parse(readFileSync(await download.path(), "utf8"));
  expect(account.profile.publicId).toBe(member.session.user.publicId);

  const ask = async () => {
    await field(page, "当前登录密码").fill(PASSWORD);
    await press(page, "申请注销账号");
  };
  await ask();
  await isTold(page, "注销申请已提交，已进入7天冷静期");
  // Asked for twice, the deletion must be reported as already requested and not started anew.
  await ask();
  await isTold(page, /^已有注销申请/);
  await press(page, "撤销申请");
  await expect(page.getByText("注销申请 · 已撤销")).toBeVisible();
  // The earlier request has been taken back, so the balance of 500 cents is what stands in the way
  // this time.
  await fund({ db }, member.session.user, { incomeCents: 500 });
  await ask();
  await expect(page.getByText("钱包仍有余额，请先提现（1）")).toBeVisible();
  await expectUsable(page, "隐私政策");
});

test("large text holds from the start, on every page of the settings, and back leads home from each", async ({
  newMember,
  openApp,
}) => {
  const member = await newMember();
  const page = await openApp(member);
  await openSetting(page, /^通知设置/);
  await field(page, "开始时间").fill("22:00");
  // Only the start of the quiet hours is filled in. One end without the other is refused, and
  // saving works once both are there.
  await press(page, "保存通知设置");
  await isTold(page, /必须同时填写/);
  await field(page, "结束时间").fill("07:30");
  await page.getByLabel("业务短信").check();
  await press(page, "保存通知设置");
  await isTold(page, "通知偏好已保存到真实账号");
  const { preferences } = await member.get("/notification-preferences");
  expect(preferences).toMatchObject({ inAppEnabled: true, smsEnabled: true, quietHoursEnd: "07:30" });

  await goBack(page);
  await page.getByRole("switch", { name: /大号字体/ }).click();
  // The large text has to be in place after a fresh load, and not only right after the switch was
  // pressed.
  await page.reload();
  await openSetting(page, /^版本信息/);
  await expect(page.locator("#kvlRealServiceBody")).toHaveCSS("font-size", "17.25px");
  await walkThrough(page, [
    ["榕帆集网页端"],
    ["榕帆集任务服务平台", goBack, /^关于榕帆集/],
    ["最近活动", goBack, /^账户安全/],
    ["免打扰时间", goBack, /^通知设置/],
    ["我的授权记录", goBack, /^用户协议/],
    [/一、/, /^发布规则/],
    ["八、政策版本", goBack, "《隐私政策》"],
    ["确认退出当前账号？", goBack, goBack, /^退出当前账号/],
    ["通用设置", goBack, /^实名认证/, goBack],
  ]);
  await expect(page.getByText("平台管理后台")).toHaveCount(0);
});
