/*
 * Checks in a real browser that another site cannot show the app in a frame, and that the content
 * security policy refuses inline event handlers.
 */
import { expect, test } from "@playwright/test";

test("no other site shows the app in a frame", async ({ page, baseURL }) => {
  // The same server under another name is another site.
  await page.goto(`${baseURL}`.replace("127.0.0.1", "localhost"));
  await page.setContent(`<iframe src="${baseURL}"></iframe>`);
  // The first frame is the page itself, so index 1 is the embedded one; once refused, it holds the
  // browser's error page.
  await expect.poll(() => page.frames()[1]?.url()).toMatch(/^chrome-error:/);
});

test("a script that got into the page's markup does not run", async ({ page }) => {
  await page.goto("/");
  const refused = await page.evaluate(
    () =>
      new Promise((resolve) => {
        document.addEventListener("securitypolicyviolation", (event) => resolve(event.effectiveDirective));
        // The image address cannot load, so its error handler would run if the policy let it.
        document.body.insertAdjacentHTML("beforeend", '<img src="x:" onerror="document.title = 1">');
      }),
  );
  expect(refused).toBe("script-src-attr");
});
