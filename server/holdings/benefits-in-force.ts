/*
 * Decides which benefits a user has at this moment. One prepared query brings the membership's
 * stored benefits together with the free plan's version in force, and `noWorseThan` merges them
 * while the membership lives. `unconfigured` steps in when the query yields no free version.
 */
import { eq, sql } from "drizzle-orm";
import type { BenefitSnapshot } from "../../contract/commerce";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { type Database, prepared, type Tx } from "../database/connection";
import { memberships } from "../database/schema";
import { versionInForce } from "../records/configuration";

const unconfigured: BenefitSnapshot = {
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

/** Everyone has the free plan's benefits, and a live membership whatever is better in those it was bought with. */
export async function benefitsInForce(db: Database | Tx, userId: Id<"user">): Promise<BenefitSnapshot> {
  const [found] = await ownAndFree(db).execute({ userId, now: clock.now() });
  const free = found?.free ?? unconfigured;
  // A membership that expires exactly now no longer counts.
  return found?.own && found.expiresAt && found.expiresAt > clock.now() ? noWorseThan(free, found.own) : free;
}

/**
 * A payout rate is better when higher, a service fee when lower: own 9200 and 1500 against free
 * 9300 and 1200 give 9300 and 1200. Fields not compared here, such as `giftedTopCount`, come from
 * the membership even if the free plan offers more.
 */
const noWorseThan = (free: BenefitSnapshot, own: BenefitSnapshot): BenefitSnapshot => ({
  ...own,
  memberPayoutRateBps: Math.max(own.memberPayoutRateBps, free.memberPayoutRateBps),
  publisherServiceFeeBps: Math.min(own.publisherServiceFeeBps, free.publisherServiceFeeBps),
  dailyFreeRefreshCount: Math.max(own.dailyFreeRefreshCount, free.dailyFreeRefreshCount),
  priorityReview: own.priorityReview || free.priorityReview,
});

const ownAndFree = prepared((db) =>
  db
    .select({
      own: memberships.benefits,
      expiresAt: memberships.expiresAt,
      free: sql<BenefitSnapshot | null>`${versionInForce(db, "membership_benefit", "free", sql.placeholder("now"))}`,
    })
    .from(memberships)
    .where(eq(memberships.userId, sql.placeholder("userId")))
    .prepare("own_and_free_benefits"),
);
