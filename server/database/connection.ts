import assert from "node:assert";
import { fileURLToPath } from "node:url";
import { drizzle } from "drizzle-orm/node-postgres";
import { migrate } from "drizzle-orm/node-postgres/migrator";
import pg from "pg";
import * as schema from "./schema";

export type Database = ReturnType<typeof openDatabase>["db"];
export type Tx = Parameters<Parameters<Database["transaction"]>[0]>[0];

// Cents and counts arrive as numbers, also where a query computes them itself.
pg.types.setTypeParser(pg.types.builtins.INT8, (text) => {
  const value = Number(text);
  assert(Number.isSafeInteger(value), `${text} is too large for a number`);
  return value;
});

export function openDatabase(url: string) {
  const pool = new pg.Pool({ connectionString: url, max: 20 });
  // The pool replaces a lost idle connection by itself; unheard, the event would end the process.
  pool.on("error", (error) => console.error("database connection lost:", error.message));
  return { pool, db: drizzle({ client: pool, schema, casing: "snake_case" }) };
}

/** The first row of a query that always finds or stores one. */
export async function only<Row>(rows: PromiseLike<Row[]>): Promise<Row> {
  const [row] = await rows;
  assert(row, "a row that must exist is missing");
  return row;
}

/** For what nearly every request asks: the query is written once, and planned once by each connection. */
export function prepared<Query>(prepare: (db: Database) => Query): (db: Database) => Query {
  const queries = new WeakMap<Database, Query>();
  return (db) => {
    const query = queries.get(db) ?? prepare(db);
    queries.set(db, query);
    return query;
  };
}

const migrationsFolder = fileURLToPath(new URL("migrations", import.meta.url));
const migrationLock = 7_264_001;

/** Safe while other server processes start on the same database: they wait for each other. */
export async function migrateDatabase(db: Database) {
  const client = await db.$client.connect();
  try {
    await client.query("select pg_advisory_lock($1)", [migrationLock]);
    await migrate(drizzle({ client }), { migrationsFolder });
  } finally {
    // Closing the connection frees the lock, whatever happened.
    client.release(true);
  }
}
