/*
 * Works out what the form's slots cost at the account's present fee rate and draws it as a bill
 * beside the wallet's balance. Until the rate is known there is no charge, and its sums show as
 * "--".
 */
import { byRank, plainPlanId } from "../../rules/memberships";
import { yuanText } from "../../rules/money";
import { type Charge, slotsCharge } from "../../rules/task-charges";
import { membershipPlans, serviceFeeBps } from "../client/account";
import { activePlan, activePlanId, activePlanName } from "../commerce/holdings";
import { html, type Markup } from "../common/markup";
import { balanceText } from "../wallet/wallet";
import { type PublishForm, priceCents, slotCount } from "./form";

export function chargeOf(form: PublishForm): Charge | undefined {
  const bps = serviceFeeBps();
  // Only an unknown rate gives no charge; a rate of 0 is a known one and is still calculated.
  return bps === undefined ? undefined : slotsCharge(priceCents(form), slotCount(form), bps);
}

export const sumText = (cents: number | undefined) => `¥${cents === undefined ? "--" : yuanText(cents)}`;

export function costRows(form: PublishForm, { offersLowerFee = false } = {}): Markup {
  const [bps, charge] = [serviceFeeBps(), chargeOf(form)];
  // The rate is in hundredths of a percent: 250 reads 2.50%.
  const rate = bps === undefined ? "--" : `${(bps / 100).toFixed(2)}% · ${activePlanName()}`;
  const hasEntry = offersLowerFee && !hasLowestFee();
  return html`<div><dt>赏金 ${yuanText(priceCents(form))} × ${slotCount(form)} 份</dt><dd>${sumText(charge?.rewardCents)}</dd></div>
<div class="${hasEntry && "has-membership-entry"}">${[
    html`<dt>平台服务费 · ${rate}</dt>`,
    html`<dd>${hasEntry && html`<button type="button" class="link" data-publisher-open-membership="true" data-mine-action="membership">降低服务费</button>`}${sumText(charge?.feeCents)}</dd>`,
  ]}</div>
<div class="total"><dt>提交审核时支付</dt><dd>${sumText(charge?.totalCents)}</dd></div>
<div><dt>悬赏钱包可用余额</dt><dd>¥${balanceText("bounty")}</dd></div>`;
}

/**
 * Decides whether the offer of a lower fee is left out. The yearly id suffices even if the active
 * plan is not found. Otherwise a plan counts from 365 days on, or when it ranks at least level
 * with the listed yearly one; without that in the list, duration alone decides.
 */
function hasLowestFee(): boolean {
  const plan = activePlan();
  const yearly = membershipPlans.value.find(({ planId }) => planId === "yearly");
  if (plainPlanId(activePlanId()) === "yearly") return true;
  return (
    plan !== undefined && (plan.durationDays >= 365 || (yearly !== undefined && byRank(plan, yearly) >= 0))
  );
}
