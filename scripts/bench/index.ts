import { chromium } from "@playwright/test";
import { build } from "vite";
import type { AuthSession } from "../../contract/account";
import type { ServerTask } from "../../contract/tasks";
import { hashPassword } from "../../server/account/passwords";
import { PASSWORD, phones } from "../../server/starting-data/sample";
import { findChromium } from "../chromium.mjs";
import { measureBoards } from "./boards";
import { measureConsole } from "./console";
import { measureDataCopy } from "./data-copy";
import { addNotifications, measureMessageCenter } from "./message-center";
import { measurePageLoad } from "./page-load";
import { measurePlans } from "./plans";
import { fillBusyPublisher, measurePublisherReads } from "./publisher-reads";
import { measurePublisherSynchronisation } from "./publisher-synchronisation";
import { startBenchServer } from "./server";
import { measureSignUps } from "./sign-ups";
import { measureSizes } from "./sizes";
import { fillBusyUser, measureSynchronisation } from "./synchronisation";
import { measureTaskList } from "./task-list";
import { fillBusyTask, measureExport, measureReviewList } from "./workspace";

/** Every figure stands beside what it is compared with, both measured in this run. */
const rows: { what: string; measured: string; baseline: string; aim: string }[] = [];

const server = await startBenchServer();
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  const session = await signIn(phones.worker);

  const hall = await measureHallWith500Tasks();
  rows.push({
    what: "大厅重绘 500 个任务",
    measured: `${hall.redrawMs.toFixed(1)} ms`,
    baseline: `${hall.assignMs.toFixed(1)} ms，同样内容直接写入一次`,
    aim: `≤ 1.5 倍，实为 ${(hall.redrawMs / hall.assignMs).toFixed(2)} 倍`,
  });

  const pageLoad = await measurePageLoad(browser, server.address, session);
  rows.push({
    what: "已登录打开到任务列表",
    measured: `${pageLoad.toFixed(0)} ms`,
    baseline: "–",
    aim: "< 500 ms",
  });

  const busyPhone = "13700000001";
  const passwordHash = await hashPassword(PASSWORD);
  await fillBusyUser(server.db, server.settings, { phone: busyPhone, passwordHash });
  const busy = await signIn(busyPhone);
  const synchronisation = await measureSynchronisation(browser, server.address, busy);
  rows.push({
    what: "全量同步：100 个报名、50 个会话、200 条通知",
    measured: `${synchronisation.milliseconds.toFixed(0)} ms`,
    baseline: `${synchronisation.requests.length} 次读取，重复 ${synchronisation.repeated.length} 次`,
    aim: "≤ 400 ms，不重复读取",
  });

  const withFew = await measureMessageCenter(browser, server.address, busy);
  await addNotifications(server.db, busy, 10_000);
  const withMany = await measureMessageCenter(browser, server.address, busy);
  const opening = ({ openMs, pageMs }: typeof withFew) => `${openMs.toFixed(0)} / ${pageMs.toFixed(0)} ms`;
  rows.push({
    what: "消息中心，10000 条未读通知：打开 / 下一页",
    measured: opening(withMany),
    baseline: `${opening(withFew)}，加入这些通知之前`,
    aim: "≤ 300 ms",
  });

  const small = await measurePublisherReads(server, 200);
  const large = await measurePublisherReads(server, 5000);
  const reads = (times: typeof large) =>
    `${Object.values(times)
      .map((time) => time.toFixed(0))
      .join(" / ")} ms`;
  rows.push({
    what: "悬赏主 100 个任务、5000 个报名：任务 / 数据 / 一页提交",
    measured: reads(large),
    baseline: `${reads(small)}，200 个报名`,
    aim: "不随报名数增长",
  });

  const publisherPhone = "13700000002";
  await fillBusyPublisher(server.db, server.settings, { phone: publisherPhone, passwordHash });
  const center = await measurePublisherSynchronisation(browser, server, await signIn(publisherPhone));
  rows.push({
    what: "悬赏主全量同步：100 个任务（20 个展示中）、5000 个报名",
    measured: `${center.milliseconds.toFixed(0)} ms，最长一帧 ${center.longestFrameMs.toFixed(0)} ms`,
    baseline: `单个任务的请求 ${center.belowTasks} 次`,
    aim: "≤ 100 ms，每帧 ≤ 50 ms，0 次",
  });

  const reviewerPhone = "13700000011";
  const busyTaskId = await fillBusyTask(server, { phone: reviewerPhone, passwordHash });
  const reviewer = await signIn(reviewerPhone);
  const reviews = await measureReviewList(browser, server.address, reviewer, busyTaskId);
  const exported = await measureExport(server.address, reviewer, busyTaskId);
  rows.push(
    {
      what: "5000 条提交的审核列表：打开；四倍降速滚到底，95% 的帧",
      measured: `${reviews.openMs.toFixed(0)} ms；${reviews.slowFrameMs.toFixed(0)} ms`,
      baseline: `${reviews.usualFrameMs.toFixed(0)} ms，一半的帧`,
      aim: "≤ 300 ms；< 50 ms",
    },
    {
      what: "导出 5000 条、10000 张图：用时；其间其他请求最长等待",
      measured: `${exported.milliseconds.toFixed(0)} ms；${exported.longestWaitMs.toFixed(0)} ms`,
      baseline: `${exported.calmWaitMs.toFixed(0)} ms，不导出时`,
      aim: "< 5000 ms；不阻塞",
    },
  );

  const copy = await measureDataCopy(server, 10_000);
  rows.push({
    what: "个人数据副本，10000 条记录：生成 / 读取 / 其间他人的最慢请求",
    measured: `${copy.makeMs.toFixed(0)} / ${copy.readMs.toFixed(0)} / ${copy.longestWaitMs.toFixed(0)} ms`,
    baseline: `${copy.usualWaitMs.toFixed(0)} ms，无人生成副本时的最慢请求`,
    aim: "< 5 秒，不耽误他人",
  });

  const plans = await measurePlans(server, 10_000);
  rows.push({
    what: "同一分钟到期的 10000 个计划：最后一个执行于",
    measured: `${plans.lastSeconds.toFixed(1)} 秒`,
    baseline: `${plans.firstSeconds.toFixed(1)} 秒，第一个`,
    aim: "< 60 秒，各执行一次",
  });

  const signUps = await measureSignUps(server);
  rows.push({
    what: "32 人同时报名",
    measured: `${signUps.perSecond.toFixed(0)} 次/秒`,
    baseline: `${signUps.plainSqlPerSecond.toFixed(0)} 次/秒，同一事务直接写入数据库`,
    aim: `≥ 一半，实为 ${(signUps.perSecond / signUps.plainSqlPerSecond).toFixed(2)} 倍`,
  });

  // Last on the server, because they leave the database full of tasks and users.
  const taskList = await measureTaskList(server);
  rows.push({
    what: "256 人同时读大厅首页，50000 个在线任务",
    measured: `${taskList.withMany.toFixed(0)} 次/秒`,
    baseline: `${taskList.withFew.toFixed(0)} 次/秒，加入这些任务之前`,
    aim: "≥ 1000 次/秒",
  });

  for (const { path, milliseconds, before } of await measureConsole(
    server,
    await signIn(phones.administrator),
  )) {
    rows.push({
      what: `管理后台最慢的读取，100000 个任务、1000000 条流水、200000 笔提现：${path}`,
      measured: `${milliseconds.toFixed(0)} ms`,
      baseline: `${before.toFixed(0)} ms，加入这些记录之前`,
      aim: path.includes("reconciliation") ? "逐条核对，不设上限" : "< 200 ms",
    });
  }
  const boards = await measureBoards(server, 1_000_000);
  rows.push({
    what: "1000000 人的榜单：读三个榜，第一名与最后一名中较慢的",
    measured: `${boards.withManyMs.toFixed(0)} ms，整理一次 ${boards.tidySeconds.toFixed(1)} 秒`,
    baseline: `${boards.withFewMs.toFixed(0)} ms，加入这些人之前`,
    aim: "< 50 ms",
  });

  for (const { file, kilobytes, compressed } of measureSizes()) {
    rows.push({
      what: file,
      measured: `${compressed.toFixed(1)} kB 压缩后`,
      baseline: `${kilobytes.toFixed(1)} kB 原始`,
      aim: "–",
    });
  }
  console.table(rows);
} finally {
  await browser.close();
  await server.stop();
}

