/*
 * Buys products from the balance and by outside payment, and checks the plan, stock, balance and
 * notices the buyer ends up with. The tests share one server, clock and configuration: products
 * changed or withdrawn in one test stay so in those after it, while buyers are made anew. Outside
 * money arrives either when the payer returns or when a sweep asks the provider, whose answer some
 * tests replace. After the last test, checkOwnersShare goes over the database that the tests have
 * filled together.
 */
import { afterAll, expect, test, vi } from "vitest";
import type { BenefitSnapshot } from "../../contract/commerce";
import { advanceClock, clock } from "../base/clock";
import { versions } from "../database/schema";
import { runSweeps } from "../database/sweep";
import type { ConfiguredProduct } from "../holdings/configured-product";
import { paymentProvider } from "../outside/payment";
import { configuration } from "../records/configuration";
import { longSweeps, sweeps } from "../sweeps";
import { checkOwnersShare } from "../testing/owners-share";
import { newPromoter } from "../testing/promotion";
import { newDraft } from "../testing/publisher";
import { openTestServer } from "../testing/server";

const server = await openTestServer();
afterAll(() => checkOwnersShare(server.db));

const DAY_MS = 86_400_000;
/**
 * Moving the clock does not start the periodic work; a test has to call this for it to happen.
 */
const sweep = () => runSweeps(server.db, [...sweeps(server.settings), ...longSweeps(server.settings)]);
/**
 * Rounding swallows the moments between purchase and check. A missing date gives NaN, which equals
 * no expected number of days.
 */
const daysUntil = (iso: string | null) =>
  Math.round((Date.parse(iso ?? "") - clock.now().getTime()) / DAY_MS);
const pay = (id: string) => server.ask("GET", `/payments/${id}/return?result=paid`);
const outside = { paymentMethod: "external" };

type Buyer = Awaited<ReturnType<typeof newPromoter>>;
const told = async ({ get }: Buyer): Promise<string[]> =>
  (await get("/notifications")).items.map(({ title }: { title: string }) => title);

async function changeProduct(key: string, changes: Partial<ConfiguredProduct>) {
  const product = await configuration<ConfiguredProduct>(server.db, "product", key);
  // The old version stays and a new one is added above it, in force from now on. The number goes
  // into the row as well as into its data.
  const version = (product?.version ?? 0) + 1;
  const data = { ...product, ...changes, version };
  await server.db.insert(versions).values({ type: "product", key, version, data, effectiveAt: clock.now() });
}

test("a membership lowers the fee of the next task, not of one that was paid before", async () => {
  const draft = await newDraft(server, { unitReward: "1.00" });
  const earlier = await server.publish({ publisherId: draft.publisher.id, unitRewardCents: 100 });
  const order = { productId: "membership-monthly", paymentMethod: "wallet", idempotencyKey: "join" };
  await draft.publisher.ask("POST", "/product-orders", order);
  expect((await draft.submit()).json().task.serviceFeeCents).toBe(130);
  const more = { additionalSlots: 10, expectedVersion: 1, idempotencyKey: "more" };
  await draft.publisher.ask("POST", `/publisher/tasks/${earlier.id}/adjust`, more);
  // The new task costs 10.00 in rewards and 1.30 in fees, the member's 13 percent. The ten slots
  // added to the earlier task cost 10.00 and 1.50, still at the 15 percent it began with. With
  // 59.00 for the membership, 18.20 of the 100.00 yuan remain.
  expect(await draft.balance()).toBe(100_00 - 59_00 - 11_30 - 11_50);
});

