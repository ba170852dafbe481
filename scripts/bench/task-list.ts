import { Agent, get } from "node:http";
import { sql } from "drizzle-orm";
import { taskCategories } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { Database } from "../../server/database/connection";
import { displayTask } from "../../server/starting-data/task";
import type { Bench } from "./measurement";
import { newWorker } from "./sign-ups";

const READERS = 256;
const SECONDS = 4;
/** A server that has just started is still being compiled, and while tasks are added its idle connections close. */
const WARM_UP_SECONDS = 4;
const BATCH = 5000;
const ENDED = 100_000;
/** Enough for full pages in every category */
const FEW = 1000;

/** Pages of the hall a second, read by 256 signed-in workers at once: among few tasks, then among mostly ended ones. */
export async function taskList({ server: { db, settings, address }, report }: Bench) {
  const publisher = await newWorker(db, settings);
  const readers = await Promise.all(Array.from({ length: READERS }, () => newWorker(db, settings)));
  const tokens = readers.map(({ token }) => token);
  await addTasks(db, publisher.id, FEW, "active");
  const pages = await pagesOfReaders(address);
  const withFew = await perSecond(tokens, pages);

  await addTasks(db, publisher.id, ENDED, "ended");
  let open = FEW;
  // The planner goes about these two differently.
  for (const wanted of [2000, 50_000]) {
    await addTasks(db, publisher.id, wanted - open, "active");
    open = wanted;
    report({
      what: `${READERS} 人同时读大厅（一半是首页，其余是分类、排序和各自的下一页）：${open} 个在线、${ENDED} 个已结束的任务`,
      measured: await perSecond(tokens, pages),
      unit: "次/秒",
      baseline: [withFew, `只有 ${FEW} 个在线任务时`],
      ratio: ["≥", 0.67],
      aim: ["≥", 1000],
    });
  }
}

/** Copies of one task in all categories, a minute apart; every fifth has quick review, every 250th open one is topped. */
async function addTasks(db: Database, publisherId: Id<"user">, count: number, status: "active" | "ended") {
  const isOpen = status === "active";
  const { id } = await db.transaction((tx) => displayTask(tx, { publisherId, status }));
  const copy = (first: number) =>
    db.execute(sql`INSERT INTO tasks
      SELECT copy.* FROM tasks, generate_series(${first}::int, ${Math.min(count, first + BATCH) - 1}::int) n,
        jsonb_populate_record(tasks, jsonb_build_object(
          'id', gen_random_uuid(), 'title', '体验任务 ' || n, 'project_key', 'project' || n,
          'category', ${JSON.stringify(taskCategories)}::jsonb -> (n % ${taskCategories.length}),
          'available_slots', CASE WHEN ${isOpen} THEN tasks.total_slots ELSE 0 END,
          'approved_at', now() - n * interval '1 minute', 'quick_review', n % 5 = 0,
          'topped_until', CASE WHEN ${isOpen} AND n % 250 = 0 THEN now() + interval '1 hour' END)) copy
      WHERE tasks.id = ${id}`);
  for (let first = 0; first < count; first += 2 * BATCH)
    await Promise.all([copy(first), copy(first + BATCH)]);
  await db.execute(sql`VACUUM ANALYZE tasks`);
}

/**
 * What each reader asks in turn: the first page that all share, a category in some order that a few share, the first
 * page again, and a second page of his own, as its cursor holds the moment of his first.
 */
async function pagesOfReaders(address: string) {
  const first = `${address}/api/v1/tasks?limit=100`;
  const choices = taskCategories.flatMap((category) =>
    ["score", "latest", "price"].map((sort) => new URLSearchParams({ category, sort })),
  );
  const pages: string[][] = [];
  while (pages.length < READERS) {
    const { nextBefore } = await (await fetch(first)).json();
    const chosen = choices[pages.length % choices.length];
    pages.push([first, `${first}&${chosen}`, first, `${first}&before=${encodeURIComponent(nextBefore)}`]);
  }
  return pages;
}

async function perSecond(tokens: string[], pages: string[][]) {
  const agent = new Agent({ keepAlive: true });
  const start = performance.now() + WARM_UP_SECONDS * 1000;
  const end = start + SECONDS * 1000;
  let replies = 0;
  await Promise.all(
    tokens.map(async (token, reader) => {
      const own = pages[reader] ?? [];
      for (let turn = reader; performance.now() < end; turn++) {
        await readPage(own[turn % own.length] ?? "", token, agent);
        const now = performance.now();
        if (now >= start && now < end) replies++;
      }
    }),
  );
  agent.destroy();
  return replies / SECONDS;
}

/** Compressed as for a phone, and not unpacked: that is the phone's work, and would take the server's processors. */
function readPage(address: string, token: string, agent: Agent) {
  const headers = { Authorization: `Bearer ${token}`, "Accept-Encoding": "gzip" };
  return new Promise((resolve, reject) => {
    get(address, { agent, headers }, (reply) => {
      if (reply.statusCode !== 200) reject(new Error(`the list answered ${reply.statusCode}`));
      reply.on("end", resolve).resume();
    }).on("error", reject);
  });
}
