/*
 * Steps in the administration console, reached through the settings on the "我的" tab. A journey
 * opens it once per page, then works through forms whose fields are found by their name attribute.
 * The audit check reuses the same form steps on the filter above the list.
 */
import { expect, type Locator, type Page } from "@playwright/test";
import { openTab, press } from "./journey";
import type { Person } from "./people";

/** Every question is agreed to. What is put into the list given back is typed into the next prompts. */
export async function openConsole(page: Page, entry: string) {
  const answers: string[] = [];
  // Listens for as long as the page lives, so answers pushed later still count: after
  // `answers.push("5")` the next prompt gets "5", the one after it its own default.
  page.on(
    "dialog",
    (dialog) =>
      void dialog.accept(dialog.type() === "prompt" ? (answers.shift() ?? dialog.defaultValue()) : undefined),
  );
  await openTab(page, "我的");
  await press(page, /^设置/);
  await press(page, /^平台管理后台/);
  await press(page, entry);
  return answers;
}

export async function fill(form: Locator, texts: Record<string, string>) {
  for (const [name, text] of Object.entries(texts)) await form.locator(`[name="${name}"]`).fill(text);
}

export async function send(form: Locator, texts: Record<string, string>, told?: string | RegExp) {
  await fill(form, texts);
  await form.locator('[type="submit"]').click();
  if (told) await expect(form.page().locator("#kvlAdminPage .toast")).toHaveText(told);
}

export const body = (page: Page) => page.locator("#kvlAdminBody");
export const drawer = (page: Page) => page.locator("#kvlAdminDrawer");
export const filter = (page: Page) => page.locator(".kvl-ops-filter");

export async function expectInAudit(page: Page, { session }: Person, actions: string[]) {
  await press(page, "操作审计");
  await send(filter(page), { actorId: session.user.publicId });
  // A list of texts must match row for row: the same number, in the same order.
  await expect(page.locator(".kvl-admin-audit-row b")).toHaveText(actions);
}
