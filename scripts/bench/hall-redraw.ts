/*
 * Compares redrawing the task hall with writing the same markup straight into the page. The
 * measuring code is bundled in memory, the app is opened with a made-up list of 500 tasks in place
 * of the server's, and the bundle is then added and called inside the page. Only the two medians
 * and a row count come back.
 */
import { build } from "vite";
import type { ServerTask } from "../../contract/tasks";
import { readReplyShapes } from "../reply-shapes";
import type { Bench } from "./measurement";

export async function hallRedraw(bench: Bench) {
  const { redrawMs, assignMs } = await measureHallWith500Tasks(bench);
  bench.report({
    what: "大厅重绘 500 个任务",
    measured: redrawMs,
    unit: "ms",
    baseline: [assignMs, "同样内容直接写入一次"],
    ratio: ["≤", 1.5],
  });
}

/** The hall's own code runs in the page, on five hundred tasks that stand in for the server's list. */
async function measureHallWith500Tasks({ server, browser }: Bench) {
  // As an IIFE the bundle leaves its exports in a global called `bench`, which is how the page is
  // asked for them below. The project's configuration is not loaded, so the constants it needs are
  // defined here.
  const bundle = await build({
    configFile: false,
    logLevel: "error",
    define: { __DEMONSTRATION__: "false", __REPLY_SHAPES__: await readReplyShapes() },
    build: { write: false, lib: { entry: "scripts/bench/hall.ts", name: "bench", formats: ["iife"] } },
  });
  const [{ output }] = bundle as unknown as [{ output: [{ code: string }] }];
  const { items } = await (await fetch(`${server.address}/api/v1/tasks`)).json();
  // Repeats the server's tasks until there are 500, each with its own id and reward. Place 7 ends
  // its id in 007, which stays unique up to 1000 tasks; rewards run from 1000000 to 50900000
  // micros.
  const tasks = Array.from({ length: 500 }, (_, place): ServerTask => {
    const task: ServerTask = items[place % items.length];
    const id = `${task.id.slice(0, -3)}${String(place).padStart(3, "0")}` as ServerTask["id"];
    return { ...task, id, unitRewardMicros: String((place + 10) * 100_000) };
  });
  // The page takes no scripts but its own.
  const page = await browser.newPage({ viewport: { width: 390, height: 844 }, bypassCSP: true });
  // Must stand before the page opens, so that its very first request for tasks already gets these.
  await page.route("**/api/v1/tasks?*", (route) =>
    route.fulfill({ json: { items: tasks, nextBefore: null } }),
  );
  await page.goto(server.address);
  // The hall has to be the visible screen, as hidden elements have no layout to measure.
  await page.evaluate(() => {
    for (const id of ["kvlAuthGate", "home"]) document.getElementById(id)?.classList.add("hidden");
    document.getElementById("hall")?.classList.remove("hidden");
  });
  await page.addScriptTag({ content: output[0].code });
  const result = await page.evaluate(() =>
    (globalThis as unknown as { bench: typeof import("./hall") }).bench.measureHall(),
  );
  await page.close();
  // A list that is only partly drawn would look fast.
  if (result.rows !== tasks.length) throw new Error(`the hall shows ${result.rows} of ${tasks.length} tasks`);
  return result;
}
