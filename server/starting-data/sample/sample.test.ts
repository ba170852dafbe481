/*
 * Checks a filled database from the outside, through queries on its tables and the ledger's own
 * mismatch search. One server is filled once and shared by the tests, so they depend on their
 * order: the last one changes a phone number by which an earlier one finds its user.
 */
import { eq, sql } from "drizzle-orm";
import { expect, test } from "vitest";
import { users } from "../../database/schema";
import { findMismatches } from "../../ledger/invariants";
import { openTestServer } from "../../testing/server";
import { fillSample, refuseSample } from ".";

const server = await openTestServer();
await fillSample(server.db, server.settings);

test("the sample's books and slots agree, and no deadline has passed", async () => {
  expect(await findMismatches(server.db)).toEqual([]);
  // The comparison uses the database's own time, which setting the application's clock does not
  // move.
  expect((await server.db.execute(sql`SELECT id FROM applications WHERE due_at < now()`)).rows).toEqual([]);
});

test("the sample's worker has an order in every state", async () => {
  const { rows } = await server.db.execute(sql`
    SELECT DISTINCT a.status FROM applications a JOIN users ON users.id = member_id WHERE phone = '13800000001'`);
  expect(rows).toHaveLength(10);
});

test("the sample's publisher has a task in every state, and a full one", async () => {
  // Fullness is part of the distinct pair, so a status found both with and without free slots
  // gives two rows. The 7 therefore counts pairs, not statuses.
  const { rows } = await server.db.execute(sql`
    SELECT DISTINCT t.status, available_slots = 0 FROM tasks t JOIN users ON users.id = publisher_id
    WHERE phone = '13800000002'`);
  expect(rows).toHaveLength(7);
});

test("the sample's publisher is a leader who has won last month's prize and subsidy", async () => {
  const { rows } = await server.db.execute(sql`
    SELECT type, amount_cents FROM rewards JOIN users ON users.id = user_id
    WHERE phone = '13800000002' AND period IS NOT NULL ORDER BY type`);
  expect(rows).toEqual([
    { type: "leader_subsidy", amount_cents: 3_00 },
    { type: "ranking", amount_cents: 100_00 },
  ]);
});

test("no production server starts on it, also when one of its people has another number by now", async () => {
  await expect(refuseSample(server.db)).rejects.toThrow("public passwords");
  // After this change the first refusal could no longer be explained by that number alone, so the
  // second call shows that the check also recognises the data without it.
  await server.db.update(users).set({ phone: "13700000001" }).where(eq(users.phone, "13800000001"));
  await expect(refuseSample(server.db)).rejects.toThrow("public passwords");
});
