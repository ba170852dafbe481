/*
 * Steps for the app's account screens: they find fields by label, read the gate's message and type
 * a password. The captcha step ties the picture on the page to the code in the server's log.
 */
import { expect, type Page } from "@playwright/test";
import { PASSWORD } from "../../server/starting-data/sample";
import { button } from "./journey";
import { codeFor, type Person } from "./people";

export const field = (page: Page, label: string) =>
  page.getByLabel(label, { exact: true }).filter({ visible: true }).last();

export const gateSays = (page: Page, text: string | RegExp) =>
  expect(page.locator("#kvlAuthStatus")).toHaveText(text);

/** What the captcha shows that the step loads */
export async function nextCaptcha(page: Page, step: () => Promise<unknown>) {
  // Listening begins before the step runs, or a quick reply could be missed.
  const [reply] = await Promise.all([page.waitForResponse("**/auth/captcha"), step()]);
  const { captchaId, imageDataUrl } = await reply.json();
  // Until the picture of this very reply is drawn, the page may still show an older one, to which
  // the code would not belong.
  await expect(button(page, "刷新图形验证码").last().locator("img")).toHaveAttribute("src", imageDataUrl);
  return codeFor(`图形验证码 ${captchaId}`);
}

/** What money and payees depend on asks this person for the password. */
export function forgetPasswordProof({ session }: Person) {
  delete session.passwordProof;
}

export async function typePassword(page: Page, password = PASSWORD) {
  await field(page, "登录密码").fill(password);
  await page.keyboard.press("Enter");
}
