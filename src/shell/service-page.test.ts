// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { beforeAll, expect, test } from "vitest";
import { html } from "../common/markup";
import { addServiceScreen, openServiceScreen, startServicePage } from "./service-page";

const page = () => document.querySelector("#kvlRealServicePage") as HTMLElement;
/**
 * Without a close button nothing is pressed, and the expectation that follows is what fails.
 */
const back = () => page().querySelector<HTMLElement>("[data-real-close]")?.click();
const text = () => page().querySelector("#kvlRealServiceBody")?.textContent;

beforeAll(() => {
  // The page's markup has to stand in the document before `startServicePage` runs. The path counts
  // from the directory in which the tests are started.
  document.body.innerHTML = readFileSync("src/shell/service-page.html", "utf8");
  // This screen and the next have a field of the same name, so a redraw that kept the old element
  // would carry its text over.
  addServiceScreen("center", { title: "中心", draw: () => html`中心<input name="content">` });
  addServiceScreen("ticket", { title: "工单", draw: (id) => html`工单${id}<input name="content">` });
  addServiceScreen("broken", {
    title: "坏了",
    draw: () => html``,
    read: async () => {
      throw new Error("服务暂时不可用");
    },
  });
  startServicePage();
});

test("back leads the way that the user came", () => {
  openServiceScreen("center");
  openServiceScreen("ticket", "1");
  openServiceScreen("ticket", "2");
  const seen = [text()];
  for (let step = 0; step < 2; step++) {
    back();
    seen.push(text());
  }
  // Two presses from ticket 2 lead over ticket 1 to the centre; the third, below, finds nothing
  // earlier and closes the page.
  expect(seen).toEqual(["工单2", "工单1", "中心"]);
  back();
  expect(page().classList.contains("hidden")).toBe(true);
  openServiceScreen("ticket", "3");
  back();
  // One press is enough here: closing has emptied the trail, so ticket 3 does not lead back to the
  // centre.
  expect(page().classList.contains("hidden")).toBe(true);
});

test("what was typed on one screen does not turn up on the next", () => {
  openServiceScreen("center");
  (page().querySelector("input") as HTMLInputElement).value = "我的建议";
  openServiceScreen("ticket", "1");
  expect(page().querySelector("input")?.value).toBe("");
});

test("a screen that cannot be read says why", async () => {
  openServiceScreen("broken");
  // The reading fails only after the opening has returned, hence the polling. The screen itself
  // draws nothing, so this text can only come from the error.
  await expect.poll(text).toBe("服务暂时不可用");
});
