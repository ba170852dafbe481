/*
 * Measures how a publisher's workspace copes with one very busy task: opening and scrolling its
 * list of approved submissions in a browser, then exporting them over HTTP. The task is first
 * written to the database, and its id and a signed-in session then feed both measurements. These
 * run one after the other, so that neither slows the other, and their numbers go to `report`.
 */
import { randomUUID } from "node:crypto";
import type { Browser, Page } from "@playwright/test";
import { sql } from "drizzle-orm";
import type { AuthSession } from "../../contract/account";
import type { NewUser } from "../../server/account/users";
import { keepSession } from "../../tests/helpers/people";
import { longestWait, waitRow } from "./longest-wait";
import { type Bench, newIdentity, signIn } from "./measurement";
import { fillBusyPublisher } from "./publisher-reads";
import type { BenchServer } from "./server";

/**
 * Fills the task and checks the export's row count. The labels given to `report` repeat it as text
 * and have to change with it.
 */
const APPROVED = 5000;

export async function workspace({ server, browser, report }: Bench) {
  const identity = await newIdentity();
  const busyTaskId = await fillBusyTask(server, identity);
  const reviewer = await signIn(server, identity.phone);
  const reviews = await measureReviewList(browser, server.address, reviewer, busyTaskId);
  report({ what: "5000 条提交的审核列表：打开", measured: reviews.openMs, unit: "ms", aim: ["≤", 300] });
  report({
    what: "5000 条提交的审核列表：四倍降速滚到底，95% 的帧",
    measured: reviews.slowFrameMs,
    unit: "ms",
    baseline: [reviews.usualFrameMs, "一半的帧"],
    ratio: ["<", 3],
    aim: ["<", 50],
  });
  const exported = await measureExport(server.address, reviewer, busyTaskId);
  report({ what: "导出 5000 条、10000 张图", measured: exported.milliseconds, unit: "ms", aim: ["<", 5000] });
  report(waitRow("导出", exported.longestWaitMs, exported.calmWaitMs));
}

/** A task with 5,000 approved orders, each with two pictures of its own, and 100 that wait. */
async function fillBusyTask({ db, settings }: BenchServer, identity: NewUser) {
  const { task } = await fillBusyPublisher(db, settings, identity, APPROVED + 100);
  // Copies the row of each submission's first proof file twice, for n = 1 and 2. The new id is the
  // md5 of the application's id and n, so no two copies share one. The UPDATE gets the ids through
  // RETURNING, because a statement can't see the rows that it inserts itself; grouped by
  // `used_by`, each pair replaces the old `proof_files`.
  await db.execute(sql`WITH copies AS (
      INSERT INTO files SELECT copy.* FROM applications JOIN submissions ON application_id = applications.id
        JOIN files ON files.id = proof_files[1], generate_series(1, 2) n,
        jsonb_populate_record(files, jsonb_build_object(
          'id', md5(application_id::text || n)::uuid, 'used_by', application_id)) copy
      WHERE task_id = ${task.id} RETURNING id, used_by)
    UPDATE submissions SET proof_files = own.ids
      FROM (SELECT used_by, array_agg(id) ids FROM copies GROUP BY used_by) own WHERE application_id = own.used_by`);
  return task.id;
}

/** From the press to the first row; then the frames of a fast scroll to the last, on a processor four times slower. */
async function measureReviewList(browser: Browser, address: string, session: AuthSession, taskId: string) {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  await keepSession(page, session);
  await page.goto(address);
  await page.evaluate('korvelRealApi.sync().then(() => korvelOpenPublisherCenter("tasks"))');
  await page.locator(`[data-task-action="workspace"][data-task-id="${taskId}"]`).first().click();
  const openMs = await openApproved(page);
  // Only after the opening is timed: `openMs` is taken at full speed, and the scroll alone is
  // slowed.
  await (await page.context().newCDPSession(page)).send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const frames = await page.evaluate(async () => {
    const body = document.getElementById("publisherPageBody") as HTMLElement;
    const times = [await new Promise(requestAnimationFrame)];
    // At the very bottom, `scrollHeight - scrollTop` still equals the visible height of the body.
    // The limit of 1000 has to stay above that, in a window 844 high, or the loop would never end.
    while (body.querySelector("[data-read-more]") || body.scrollHeight - body.scrollTop > 1000) {
      body.scrollTop += 200;
      times.push(await new Promise(requestAnimationFrame));
    }
    // In the slice, the index of a frame is that of the one before it in `times`: 0, 16 and 50
    // give 16 and 34.
    return times.slice(1).map((time, before) => time - (times[before] ?? 0));
  });
  await page.close();
  frames.sort((a, b) => a - b);
  // Needs the sorted list: of 200 frames, a share of 0.95 takes `frames[190]`. Without any frames
  // it is 0.
  const frameMs = (share: number) => frames[Math.floor(frames.length * share)] ?? 0;
  return { openMs, usualFrameMs: frameMs(0.5), slowFrameMs: frameMs(0.95) };
}

/**
 * The clock runs inside the page, so messages between Playwright and the browser are not counted.
 * The row is looked for once a frame, which is also how fine the result can be.
 */
function openApproved(page: Page) {
  return page.evaluate(async () => {
    const start = performance.now();
    document.querySelector<HTMLElement>('[data-workspace-view="approved"]')?.click();
    while (!document.querySelector("[data-submission-open]")) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}

/** How long the export takes, and how long another request waits at most: meanwhile, and for as long afterwards. */
async function measureExport(address: string, { token }: AuthSession, taskId: string) {
  const headers = { Authorization: `Bearer ${token}`, "Content-Type": "application/json" };
  const range = { startAt: "2000-01-01", endAt: "2999-01-01", purpose: "测量", expiresInSeconds: 86_400 };
  const body = JSON.stringify({ ...range, idempotencyKey: randomUUID() });
  const start = performance.now();
  // Doubles as the signal that the export is over: it stays 0 until the reply is read or has
  // failed, and that ends the first `longestWait`.
  let milliseconds = 0;
  const made = fetch(`${address}/api/v1/publisher/tasks/${taskId}/application-exports`, {
    method: "POST",
    headers,
    body,
  })
    .then((reply) => reply.json())
    .finally(() => (milliseconds = performance.now() - start));
  const longestWaitMs = await longestWait(address, () => milliseconds > 0);
  const reply = await made;
  // An export that failed or left rows out would pass for a fast one. The 100 orders that wait are
  // not in the count.
  if (reply.export?.rowCount !== APPROVED) throw new Error(JSON.stringify(reply));
  // The calm watch lasts as long as the export did, since a longer one would have more chances to
  // meet a long wait.
  const calmUntil = performance.now() + milliseconds;
  return {
    milliseconds,
    longestWaitMs,
    calmWaitMs: await longestWait(address, () => performance.now() > calmUntil),
  };
}
