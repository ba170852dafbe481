import { resolve } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openTestServer } from "../testing/server";
import { type Database, only, openDatabase } from "./connection";
import { startLocalPostgres } from "./local-postgres";

const { db } = await openTestServer();
const pool = db.$client;
vi.spyOn(console, "error").mockImplementation(() => {});

test("a connection that is lost in a transaction fails that one alone, and leaves its place to another", async () => {
  const midway = db.transaction((tx) => tx.execute("SELECT pg_terminate_backend(pg_backend_pid())"));
  await expect(midway).rejects.toThrow();

  pool.once("acquire", (client) => client.connection.stream.destroy());
  await expect(db.transaction(async () => {})).rejects.toThrow("begin");

  await db.transaction((tx) => tx.execute("SELECT 1"));
  expect(pool.idleCount).toBe(pool.totalCount);
});

test("the server's own PostgreSQL comes back after it was killed, by itself and at a start right after", async () => {
  const dataDir = resolve("test-results/killed-data");
  let local = await startLocalPostgres(dataDir);
  const own = openDatabase(local.url);
  onTestFinished(async () => {
    await own.pool.end();
    await local.stop();
  });

  const first = await processOf(own.db);
  process.kill(first, "SIGKILL");
  await expect.poll(() => processOf(own.db), { timeout: 40_000, interval: 200 }).not.toBe(first);

  process.kill(await processOf(own.db), "SIGKILL");
  // As if the server had been killed with it: nobody watches any more.
  await local.stop().catch(() => {});
  local = await startLocalPostgres(dataDir);
  const again = openDatabase(local.url);
  await processOf(again.db);
  await again.pool.end();
}, 120_000);

async function processOf(db: Database): Promise<number> {
  const found = db.execute<{ file: string }>("SELECT pg_read_file('postmaster.pid') AS file");
  return Number.parseInt((await only(found.then(({ rows }) => rows))).file, 10);
}
