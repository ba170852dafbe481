// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { consoleElement } from "./console";
import { consolePage, startPages } from "./page";

test("a page that cannot be drawn says so in place of its loading line", async () => {
  document.body.innerHTML = `<main id="previewStage"></main>`;
  consoleElement().innerHTML = `<nav id="kvlAdminSidebar"></nav><div id="kvlAdminBody"></div><i id="kvlAdminViewer"></i>`;
  startPages();
  const report = vi.fn();
  // Runs each queued task inside a promise, so that an error thrown there reaches `report` instead
  // of ending the test run as an uncaught one.
  vi.spyOn(globalThis, "queueMicrotask").mockImplementation((task) => {
    Promise.resolve().then(task).catch(report);
  });
  const page = consolePage({
    mode: "configuration",
    loading: "正在读取系统配置…",
    first: {},
    // The reply has no `settings`, which the cast hides from the type check: `draw` then reads
    // `name` of undefined and throws the TypeError expected below.
    ask: async () => ({}) as { settings: { name: string } },
    draw: ({ settings }) => settings.name,
  });
  page.open();
  const body = () => document.getElementById("kvlAdminBody")?.textContent;
  expect(body()).toContain("正在读取系统配置…");
  await vi.waitFor(() => expect(body()).toContain("页面数据无法显示"));
  expect(report).toHaveBeenCalledWith(expect.any(TypeError));
});
