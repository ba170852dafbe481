import { resolve } from "node:path";
import type { TestProject } from "vitest/node";
import { migrateDatabase, openDatabase } from "../database/connection";
import { startLocalPostgres } from "../database/local-postgres";
import { fillStartingData } from "../starting-data";

declare module "vitest" {
  interface ProvidedContext {
    databaseUrl: string;
  }
}

export const TEMPLATE = "starting_data";

/** One PostgreSQL for all test files, with a filled database that each copies in a moment. */
export default async function startTestDatabase(project: TestProject) {
  const local = await startLocalPostgres(resolve("test-results/data"), { joins: true });
  const template = openDatabase(await createDatabase(local.url, TEMPLATE));
  await migrateDatabase(template.db);
  await fillStartingData(template.db);
  await template.pool.end();
  project.provide("databaseUrl", local.url);
  return () => local.stop();
}

/** A new database in place of an older one of that name; gives its address. */
export async function createDatabase(serverUrl: string, name: string, template = "template1") {
  const { db, pool } = openDatabase(serverUrl);
  await db.execute(`DROP DATABASE IF EXISTS ${name} WITH (FORCE)`);
  await db.execute(`CREATE DATABASE ${name} TEMPLATE ${template}`);
  await pool.end();
  return Object.assign(new URL(serverUrl), { pathname: name }).href;
}
