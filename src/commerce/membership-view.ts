/*
 * Shows the user's standing, the plans on sale and the button that pays for the chosen one. The
 * chosen plan decides the marked tile, the listed benefits, the button and the warning about
 * changed terms, so all of them shift together on a redraw. `benefitTexts` puts terms into words
 * for both the list and the warning, which compares those words.
 */
import type { BenefitSnapshot, MembershipPlan } from "../../contract/commerce";
import { DOWNGRADE_FAULT } from "../../rules/memberships";
import { yuanText } from "../../rules/money";
import { benefitsInForce, liveMembership, membershipPlans, ownCommerce } from "../client/account";
import { html } from "../common/markup";
import { dotted } from "../shell/dotted";
import { readTogether, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { wallet } from "../wallet/wallet";
import { activePlanId, activePlanName, expiryText, isDowngrade } from "./holdings";
import { choiceAttributes, chosenPlan, offerNotices, paidPlans, price, recordButton } from "./offers";

export const membershipView = (): View => ({
  kind: "membership",
  title: "会员中心",
  headButton: recordButton("购买记录"),
  // Each half waits for its own remote, so the standing can show while the plans are still on
  // their way.
  draw: () => html`${whenRead(ownCommerce, standing)}${whenRead(membershipPlans, offer)}`,
  foot: payButton,
  read: () => readTogether(membershipPlans, ownCommerce, wallet),
});

function standing() {
  const live = liveMembership();
  const line = live
    ? `有效期至 ${expiryText(live.expiresAt)}，续费从当前有效期之后顺延。`
    : "会员费是平台持续提供审核、客服与推广工具服务的重要收入。权益按实际支付结果开通。";
  return html`<section class="card commerce-hero">${[
    html`<header class="head"><div><small>当前身份</small><b>${activePlanName()}</b></div><span class="pill">${live ? "生效中" : "尚未开通"}</span></header>`,
    html`<p>${line}</p>`,
    live && changedTerms(),
  ]}</section>`;
}

/** A purchase puts the terms on sale also on the days that he has left of his own. */
function changedTerms() {
  const plan = chosenPlan();
  // A plan that is no longer on sale cannot be bought, so there is no change to warn of.
  if (!plan?.enabled) return;
  if (isDowngrade(plan)) return html`<p>${DOWNGRADE_FAULT}</p>`;
  const onSale = plan.benefits;
  const { giftedTopCount } = onSale;
  // Later spreads win: `ownBenefits`, where told, goes before the terms in force.
  const own = { ...benefitsInForce(), ...ownCommerce.value?.ownBenefits };
  const titles = (terms: BenefitSnapshot) => benefitTexts(terms).map(([, title]) => title);
  // Terms on sale fill what the user's own leave out, so that a gap does not look like a loss. The
  // gifted hours are taken from the sale on both sides, and never count as a change.
  const before = titles({ ...onSale, ...own, giftedTopCount });
  const after = titles(onSale);
  // Titles carry the figures: with a payout of 90% now and 80% on sale, "接单收益 90%" is lost and
  // "接单收益 80%" gained. A difference in the notes alone goes unnoticed.
  const lost = before.filter((title) => !after.includes(title));
  const gained = after.filter((title) => !before.includes(title));
  return (
    lost.length > 0 && html`<p>现有会员权益：${lost.join("、")}。付款后立即改为：${gained.join("、")}。</p>`
  );
}

function offer() {
  const shown = chosenPlan();
  if (!shown) return html`<p class="empty">暂无在售的会员套餐</p>`;
  // The tile is marked by identity, so `chosenPlan` must return the very object that `paidPlans`
  // lists, not a copy.
  return html`<section class="card"><header class="head"><h2>选择会员套餐</h2><small>价格与权益支持后台配置</small></header>
<div class="tiles">${paidPlans().map((plan) => planCard(plan, plan === shown))}</div></section>
<section class="card rows"><header class="head"><h2>${shown.name}权益</h2><small>${shown.durationDays}天</small></header>${benefitTexts(shown.benefits).map(benefitRow)}</section>
<p class="fine">${offerNotices.membership} 会员到期后自动恢复普通用户权益，已购买的刷新和置顶库存不受影响。赠送的置顶时长在本次开通的会员期结束时失效，续费不顺延。</p>`;
}

function planCard(
  { planId, name, priceCents, durationDays, benefits, enabled }: MembershipPlan,
  isChosen: boolean,
) {
  // The flag for a stopped sale takes the place of the one for the yearly plan.
  const mark = enabled
    ? planId === "yearly" && html`<i class="flag pin">核心套餐</i>`
    : html`<i class="flag">已停售</i>`;
  return html`<button type="button" ${choiceAttributes(isChosen)} data-plan-id="${planId}">${[
    html`<b>${name}</b>`,
    price(priceCents),
    html`<small>${dotted(`${durationDays}天`, `服务费${benefits.publisherServiceFeeBps / 100}%起`)}</small>`,
    mark,
  ]}</button>`;
}

const benefitRow = ([mark, title, note]: BenefitText) =>
  html`<div class="row"><i class="glyph" aria-hidden="true">${mark}</i><span><b>${title}</b><small>${note}</small></span></div>`;

type BenefitText = [mark: string, title: string, note: string];

/**
 * Each term keeps one title with its own opening words; a title without its figure would hide a
 * change from `changedTerms`.
 */
function benefitTexts(benefits: BenefitSnapshot): BenefitText[] {
  const { priorityReview, dedicatedService, description } = benefits;
  return [
    [
      "收",
      `接单收益 ${benefits.memberPayoutRateBps / 100}%`,
      "报名时冻结权益版本，后续改价或到期不影响该笔结算",
    ],
    [
      "费",
      `发布服务费 ${benefits.publisherServiceFeeBps / 100}%`,
      "任务首次出资时冻结费率，后续加量加价沿用快照",
    ],
    [
      "刷",
      `每日免费刷新 ${benefits.dailyFreeRefreshCount} 次`,
      "按自然日记录使用量，免费次数用完后再扣刷新包",
    ],
    ["顶", `开通赠送置顶 ${benefits.giftedTopCount} 小时`, "购买成功后由后端真实发放到置顶库存"],
    [
      "审",
      priorityReview ? "优先审核" : "标准审核",
      `当前档位${priorityReview ? "享受" : "不包含"}优先审核权益`,
    ],
    ["服", dedicatedService ? "专属服务" : "标准服务", description || "权益以当前后台生效配置为准"],
  ];
}

function payButton() {
  const plan = chosenPlan();
  const label = plan
    ? `${plan.planId === activePlanId() ? "续费" : "开通"}${plan.name} · ¥${yuanText(plan.priceCents)}`
    : "开通会员";
  // Disabled both without a plan and with one whose sale has stopped.
  return html`<button type="button" class="btn primary wide" data-commerce-action="membership-pay" ${!plan?.enabled && html`disabled`}>${label}</button>`;
}
