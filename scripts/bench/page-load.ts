/*
 * Measures how long a signed-in user waits from opening the app until tasks are on the screen. A
 * script put in ahead of the page's own stores the session and notes the time of the first frame
 * with a task; the test then only collects that number. The local machine is held to a fixed
 * limit. A slowed-down phone is compared with a bare page that shows the same tasks, so that the
 * share of the line and the processor can be told from that of the app.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import type { CDPSession } from "@playwright/test";
import { freePort } from "../../server/database/local-postgres";
import { phones } from "../../server/starting-data/sample";
import { type Bench, median, signIn } from "./measurement";
import { newProfile } from "./unwatched-page";

const ROUNDS = 9;
const SLOW_ROUNDS = 3;
/**
 * The browser wants bytes per second, hence the division by 8: 1.6 Mbit/s are 200000 bytes. The
 * latency is in milliseconds.
 */
const SLOW_LINE = { latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 };
const SCREEN = { width: 390, height: 844, deviceScaleFactor: 1, mobile: false };

/** From opening the page, with a session kept from last time, until the list of tasks stands. */
export async function pageLoad({ server, browser, report }: Bench) {
  const session = JSON.stringify(await signIn(server, phones.worker));
  // The session is turned into JSON twice: once as the text to be stored, once more as a quoted
  // literal within the script.
  const firstScript = `localStorage.setItem("korvel-real-auth-v1", ${JSON.stringify(session)}); ${NOTE_THE_LIST}`;

  async function visits(address: string, count: number, isOldPhone = false) {
    // One profile serves all visits of a call, so what the first one caches helps the later ones.
    // Asking for two visits gives a first and a repeated opening, in this order.
    const profile = await newProfile(browser);
    const times: number[] = [];
    while (times.length < count) {
      const { send, close } = await profile.openPage();
      await send("Page.enable");
      // This and the settings below must come before the navigation, or the page would load
      // without the session and at full speed.
      await send("Page.addScriptToEvaluateOnNewDocument", { source: firstScript });
      await send("Emulation.setDeviceMetricsOverride", SCREEN);
      if (isOldPhone) {
        await send("Network.enable");
        await send("Network.emulateNetworkConditions", { offline: false, ...SLOW_LINE });
        await send("Emulation.setCPUThrottlingRate", { rate: 4 });
      }
      await send("Page.navigate", { url: address });
      times.push(await whenListIsShown(send));
      await close();
    }
    await profile.close();
    return times;
  }

  // A server that has just started is still being compiled.
  await visits(server.address, ROUNDS);
  const times = await visits(server.address, ROUNDS);
  report({ what: "已登录打开到任务列表，本机", measured: median(times), unit: "ms", aim: ["<", 500] });

  const barePage = await serveBarePage(server.address);
  const rounds = [];
  while (rounds.length < SLOW_ROUNDS) {
    // App and bare page take turns, each with a new profile, so a slow spell of the machine
    // touches both.
    rounds.push({
      app: await visits(server.address, 2, true),
      bare: await visits(barePage.address, 2, true),
    });
  }
  barePage.close();
  // The first number picks the visit out of each pair, 0 for the first and 1 for the repeated one;
  // the last is how many times the bare page's time the app may take.
  for (const [kind, name, limit] of [
    [0, "首次", 5],
    [1, "再次", 2],
  ] as const) {
    report({
      what: `旧手机（处理器慢 4 倍、1.6 Mbit/s、150 ms）${name}打开到任务列表`,
      measured: median(rounds.map(({ app }) => app[kind] ?? 0)),
      unit: "ms",
      baseline: [median(rounds.map(({ bare }) => bare[kind] ?? 0)), "只有同一列表的空白页"],
      ratio: ["≤", limit],
    });
  }
}

/** The page takes the time itself, once the first frame with a task is drawn. */
const NOTE_THE_LIST = `requestAnimationFrame(function look() {
  if (document.querySelector(".task-row")) setTimeout(() => { window.listShownAt = performance.now(); });
  else requestAnimationFrame(look);
})`;

/**
 * Asks every 20 ms until the page has noted its time. The asking does not blur the result, as the
 * page's own clock counts from the start of the navigation.
 */
async function whenListIsShown(send: CDPSession["send"]): Promise<number> {
  const { result } = await send("Runtime.evaluate", { expression: "window.listShownAt" });
  if (result.value) return result.value;
  await sleep(20);
  return whenListIsShown(send);
}

/** The least that shows the same tasks: one small page and one request. */
async function serveBarePage(serverAddress: string) {
  // The rows bear the class that the noting script looks for, so both pages are timed alike. The
  // empty icon saves a request that would share the slow line.
  const page = `<!doctype html><meta charset="utf-8"><link rel="icon" href="data:,"><body><script>
    fetch("${serverAddress}/api/v1/tasks?limit=100").then((reply) => reply.json()).then(({ items }) => {
      for (const { title, unitRewardMicros } of items) {
        const textContent = title + " " + unitRewardMicros / 1e6;
        document.body.append(Object.assign(document.createElement("p"), { className: "task-row", textContent }));
      }
    });
  </script>`;
  const port = await freePort(0);
  const server = createServer((_request, reply) => reply.setHeader("Content-Type", "text/html").end(page));
  // Waits until the port answers before giving out the address. Through `unref` a server left open
  // does not keep the process alive.
  await once(server.listen(port, "127.0.0.1").unref(), "listening");
  return { address: `http://127.0.0.1:${port}`, close: () => server.close() };
}
