/*
 * Checks the health page with a database that lacks migrations and with one that cannot be
 * reached.
 */
import { sql } from "drizzle-orm";
import { expect, test } from "vitest";
import { openDatabase } from "../database/connection";
import { buildApp } from "../start/app";
import { openTestServer } from "../testing/server";

const server = await openTestServer();
const admin = await server.newUser({ role: "admin" });

test("health tells of a database that is behind", async () => {
  const migrations = async () => (await admin.ask("GET", "/admin/system/health")).json().database.migrations;
  const { current, required, latest } = await migrations();
  expect([current, latest]).toEqual([true, required]);
  // Only the first migration stays recorded, so `latest` falls back to it while `required`, which
  // comes from the code's own list, stays the same.
  await server.db.execute(sql`DELETE FROM drizzle.__drizzle_migrations WHERE id > 1`);
  expect(await migrations()).toMatchObject({ current: false, required, latest: "0000_tables" });
});

test("and of one that is gone", async () => {
  // A pool of its own is closed here, so the shared server and the token it issued stay usable.
  const { db, pool } = openDatabase(server.settings.databaseUrl);
  const app = await buildApp(db, server.settings);
  await pool.end();
  const headers = { Authorization: `Bearer ${admin.token}` };
  expect((await app.inject({ url: "/api/v1/admin/system/health", headers })).statusCode).toBe(503);
  await app.close();
});
