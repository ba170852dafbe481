import type {
  BenefitSnapshot,
  BuyProduct,
  CommerceRecord,
  CommerceState,
  ListCommerceRecords,
  MembershipPlan,
} from "../../contract/commerce";
import type { Reply } from "../../contract/endpoint";
import type { OwnTask } from "../../contract/tasks";
import { chinaDay } from "../../rules/china-time";
import { isAhead } from "../../rules/hall";
import { byRank, DOWNGRADE_FAULT, expiryAfterPurchase, planIdOf, productIdOf } from "../../rules/memberships";
import { HOUR_SECONDS } from "../../rules/promotion";
import type { ConfiguredProduct } from "../../server/holdings/configured-product";
import { memberships } from "../../server/starting-data/memberships";
import { products as packs } from "../../server/starting-data/products";
import { type Asked, newId, refusal } from "../backend/demonstration";
import { readWhatIsOwned } from "../commerce/purchases";
import type { Shelf } from "../commerce/record-view";
import { readStoredJson, store } from "../common/storage";
import { payFromBounty } from "./wallet";

/** Memberships and stock without a server, at the prices that a server begins with. Nothing lapses but the plan. */
export const commerceAnswers = {
  "GET /products": () => ({ items: products() }),
  "GET /membership-plans": () => ({ items: plans() }),
  "GET /commerce/mine": readCommerce,
  "GET /commerce/records": ({
    query,
  }: Asked<typeof ListCommerceRecords>): Reply<typeof ListCommerceRecords> => ({
    items: owned().records.filter(({ shelf }) => shelf === query.get("type")),
    nextBefore: null,
  }),
  // There is nobody to pay outside: that money is there at once.
  "POST /product-orders": ({ body }: Asked<typeof BuyProduct>) => ({
    order: buy(body.productId, body.paymentMethod),
  }),
};

interface Owned {
  planId: string;
  expiresAt: string | null;
  /** top: seconds */
  stock: Record<"refresh" | "top" | "recommend", number>;
  /** The day on which the free refresh was last used */
  refreshedFreeOn: string;
  records: (CommerceRecord & { shelf: Shelf })[];
}

const KEY = "korvel-commercial-system-v1";
let current: Owned | undefined;

function owned(): Owned {
  const stock = { refresh: 10, top: 10 * HOUR_SECONDS, recommend: 7 };
  const stored = current ?? (readStoredJson(KEY) as Owned | null);
  current = stored?.stock
    ? stored
    : { planId: "free", expiresAt: null, stock, refreshedFreeOn: "", records: [] };
  return current;
}

const save = () => store(KEY, JSON.stringify(owned()));

function products() {
  return [...memberships, ...packs]
    .filter(({ type }) => type === "product")
    .map(({ key = "", data }) => ({ id: key, ...(data as ConfiguredProduct) }));
}

function plans(): MembershipPlan[] {
  return memberships
    .filter(({ type }) => type === "membership_benefit")
    .map(({ key: planId = "", data }) => {
      const {
        id = null,
        name = "普通用户",
        priceCents = 0,
        durationDays,
      } = products().find(({ id }) => id === productIdOf(planId)) ?? {};
      const sale = { productId: id, productVersion: 1, enabled: true, metadata: {} };
      return {
        planId,
        name,
        priceCents,
        durationDays: durationDays ?? 0,
        benefits: data as BenefitSnapshot,
        ...sale,
      };
    });
}

export function livePlan(): MembershipPlan {
  const planId = isAhead(owned().expiresAt, Date.now()) ? owned().planId : "free";
  return plans().find((plan) => plan.planId === planId) as MembershipPlan;
}

function readCommerce(): CommerceState {
  const { planId, expiresAt, stock, refreshedFreeOn } = owned();
  const { productId, benefits } = livePlan();
  const date = chinaDay(new Date());
  const [freeRefreshLimit, freeRefreshUsed] = [
    benefits.dailyFreeRefreshCount,
    Number(refreshedFreeOn === date),
  ];
  return {
    membership: {
      planId,
      productId,
      startsAt: null,
      expiresAt,
      benefitSnapshot: benefits,
      benefitConfigVersion: 1,
    },
    inventory: [
      { type: "refresh", quantity: stock.refresh },
      { type: "top", quantity: Math.floor(stock.top / HOUR_SECONDS) },
      { type: "recommend", quantity: stock.recommend },
    ],
    topSeconds: stock.top,
    dailyBenefits: {
      date,
      freeRefreshLimit,
      freeRefreshUsed,
      freeRefreshRemaining: Math.max(0, freeRefreshLimit - freeRefreshUsed),
    },
  };
}