async function signIn(phone: string): Promise<AuthSession> {
  const reply = await fetch(`${server.address}/api/v1/auth/login`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ phone, password: PASSWORD }),
  });
  return reply.json();
}

/** The hall's own code runs in the page, on five hundred tasks that stand in for the server's list. */
async function measureHallWith500Tasks() {
  const bundle = await build({
    configFile: false,
    logLevel: "error",
    define: { __DEMONSTRATION__: "false" },
    build: { write: false, lib: { entry: "scripts/bench/hall.ts", name: "bench", formats: ["iife"] } },
  });
  const [{ output }] = bundle as unknown as [{ output: [{ code: string }] }];
  const { items } = await (await fetch(`${server.address}/api/v1/tasks`)).json();
  const tasks = Array.from({ length: 500 }, (_, place): ServerTask => {
    const task: ServerTask = items[place % items.length];
    const id = `${task.id.slice(0, -3)}${String(place).padStart(3, "0")}` as ServerTask["id"];
    return { ...task, id, unitRewardMicros: String((place + 10) * 100_000) };
  });
  // The page takes no scripts but its own.
  const page = await browser.newPage({ viewport: { width: 390, height: 844 }, bypassCSP: true });
  await page.route("**/api/v1/tasks?*", (route) =>
    route.fulfill({ json: { items: tasks, nextBefore: null } }),
  );
  await page.goto(server.address);
  await page.evaluate(() => {
    for (const id of ["kvlAuthGate", "home"]) document.getElementById(id)?.classList.add("hidden");
    document.getElementById("hall")?.classList.remove("hidden");
  });
  await page.addScriptTag({ content: output[0].code });
  const result = await page.evaluate(() =>
    (globalThis as unknown as { bench: typeof import("./hall") }).bench.measureHall(),
  );
  await page.close();
  if (result.rows !== tasks.length) throw new Error(`the hall shows ${result.rows} of ${tasks.length} tasks`);
  return result;
}
