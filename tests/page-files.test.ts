/*
 * Checks how the built page reaches a browser and what it does when something is missing on the
 * way. The tests open it straight from disk, load it from the server, compare what is served with
 * the build record, and abort scripts or styles in transit. They need a finished build in dist,
 * and listeners and routes are set before the navigation that they are to observe. One test starts
 * its own Fastify instance with altered settings and asks it by injection, without a port.
 */
import { createHash } from "node:crypto";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "@playwright/test";
import Fastify from "fastify";
import { pageFiles } from "../server/start/page";
import { phones } from "../server/starting-data/sample";
import { journeySettings } from "./helpers/database";
import { openTab, press } from "./helpers/journey";
import { signIn } from "./helpers/people";

test("the page opened from the phone's own files signs in and shows the hall, with and without storage", async ({
  page,
  baseURL,
}) => {
  const file = pathToFileURL(resolve("dist/index.html"));
  const useHall = async () => {
    await signIn(page, phones.worker, `${file}?api=${baseURL}/api/v1`);
    await openTab(page, "任务大厅");
    await expect(page.locator("#hallTasks").getByRole("button", { name: "给菜谱提意见" })).toBeVisible();
  };
  await useHall();
  // An init script runs before the page's own scripts at the next navigation, so it takes effect
  // when useHall opens the file again. Merely touching one of the three properties then throws, as
  // in a browser that denies storage.
  await page.addInitScript(() => {
    const get = () => {
      throw new DOMException("Access is denied for this document.", "SecurityError");
    };
    for (const name of ["localStorage", "sessionStorage", "indexedDB"]) {
      Object.defineProperty(window, name, { get });
    }
  });
  await useHall();
});

test("script and styles come as the build compressed them, and a second visit asks for the page alone", async ({
  page,
}) => {
  // The extra information comes only for a request that went to the server.
  const network = await page.context().newCDPSession(page);
  const addresses = new Map<string, string>();
  const sent = new Set<string>();
  network.on("Network.requestWillBeSent", ({ requestId, request }) => addresses.set(requestId, request.url));
  network.on("Network.responseReceivedExtraInfo", ({ requestId }) => sent.add(requestId));
  await network.send("Network.enable");

  const encodings: (string | undefined)[] = [];
  page.on("response", (reply) => {
    if (reply.url().includes("/assets/")) encodings.push(reply.headers()["content-encoding"]);
  });
  const opened = await page.goto("/", { waitUntil: "networkidle" });
  expect(opened?.headers()["cross-origin-opener-policy"]).toBe("same-origin-allow-popups");
  expect(encodings).toEqual(["br", "br"]);

  // On a busy machine a reply can be reported without the request that it answers.
  const askedPaths = () =>
    [...addresses].filter(([id]) => sent.has(id)).map(([, address]) => new URL(address).pathname);
  // API and health calls may repeat on a second visit, so they are left out of the paths that must
  // not be asked for again.
  const known = askedPaths().filter((path) => !/^\/(api|health)/.test(path));

  await page.goto("about:blank");
  // Only the set of sent requests is emptied. The addresses stay, since new requests bring their
  // own ids.
  sent.clear();
  await page.goto("/", { waitUntil: "networkidle" });
  // Tasks that other journeys post meanwhile may bring pictures that are new to this browser.
  expect(askedPaths().filter((path) => known.includes(path))).toEqual(["/"]);
});

test("a site that names its operator calls itself a preview neither as it is sent nor later", async ({
  page,
}) => {
  const company = "榕帆网络科技有限公司";
  const site = Fastify().decorate("settings", { ...journeySettings(), company });
  await site.register(pageFiles);
  for (const address of ["/", "/register?inviteCode=528226"])
    expect((await site.inject(address)).body).toContain("<title>榕帆集</title>");

  // The real answer is passed on with one field replaced, so the page otherwise runs on the
  // server's own configuration.
  await page.route("**/system/config", async (route) => {
    const reply = await route.fetch();
    await route.fulfill({ json: { ...(await reply.json()), company } });
  });
  await signIn(page, phones.worker);
  await expect(page).toHaveTitle("榕帆集");
  await openTab(page, "我的");
  await press(page, /^设置中心/);
  await press(page, /^版本信息/);
  await expect(page.locator("#kvlRealServiceBody")).toContainText("自动更新");
  await expect(page.locator("#kvlRealServiceBody")).not.toContainText(/母版|开发|发布/);
});

test("the build record describes the files that are served", async ({ request }) => {
  // Playwright undoes any content encoding before it returns the body, so the digest is that of
  // the plain file.
  const digestOf = async (path: string) =>
    createHash("sha256")
      .update(await (await request.get(path)).body())
      .digest("hex");
  const reply = await request.get("/build-info");
  expect(reply.headers()["content-type"]).toContain("application/json");
  expect(await reply.json()).toMatchObject({
    generatedSha256: await digestOf("/"),
    logoSha256: await digestOf("/logo.svg"),
    apiBase: "http://127.0.0.1:3100/api/v1",
  });
});

test("a script that never arrives leaves a way to reload, and a missing stylesheet comes at the next try", async ({
  page,
}) => {
  await page.route(/\.js$/, (route) => route.abort());
  await page.goto("/register?inviteCode=528226");
  const reload = page.getByRole("link", { name: "重新加载" });
  // The link must not show at once, otherwise it would flash up during a normal load; it gets 25
  // seconds to appear.
  await expect(reload).toBeHidden();
  await expect(reload).toBeVisible({ timeout: 25_000 });

  await page.unroute(/\.js$/);
  // The first two stylesheet requests fail and a third passes. The zero margin proves that it
  // arrived, as browsers give the body a margin by default.
  await page.route(/\.css$/, (route) => route.abort(), { times: 2 });
  await reload.click();
  await expect(page.locator("body")).toHaveCSS("margin", "0px");
  await expect(reload).toHaveCount(0);
  await expect(page).toHaveURL(/inviteCode=528226/);
});
