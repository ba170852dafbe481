/*
 * Sells memberships and promotion packs, both for the app's own order request and for a host page
 * that plays the payment provider. A pack is paid from the bounty wallet and credited in one go by
 * `buyPack`. A membership starts as a pending order from `createOrder` and takes effect in
 * `confirmPayment`, at once or when the host reports the payment. Orders, stock and plan live in
 * the record behind `owned()`, which is saved before the host is told.
 */
import type { BuyProduct, MembershipPlan } from "../../contract/commerce";
import { DOWNGRADE_FAULT, expiryAfterPurchase, isLower, planIdOf } from "../../rules/memberships";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { commercePage, openCommercePage } from "../commerce/commerce-screen";
import { planOf, refreshInventoryOf } from "../commerce/for-hosts";
import { type PackKind, packWords } from "../commerce/holdings";
import { readWhatIsOwned } from "../commerce/purchases";
import { tellHost } from "../host/host-hooks";
import { showToast } from "../shell/toast";
import { livePlan, plans, products, readCommerce } from "./commerce";
import { addRecord, type MembershipOrder, owned, saveOwned } from "./owned";
import { discountedCents } from "./plan-terms";
import { boughtTopTime, topTime } from "./top-time";
import { checkBounty, payFromBounty, worded } from "./wallet";

/** Buying memberships and packs without a server. */
export const purchaseAnswers = {
  "POST /product-orders"({ body: { productId, paymentMethod } }: SimulatedRequest<typeof BuyProduct>) {
    const planId = planIdOf(productId);
    // An id that `planIdOf` hands back unchanged is treated as a pack, and its first letter picks
    // the kind.
    if (planId === productId)
      return { order: buyPack(productId.startsWith("r") ? "refresh" : "top", productId) };
    // There is nobody to pay outside: that money is there at once.
    return {
      order: paymentMethod === "wallet" ? payFromWallet(planId) : confirmPayment(createOrder(planId)),
    };
  },
};

/** What a host page may buy in the user's place, and settle in the place of the payment provider. */
export const purchaseOutcomes = {
  korvelBuyRefreshPackage: (id: string) => shown(buyPack("refresh", id)),
  korvelBuyTopPackage: (id: string) => shown(buyPack("top", id)),
  korvelPayMembershipWithBountyWallet: (planId: string) => shown(payFromWallet(planId)),
  // The order stays pending until one of the two functions below settles it. The host gets a copy,
  // so its changes do not reach the stored order.
  korvelCreateMembershipOrder: (planId: string, channel?: string) => ({ ...createOrder(planId, channel) }),
  korvelConfirmMembershipPayment({ orderId = "", paidAt = 0, tradeNo = "" }) {
    const order = orderOf(orderId);
    if (order.status === "paid") return { ...order };
    // A payment time that is missing, zero or not a number falls back to the present in
    // `confirmPayment`. An order that has failed is refused there, before the page is touched.
    confirmPayment(order, tradeNo, Number(paidAt));
    if (commercePage.shown()) {
      openCommercePage("membership");
      showToast(`${order.planName}已生效`);
    }
    return shown(order);
  },
  korvelFailMembershipPayment({ orderId = "", reason = "支付失败" }) {
    const order = orderOf(orderId);
    const failed = { status: "failed", statusLabel: "支付失败", failedAt: Date.now(), failureReason: reason };
    // A failure reported after the payment changes nothing; the reply then shows the order still
    // paid.
    if (order.status !== "paid") Object.assign(order, failed);
    saveOwned();
    return { ...order };
  },
  // What the host leaves out keeps its present value; a missing expiry is read as 0. The free plan
  // is stored with no expiry, whatever was passed.
  korvelSetMembershipState({
    planId = owned().planId,
    expiresAt = Date.parse(owned().expiresAt ?? "") || 0,
  }) {
    if (!plans().some((plan) => plan.planId === planId)) throw new Error("会员套餐不存在");
    Object.assign(owned(), {
      planId,
      expiresAt: planId === "free" ? null : new Date(expiresAt).toISOString(),
    });
    saveOwned();
    return shown({ planId, expiresAt });
  },
};

/** The screens follow, and the host gets a copy. */
function shown<Result extends object>(result: Result): Result {
  // Not awaited: the host has its answer before the screens have read the new state.
  void readWhatIsOwned();
  return { ...result };
}

const paid = (paidAt: number) => ({ status: "paid", statusLabel: "已支付", paidAt });

