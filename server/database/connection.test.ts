/*
 * Tries the database layer against real PostgreSQL servers: lost connections, migrations beside a
 * running instance, and starts after kills, copies, full disks and wrong permissions. The first
 * three tests share the test server's pool. The others start servers of their own, mostly through
 * `ownDatabase` on a folder from `openFolder`, and tell by `processOf` whether they reached the
 * same server process or another. What these helpers open is closed again when the test ends.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openTestServer, waitingForLocks } from "../testing/server";
import { type Database, migrateDatabase, only, openDatabase } from "./connection";
import { startLocalPostgres } from "./local-postgres";

const { db } = await openTestServer();
const pool = db.$client;
vi.spyOn(console, "error").mockImplementation(() => {});

test("a connection that is lost in a transaction fails that one alone, and leaves its place to another", async () => {
  // The session ends itself, so the connection breaks with the transaction open.
  const midway = db.transaction((tx) => tx.execute("SELECT pg_terminate_backend(pg_backend_pid())"));
  await expect(midway).rejects.toThrow();

  // The socket is destroyed just as the pool hands the connection out, so BEGIN itself fails.
  pool.once("acquire", (client) => client.connection.stream.destroy());
  await expect(db.transaction(async () => {})).rejects.toThrow("begin");

  await db.transaction((tx) => tx.execute("SELECT 1"));
  // As many idle as there are in total: neither failure has kept a connection.
  expect(pool.idleCount).toBe(pool.totalCount);
});

test("a migration that is merged after a younger one has run stops the start", async () => {
  // Written one millisecond after 1970, and so older than whatever has run. The start is refused
  // before any SQL file is read, so the folder needs none.
  const folder = migrationsFolder('{"tag":"merged_late","when":1}');
  await expect(migrateDatabase(db, folder)).rejects.toThrow("merged_late");
});

test("an upgrade waits for the writes of an older instance before it takes anything that they want next", async () => {
  // 4e12 milliseconds lie in the year 2096, later than the migrations that have run.
  const folder = migrationsFolder('{"tag":"later","when":4e12}');
  const statements = ["CREATE INDEX later ON tasks (title)", "ALTER TABLE users ADD later text"];
  writeFileSync(join(folder, "later.sql"), statements.join("--> statement-breakpoint"));

  const upgrade = await db.transaction(async (write) => {
    // This row lock also locks the table weakly, which is enough to hold up the upgrade's
    // EXCLUSIVE lock on `users`.
    await write.execute("SELECT FROM users FOR KEY SHARE");
    const migrated = migrateDatabase(db, folder).then(() => "migrated");
    await expect.poll(() => waitingForLocks(db)).toBe(1);
    // NOWAIT fails at once if the upgrade already held `tasks` for its index. It passes because
    // the upgrade stops at `users` first.
    await write.execute("LOCK TABLE tasks IN ROW EXCLUSIVE MODE NOWAIT");
    // Wrapped in an object, because a bare promise would be awaited before the commit, while the
    // migration waits for that commit.
    return { migrated };
  });
  expect(await upgrade.migrated).toBe("migrated");
  await db.execute("SELECT later FROM users");
});

test("the server's own PostgreSQL comes back after it was killed, by itself and at a start right after", async () => {
  const dataDir = resolve("test-results/killed-data");
  let local = await startLocalPostgres(dataDir);
  const own = openDatabase(local.url);
  // Reads `local` when the test ends, and so stops the server that was started last.
  onTestFinished(async () => {
    await own.pool.end();
    await local.stop();
  });

  const first = await processOf(own.db);
  process.kill(first, "SIGKILL");
  // Queries fail while the server is down, and the poll goes on until one is answered by a new
  // process.
  await expect.poll(() => processOf(own.db), { timeout: 40_000, interval: 200 }).not.toBe(first);

  process.kill(await processOf(own.db), "SIGKILL");
  // Ends the watch that would restart the database, as if the server had been killed together with it.
  await local.stop().catch(() => {});
  local = await startLocalPostgres(dataDir);
  const again = openDatabase(local.url);
  await processOf(again.db);
  await again.pool.end();
}, 120_000);

test("a start right after a stop waits for the old server, and has a database that stays", async () => {
  const dataDir = openFolder();
  // Its stop takes as long as somebody's slow upload.
  const script = `
    const { startLocalPostgres } = await import("./server/database/local-postgres.ts");
    const { stop } = await startLocalPostgres(${JSON.stringify(dataDir)});
    process.on("SIGTERM", () => setTimeout(() => stop().then(process.exit), 2000));
    console.log("started");`;
  const options = ["--import", "tsx", "--input-type=module", "--eval", script];
  const old = spawn(process.execPath, options, { stdio: ["ignore", "pipe", "inherit"] });
  // Listened for before the signal is sent, so that the exit cannot be missed.
  const ended = once(old, "exit");
  // The first output comes after the SIGTERM handler is in place. An earlier signal would end the
  // process without its slow stop.
  await once(old.stdout, "data");
  old.kill("SIGTERM");

  const { db } = await ownDatabase(dataDir);
  await ended;
  // Asked once the old process is gone: had the new start merely joined the old database, it would
  // have stopped with it.
  await processOf(db);
}, 120_000);

test("a copy of a data folder in use starts its own database and leaves the live one alone", async () => {
  const folder = openFolder();
  const live = await ownDatabase(join(folder, "live"));
  await live.db.execute("CREATE TABLE notes AS SELECT 'before the copy' AS note");
  await live.db.execute("CHECKPOINT");
  const liveProcess = await processOf(live.db);
  // The copy takes along the live server's `postmaster.pid` and `connection.json`, which both
  // speak of a server that is not the copy's.
  execFileSync("cp", ["-r", join(folder, "live"), join(folder, "copy")]);

  const copy = await ownDatabase(join(folder, "copy"));
  await copy.db.execute("INSERT INTO notes VALUES ('on the copy')");
  const notesIn = async (db: Database) => (await db.execute("TABLE notes")).rows.map(({ note }) => note);
  expect(await notesIn(copy.db)).toEqual(["before the copy", "on the copy"]);
  await copy.close();
  // The same process and no new row: neither the start of the copy nor its stop has touched the
  // live database.
  expect([await notesIn(live.db), await processOf(live.db)]).toEqual([["before the copy"], liveProcess]);
}, 120_000);

test("a database that cannot read its files says which, without trying for a minute", async () => {
  const dataDir = openFolder();
  // A full start and stop first, so that the files exist.
  await (await ownDatabase(dataDir)).close();
  // Without `pg_control` PostgreSQL does not start; without `pg_filenode.map` it starts and refuses every connection.
  for (const name of ["global/pg_control", "base/5/pg_filenode.map"]) {
    const file = join(dataDir, "postgres/files", name);
    chmodSync(file, 0);
    await expect(startLocalPostgres(dataDir)).rejects.toThrow(new RegExp(`${name}.*Permission denied`));
    // Readable again, so that the next round fails for its own file alone.
    chmodSync(file, 0o600);
  }
}, 55_000);

test.runIf(process.getuid?.() === 0)(
  "root gets no empty database in place of a restored one that nobody else may enter",
  async () => {
    const dataDir = openFolder();
    mkdirSync(join(dataDir, "postgres/files"), { recursive: true });
    // Only the owner, here root, may enter now, unlike the folder that `openFolder` gives.
    chmodSync(dataDir, 0o700);
    await expect(ownDatabase(dataDir)).rejects.toThrow("does not start as root");
  },
);

test.runIf(process.getuid?.() === 0)(
  "root starts no second database on files that were given to him while one runs on them",
  async () => {
    const dataDir = openFolder();
    await ownDatabase(dataDir);
    const files = join(dataDir, "postgres/files");
    const { uid, gid } = statSync(files);
    chownSync(files, 0, 0);
    await expect(startLocalPostgres(dataDir)).rejects.toThrow("belongs to root");
    // Given back before the cleanup stops the database that still runs on them.
    chownSync(files, uid, gid);
  },
);

test("a full disk that cut off connection.json locks nobody out of the database, running or not", async () => {
  const dataDir = openFolder();
  // A length of 20 leaves the beginning of the JSON, 0 an empty file.
  const cutOff = (length: number) => truncateSync(join(dataDir, "postgres/connection.json"), length);
  const left = await ownDatabase(dataDir);
  cutOff(20);
  const found = await ownDatabase(dataDir);
  // The second start has found the running server in spite of the broken file.
  expect(await processOf(found.db)).toBe(await processOf(left.db));

  await found.close();
  await left.close();
  cutOff(0);
  await processOf((await ownDatabase(dataDir)).db);
}, 60_000);

test.runIf(existsSync("/proc/self/comm"))(
  "it starts after a power cut, though another process has its number",
  async () => {
    const dataDir = openFolder();
    const files = join(dataDir, "postgres/files");
    const lockFile = join(files, "postmaster.pid");
    const cutOff = await ownDatabase(dataDir);
    // Kept while the server runs, since a proper stop removes the lock file.
    const lock = readFileSync(lockFile, "utf8");
    await cutOff.close();
    const { uid, gid } = statSync(files);
    // Runs as the database's own user, so that neither the number nor the owner gives it away.
    const namesake = spawn("sleep", ["60"], { uid, gid });
    onTestFinished(() => void namesake.kill());
    // The number at the start of the lock file now belongs to the living `sleep`, as it may after
    // a reboot.
    writeFileSync(lockFile, lock.replace(/^\d+/, String(namesake.pid)));
    await processOf((await ownDatabase(dataDir)).db);
  },
  60_000,
);

/**
 * The least that the migrator reads: a journal with one entry, given as JSON text. A test that
 * lets the migration run adds the SQL file itself.
 */
function migrationsFolder(entry: string) {
  const folder = openFolder();
  mkdirSync(join(folder, "meta"));
  writeFileSync(join(folder, "meta/_journal.json"), `{"entries":[${entry}]}`);
  return folder;
}

/** A temporary folder that the database's system user may enter. */
function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), "database-"));
  // `mkdtemp` lets nobody but the owner in.
  chmodSync(folder, 0o755);
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

async function ownDatabase(dataDir: string) {
  const local = await startLocalPostgres(dataDir);
  const { db, pool } = openDatabase(local.url);
  async function close() {
    // Tests may close early, and the cleanup then finds the pool ended and does nothing. The
    // connections go before the server does.
    if (!pool.ended) await pool.end().then(local.stop);
  }
  onTestFinished(close);
  return { db, close };
}

/**
 * The first line of `postmaster.pid` is the number of the main server process, and `parseInt`
 * stops at the line's end. Since the server reads its own file, an answer also proves that it
 * takes queries.
 */
async function processOf(db: Database): Promise<number> {
  const found = db.execute<{ file: string }>("SELECT pg_read_file('postmaster.pid') AS file");
  return Number.parseInt((await only(found.then(({ rows }) => rows))).file, 10);
}
