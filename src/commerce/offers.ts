import type { MembershipPlan, Product } from "../../contract/commerce";
import { yuanText } from "../../rules/money";
import { TOP_TIME_LASTS_DAYS } from "../../rules/promotion";
import { membershipPlans } from "../client/account";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { html } from "../common/markup";
import { demonstrationNotices, discountedCents } from "../demonstration/plan-terms";
import { activePlanId, type PackKind } from "./holdings";

export const products = remote(async () => (await api("GET /products")).items, []);

const hasPrice = ({ priceCents }: Partial<Product>) => priceCents !== undefined;

export const packsOf = (kind: PackKind) =>
  products.value.filter(
    (product) => product.type === `${kind}_pack` && product.quantity > 0 && hasPrice(product),
  );

/** Only the demonstration's members get a discount. */
export const packPriceCents = ({ priceCents }: Product) =>
  __DEMONSTRATION__ ? discountedCents(priceCents, activePlanId()) : priceCents;

export const paidPlans = () =>
  membershipPlans.value.filter((plan) => plan.productId !== null && hasPrice(plan));

/** By id. A choice outlasts the page and every synchronisation, as long as it is on sale. */
export const chosen = { plan: "", refresh: "", top: "", channel: "alipay" };

export function forgetChoices() {
  Object.assign(chosen, { plan: "", refresh: "", top: "", channel: "alipay" });
}

/** A member begins with his own plan: the ones below it he cannot buy. */
export function chosenPlan(): MembershipPlan | undefined {
  const plan = (id: string) => paidPlans().find(({ planId }) => planId === id);
  return plan(chosen.plan) ?? plan(activePlanId()) ?? paidPlans()[0];
}

export function chosenPack(kind: PackKind): Product | undefined {
  return packsOf(kind).find(({ id }) => id === chosen[kind]) ?? packsOf(kind)[0];
}

export const price = (cents: number) => html`<b class="money plain">¥<em>${yuanText(cents)}</em></b>`;

/** The attributes of one of several buttons to choose from */
export const choiceAttributes = (isChosen: boolean) =>
  html`class="commerce-choice ${isChosen && "on active"}" aria-pressed="${String(isChosen)}"`;

export const recordButton = (label: string) => () =>
  html`<button type="button" id="commerceRecordButton">${label}</button>`;

export const offerNotices = __DEMONSTRATION__
  ? demonstrationNotices
  : {
      membership: "会员价格与权益均读取后台当前生效版本；购买后按订单快照发放，续费从当前有效期之后顺延。",
      refresh: "刷新包按次计入真实账户库存，只有本人处于展示中的任务可以消耗。",
      top: `置顶包按小时计入真实账户库存，任务按实际选择时长扣减并到期结束。购买的时长自到账起${TOP_TIME_LASTS_DAYS}天内有效，会员赠送的时长随当期会员到期失效，先到期的先使用。`,
    };
