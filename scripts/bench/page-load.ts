import { once } from "node:events";
import { createServer } from "node:http";
import type { BrowserContext } from "@playwright/test";
import { freePort } from "../../server/database/local-postgres";
import { phones } from "../../server/starting-data/sample";
import { keepSession } from "../../tests/helpers/people";
import { type Bench, median, signIn } from "./measurement";

const ROUNDS = 9;
const SLOW_ROUNDS = 3;
const SLOW_LINE = { latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 };

/** From opening the page, with a session kept from last time, until the list of tasks stands. */
export async function pageLoad({ server, browser, report }: Bench) {
  const session = await signIn(server, phones.worker);
  async function newPhone() {
    const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
    await keepSession(context, session);
    await context.addInitScript(NOTE_THE_LIST);
    return context;
  }

  const fast = await newPhone();
  const times: number[] = [];
  while (times.length < ROUNDS) times.push(await visit(fast, server.address));
  await fast.close();
  report({ what: "已登录打开到任务列表，本机", measured: median(times), unit: "ms", aim: ["<", 500] });

  async function visitTwice(address: string) {
    const phone = await newPhone();
    const visits = { first: await visit(phone, address, true), repeat: await visit(phone, address, true) };
    await phone.close();
    return visits;
  }
  const barePage = await serveBarePage(server.address);
  const rounds = [];
  while (rounds.length < SLOW_ROUNDS) {
    rounds.push({ app: await visitTwice(server.address), bare: await visitTwice(barePage.address) });
  }
  barePage.close();
  for (const [kind, name, limit] of [
    ["first", "首次", 5],
    ["repeat", "再次", 2],
  ] as const) {
    report({
      what: `旧手机（处理器慢 4 倍、1.6 Mbit/s、150 ms）${name}打开到任务列表`,
      measured: median(rounds.map(({ app }) => app[kind])),
      unit: "ms",
      baseline: [median(rounds.map(({ bare }) => bare[kind])), "只有同一列表的空白页"],
      ratio: ["≤", limit],
    });
  }
}

/** The page takes the time itself, once the first frame with a task is drawn. */
const NOTE_THE_LIST = `window.listShown = new Promise((shown) => {
  const look = () => document.querySelector(".task-row") ? setTimeout(() => shown(performance.now())) : requestAnimationFrame(look);
  requestAnimationFrame(look);
})`;

async function visit(context: BrowserContext, address: string, isOldPhone = false) {
  const page = await context.newPage();
  if (isOldPhone) {
    const control = await context.newCDPSession(page);
    await control.send("Network.enable");
    await control.send("Network.emulateNetworkConditions", { offline: false, ...SLOW_LINE });
    await control.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  }
  await page.goto(address);
  const milliseconds = await (await page.waitForFunction("window.listShown")).jsonValue();
  await page.close();
  return Number(milliseconds);
}

/** The least that shows the same tasks: one small page and one request. */
async function serveBarePage(serverAddress: string) {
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
  await once(server.listen(port, "127.0.0.1").unref(), "listening");
  return { address: `http://127.0.0.1:${port}`, close: () => server.close() };
}
