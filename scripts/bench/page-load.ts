import type { Browser } from "@playwright/test";
import type { AuthSession } from "../../contract/account";
import { phones } from "../../server/starting-data/sample";
import { keepSession } from "../../tests/helpers/people";
import type { Bench, Row } from "./measurement";
import { signIn } from "./measurement";

export async function pageLoad({ server, browser }: Bench): Promise<Row[]> {
  const session = await signIn(server, phones.worker);
  const milliseconds = await measurePageLoad(browser, server.address, session);
  return [
    {
      what: "已登录打开到任务列表",
      measured: `${milliseconds.toFixed(0)} ms`,
      baseline: "–",
      aim: "< 500 ms",
    },
  ];
}

/** From opening the page, with a session kept from last time, until the hall's list stands. */
async function measurePageLoad(browser: Browser, address: string, session: AuthSession, rounds = 9) {
  const times: number[] = [];
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  await keepSession(context, session);
  for (let round = 0; round < rounds; round++) {
    const page = await context.newPage();
    const start = performance.now();
    await page.goto(address, { waitUntil: "commit" });
    await page.waitForFunction(() => document.querySelector("#hallTasks .task-row, #homeTasks .task-row"));
    times.push(performance.now() - start);
    await page.close();
  }
  await context.close();
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)] as number;
}
