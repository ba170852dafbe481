/*
 * Opens the built dist/index.html by its file: address, with the API named in the query because
 * such a page has no server of its own, and checks sign-in and the task list.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "@playwright/test";
import { phones } from "../server/starting-data/sample";
import { openTab } from "./helpers/journey";
import { signIn } from "./helpers/people";

test("the page opened from the phone's own files signs in and shows the hall", async ({ page, baseURL }) => {
  const file = pathToFileURL(resolve("dist/index.html"));
  await signIn(page, phones.worker, `${file}?api=${baseURL}/api/v1`);
  await openTab(page, "任务大厅");
  await expect(page.locator("#hallTasks").getByRole("button", { name: "给菜谱提意见" })).toBeVisible();
});
