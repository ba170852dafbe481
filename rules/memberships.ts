import { HOUR_SECONDS, prolonged } from "./promotion";

interface Ranked {
  durationDays: number | null;
  priceCents: number;
}

/** The longer plan is the higher one, and of two equally long the dearer: wherever the console shows them. */
export function byRank(a: Ranked, b: Ranked): number {
  return (a.durationDays ?? 0) - (b.durationDays ?? 0) || a.priceCents - b.priceCents;
}

/** Whether a plan is below the live one. The same plan never is, whatever it costs by now. */
export const isLower = (plan: Plan, live: Plan) => plan.planId !== live.planId && byRank(plan, live) < 0;

type Plan = Ranked & { planId: string };

export const DOWNGRADE_FAULT = "当前会员有效期内不能降级，可在到期后选择该套餐";

/** The days of a renewal or a higher plan follow those that are left. */
export function expiryAfterPurchase(expiresAt: Date | null, days: number, now: Date): Date {
  return prolonged(expiresAt, days * 24 * HOUR_SECONDS, now);
}

const otherPlanNames: Partial<Record<string, string>> = {
  month: "monthly",
  quarter: "quarterly",
  half_year: "halfyear",
  semiannual: "halfyear",
  annual: "yearly",
  year: "yearly",
};

/** The name by which the app knows a plan: "yearly" for "Annual" */
export function plainPlanId(planId: string): string {
  const name = planId.toLowerCase();
  return otherPlanNames[name] ?? name;
}

const tierNames: Partial<Record<string, string>> = {
  free: "普通用户",
  monthly: "月度会员",
  quarterly: "季度会员",
  halfyear: "半年会员",
  yearly: "年度会员",
};

/** Of a plan that is told without a name */
export const tierName = (planId: string) => tierNames[plainPlanId(planId)] ?? planId;

export const planIdOf = (productId: string) => productId.replace(/^membership-/, "");
export const productIdOf = (planId: string) => `membership-${planId}`;
