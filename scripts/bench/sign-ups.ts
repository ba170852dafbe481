/*
 * Measures how many sign-ups a second the server manages, against the same work sent straight to
 * PostgreSQL. Both runs go through `perSecond`, which drives 32 clients over a list of tasks and
 * takes the sign-up itself as a function: `throughServer` posts to the API, `measurePlainSql` runs
 * the statements itself. They share the workers but get fresh tasks, since the first run has
 * already signed workers up for its own. The run through the server must come first, as the plain
 * one takes the contents of its rows from an existing application.
 */
import pg from "pg";
import type { Id } from "../../contract/common";
import { createUser } from "../../server/account/users";
import { newId } from "../../server/base/ids";
import type { Settings } from "../../server/base/settings";
import type { Database } from "../../server/database/connection";
import { tasks } from "../../server/database/schema";
import { displayTask } from "../../server/starting-data/task";
import { type Bench, openSessionOf } from "./measurement";
import type { BenchServer } from "./server";

const CLIENTS = 32;
const TASKS = 1000;
/** So many one worker may have to do at once: after them a client goes on as another. */
const SIGN_UPS_EACH = 50;
const SECONDS = 4;
/** A server that has just started is still being compiled. */
const WARM_UP_SECONDS = 4;

interface Worker {
  id: Id<"user">;
  token: string;
}

export async function signUps({ server, report }: Bench) {
  const rates = await measureSignUps(server);
  report({
    what: "32 人同时报名",
    measured: rates.perSecond,
    unit: "次/秒",
    baseline: [rates.plainSqlPerSecond, "同一事务以预备语句直接写入数据库"],
    ratio: ["≥", 0.5],
  });
}

/** Sign-ups a second, 32 workers at once: through the server, and written straight into its database. */
async function measureSignUps({ db, settings, address, databaseUrl }: BenchServer) {
  const publisher = await newWorker(db, settings);
  const workers: Worker[] = [];
  // 32 clients × 1,000 tasks ÷ 50 sign-ups each makes 640 workers, enough for every client to pass
  // through the whole list.
  while (workers.length < (CLIENTS * TASKS) / SIGN_UPS_EACH) workers.push(await newWorker(db, settings));
  return {
    perSecond: await perSecond(workers, await newTasks(db, publisher.id), throughServer(address)),
    plainSqlPerSecond: await measurePlainSql(workers, await newTasks(db, publisher.id), databaseUrl),
  };
}

type SignUp = (worker: Worker, taskId: Id<"task">) => Promise<void>;

function throughServer(address: string): SignUp {
  return async ({ token }, taskId) => {
    const reply = await fetch(`${address}/api/v1/tasks/${taskId}/applications`, {
      method: "POST",
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: JSON.stringify({ expectedTaskVersion: 1, idempotencyKey: taskId }),
    });
    // The body is read even on success, so that the exchange is finished before the sign-up counts
    // as done. On failure it becomes the error's message, and the error ends the whole
    // measurement.
    const text = await reply.text();
    if (!reply.ok) throw new Error(text);
  };
}

