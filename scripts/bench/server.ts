import { type ChildProcess, spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { resolve } from "node:path";
import { readSettings } from "../../server/base/settings";
import { openDatabase } from "../../server/database/connection";
import { startLocalPostgres } from "../../server/database/local-postgres";
import { createDatabase } from "../../server/testing/database";

const PORT = process.env.PORT || "3180";
/** As it was at the start: a build by Vite sets NODE_ENV to "production" in its process. */
const environment = { ...process.env };

/** A server process of its own on a new database with the sample data, and a way into that database. */
export async function startBenchServer() {
  const dataDir = resolve(`test-results/bench-data-${PORT}`);
  const local = await startLocalPostgres(dataDir);
  const databaseUrl = await createDatabase(local.url, "bench");

  const server = spawn(process.execPath, ["--import", "tsx", "server/main.ts"], {
    env: { ...environment, PORT, DATABASE_URL: databaseUrl, DATA_DIR: dataDir },
    stdio: ["ignore", "ignore", "inherit"],
  });
  const address = `http://127.0.0.1:${PORT}`;
  await untilHealthy(address, server);
  // The other processes join once the first one answers; connections opened before would all stay with that one.
  await new Promise((done) => setTimeout(done, 6000));
  const { db, pool } = openDatabase(databaseUrl);
  return {
    address,
    databaseUrl,
    db,
    settings: readSettings({ DATA_DIR: dataDir }),
    stop: async () => {
      const ended = new Promise((done) => server.once("exit", done));
      server.kill("SIGTERM");
      await ended;
      await pool.end();
      await local.stop();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

async function untilHealthy(address: string, server: ChildProcess) {
  while (server.exitCode === null) {
    const health = await fetch(`${address}/health`).catch(() => null);
    if (health?.ok) return;
    await new Promise((done) => setTimeout(done, 50));
  }
  throw new Error("the server did not start");
}

export type BenchServer = Awaited<ReturnType<typeof startBenchServer>>;