function buyPack(kind: PackKind, packageId: string) {
  // Id and kind must both match, so the id of a refresh pack is refused when asked for as top
  // time.
  const pack = products().find(({ id, type }) => id === packageId && type === `${kind}_pack`);
  if (!pack) throw refusal("推广包不存在或已下架");
  const { quantity, priceCents } = pack;
  const memberPlanId = livePlan().planId;
  const cents = discountedCents(priceCents, memberPlanId);
  const words = packWords[kind];
  // Checked ahead of the payment to give this purchase its own message; a short wallet stops here
  // with stock and orders unchanged.
  checkBounty(cents, "悬赏钱包余额不足，请先充值");
  payFromBounty("product_purchase", cents, worded(`购买${words.pack}`, [quantity + words.unit], "已支付"));
  if (kind === "refresh") owned().stock.refresh += quantity;
  else owned().topBatches.push(boughtTopTime(quantity));

  // Orders hold yuan while the wallet works in cents: a price of 1990 cents becomes 19.9.
  // `originalAmount` is the price before the member's discount, `amount` what was paid.
  const [price, now] = [priceCents / 100, Date.now()];
  const order = {
    id: newId(),
    kind: `${kind}-package` as const,
    packageId,
    amount: cents / 100,
    originalAmount: price,
    memberPlanId,
    createdAt: now,
    ...paid(now),
  };
  owned().orders.push(order);
  saveOwned();
  // Read after the stock has grown, so that the host is told the inventory including this pack.
  const state = readCommerce();
  tellHost("korvel:promotion-package-purchased", {
    order: { ...order },
    item: { id: packageId, [kind === "top" ? "hours" : "count"]: quantity, price },
    inventory: { refresh: refreshInventoryOf(state), topSeconds: state.topSeconds },
  });
  return order;
}

function paidPlan(planId: string): MembershipPlan {
  const plan = plans().find((plan) => plan.planId === planId && plan.productId);
  if (!plan) throw refusal("会员套餐不存在");
  return plan;
}

/**
 * Refuses a plan lower than the current one. This is asked when an order is created;
 * `confirmPayment` looks the plan up by `paidPlan` and does not compare again.
 */
function planOnSale(planId: string): MembershipPlan {
  const plan = paidPlan(planId);
  if (isLower(plan, livePlan())) throw refusal(DOWNGRADE_FAULT);
  return plan;
}

function orderOf(orderId: string): MembershipOrder {
  const order = owned().orders.find(({ id }) => id === orderId);
  // Covers an unknown id as well as the order of a pack, and narrows the type for the return.
  if (order?.kind !== "membership") throw refusal("会员订单不存在");
  return order;
}

function createOrder(planId: string, channel = ""): MembershipOrder {
  const { name, priceCents } = planOnSale(planId);
  const order: MembershipOrder = {
    id: newId(),
    kind: "membership",
    planId,
    planName: name,
    amount: priceCents / 100,
    channel: channel || "alipay",
    status: "pending",
    createdAt: Date.now(),
  };
  owned().orders.push(order);
  // Entered and saved before the host hears of it, because the host may answer during the event
  // and the order is then looked up by its id.
  saveOwned();
  tellHost("korvel:membership-payment-requested", {
    order: { ...order },
    callback: "korvelConfirmMembershipPayment",
    failureCallback: "korvelFailMembershipPayment",
  });
  return order;
}

const NOT_PAYABLE = "会员订单状态不能支付";

function payFromWallet(planId: string): MembershipOrder {
  const { name, priceCents } = planOnSale(planId);
  // Comes before `createOrder`, so a short wallet leaves no pending order behind.
  checkBounty(priceCents);
  const order = createOrder(planId, "bounty_wallet");
  // `createOrder` tells the host, which may have set the order to failed at once.
  if (order.status === "failed") throw refusal(NOT_PAYABLE);
  payFromBounty(
    "product_purchase",
    priceCents,
    worded(`开通${name}`, ["悬赏钱包支付", `订单号：${order.id}`], "已支付"),
  );
  return confirmPayment(order, `BW_${order.id}`);
}

/** Grants the membership, once however often the payment is reported. */
function confirmPayment(order: MembershipOrder, tradeNo = "", paidAt = 0): MembershipOrder {
  if (order.status === "paid") return order;
  if (order.status === "failed") throw refusal(NOT_PAYABLE);
  const plan = paidPlan(order.planId);
  const { planId, name, durationDays, priceCents, benefits } = plan;
  const own = owned();
  const startedAt = paidAt || Date.now();
  // Has to read the old expiry before it is overwritten below. No expiry becomes the start of
  // 1970, a date long past.
  const expiresAt = expiryAfterPurchase(new Date(own.expiresAt ?? 0), durationDays, new Date(startedAt));
  Object.assign(order, paid(startedAt), { tradeNo });
  Object.assign(own, { planId, expiresAt: expiresAt.toISOString() });
  // Each confirmed purchase adds its own batch of gifted top time, tied to the new expiry.
  own.topBatches.push(topTime(benefits.giftedTopCount, expiresAt));
  const paymentMethod = order.channel === "bounty_wallet" ? "wallet" : "external";
  addRecord("membership", name, { order: { orderNo: order.id, amountCents: priceCents, paymentMethod } });
  saveOwned();
  // The host gets the expiry in milliseconds, whereas the record keeps it as ISO text.
  tellHost("korvel:membership-activated", {
    order: { ...order },
    membership: { planId, startedAt, expiresAt: expiresAt.getTime(), lastOrderId: order.id },
    benefits: planOf(plan, benefits),
  });
  return order;
}
