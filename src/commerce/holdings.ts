import type { MembershipPlan, Tool } from "../../contract/commerce";
import { isLower } from "../../rules/memberships";
import { HOUR_SECONDS } from "../../rules/promotion";
import { liveMembership, membershipPlans, ownCommerce } from "../client/account";
import { dateTimeText } from "../common/time-text";

/* What the user has, as the server last told it: the day of the free refreshes is the server's too. */

export type PackKind = "refresh" | "top";

export const stockOf = (type: Tool, state = ownCommerce.value) =>
  state?.inventory.find((row) => row.type === type)?.quantity ?? 0;

export const freeRefreshesLeft = () => ownCommerce.value?.dailyBenefits.freeRefreshRemaining ?? 0;

export const topSeconds = () => ownCommerce.value?.topSeconds ?? 0;

/** How many refreshes or whole hours could be used by hand now */
export const usable = (kind: PackKind) => stockOf(kind) + (kind === "refresh" ? freeRefreshesLeft() : 0);

/** The same with the tenths of an hour; no figure is better than a wrong one. */
export function usableText(kind: PackKind): string {
  if (!ownCommerce.isRead) return "--";
  return kind === "top" ? topHoursText(topSeconds()) : String(usable(kind));
}

/** Never rounded up: who reads "2.0" can use two hours. */
export function topHoursText(seconds: number): string {
  const tenths = Math.floor((seconds * 10) / HOUR_SECONDS);
  return (tenths / 10).toFixed(seconds % HOUR_SECONDS === 0 ? 0 : 1);
}

export const packWords = {
  refresh: { verb: "刷新", pack: "刷新包", unit: "次", measure: "刷新次数" },
  top: { verb: "置顶", pack: "置顶包", unit: "小时", measure: "置顶时长" },
};

export const activePlanId = () => liveMembership()?.planId ?? "free";

export const activePlan = () => membershipPlans.value.find(({ planId }) => planId === activePlanId());

/** While the membership lasts, the server refuses such a plan. */
export function isDowngrade(plan: MembershipPlan): boolean {
  const own = activePlan();
  return own !== undefined && isLower(plan, own);
}

export const activePlanName = () => activePlan()?.name ?? (liveMembership() ? "会员" : "普通用户");

/** "2026/08/25 14:05" */
export const expiryText = (iso: string | null) => dateTimeText(iso).replace(/-/g, "/");
