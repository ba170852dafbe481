/*
 * Puts the administrator's console through a late answer, a failed read and the end of the
 * session. One page stays open throughout, and each part starts from what the one before left on
 * it.
 */
import { expect, type Route } from "@playwright/test";
import { body, drawer, filter, openConsole, send } from "./helpers/console-steps";
import { goBack, press, test } from "./helpers/journey";

test("a late or failed read leaves the console usable, and the end of the session leaves nothing of it", async ({
  newMember,
  openApp,
}) => {
  const administrator = await newMember({ role: "admin" });
  const page = await openApp(administrator);
  await openConsole(page, "任务与审核");
  await page.setViewportSize({ width: 1280, height: 800 });

  // The promise's own resolver serves as the route handler, so awaiting it yields the first user
  // list request, still unanswered. It goes on only when continue is called.
  const held = new Promise<Route>((hold) => void page.route("**/admin/users?*", hold, { times: 1 }));
  await filter(page).getByRole("textbox").fill("还没搜的任务");
  await press(page, "用户与认证");
  const late = await held;
  // Words typed but not sent on the task page must not turn up in the filter of the user page.
  await expect(filter(page).getByRole("textbox")).toHaveValue("");
  await press(page, "任务与审核");
  await expect(body(page)).toContainText("全部任务");
  await late.continue();
  await (await late.request().response())?.finished();
  // The user list has arrived by now, but its page was left, so the headings must still be those
  // of the tasks.
  await expect(body(page).getByRole("heading")).toHaveText(["任务与审核", "全部任务"]);

  await press(page, "用户与认证");
  await expect(body(page)).toContainText("用户目录");
  await page.route("**/admin/users?*", (route) => route.fulfill({ status: 502 }), { times: 1 });
  const { publicId } = administrator.session.user;
  await send(filter(page), { q: publicId });
  await expect(body(page).getByRole("alert")).toContainText("502");
  // Nothing is typed again, so the single result also shows that the filter kept the public id
  // through the failure.
  await send(filter(page), {});
  await expect(body(page)).toContainText("共 1 条");

  await press(page, "查看详情");
  await expect(drawer(page)).toContainText("账号概况");
  await goBack(page);
  await expect(drawer(page)).toBeHidden();
  // The drawer is opened again so that it has contents when the session ends; otherwise finding it
  // empty would prove nothing.
  await press(page, "查看详情");
  await expect(drawer(page)).toContainText("账号概况");

  await administrator.post("/auth/logout");
  await press(page, "任务与审核");
  await page.getByLabel("手机号", { exact: true }).click();
  await expect(page.locator("#kvlAdminPage")).toBeHidden();
  for (const part of [body(page), drawer(page)]) await expect(part).toBeEmpty();
});
