import { type ChildProcess, spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { resolve } from "node:path";
import { readSettings, type Settings } from "../../server/base/settings";
import { openDatabase } from "../../server/database/connection";
import { startLocalPostgres } from "../../server/database/local-postgres";
import { prepareDatabase } from "../../server/start/prepare";
import { createDatabase } from "../../server/testing/database";

export const PORT = process.env.PORT || "3180";
/** As it was at the start: a build by Vite sets NODE_ENV to "production" in its process. */
const environment = { ...process.env };

const dataDir = resolve(`test-results/bench-data-${PORT}`);

/** One PostgreSQL for the whole run, with a database of the sample data that each server copies in a moment. */
export async function startBenchDatabase() {
  const local = await startLocalPostgres(dataDir);
  const settings = readSettings({ DATA_DIR: dataDir });
  const sample = await prepareDatabase({
    ...settings,
    databaseUrl: await createDatabase(local.url, "sample"),
  });
  await sample.close();
  return {
    startServer: async () => startServer(await createDatabase(local.url, "bench", "sample"), settings),
    async stop() {
      await local.stop();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** A server in processes of its own, and a way into its database. */
async function startServer(databaseUrl: string, settings: Settings) {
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
    settings,
    stop: async () => {
      const ended = new Promise((done) => server.once("exit", done));
      server.kill("SIGTERM");
      await ended;
      await pool.end();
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

export type BenchServer = Awaited<ReturnType<typeof startServer>>;
