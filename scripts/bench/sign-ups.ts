import pg from "pg";
import type { Id } from "../../contract/common";
import type { Database } from "../../server/database/connection";
import { newId } from "../../server/ids";
import { displayTask } from "../../server/starting-data/task";

export const CLIENTS = 32;
const SECONDS = 4;

interface Worker {
  id: Id<"user">;
  token: string;
}

/** Sign-ups a second: 32 workers at once, each for one task after the other. */
export async function measureSignUps(db: Database, publisherId: Id<"user">, workers: Worker[], base: string) {
  const tasks = await newTasks(db, publisherId);
  return perSecond(workers, async ({ token }, round) => {
    const reply = await fetch(`${base}/tasks/${tasks[round]}/applications`, {
      method: "POST",
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: JSON.stringify({ expectedTaskVersion: 1, idempotencyKey: `bench-${round}` }),
    });
    if (!reply.ok) throw new Error(await reply.text());
  });
}

/** The same rows written by the same statements, with nothing between the client and PostgreSQL. */
export async function measurePlainSql(db: Database, publisherId: Id<"user">, workers: Worker[], url: string) {
  const tasks = await newTasks(db, publisherId);
  const pool = new pg.Pool({ connectionString: url, max: 20 });
  const { rows } = await pool.query("SELECT task_snapshot, member_benefits FROM applications LIMIT 1");
  const snapshot = JSON.stringify(rows[0].task_snapshot);
  const benefits = JSON.stringify(rows[0].member_benefits);
  const rate = await perSecond(workers, async ({ id }, round) => {
    const client = await pool.connect();
    const taskId = tasks[round];
    const key = ["POST /bench", `bench-${round}`];
    await client.query("BEGIN");
    await client.query(
      "INSERT INTO idempotency (user_id, endpoint, key, body_hash, created_at) VALUES ($1, $2, $3, '', now())",
      [id, ...key],
    );
    await client.query("SELECT * FROM tasks WHERE id = $1 FOR UPDATE", [taskId]);
    await client.query("SELECT 1 FROM marks WHERE user_id = $1 AND type = 'blacklist' AND target_id = $2", [
      publisherId,
      id,
    ]);
    await client.query("SELECT * FROM applications WHERE task_id = $1 AND member_id = $2", [taskId, id]);
    await client.query("UPDATE tasks SET available_slots = available_slots - 1 WHERE id = $1", [taskId]);
    await client.query("SELECT * FROM memberships WHERE user_id = $1", [id]);
    await client.query(
      `INSERT INTO applications (id, order_no, task_id, member_id, task_version, task_snapshot, unit_reward_micros,
         quick_review, review_minutes, payout_bps, member_benefits, submit_deadline, due_at, created_at)
       VALUES ($1, to_char(now(), 'YYYYMMDD') || nextval('order_numbers') || $1, $2, $3, 1, $4, 2000000, false, 60, 9000, $5,
         now() + interval '1 hour', now() + interval '1 hour', now()) RETURNING *`,
      [newId(), taskId, id, snapshot, benefits],
    );
    await client.query(
      "UPDATE idempotency SET reply = $4 WHERE user_id = $1 AND endpoint = $2 AND key = $3",
      [id, ...key, snapshot],
    );
    await client.query("COMMIT");
    client.release();
  });
  await pool.end();
  return rate;
}

async function newTasks(db: Database, publisherId: Id<"user">) {
  const ids: Id<"task">[] = [];
  for (let i = 0; i < 1000; i++) {
    const task = await db.transaction((tx) => displayTask(tx, { publisherId, totalSlots: CLIENTS }));
    ids.push(task.id);
  }
  return ids;
}

async function perSecond(workers: Worker[], signUp: (worker: Worker, round: number) => Promise<void>) {
  const end = performance.now() + SECONDS * 1000;
  let done = 0;
  await Promise.all(
    workers.map(async (worker, place) => {
      // Each starts elsewhere, as workers do: they do not all want the same task in the same moment.
      for (let round = place * 31; performance.now() < end; round++, done++) {
        if (round - place * 31 >= 1000) return;
        await signUp(worker, round % 1000);
      }
    }),
  );
  return done / SECONDS;
}
