/*
 * Checks that administrators can correct a user's stock and membership only from the state they
 * last saw. Each adjustment carries the expected quantity or revision, and one that is out of date
 * is refused. The tests share a server but make their own users, and read the results back through
 * the lists, the histories and the user's own page.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { addHours } from "../../../rules/deadlines";
import { users, versions } from "../../database/schema";
import { configuration } from "../../records/configuration";
import { openTestServer } from "../../testing/server";

const server = await openTestServer();
const admin = await server.newUser({ role: "admin" });

const get = async (path: string) => (await admin.ask("GET", `/admin${path}`)).json();
/**
 * Returns the error code, or "ok" if there is none. The new key makes each call a separate
 * request, so a refusal comes from the state and not from a repeated key. Fields in `body` replace
 * the defaults.
 */
async function adjust(path: string, body: object) {
  const reply = await admin.ask("POST", `/admin${path}/adjustments`, {
    reason: "人工更正",
    idempotencyKey: randomUUID(),
    ...body,
  });
  return reply.json().error?.code ?? "ok";
}

test("a stock is corrected once from what was seen, and its row then leads the list", async () => {
  const [user, newer] = [await server.newUser(), await server.newUser()];
  const top = (expectedQuantity: number, delta: number) =>
    adjust("/inventory", { userId: user.id, type: "top", expectedQuantity, delta });
  // Both calls expect 0, so only one can win. Which one is left open, hence the sort, which puts
  // capitals before "ok".
  expect((await Promise.all([top(0, 5), top(0, 5)])).sort()).toEqual(["INVENTORY_VERSION_CONFLICT", "ok"]);
  // From 5 the stock goes to 7. Taking 8 would leave -1 and is refused, a change of 0 is no valid
  // input, and taking 6 leaves 1, worth the 3600 seconds checked below.
  expect([await top(5, 2), await top(7, -8), await top(7, 0), await top(7, -6)]).toEqual([
    "ok",
    "INVENTORY_INSUFFICIENT",
    "INPUT_INVALID",
    "ok",
  ]);
  expect((await user.ask("GET", "/commerce/mine")).json().topSeconds).toBe(3600);
  expect((await get(`/inventory/${user.id}/history`)).items[0]).toMatchObject({
    quantityBefore: 7,
    quantityAfter: 1,
  });

  // Twelve rows fill pages of 5, 5 and 2. The set has the same size as the list only if no row
  // appears on two pages.
  const pages = await Promise.all([0, 5, 10].map((offset) => get(`/inventory?limit=5&offset=${offset}`)));
  const rows = pages.flatMap(({ items }) => items).map((row) => `${row.user.id} ${row.type} ${row.quantity}`);
  expect(rows.slice(0, 2)).toEqual([`${user.id} top 1`, `${newer.id} refresh 0`]);
  expect([rows.length, new Set(rows).size, pages[0].total]).toEqual([12, 12, 12]);
  const gone = await server.newUser();
  // The account is deleted after it was created, so the refusal comes from its status and not from
  // an unknown id.
  await server.db.update(users).set({ status: "deleted" }).where(eq(users.id, gone.id));
  const gift = { userId: gone.id, type: "top", expectedQuantity: 0, delta: 1 };
  expect(await adjust("/inventory", gift)).toBe("STATE_CONFLICT");
});

test("a membership is set, extended and ended, each from the revision seen", async () => {
  const user = await server.newUser();
  const expiresAt = addHours(new Date(), 24);
  const monthly = await configuration<object>(server.db, "product", "membership-monthly");
  // A second version of the monthly product with `enabled` off makes that plan unavailable, which
  // the fourth step below relies on.
  const stopped = { key: "membership-monthly", version: 2, data: { ...monthly, enabled: false } };
  await server.db.insert(versions).values({ type: "product", ...stopped });
  // Only accepted steps raise the revision: setting the plan makes it 1, extending 2, expiring 3.
  // The refused ones must leave the status as it was. The second "expire" has the right revision
  // and still fails, because the membership has already ended.
  const steps: [revision: number, object, outcome: string, status: string][] = [
    [0, { action: "extend", days: 3 }, "STATE_CONFLICT", "free"],
    [
      0,
      { action: "set_plan", planId: "monthly", expiresAt: "9999-12-31T00:00:00Z" },
      "INPUT_INVALID",
      "free",
    ],
    [0, { action: "set_plan", planId: "free", expiresAt }, "INPUT_INVALID", "free"],
    [0, { action: "set_plan", planId: "monthly", expiresAt }, "INPUT_INVALID", "free"],
    [0, { action: "set_plan", planId: "yearly", expiresAt: new Date(0) }, "INPUT_INVALID", "free"],
    [0, { action: "set_plan", planId: "yearly", expiresAt }, "ok", "active"],
    [0, { action: "expire" }, "MEMBERSHIP_VERSION_CONFLICT", "active"],
    [1, { action: "extend", days: 0 }, "INPUT_INVALID", "active"],
    [1, { action: "extend", days: 2 }, "ok", "active"],
    [2, { action: "expire" }, "ok", "expired"],
    [3, { action: "expire" }, "STATE_CONFLICT", "expired"],
  ];
  for (const [expectedRevision, body, outcome, status] of steps) {
    expect(await adjust(`/memberships/${user.id}`, { expectedRevision, ...body })).toBe(outcome);
    // The search by the user's public id finds one row only if the status matches as well, so this
    // checks the state after each step.
    expect((await get(`/memberships?q=${user.publicId}&status=${status}`)).total).toBe(1);
  }
  // The history starts with the newest change: the expiry is skipped, and the extension by 2 days
  // comes second. It must have moved the end by 48 hours from the date set before, not from the
  // present time.
  const [, extended] = (await get(`/memberships/${user.id}/history`)).items;
  expect(extended.afterSnapshot).toMatchObject({
    planId: "yearly",
    expiresAt: addHours(expiresAt, 48).toISOString(),
  });
  expect((await user.ask("GET", "/commerce/mine")).json().topSeconds).toBe(0);
});
