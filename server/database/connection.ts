import assert from "node:assert";
import { readFile } from "node:fs/promises";
import { Socket } from "node:net";
import { fileURLToPath } from "node:url";
import { sql } from "drizzle-orm";
import { drizzle } from "drizzle-orm/node-postgres";
import { migrate } from "drizzle-orm/node-postgres/migrator";
import pg from "pg";
import { CannotStart } from "../base/cannot-start";
import { advisoryLocks } from "./advisory-locks";
import * as schema from "./schema";

export type Database = ReturnType<typeof openDatabase>["db"];
export type Tx = Parameters<Parameters<Database["transaction"]>[0]>[0];

// Cents and counts arrive as numbers, also where a query computes them itself.
pg.types.setTypeParser(pg.types.builtins.INT8, (text) => {
  const value = Number(text);
  assert(Number.isSafeInteger(value), `${text} is too large for a number`);
  return value;
});

const STATEMENT_MS = 30_000;

export function openDatabase(url: string, connections = 20) {
  const pool = new pg.Pool({
    connectionString: url,
    max: connections,
    connectionTimeoutMillis: 20_000,
    // A new connection plans every query anew, and the app asks sixteen things at once when it starts.
    idleTimeoutMillis: STATEMENT_MS,
    statement_timeout: STATEMENT_MS,
    // A process that hangs must not keep the others from the rows it has locked.
    idle_in_transaction_session_timeout: STATEMENT_MS,
    stream: () => socketThatGivesUp(STATEMENT_MS + 10_000),
  });
  // An error event without a listener ends the process. A query on that connection fails by itself, and an idle one is
  // replaced.
  pool.on("connect", (client) => client.on("error", () => {}));
  pool.on("error", () => {});

  const queries = { schema, casing: "snake_case" } as const;
  const db = drizzle({ client: pool, ...queries });
  const onConnection = onceEach((client: pg.PoolClient) => drizzle({ client, ...queries }));
  // Drizzle's own never releases a connection on which BEGIN fails, so that the pool would run dry.
  db.transaction = async (run, options) => {
    const client = await pool.connect();
    return onConnection(client)
      .transaction(run, options)
      .finally(() => client.release());
  };
  return { pool, db };
}

/** The statement timeout is the database's own, and does not arrive over a broken network. */
function socketThatGivesUp(silenceMs: number) {
  const socket = new Socket();
  return socket.setTimeout(silenceMs, () => socket.destroy(new Error("the database connection is silent")));
}

/** The first row of a query that always finds or stores one. */
export async function only<Row>(rows: PromiseLike<Row[]>): Promise<Row> {
  const [row] = await rows;
  assert(row, "a row that must exist is missing");
  return row;
}

/** False in a database that is new, or older than the table. */
export async function hasTable(db: Database, name: string) {
  return (await db.execute(sql`SELECT WHERE to_regclass(${name}) IS NOT NULL`)).rowCount === 1;
}

/** A prepared statement, for hot queries: built once, and planned once for each connection. */
export function prepared<Query>(prepare: (db: Database | Tx) => Query) {
  // All transactions on one connection have the same session.
  const made = onceEach((_session: object): { query?: Query } => ({}));
  return (db: Database | Tx) => {
    const kept = made(db._.session);
    kept.query ??= prepare(db);
    return kept.query;
  };
}

function onceEach<Key extends object, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const made = new WeakMap<Key, Value>();
  return (key) => {
    const value = made.get(key) ?? make(key);
    made.set(key, value);
    return value;
  };
}

const migrationsFolder = fileURLToPath(new URL("migrations", import.meta.url));

/** The migrations of this release, the oldest first: their names, and when they were written. */
export async function knownMigrations(folder = migrationsFolder): Promise<{ tag: string; when: number }[]> {
  return JSON.parse(await readFile(`${folder}/meta/_journal.json`, "utf8")).entries;
}

async function isMigrated(db: Database, folder: string) {
  if (!(await hasTable(db, "drizzle.__drizzle_migrations"))) return false;
  const { rows } = await db.execute<{ written: number }>(
    sql`SELECT created_at AS written FROM drizzle.__drizzle_migrations`,
  );
  const applied = rows.map(({ written }) => written);
  const missing = (await knownMigrations(folder)).filter(({ when }) => !applied.includes(when));
  // Merged after younger ones had run. Drizzle looks only at the newest, and would never run it.
  const late = missing.find(({ when }) => when < Math.max(...applied));
  if (late)
    throw new CannotStart(
      `Migration ${late.tag} is older than the newest of this database, and would be skipped: make it anew.`,
    );
  return missing.length === 0;
}

/** Safe while other server processes start on the same database: they wait for each other. */
export async function migrateDatabase(db: Database, folder = migrationsFolder) {
  // Not one of the pool's connections: a migration may take as long as it needs.
  const client = new pg.Client(db.$client.options.connectionString);
  await client.connect();
  try {
    await client.query("select pg_advisory_lock($1)", [advisoryLocks.migrating]);
    if (await isMigrated(db, folder)) return;
    const own = drizzle({ client });
    const isNew = !(await hasTable(db, "users"));
    const run = () =>
      own.transaction(async (tx) => {
        // Nearly every write of an older instance takes this first. Otherwise each would hold what the other wants next.
        if (!isNew) await tx.execute("LOCK TABLE users IN EXCLUSIVE MODE");
        // On the same connection its own BEGIN changes nothing, and its COMMIT ends this transaction.
        await migrate(own, { migrationsFolder: folder });
      });
    await repeatOnConflict(run, 100, [DEADLOCK]);
  } finally {
    // Closing the connection frees the lock, whatever happened.
    await client.end();
  }
}

/** Runs a transaction, and retries it after a conflict with another. */
export function inTransaction<Result>(db: Database, run: (tx: Tx) => Promise<Result>): Promise<Result> {
  return repeatOnConflict(() => db.transaction(run));
}

const DEADLOCK = "40P01";

/**
 * Serialisation failure (40001), deadlock or unique violation (23505): nothing was stored, and a retry sees what the
 * other transaction did.
 */
const crossed = ["40001", DEADLOCK, "23505"];

async function repeatOnConflict<Result>(
  run: () => Promise<Result>,
  triesLeft = 3,
  conflicts = crossed,
): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    const cause = error instanceof Error && error.cause ? error.cause : error;
    const code = `${(cause as { code?: unknown }).code}`;
    if (triesLeft > 1 && conflicts.includes(code)) return repeatOnConflict(run, triesLeft - 1, conflicts);
    throw error;
  }
}
