import type { BenefitSnapshot } from "../../contract/commerce";
import { serverNow } from "../common/server-time";
import { platform } from "./platform";
import { session } from "./session";

/** Facts about the signed-in user that other screens ask for. */

export const ownUserId = () => session()?.user.id ?? "";

export function liveMembership() {
  const membership = platform.commerce?.membership;
  return Date.parse(membership?.expiresAt ?? "") > serverNow() ? membership : undefined;
}

/** The benefits in force: those frozen with a live membership, else those of the free plan. */
export function benefitsInForce(): Partial<BenefitSnapshot> {
  const membership = liveMembership();
  if (membership?.benefitSnapshot.planId) return membership.benefitSnapshot;
  const planId = membership?.planId ?? "free";
  const plan = platform.membershipPlans.find((row) => row.planId === planId);
  return plan?.benefits ?? {};
}

/** The worker's share of a unit reward, in basis points. */
export const memberPayoutBps = () => benefitsInForce().memberPayoutRateBps ?? 9000;