function onSale(productId: string) {
  const product = products().find(({ id }) => id === productId);
  if (!product) throw refusal(planIdOf(productId) === productId ? "推广包不存在或已下架" : "会员套餐不存在");
  if (product.type === "membership" && byRank(product, livePlan()) < 0) throw refusal(DOWNGRADE_FAULT);
  return product;
}

function buy(productId: string, paymentMethod: "wallet" | "external", id: string = newId()) {
  const { type, name, quantity, priceCents, durationDays } = onSale(productId);
  if (paymentMethod === "wallet")
    payFromBounty("product_purchase", priceCents, { detail: { reason: name, orderId: id } });
  const own = owned();
  if (type === "refresh_pack") own.stock.refresh += quantity;
  if (type === "top_pack") own.stock.top += quantity * HOUR_SECONDS;
  if (type === "membership") {
    own.planId = planIdOf(productId);
    own.expiresAt = expiryAfterPurchase(
      new Date(own.expiresAt ?? 0),
      durationDays ?? 0,
      new Date(),
    ).toISOString();
    own.stock.top += livePlan().benefits.giftedTopCount * HOUR_SECONDS;
    addRecord("membership", name, { order: { orderNo: id, amountCents: priceCents, paymentMethod } });
  }
  save();
  return { id, status: "paid" };
}

function addRecord(shelf: Shelf, title: string, about: Partial<CommerceRecord>) {
  owned().records.unshift({ id: newId(), shelf, title, createdAt: new Date().toISOString(), ...about });
}

/** A task takes stock, or gives it back. False when there is too little. */
export function moveStock(
  { id, title }: OwnTask,
  type: keyof Owned["stock"],
  delta: number,
  what: string,
): boolean {
  const isFree = what === "任务刷新" && readCommerce().dailyBenefits.freeRefreshRemaining > 0;
  if (isFree) owned().refreshedFreeOn = chinaDay(new Date());
  else if (owned().stock[type] + delta < 0) return false;
  else owned().stock[type] += delta;
  if (type !== "recommend") addRecord(type, what, { use: { taskId: id, taskTitle: title, delta } });
  save();
  return true;
}

/** Orders that wait for the word of a host which plays the payment provider */
const hostOrders = new Map<string, { id: string; planId: string; status: string }>();

function hostOrder(orderId: string) {
  const order = hostOrders.get(orderId);
  if (!order) throw new Error("会员订单不存在");
  return order;
}

function shown<Result>(result: Result): Result {
  void readWhatIsOwned();
  return result;
}

/** What a host page may buy and pay in the user's place. */
export const commerceOutcomes = {
  korvelBuyRefreshPackage: (id: string) => shown(buy(id, "wallet")),
  korvelBuyTopPackage: (id: string) => shown(buy(id, "wallet")),
  korvelPayMembershipWithBountyWallet: (planId: string) => shown(buy(productIdOf(planId), "wallet")),
  korvelCreateMembershipOrder(planId: string) {
    onSale(productIdOf(planId));
    const order = { id: newId(), planId, status: "pending" };
    hostOrders.set(order.id, order);
    const callbacks = {
      callback: "korvelConfirmMembershipPayment",
      failureCallback: "korvelFailMembershipPayment",
    };
    dispatchEvent(
      new CustomEvent("korvel:membership-payment-requested", {
        detail: { order: { ...order }, ...callbacks },
      }),
    );
    return { ...order };
  },
  korvelConfirmMembershipPayment({ orderId = "" }) {
    const order = hostOrder(orderId);
    if (order.status === "failed") throw new Error("会员订单状态不能支付");
    if (order.status === "pending") Object.assign(order, buy(productIdOf(order.planId), "external", orderId));
    return shown({ ...order });
  },
  korvelFailMembershipPayment({ orderId = "" }) {
    const order = hostOrder(orderId);
    if (order.status === "pending") order.status = "failed";
    return { ...order };
  },
  korvelSetMembershipState({
    planId = owned().planId,
    expiresAt = Date.parse(owned().expiresAt ?? "") || 0,
  }) {
    if (!plans().some((plan) => plan.planId === planId)) throw new Error("会员套餐不存在");
    Object.assign(owned(), {
      planId,
      expiresAt: planId === "free" ? null : new Date(expiresAt).toISOString(),
    });
    save();
    return shown({ planId, expiresAt });
  },
};
