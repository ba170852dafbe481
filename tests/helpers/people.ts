import { createHash, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { type APIRequestContext, type BrowserContext, expect, type Page, request } from "@playwright/test";
import type { AuthSession } from "../../contract/account";
import { maskAccount } from "../../rules/masks";
import { PASSWORD } from "../../server/starting-data/sample";

const log = () => readFileSync("test-results/server.log", "utf8");

/** What the server would have sent by SMS, or what the captcha shows: the last word of the last such line of its log. */
export async function codeFor(what: string): Promise<string> {
  const line = new RegExp(`${what.replaceAll("*", "\\*")}：(?:.*：)?(\\w+)$`, "gm");
  let code: string | undefined;
  await expect.poll(() => (code = [...log().matchAll(line)].at(-1)?.[1])).toBeTruthy();
  return code as string;
}

let made = 0;

/** A phone number that no other journey uses. */
export function newPhone(): string {
  const place = (Number(process.env.TEST_WORKER_INDEX ?? 0) + 1) * 1000 + ++made;
  return `137${String(Date.now() % 10_000).padStart(4, "0")}${String(place).slice(-4)}`;
}

/** Somebody who asks the server without a browser, as the other side of a journey. */
export async function personAt(baseURL: string, phone: string) {
  // Many journeys sign in as the same sample user, more often than the server lets one device or network address.
  const ownAddress = { "X-Forwarded-For": `10.${[...randomBytes(3)].join(".")}` };
  const anonymous = await request.newContext({ extraHTTPHeaders: ownAddress });
  const data = { phone, password: PASSWORD, keepsProof: true };
  const reply = await anonymous.post(`${baseURL}/api/v1/auth/login`, { data });
  expect(reply.ok(), await reply.text()).toBe(true);
  const session: AuthSession = await reply.json();
  const context = await request.newContext({
    extraHTTPHeaders: {
      ...device(phone),
      Authorization: `Bearer ${session.token}`,
      "X-Password-Proof": session.passwordProof ?? "",
    },
  });
  return { session, ...asking(context, `${baseURL}/api/v1`) };
}

export type Person = Awaited<ReturnType<typeof personAt>>;

const device = (phone: string) => ({
  "X-Device-Id": `journey-${createHash("md5").update(phone).digest("hex")}`,
});

function asking(context: APIRequestContext, base: string) {
  const ask = async (method: string, path: string, data?: object) => {
    const reply = await context.fetch(base + path, { method, ...(data && { data }) });
    expect(reply.ok(), `${method} ${path}: ${await reply.text()}`).toBe(true);
    return reply.json();
  };
  /** A write with a key of its own */
  const write =
    (method: string) =>
    (path: string, data: object = {}) =>
      ask(method, path, { idempotencyKey: crypto.randomUUID(), ...data });
  return {
    get: (path: string) => ask("GET", path),
    post: write("POST"),
    patch: write("PATCH"),
    put: write("PUT"),
  };
}

/** Opens the app signed in, as it is after the first time. */
export const keepSession = (page: Page | BrowserContext, { passwordProof = "", ...session }: AuthSession) =>
  page.addInitScript(
    ([kept, proof]) => {
      localStorage.setItem("korvel-real-auth-v1", kept);
      if (proof) sessionStorage.setItem("kvl.password-proof.v1", proof);
    },
    [JSON.stringify(session), passwordProof] as const,
  );

/** Signs in through the gate. */
export async function signIn(page: Page, phone: string, address = "/") {
  await page.goto(address);
  await enter(page, phone);
}

/** The same where the gate is open already */
export async function enter(page: Page, phone: string) {
  await page.getByLabel("手机号", { exact: true }).fill(phone);
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  await page.locator(".kvl-auth-submit").click();
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
}

/** Fills in the first half of the registration; gives the id of the picture that is shown. */
export async function beginRegistration(page: Page, phone: string, invitationLink?: string): Promise<string> {
  const captcha = page.waitForResponse("**/auth/captcha");
  await page.goto(invitationLink ?? "/");
  if (!invitationLink) await page.getByRole("button", { name: "注册", exact: true }).click();
  const { captchaId } = await (await captcha).json();
  await expect(page.getByAltText("图形验证码，点击可刷新")).toBeVisible();
  await page.getByLabel("手机号", { exact: true }).fill(phone);
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  return captchaId;
}

/** Registers through the gate, with the codes that the server wrote to its log. */
export async function register(page: Page, phone: string, invitationLink?: string) {
  const captchaId = await beginRegistration(page, phone, invitationLink);
  await page.getByLabel("图形验证码", { exact: true }).fill(await codeFor(`图形验证码 ${captchaId}`));
  await page.getByRole("button", { name: "获取验证码" }).click();
  await expect(page.getByText("验证码已发送")).toBeVisible();
  // An old phone drops the page while its owner reads the SMS, and a chat app the whole tab.
  await page.evaluate(() => sessionStorage.clear());
  await beginRegistration(page, phone, invitationLink);
  await page.getByLabel("短信验证码").fill(await codeFor(`短信验证码 ${maskAccount(phone)}`));
  await page.getByLabel("我已阅读并同意").check();
  await page.locator(".kvl-auth-submit").click();
  await expect(page.locator("#kvlAuthGate")).toBeHidden();
}
