/*
 * Starts a local PostgreSQL before the tests, fills a template database, hands the server's
 * address to the test files and returns the function that stops it.
 */
import { resolve } from "node:path";
import type { TestProject } from "vitest/node";
import { migrateDatabase, openDatabase } from "./database/connection";
import { startLocalPostgres } from "./database/local-postgres";
import { fillStartingData } from "./starting-data";

declare module "vitest" {
  interface ProvidedContext {
    databaseUrl: string;
  }
}

export const TEMPLATE = "starting_data";

/** One PostgreSQL for all test files, with a filled database that each copies in a moment. */
export default async function startTestDatabase(project: TestProject) {
  const local = await startLocalPostgres(resolve("test-results/data"));
  const main = openDatabase(local.url);
  // A database left under this name would make the creation fail.
  await main.db.execute(`DROP DATABASE IF EXISTS ${TEMPLATE}`);
  await main.db.execute(`CREATE DATABASE ${TEMPLATE}`);
  await main.pool.end();
  const template = openDatabase(withName(local.url, TEMPLATE));
  await migrateDatabase(template.db);
  await fillStartingData(template.db);
  // PostgreSQL refuses to copy a database while others are connected to it, so the pool must be
  // closed first.
  await template.pool.end();
  project.provide("databaseUrl", local.url);
  return () => local.stop();
}

/**
 * Replaces only the database name; user, host, port and parameters stay.
 */
export function withName(url: string, name: string): string {
  const address = new URL(url);
  address.pathname = name;
  return address.href;
}
