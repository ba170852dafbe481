/*
 * Checks the finance pages against a real test server whose ledger is filled before the tests run.
 * Five gifts are booked at chosen times, and the days that are over are then added up, so that
 * summary and ledger have to combine stored sums with single entries. The tests share one server
 * and one user and run in order: later ones add a purchase and a top-up to the same data.
 */
import { eq, sql } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import { clock } from "../../base/clock";
import { daySums, payments, productOrders, wallets } from "../../database/schema";
import { move } from "../../ledger/move";
import { openTestServer } from "../../testing/server";
import { addUpPastDays } from "./day-sums";

const server = await openTestServer();
const { db } = server;
const admin = await server.newUser({ role: "admin" });
const user = await server.newUser();

const get = async (path: string) => (await admin.ask("GET", `/admin${path}`)).json();
/**
 * The time starts with the last digit of the day and is read as China time: "1T00:00:00.000" is
 * midnight at the start of 1 March there.
 */
const at = (time: string) => new Date(`2025-03-0${time}+08:00`);

/**
 * The first three lie on the edges of a day: its first millisecond, its last, and the first of the
 * next day.
 */
const times = ["1T00:00:00.000", "1T23:59:59.999", "2T00:00:00.000", "2T12:00:00.000", "3T08:00:00.000"];
const now = vi.spyOn(clock, "now");
for (const [position, time] of times.entries()) {
  now.mockReturnValue(at(time));
  // The amounts double, from 1000 to 16000, so each sum tells exactly which entries are in it:
  // 14000 can only be 2000 + 4000 + 8000.
  const amountCents = 1000 * 2 ** position;
  await db.transaction((tx) =>
    move(tx, user.id, { wallet: "bounty", kind: "gift", amountCents, sourceKey: time }),
  );
}
// The clock still stands at 08:00 on the third day, so days one and two are added up and the third
// is not. The second run must change nothing.
await addUpPastDays(db);
await addUpPastDays(db);
now.mockRestore();

// The third case starts one millisecond late: day one is then read row by row and gives 2, day two
// comes from its sum and gives 12, together 14. The last case has its bounds reversed and finds
// nothing.
test.each([
  ["1T00:00:00.000", "3T23:59:59.999", 31, 5],
  ["1T00:00:00.000", "1T23:59:59.999", 3, 2],
  ["1T00:00:00.001", "2T23:59:59.999", 14, 3],
  ["1T00:00:00.000", "2T11:00:00.000", 7, 3],
  ["2T01:00:00.000", "2T13:00:00.000", 8, 1],
  ["3T00:00:00.000", "1T23:59:59.999", 0, 0],
])("from %s to %s the days' sums and the single entries add up once", async (from, to, thousands, count) => {
  expect(await db.$count(daySums)).toBe(2);
  const period = `from=${at(from).toISOString()}&to=${at(to).toISOString()}`;
  const { metrics } = await get(`/finance/summary?${period}`);
  const { items, total } = await get(`/finance/ledger?kind=gift&${period}`);
  expect([metrics.ledgerNetCents, metrics.ledgerCount, items.length, total]).toEqual([
    thousands * 1000,
    count,
    count,
    count,
  ]);
});

test("a purchase is found by its number, and a cent moved by hand by the reconciliation", async () => {
  await user.ask("POST", "/product-orders", {
    productId: "refresh-10",
    paymentMethod: "wallet",
    idempotencyKey: "1",
  });
  const [order] = await db.select().from(productOrders);
  for (const list of ["ledger", "product-orders"]) {
    expect((await get(`/finance/${list}?q=${order?.orderNo}`)).items).toMatchObject([
      { user: { id: user.id } },
    ]);
  }
  // Changes the wallet and the order behind the ledger's back, then returns the two checks in the
  // order in which the reply lists them. Calling it with 1 and then -1 restores the data.
  async function shift(cents: number) {
    await db
      .update(wallets)
      .set({ bountyCents: sql`bounty_cents + ${cents}` })
      .where(eq(wallets.userId, user.id));
    await db.update(productOrders).set({ amountCents: sql`amount_cents + ${cents}` });
    return Object.values((await get("/finance/reconciliation")).checks);
  }
  expect(await shift(1)).toMatchObject([
    { ok: false, mismatchCount: 1, items: [{ subject: `${user.id} bounty` }] },
    { ok: false, mismatchCount: 1, items: [{ storedCents: 501, countedCents: 500 }] },
  ]);
  expect(await shift(-1)).toMatchObject([{ ok: true }, { ok: true }]);
});

test("a payment is found by the provider's reference that its row shows", async () => {
  await user.ask("POST", "/wallet/topups", { amount: "10", idempotencyKey: "2" });
  // Without a condition this updates every payment; the single item expected below shows that
  // there is just one.
  await db.update(payments).set({ providerOrderId: "2025030122001" });
  const { items } = await get("/finance/payment-orders?q=2025030122001");
  expect(items).toMatchObject([{ providerOrderId: "2025030122001", user: { id: user.id } }]);
});

// Covers partial ids, well-formed ids that name no such record, a percent sign that must not act
// as a wildcard, and dates that fall in the year 10000 in China. Each must give an empty list, not
// an error.
test.each([
  "/finance/ledger?q=0198ab-",
  "/finance/product-orders?status=created&type=wallet_topup",
  "/finance/payment-orders?q=20250301000001&orderType=membership",
  "/finance/platform-revenue?taskId=0198ab&applicationId=0198ab",
  `/finance/platform-revenue?taskId=${user.id}&applicationId=${user.id}`,
  "/finance/ledger?from=9999-12-31T23:59:59Z&to=9999-12-31T23:59:59Z",
  "/finance/platform-revenue?from=9999-12-31T23:59:59Z",
  "/audit-timeline?actorId=abc&entityId=%25",
  "/inventory?q=%25",
])("a filter that fits nothing gives an empty list (%#)", async (path) => {
  expect(await get(path)).toEqual({ items: [], total: 0 });
});
