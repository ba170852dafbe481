/*
 * Finds the benefits that apply to a user at this moment: those stored with a running membership,
 * else the configured free plan, else the constant below.
 */
import { eq } from "drizzle-orm";
import type { BenefitSnapshot } from "../../contract/commerce";
import type { Id } from "../../contract/common";
import { clock } from "../clock";
import { configuration } from "../configuration";
import type { Database, Tx } from "../database/connection";
import { memberships } from "../database/schema";

/**
 * Stands in only when no free plan is configured. Rates are in basis points: 9000 is 90%, 1500 is
 * 15%.
 */
const free: BenefitSnapshot = {
  planId: "free",
  memberPayoutRateBps: 9000,
  publisherServiceFeeBps: 1500,
  dailyFreeRefreshCount: 0,
  giftedTopCount: 0,
  priorityReview: false,
  dedicatedService: false,
  description: "普通用户权益",
  configVersion: 0,
  effectiveAt: new Date(0).toISOString(),
};

/** A live membership keeps the benefits it was bought with; everyone else has those of the free plan. */
export async function benefitsInForce(db: Database | Tx, userId: Id<"user">): Promise<BenefitSnapshot> {
  const [membership] = await db.select().from(memberships).where(eq(memberships.userId, userId));
  // A membership without an expiry, or expiring at this very instant, does not count.
  if (membership?.expiresAt && membership.expiresAt > clock.now() && membership.benefits) {
    return membership.benefits;
  }
  return (await configuration<BenefitSnapshot>(db, "membership_benefit", "free")) ?? free;
}
