/*
 * Steps through the publisher's form for a new task: first the basics, then one step at a time. A
 * step is begun by its type and instruction, and one with a picture is also given its file and
 * saved.
 */
import type { Page } from "@playwright/test";
import { button, press } from "./journey";
import { newPhone } from "./people";
import { choose } from "./pictures";

export const named = (page: Page, name: string) => page.locator(`#publisherPage [name="${name}"]`);

export async function fillBasics(page: Page, price: string) {
  await press(page, /^项目名称/);
  // A new phone number makes the name unique, so the search finds no such project and a new one
  // can be added.
  await page.getByLabel("搜索项目名称").fill(`项目${newPhone()}`);
  await press(page, "新增");
  await named(page, "title").fill("注册并截图");
  await named(page, "description").fill("仅限新用户");
  await named(page, "unitReward").fill(price);
  await named(page, "quantity").fill("10");
}

export async function beginStep(page: Page, type: string, instruction: string) {
  await press(page, "添加步骤");
  await press(page, new RegExp(`^${type}`));
  await page.getByLabel("步骤说明").fill(instruction);
}

export async function addPictureStep(page: Page, type: string, instruction: string) {
  await beginStep(page, type, instruction);
  await choose(button(page, "选择图片"));
  await press(page, "保存步骤");
}
