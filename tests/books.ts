/*
 * Reads the database the journeys used, either the one named by DATABASE_URL or the local one in
 * their data directory, and fails if the money or order checks return anything.
 */
import assert from "node:assert";
import { resolve } from "node:path";
import { openDatabase } from "../server/database/connection";
import { startLocalPostgres } from "../server/database/local-postgres";
import { findMoneyMismatches, findOrderMismatches } from "../server/money/invariants";

/** Runs after the last journey: whatever they did, the server's books add up. */
export default async function checkBooks() {
  const local = process.env.DATABASE_URL
    ? null
    : await startLocalPostgres(resolve("test-results/journey-data"));
  const { db, pool } = openDatabase(process.env.DATABASE_URL ?? (local?.url as string));
  const mismatches = [...(await findMoneyMismatches(db)), ...(await findOrderMismatches(db))];
  await pool.end();
  await local?.stop();
  // Asserting last means that the connections and the local server are closed even when the books
  // do not balance.
  assert.deepEqual(mismatches, []);
}
