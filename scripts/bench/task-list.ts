import { Agent, get } from "node:http";
import { sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Database } from "../../server/database/connection";
import { displayTask } from "../../server/starting-data/task";
import type { Bench, Row } from "./measurement";
import type { BenchServer } from "./server";
import { newWorker } from "./sign-ups";

const READERS = 256;
const SECONDS = 4;
const BATCH = 5000;

export async function taskList({ server }: Bench): Promise<Row[]> {
  const { withFew, withMany } = await measureTaskList(server);
  return [
    {
      what: "256 人同时读大厅首页，50000 个在线任务",
      measured: `${withMany.toFixed(0)} 次/秒`,
      baseline: `${withFew.toFixed(0)} 次/秒，加入这些任务之前`,
      aim: "≥ 1000 次/秒",
    },
  ];
}

/** First pages of the hall a second, read by 256 signed-in workers at once: as it is, and with 50,000 more tasks. */
async function measureTaskList({ db, settings, address }: BenchServer) {
  const publisher = await newWorker(db, settings);
  const readers = await Promise.all(Array.from({ length: READERS }, () => newWorker(db, settings)));
  const tokens = readers.map(({ token }) => token);
  // The first round only warms the server up.
  await perSecond(address, tokens);
  const withFew = await perSecond(address, tokens);
  await addTasks(db, publisher.id, 50_000);
  return { withFew, withMany: await perSecond(address, tokens) };
}

/** Copies of one task, a minute apart; every fifth has quick review, every 250th is topped. */
async function addTasks(db: Database, publisherId: Id<"user">, count: number) {
  const { id } = await db.transaction((tx) => displayTask(tx, { publisherId }));
  for (let first = 0; first < count; first += BATCH) {
    await db.execute(sql`INSERT INTO tasks
      SELECT copy.* FROM tasks, generate_series(${first}::int, ${first + BATCH - 1}::int) n,
        jsonb_populate_record(tasks, jsonb_build_object(
          'id', gen_random_uuid(), 'title', '体验任务 ' || n, 'project_key', 'project' || n,
          'approved_at', now() - n * interval '1 minute', 'quick_review', n % 5 = 0,
          'topped_until', CASE WHEN n % 250 = 0 THEN now() + interval '1 hour' END)) copy
      WHERE tasks.id = ${id}`);
  }
  await db.execute(sql`ANALYZE tasks`);
}

async function perSecond(address: string, tokens: string[]) {
  const agent = new Agent({ keepAlive: true });
  const start = performance.now();
  let replies = 0;
  await Promise.all(
    tokens.map(async (token) => {
      for (; performance.now() - start < SECONDS * 1000; replies++) await readPage(address, token, agent);
    }),
  );
  agent.destroy();
  return replies / ((performance.now() - start) / 1000);
}

/** Compressed as for a phone, and not unpacked: that is the phone's work, and would take the server's processors. */
function readPage(address: string, token: string, agent: Agent) {
  const headers = { Authorization: `Bearer ${token}`, "Accept-Encoding": "gzip" };
  return new Promise((resolve, reject) => {
    get(`${address}/api/v1/tasks?limit=100`, { agent, headers }, (reply) => {
      if (reply.statusCode !== 200) reject(new Error(`the list answered ${reply.statusCode}`));
      reply.on("end", resolve).resume();
    }).on("error", reject);
  });
}
