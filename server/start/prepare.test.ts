/*
 * Runs the start-up path against one shared test server: reading settings, starting a worker,
 * creating the first administrator and preparing the database. The tests build on one database in
 * order. The last leaves it marked as production and without its migration records, so a test that
 * prepares it again belongs before that one.
 */
import cluster from "node:cluster";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { readSettings } from "../base/settings";
import { createFirstAdministrator } from "../starting-data/administrator";
import { bytesOf, upload } from "../testing/pictures";
import { openTestServer } from "../testing/server";
import { prepareDatabase } from "./prepare";
import { startProcesses } from "./processes";

const server = await openTestServer();

test.each([
  // Would make payments free: anything but "production" runs with the stand-ins.
  { NODE_ENV: "prod" },
  { NODE_ENV: "Production" },
  { TRUST_PROXY: "1" },
  { TRUST_PROXY: "true" },
  { TRUST_PROXY: "10.0.0.0/33" },
  { TRUST_PROXY: "10.0.0.1, proxy" },
  { PROCESSES: "21" },
  { PROCESSES: "2.5" },
  { PROCESSES: "-1" },
  { PORT: "" },
  { PORT: "65536" },
  { DATABASE_URL: "foo" },
  { DATABASE_URL: "https://db.example.com/tasks" },
  { PUBLIC_URL: "https://tasks.example.com/?from=sms" },
  { PUBLIC_URL: "https://tasks.example.com/#/" },
  { DATA_DIR: "~/data", NODE_ENV: "production" },
])("no server starts with %o", (environment) => {
  // The first key is the variable that the error must name, so in the last case DATA_DIR has to
  // stand before NODE_ENV.
  const [name = ""] = Object.keys(environment);
  expect(() => readSettings({ DATA_DIR: server.settings.dataDir, ...environment })).toThrow(name);
});

test("a server whose first process dies while it loads says so and ends", async () => {
  // This forks the worker at once, before serve is called, so the loop below finds one to kill.
  const { serve } = startProcesses(1);
  for (const started of Object.values(cluster.workers ?? {})) started?.process.kill("SIGKILL");
  // The timer resolves instead of rejecting, so a serve that hangs fails the test.
  await expect(Promise.race([serve(""), setTimeout(5000)])).rejects.toThrow("while it loaded");
});

test("the first administrator's password is no weaker than a user's; later starts read it no more", async () => {
  const start = (password: string) =>
    createFirstAdministrator(
      server.db,
      readSettings({
        DATA_DIR: server.settings.dataDir,
        ADMIN_PHONE: "13700000001",
        ADMIN_PASSWORD: password,
      }),
    );
  // None of these may leave an administrator behind, or the next call would return early instead
  // of rejecting.
  for (const weak of ["", "1234567", "admin123", "a13700000001", "x".repeat(129)])
    await expect(start(weak), weak).rejects.toThrow("ADMIN_PASSWORD");
  await start("rongfan-2026");
  await start("");
});

test("no server starts without the folder of the pictures that its database has", async () => {
  // Without an uploaded file, checkFiles would accept the missing folder.
  await upload(await server.newUser(), "task_proof", "image/jpeg", bytesOf("image/jpeg"));
  const settings = { ...server.settings, dataDir: join(server.settings.dataDir, "another-machine") };
  await expect(prepareDatabase(settings)).rejects.toThrow("another-machine/files");
});

test("a database that production has used lets nobody in without NODE_ENV=production", async () => {
  const start = async (production: boolean) =>
    (await prepareDatabase({ ...server.settings, production })).close();
  await start(true);
  await expect(start(false)).rejects.toThrow("NODE_ENV");
  await start(true);
  // Nor does it change anything: here every migration would fail, because all is there already.
  await server.db.execute("DELETE FROM drizzle.__drizzle_migrations");
  // Matching NODE_ENV proves the order: checkKeys refuses before migrateDatabase gets to run.
  await expect(start(false)).rejects.toThrow("NODE_ENV");
});