test("plans add up and never go down; at the end the gifted hours lapse, bought ones stay, and one notice comes", async () => {
  const buyer = await newPromoter(server, 300_00);
  await Promise.all([buyer.buy("membership-monthly"), buyer.buy("top-1")]);
  await buyer.buy("membership-quarterly");
  expect((await buyer.buy("membership-monthly")).error.code).toBe("MEMBERSHIP_DOWNGRADE");
  const member = await buyer.mine();
  // One bought hour, one gifted with the monthly plan and five with the quarterly make seven. Of
  // 300.00 yuan, 59.00, 169.00 and 5.00 are spent, which leaves 67.00.
  expect(member).toMatchObject({ planId: "quarterly", top: 7, free: 1, bountyCents: 67_00 });
  // The quarterly plan's 90 days are added to the 30 of the monthly one.
  expect(daysUntil(member.expiresAt)).toBe(120);
  expect((await buyer.get("/commerce/records?type=membership")).items).toMatchObject([
    { title: "季度会员", order: { amountCents: 169_00, paymentMethod: "wallet" } },
    { title: "月度会员" },
  ]);

  advanceClock(120 * DAY_MS);
  Object.assign(buyer.user, await server.signIn(buyer.user));
  // The six gifted hours are gone before any sweep has run in this test, so their lapse does not
  // depend on one.
  expect(await buyer.mine()).toMatchObject({ top: 1, free: 0 });
  // Two sweeps at the same time and one after them must not repeat the notice.
  await Promise.all([sweep(), sweep()]);
  await sweep();
  expect((await told(buyer)).filter((title) => title === "会员已到期")).toHaveLength(1);
  await buyer.buy("membership-monthly");
  // An expired membership adds nothing: the 30 days count from the purchase, not from the old end.
  expect(daysUntil((await buyer.mine()).expiresAt)).toBe(30);
});

// The balance is one cent short of the monthly price of 59.00.
test.each([
  ["membership-monthly", {}, "悬赏钱包余额不足，还差 ¥0.01"],
  ["membership-free", {}, "会员套餐不存在"],
  ["r10", {}, "推广包不存在或已下架"],
  ["refresh-10", { expectedVersion: 7 }, "商品价格已更新，请刷新后重试"],
  ["membership-monthly", { ...outside, expectedBenefitVersion: 7 }, "会员权益已更新，请刷新后重试"],
])("%s %o is refused", async (productId, body, message) => {
  const buyer = await newPromoter(server, 58_99);
  expect((await buyer.buy(productId, body)).error.message).toBe(message);
  expect(await buyer.mine()).toMatchObject({ planId: "free", refresh: 0, bountyCents: 58_99 });
});

test("paid outside, a membership is delivered once and as it was ordered", async () => {
  const buyer = await newPromoter(server, 0);
  const { payment } = await buyer.buy("membership-halfyear", outside);
  // The product is withdrawn and shortened between order and payment. The buyer still gets the 180
  // days he ordered, not 100.
  await changeProduct("membership-halfyear", { enabled: false, durationDays: 100, sortOrder: 0 });
  expect((await buyer.buy("membership-halfyear", outside)).error.code).toBe("PRODUCT_UNAVAILABLE");
  expect((await buyer.mine()).planId).toBe("free");
  await Promise.all([pay(payment.id), pay(payment.id), sweep()]);
  const member = await buyer.mine();
  expect(member).toMatchObject({ planId: "halfyear", top: 20, bountyCents: 0 });
  expect(daysUntil(member.expiresAt)).toBe(180);
  // The withdrawn plan is listed because the buyer holds it. Its new sort order of 0 does not move
  // it, as plans are listed by rank.
  expect((await buyer.get("/membership-plans")).items).toMatchObject(
    ["free", "monthly", "quarterly", "halfyear", "yearly"].map((planId) => ({
      planId,
      enabled: planId !== "halfyear",
    })),
  );
});

test("a payer who never comes back has his membership all the same", async () => {
  const buyer = await newPromoter(server, 0);
  const { payment } = await buyer.buy("membership-monthly", outside);
  const provider = vi.spyOn(paymentProvider(server.settings), "outcome");
  // A sweep may also come upon payments left open by other tests, so only this one is reported as
  // paid.
  provider.mockImplementation(async ({ id }) => (id === payment.id ? "paid" : "pending"));
  advanceClock(30 * 60_000);
  await sweep();
  provider.mockRestore();
  expect(await buyer.mine()).toMatchObject({ planId: "monthly", top: 1, bountyCents: 0 });
});

