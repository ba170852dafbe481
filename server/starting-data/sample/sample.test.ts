import { sql } from "drizzle-orm";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestServer, type TestServer } from "../../testing";
import { fillSample } from ".";

let server: TestServer;
beforeAll(async () => {
  server = await openTestServer();
  await fillSample(server.db, server.settings);
}, 60_000);
afterAll(() => server.close());

/** Each finds the records of the sample that contradict each other. */
const contradictions = {
  "a balance that differs from the sum of its ledger": sql`
    SELECT w.user_id FROM wallets w LEFT JOIN ledger l USING (user_id) GROUP BY w.user_id
    HAVING w.income_cents <> coalesce(sum(l.amount_cents) FILTER (WHERE l.wallet = 'income'), 0)
      OR w.bounty_cents <> coalesce(sum(l.amount_cents) FILTER (WHERE l.wallet = 'bounty'), 0)
      OR w.frozen_cents <> coalesce(sum(l.frozen_delta_cents), 0)`,
  "frozen money without a withdrawal that waits": sql`
    SELECT w.user_id FROM wallets w LEFT JOIN withdrawals p ON p.user_id = w.user_id AND p.status = 'pending'
    GROUP BY w.user_id HAVING w.frozen_cents <> coalesce(sum(p.amount_cents), 0)`,
  "a task that was not paid as it says": sql`
    SELECT t.id FROM tasks t LEFT JOIN ledger l ON l.task_id = t.id AND l.user_id = t.publisher_id GROUP BY t.id
    HAVING t.reward_budget_cents + t.service_fee_cents - t.refunded_cents <> -coalesce(sum(l.amount_cents), 0)`,
  "slots that do not add up": sql`
    SELECT t.id FROM tasks t LEFT JOIN applications a ON a.task_id = t.id GROUP BY t.id
    HAVING t.completed_count <> count(*) FILTER (WHERE a.status = 'approved')
      OR t.total_slots - t.available_slots <> count(*)
        FILTER (WHERE a.status IN ('approved', 'doing', 'pending', 'member_rejected', 'appealed'))`,
  "stock that differs from its moves": sql`
    SELECT user_id FROM (
      SELECT user_id, type, quantity FROM stock UNION ALL SELECT user_id, type, -delta FROM stock_moves
    ) moved GROUP BY user_id, type HAVING sum(quantity) <> 0`,
  "an open order whose deadline has passed": sql`
    SELECT id FROM applications WHERE due_at < now()
      OR (due_at IS NULL) <> (status NOT IN ('doing', 'pending', 'member_rejected'))`,
};

test.each(Object.entries(contradictions))("the sample has no %s", async (_fault, query) => {
  expect((await server.db.execute(query)).rows).toEqual([]);
});

test("the worker of the sample has an order in every state", async () => {
  const { rows } = await server.db.execute(sql`
    SELECT DISTINCT a.status FROM applications a JOIN users ON users.id = member_id WHERE phone = '13800000001'`);
  expect(rows).toHaveLength(10);
});
