import { sql } from "drizzle-orm";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findMoneyMismatches, findOrderMismatches } from "../../money/invariants";
import { openTestServer, type TestServer } from "../../testing";
import { fillSample, refuseSample } from ".";

let server: TestServer;
beforeAll(async () => {
  server = await openTestServer();
  await fillSample(server.db, server.settings);
}, 60_000);
afterAll(() => server.close());

test("the sample's books and slots agree, and no deadline has passed", async () => {
  expect(await findMoneyMismatches(server.db)).toEqual([]);
  expect(await findOrderMismatches(server.db)).toEqual([]);
  expect((await server.db.execute(sql`SELECT id FROM applications WHERE due_at < now()`)).rows).toEqual([]);
});

test("the sample's worker has an order in every state", async () => {
  const { rows } = await server.db.execute(sql`
    SELECT DISTINCT a.status FROM applications a JOIN users ON users.id = member_id WHERE phone = '13800000001'`);
  expect(rows).toHaveLength(10);
});

test("no production server starts on it", async () => {
  await expect(refuseSample(server.db)).rejects.toThrow("public passwords");
});
