import type { Browser } from "@playwright/test";
import { eq, sql } from "drizzle-orm";
import type { AuthSession } from "../../contract/account";
import type { Database } from "../../server/database/connection";
import { tasks } from "../../server/database/schema";
import { keepSession } from "../../tests/helpers/people";
import type { Bench, Row } from "./measurement";
import { newIdentity, signIn } from "./measurement";
import { fillBusyPublisher } from "./publisher-reads";

const ROUNDS = 9;

export async function publisherSynchronisation({ server, browser }: Bench): Promise<Row[]> {
  const identity = await newIdentity();
  await fillBusyPublisher(server.db, server.settings, identity);
  const center = await measurePublisherSynchronisation(browser, server, await signIn(server, identity.phone));
  return [
    {
      what: "悬赏主全量同步：100 个任务（20 个展示中）、5000 个报名",
      measured: `${center.milliseconds.toFixed(0)} ms，最长一帧 ${center.longestFrameMs.toFixed(0)} ms`,
      baseline: `单个任务的请求 ${center.belowTasks} 次`,
      aim: "≤ 100 ms，每帧 ≤ 50 ms，0 次",
    },
  ];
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
  await page.evaluate("korvelRealApi.sync().then(() => korvelOpenPublisherCenter('tasks'))");
  await page.locator(".publisher-task").nth(19).waitFor();
  const rounds = [];
  while (rounds.length < ROUNDS) {
    await db
      .update(tasks)
      .set({ viewCount: sql`${tasks.viewCount} + 1` })
      .where(eq(tasks.publisherId, session.user.id));
    rounds.push(await page.evaluate(synchronise));
  }
  await page.close();
  return {
    milliseconds: rounds.map(({ milliseconds }) => milliseconds).sort((a, b) => a - b)[ROUNDS >> 1] ?? 0,
    longestFrameMs: Math.max(...rounds.map(({ longestFrameMs }) => longestFrameMs)),
    belowTasks: Math.max(...rounds.map(({ belowTasks }) => belowTasks)),
  };
}

async function synchronise() {
  const { korvelRealApi } = window as unknown as { korvelRealApi: { sync: () => Promise<void> } };
  performance.clearResourceTimings();
  let last = await new Promise<number>(requestAnimationFrame);
  let [milliseconds, longestFrameMs] = [0, 0];
  const start = performance.now();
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
  const belowTasks = asked.filter(({ name }) => name.includes("/publisher/tasks/")).length;
  return { milliseconds, longestFrameMs, belowTasks };
}