/** The same transaction, with nothing between the client and PostgreSQL, and every statement prepared. */
async function measurePlainSql(workers: Worker[], taskIds: Id<"task">[], databaseUrl: string) {
  // With 20 connections for 32 clients, up to 12 clients wait in `connect` at a time.
  const pool = new pg.Pool({ connectionString: databaseUrl, max: 20 });
  const { rows } = await pool.query("SELECT task_snapshot, member_benefits FROM applications LIMIT 1");
  const snapshot = JSON.stringify(rows[0].task_snapshot);
  const benefits = JSON.stringify(rows[0].member_benefits);
  const names = new Map<string, string>();
  // pg prepares a named statement once per connection and expects a name to keep its text. The map
  // therefore gives each distinct text one name, "statement_0" for the first, shared by all
  // connections.
  function nameOf(statement: string) {
    if (!names.has(statement)) names.set(statement, `statement_${names.size}`);
    return names.get(statement);
  }
  const signUp: SignUp = async ({ id }, taskId) => {
    const client = await pool.connect();
    const run = (text: string, values: unknown[] = []) => client.query({ name: nameOf(text), text, values });
    const key = [id, "POST /bench", taskId];
    await client.query("BEGIN");
    await run(
      "INSERT INTO idempotency (user_id, endpoint, key, body_hash, created_at) VALUES ($1, $2, $3, '', now())",
      key,
    );
    // The lock is held until the commit, so sign-ups for the same task pass one at a time. This
    // mode still lets through the key-share locks that foreign key checks take on the row.
    const task = await run("SELECT * FROM tasks WHERE id = $1 FOR NO KEY UPDATE", [taskId]);
    // The results of this and the following reads are not looked at; they are here for the work
    // they cause.
    await run("SELECT 1 FROM marks WHERE user_id = $1 AND type = 'blacklist' AND target_id = $2", [
      task.rows[0].publisher_id,
      id,
    ]);
    await run("SELECT * FROM applications WHERE task_id = $1 AND member_id = $2", [taskId, id]);
    await run("UPDATE tasks SET available_slots = available_slots - 1 WHERE id = $1", [taskId]);
    await run("SELECT * FROM memberships WHERE user_id = $1", [id]);
    await run("SELECT data FROM versions WHERE type = 'membership_benefit' AND key = 'free'");
    await run(
      `INSERT INTO applications (id, order_no, task_id, member_id, task_version, task_snapshot, unit_reward_micros,
         quick_review, review_minutes, payout_bps, member_benefits, submit_deadline, due_at, created_at, publisher_id,
         project_key)
       VALUES ($1, 'bench' || nextval('order_numbers'), $2, $3, 1, $4, 2000000, false, 60, 9000, $5,
         now() + interval '1 hour', now() + interval '1 hour', now(), $6, 'bench') RETURNING *`,
      [newId(), taskId, id, snapshot, benefits, task.rows[0].publisher_id],
    );
    // `key` fills $1 to $3 again, as in the insert above, and the snapshot stands in as the stored
    // reply at $4.
    await run("UPDATE idempotency SET reply = $4 WHERE user_id = $1 AND endpoint = $2 AND key = $3", [
      ...key,
      snapshot,
    ]);
    await client.query("COMMIT");
    client.release();
  };
  const rate = await perSecond(workers, taskIds, signUp);
  await pool.end();
  return rate;
}

async function perSecond(workers: Worker[], taskIds: Id<"task">[], signUp: SignUp) {
  // The start lies in the future: sign-ups during the four seconds before it are made but not
  // counted.
  const start = performance.now() + WARM_UP_SECONDS * 1000;
  const end = start + SECONDS * 1000;
  let measured = 0;
  await Promise.all(
    Array.from({ length: CLIENTS }, async (_, place) => {
      // Each begins elsewhere, as workers do: they do not all want the same task in the same moment.
      const first = Math.floor((place * TASKS) / CLIENTS);
      // The list is rotated, not cut: client 1 begins at task 31, goes on to 999 and then takes 0
      // to 30. So a client meets each task at most once, and the 32 slots of a task suffice for
      // the 32 clients.
      for (const [done, taskId] of [...taskIds.slice(first), ...taskIds.slice(0, first)].entries()) {
        // Client 3 at its 121st task (`done` is 120) acts as worker 3 + 32 × 2 = 67. No two
        // clients share a worker, and the highest index, 31 + 32 × 19 = 639, is the last of the
        // 640.
        const worker = workers[place + CLIENTS * Math.floor(done / SIGN_UPS_EACH)];
        if (!worker || performance.now() >= end) return;
        await signUp(worker, taskId);
        if (performance.now() >= start) measured++;
      }
    }),
  );
  return measured / SECONDS;
}

export async function newWorker(db: Database, settings: Settings): Promise<Worker> {
  const nobody = { phone: null, passwordHash: "" };
  // The transaction has to be committed before the session is opened, because that goes through
  // `db`, which would not see the user earlier.
  const { id } = await db.transaction((tx) => createUser(tx, nobody, settings));
  return { id, token: await openSessionOf(id, { db, settings }) };
}

async function newTasks(db: Database, publisherId: Id<"user">) {
  const task = await db.transaction((tx) => displayTask(tx, { publisherId, totalSlots: CLIENTS }));
  const copies = Array.from({ length: TASKS }, () => ({ ...task, id: newId<"task">() }));
  await db.insert(tasks).values(copies);
  // The task that served as the pattern is not among these ids, so it gets no sign-ups.
  return copies.map(({ id }) => id);
}
