/*
 * Builds two kinds of starting versions: the benefits of a plan, keyed by its id, and the product
 * that sells it. A plan and its product are tied by the id alone, so the first argument of
 * membership() must be a key of plans. The free plan has benefits but no product.
 */
import type { BenefitSnapshot } from "../../contract/commerce";
import { type FirstVersion, FROM_THE_START } from "./first-versions";
import { product } from "./products";

/**
 * The three picked fields must be given; the others may be left out and fall back to the defaults
 * in memberships.
 */
type Plan = Pick<BenefitSnapshot, "memberPayoutRateBps" | "publisherServiceFeeBps" | "description"> &
  Partial<BenefitSnapshot>;

/**
 * The descriptions repeat the numbers in words, so both change together: a fee of 1300 is the 13%
 * in the text.
 */
const plans: Record<string, Plan> = {
  free: { memberPayoutRateBps: 9000, publisherServiceFeeBps: 1500, description: "普通用户权益" },
  monthly: {
    memberPayoutRateBps: 10_000,
    publisherServiceFeeBps: 1300,
    dailyFreeRefreshCount: 1,
    giftedTopCount: 1,
    description: "接单赏金全额到账，发布服务费13%，每天免费刷新1次，赠送置顶1小时",
  },
  quarterly: {
    memberPayoutRateBps: 10_000,
    publisherServiceFeeBps: 1200,
    dailyFreeRefreshCount: 1,
    giftedTopCount: 5,
    description: "接单赏金全额到账，发布服务费12%，每天免费刷新1次，赠送置顶5小时",
  },
  halfyear: {
    memberPayoutRateBps: 10_000,
    publisherServiceFeeBps: 1100,
    dailyFreeRefreshCount: 1,
    giftedTopCount: 20,
    description: "接单赏金全额到账，发布服务费11%，每天免费刷新1次，赠送置顶20小时",
  },
  yearly: {
    memberPayoutRateBps: 10_000,
    publisherServiceFeeBps: 1000,
    dailyFreeRefreshCount: 1,
    giftedTopCount: 50,
    priorityReview: true,
    dedicatedService: true,
    description: "接单赏金全额到账，发布服务费10%，每天免费刷新1次，赠送置顶50小时，任务优先审核，专属客服",
  },
};

const membership = (planId: string, name: string, durationDays: number, priceCents: number, rank: number) =>
  product(`membership-${planId}`, {
    type: "membership",
    name,
    durationDays,
    priceCents,
    quantity: 1,
    sortOrder: rank,
  });

/**
 * The plan is spread last and wins over the defaults: free keeps 0 free refreshes, monthly gets 1.
 */
export const memberships: FirstVersion[] = [
  ...Object.entries(plans).map(([planId, plan]) => ({
    type: "membership_benefit",
    key: planId,
    data: {
      planId,
      dailyFreeRefreshCount: 0,
      giftedTopCount: 0,
      priorityReview: false,
      dedicatedService: false,
      configVersion: 1,
      effectiveAt: FROM_THE_START.toISOString(),
      ...plan,
    } satisfies BenefitSnapshot,
  })),
  membership("monthly", "月度会员", 30, 59_00, 1),
  membership("quarterly", "季度会员", 90, 169_00, 2),
  membership("halfyear", "半年会员", 180, 299_00, 3),
  membership("yearly", "年度会员", 365, 499_00, 4),
];