test.each([
  ["after its 30 minutes", "free", () => Promise.resolve(advanceClock(30 * 60_000)).then(sweep)],
  ["after a higher plan was bought", "yearly", (buyer: Buyer) => buyer.buy("membership-yearly")],
  ["after it was bought from the balance", "monthly", (buyer: Buyer) => buyer.buy("membership-monthly")],
])("money that arrives %s goes to the balance", async (_, planId, meanwhile) => {
  const buyer = await newPromoter(server);
  const { payment } = await buyer.buy("membership-monthly", outside);
  await meanwhile(buyer);
  const before = await buyer.mine();
  await pay(payment.id);
  expect((await pay(payment.id)).body).toContain("订单已失效");
  // The state before was read after the step in between, so the only change allowed is a single
  // credit of 59.00, although the payer came back twice.
  expect(await buyer.mine()).toEqual({ ...before, planId, bountyCents: before.bountyCents + 59_00 });
  expect((await buyer.user.ask("POST", `/payments/${payment.id}/reconcile`)).json().payment.status).toBe(
    "refunded",
  );
  expect(await told(buyer)).toContain("订单已失效");
});

test.each([
  { paid: [0], planId: "free" },
  { paid: [0, 1], planId: "monthly" },
])("of one membership ordered twice, payments $paid are paid unheard: no money is lost", async (row) => {
  const buyer = await newPromoter(server, 0);
  const ids: string[] = [];
  for (let order = 0; order < 2; order++)
    ids.push((await buyer.buy("membership-monthly", outside)).payment.id);
  const provider = vi.spyOn(paymentProvider(server.settings), "outcome");
  // The position in ids tells which of the two payments is asked about. One from another test
  // gives -1 and stays pending.
  provider.mockImplementation(async ({ id }) => (row.paid.includes(ids.indexOf(id)) ? "paid" : "pending"));
  advanceClock(30 * 60_000);
  await sweep();
  provider.mockRestore();
  // If only the first order is paid, its money goes to the balance and no membership begins. If
  // both are, the second brings the membership and the 59.00 of the first are credited.
  expect(await buyer.mine()).toMatchObject({ planId: row.planId, bountyCents: 59_00 });
});

test.each(["external", "wallet"])(
  "what costs nothing is delivered at once (%s), and once to each account",
  async (paymentMethod) => {
    await changeProduct("refresh-25", { priceCents: 0 });
    const buyer = await newPromoter(server, 10_00);
    const take = () => buyer.buy("refresh-25", { paymentMethod });
    const replies = await Promise.all([take(), take(), take()]);
    // Refused replies carry no order and drop out, so exactly one delivery may remain.
    expect(replies.flatMap(({ order }) => order ?? [])).toEqual([{ id: expect.any(String), status: "paid" }]);
    // A new version at the same price of zero does not open the offer again.
    await changeProduct("refresh-25", { priceCents: 0 });
    expect((await take()).error.message).toBe("该免费商品每个账号限领一次，你已领取过");
    await changeProduct("refresh-25", { priceCents: 10_00 });
    await buyer.buy("refresh-25");
    // The free pack and the one bought for 10.00 hold 25 each, and the purchase uses up the
    // balance.
    expect(await buyer.mine()).toMatchObject({ refresh: 50, bountyCents: 0 });
  },
);

test("what has become better for everybody is so for members too, as they read it and as they pay", async () => {
  const { publisher, submit } = await newDraft(server, { unitReward: "1.00" });
  const order = { productId: "membership-monthly", paymentMethod: "wallet", idempotencyKey: "join" };
  await publisher.ask("POST", "/product-orders", order);
  const free = await configuration<BenefitSnapshot>(server.db, "membership_benefit", "free");
  // The free plan's new payout rate stays below the member's 10,000 basis points, but its fee of
  // 500 is better than the member's. The expected snapshot thus takes the better value of each,
  // whichever plan it comes from.
  const data = { ...free, memberPayoutRateBps: 9500, publisherServiceFeeBps: 500, dailyFreeRefreshCount: 3 };
  const inForce = { type: "membership_benefit", key: "free", version: 2, effectiveAt: clock.now() };
  await server.db.insert(versions).values({ ...inForce, data });
  expect(await publisher.read("/commerce/mine")).toMatchObject({
    membership: { benefitSnapshot: { memberPayoutRateBps: 10_000, publisherServiceFeeBps: 500 } },
    dailyBenefits: { freeRefreshLimit: 3 },
  });
  // Five percent of the 10.00 yuan in rewards is 0.50, where the first test paid 1.30 for the same
  // task.
  expect((await submit()).json().task.serviceFeeCents).toBe(50);
});
