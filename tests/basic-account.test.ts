import { expect } from "@playwright/test";
import { fund } from "../server/testing/money";
import { openBasicServer } from "./helpers/basic-server";
import { button, goBack, isTold, press, test } from "./helpers/journey";
import { bindAlipay, openMine, records, verified } from "./helpers/money-steps";

test("before a basic server, money is moved and an account changed, though no write tells what it did", async ({
  db,
  newMember,
  openApp,
}) => {
  const person = await newMember(verified);
  await fund({ db }, person.session.user, { incomeCents: 100_00, bountyCents: 100_00 });
  await bindAlipay(db, person);
  const page = await openApp(person);
  await openBasicServer(page);

  await press(await openMine(page), /^悬赏余额/);
  await press(page, "划转");
  await page.getByRole("textbox", { name: "划转" }).fill("10");
  await press(page, "确认划转");
  await isTold(page, "已划转 ¥10.00");
  await expect(page.locator("#walletPage")).toContainText("¥110.00");
  await goBack(page);

  await press(page, /^收益余额/);
  await press(page, "提现");
  await page.getByRole("textbox", { name: "提现" }).fill("5");
  await press(page, "确认提现");
  await isTold(page, "提现申请已提交");
  await expect(records(page)).toContainText("-5.00元");
  await expect(page.locator("#walletPage")).toContainText("¥85.00");
  await goBack(page);

  await press(page, "个人信息");
  await press(page, /^昵称/);
  await page.getByLabel("新昵称").fill("林小满");
  await press(page, "保存昵称");
  await isTold(page, "昵称已保存");
  await expect(button(page, /^昵称/)).toContainText("林小满");
  await goBack(page);

  await press(page, /^设置/);
  await press(page, /^通知设置/);
  await page.getByRole("checkbox", { name: /^业务短信/ }).check();
  await press(page, "保存通知设置");
  await isTold(page, "通知偏好已保存");
  await expect(page.getByRole("checkbox", { name: /^业务短信/ })).toBeChecked();
  await goBack(page);
  await press(page, /^隐私政策/);
  await press(page, "生成JSON数据副本");
  await isTold(page, "个人数据副本已生成");
  await expect(button(page, "读取/下载")).toBeVisible();
});
