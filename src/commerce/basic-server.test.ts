// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { memberPayoutBps, membershipPlans, ownCommerce, serviceFeeBps } from "../client/account";
import { forgetRemotes } from "../client/remote";
import "./basic-server";
import { freeRefreshesLeft } from "./holdings";
import { paidPlans } from "./offers";

/**
 * Without `productId` and `name`, which the supplements have to fill in.
 */
const yearly = { planId: "yearly", priceCents: 499_00 };
const free = { planId: "free", benefits: { publisherServiceFeeBps: 1200, memberPayoutRateBps: 8000 } };
const expiresAt = Date.now() + 60_000;

// `terms` holds the service fee, the member's payout and the free refreshes left, once both
// replies are read. In the first case the frozen fee of 0 stays, the payout comes from the listed
// plan, and 3 refreshes less 1 used leave 2. In the second neither the null nor the unlisted plan
// says anything, so the free plan's 1200 and 8000 hold.
test.each([
  {
    told: "some of the frozen terms",
    membership: { planId: "yearly", expiresAt, benefitSnapshot: { publisherServiceFeeBps: 0 } },
    plans: [{ ...yearly, benefits: { memberPayoutRateBps: 10_000, dailyFreeRefreshCount: 3 } }, free],
    feeAtFirst: 0,
    terms: [0, 10_000, 2],
  },
  {
    told: "nulls, and a plan that is not listed",
    membership: { planId: "gold", expiresAt, benefitSnapshot: { publisherServiceFeeBps: null } },
    plans: [free, yearly],
    terms: [1200, 8000, 0],
  },
  { told: "neither a membership nor plans", membership: null, plans: [], terms: [1500, 9000, 0] },
])("of the terms in force, a server tells $told", async ({ membership, plans, feeAtFirst, terms }) => {
  // Each call gets a new `Response`, since a body can be read only once.
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address) =>
    Response.json(
      String(address).endsWith("/membership-plans")
        ? { items: plans }
        : { membership, dailyBenefits: { freeRefreshUsed: 1 } },
    ),
  );
  // The remotes outlive a case, so what the previous one read must go first.
  forgetRemotes();
  await ownCommerce.read();
  // Checked between the two reads: without `feeAtFirst` the fee must still be undefined here.
  expect(serviceFeeBps()).toBe(feeAtFirst);
  await membershipPlans.read();
  expect([serviceFeeBps(), memberPayoutBps(), freeRefreshesLeft()]).toEqual(terms);
  expect(paidPlans()).toMatchObject(
    plans.length > 0 ? [{ productId: "membership-yearly", name: "年度会员" }] : [],
  );
});
