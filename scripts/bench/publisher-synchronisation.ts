/*
 * Measures in a real browser what a synchronisation costs a publisher who is looking at his tasks.
 * The data comes from `fillBusyPublisher`; then a phone-sized page is signed in and opened at the
 * task list. Each round first changes the tasks in the database and then runs `synchronise` inside
 * the page, which times the call, watches the frames and counts requests for single tasks.
 */
import type { Browser } from "@playwright/test";
import { eq, sql } from "drizzle-orm";
import type { AuthSession } from "../../contract/account";
import type { Database } from "../../server/database/connection";
import { tasks } from "../../server/database/schema";
import { keepSession } from "../../tests/helpers/people";
import { type Bench, median, newIdentity, signIn } from "./measurement";
import { fillBusyPublisher } from "./publisher-reads";

const ROUNDS = 9;

export async function publisherSynchronisation({ server, browser, report }: Bench) {
  const identity = await newIdentity();
  await fillBusyPublisher(server.db, server.settings, identity);
  const center = await measurePublisherSynchronisation(browser, server, await signIn(server, identity.phone));
  const what = "悬赏主全量同步，100 个任务（20 个展示中）、5000 个报名";
  report({ what, measured: center.milliseconds, unit: "ms", aim: ["≤", 100] });
  report({ what: `${what}：最长一帧`, measured: center.longestFrameMs, unit: "ms", aim: ["≤", 50] });
  report({ what: `${what}：单个任务的请求`, measured: center.belowTasks, unit: "次", aim: ["≤", 0] });
}

/**
 * One synchronisation while a publisher has his running tasks before him: the middle of several, and the longest
 * frame of all. Every card has changed each time, so that it has to be drawn.
 */
async function measurePublisherSynchronisation(
  browser: Browser,
  { db, address }: { db: Database; address: string },
  session: AuthSession,
) {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  await keepSession(page, session);
  await page.goto(address);
  // The list is opened only after a first synchronisation, so the rounds start from a page that
  // already has its data.
  await page.evaluate("korvelRealApi.sync().then(() => korvelOpenPublisherCenter('tasks'))");
  // `nth` counts from zero, so this waits for the twentieth card, the last of the running tasks.
  await page.locator(".publisher-task").nth(19).waitFor();
  const rounds = [];
  while (rounds.length < ROUNDS) {
    await db
      .update(tasks)
      .set({ viewCount: sql`${tasks.viewCount} + 1` })
      .where(eq(tasks.publisherId, session.user.id));
    // Playwright sends the function to the page as source text, so `synchronise` may use nothing
    // from this module, and its result must be serialisable.
    rounds.push(await page.evaluate(synchronise));
  }
  await page.close();
  return {
    milliseconds: median(rounds.map(({ milliseconds }) => milliseconds)),
    longestFrameMs: Math.max(...rounds.map(({ longestFrameMs }) => longestFrameMs)),
    belowTasks: Math.max(...rounds.map(({ belowTasks }) => belowTasks)),
  };
}

async function synchronise() {
  const { korvelRealApi } = window as unknown as { korvelRealApi: { sync: () => Promise<void> } };
  performance.clearResourceTimings();
  // `requestAnimationFrame` serves as the promise's executor: it calls `resolve` with the time of
  // the frame, so measuring begins at a frame's start.
  let last = await new Promise<number>(requestAnimationFrame);
  let [milliseconds, longestFrameMs] = [0, 0];
  const start = performance.now();
  // Not awaited, so that the loop below can watch frames meanwhile. While `milliseconds` is 0 the
  // loop's counter stands still; once it is set, two more frames end the loop.
  void korvelRealApi.sync().finally(() => {
    milliseconds = performance.now() - start;
  });
  // Two frames more, in which what it brought is laid out and painted
  for (let after = 0; after < 2; after += Number(milliseconds > 0)) {
    await new Promise(requestAnimationFrame);
    longestFrameMs = Math.max(longestFrameMs, performance.now() - last);
    last = performance.now();
  }
  const asked = performance.getEntriesByType("resource");
  // The closing slash matters: "/publisher/tasks/7/applications" counts, while the list itself at
  // "/publisher/tasks" does not.
  const belowTasks = asked.filter(({ name }) => name.includes("/publisher/tasks/")).length;
  return { milliseconds, longestFrameMs, belowTasks };
}
