import { type Static, Type } from "typebox";
import {
  Before,
  Bps,
  Cents,
  Code,
  ExpectedVersion,
  IdempotencyKey,
  Iso,
  idOf,
  listOf,
  nullable,
  pageOf,
} from "./common";
import type { Endpoint } from "./endpoint";
import { Payment } from "./wallet";

export const ProductType = Type.Enum([
  "refresh_pack",
  "top_pack",
  "membership",
  "expedite_pack",
  "recommend_pack",
]);
export type ProductType = Static<typeof ProductType>;

/** What a server does not price is not free: it is not offered. */
const Price = Type.Integer({ staysEmpty: true });

export const Product = Type.Object({
  id: Type.String(),
  type: ProductType,
  /** refreshes, or top hours */
  quantity: Type.Integer(),
  priceCents: Price,
  version: Type.Integer(),
});
export type Product = Static<typeof Product>;

export const BenefitSnapshot = Type.Object({
  planId: Type.String(),
  memberPayoutRateBps: Bps,
  publisherServiceFeeBps: Bps,
  dailyFreeRefreshCount: Type.Integer(),
  /** top hours given with each purchase */
  giftedTopCount: Type.Integer(),
  priorityReview: Type.Boolean(),
  dedicatedService: Type.Boolean(),
  description: Type.String(),
  configVersion: Type.Integer(),
  effectiveAt: Iso,
});
export type BenefitSnapshot = Static<typeof BenefitSnapshot>;

export const MembershipPlan = Type.Object({
  planId: Type.String(),
  productId: nullable(Type.String()),
  productVersion: nullable(Type.Integer()),
  name: Type.String(),
  durationDays: Type.Integer(),
  priceCents: Price,
  enabled: Type.Boolean({ untold: true }),
  benefits: Type.Object({
    ...BenefitSnapshot.properties,
    memberPayoutRateBps: Type.Integer({ untold: 9000 }),
    publisherServiceFeeBps: Type.Integer({ untold: 1500 }),
  }),
  metadata: Type.Record(Type.String(), Type.Unknown()),
});
export type MembershipPlan = Static<typeof MembershipPlan>;

export const Tool = Type.Enum(["refresh", "top", "expedite", "recommend"]);
export type Tool = Static<typeof Tool>;

const PaymentMethod = Type.Enum(["wallet", "external"]);

/** What was bought, where a server tells it here and not by `ListCommerceRecords` */
const BoughtProduct = Type.Object({
  id: Type.String(),
  productType: ProductType,
  productName: Type.String(),
  amountCents: Cents,
  paymentMethod: PaymentMethod,
  status: Code,
  createdAt: Iso,
});

const CommerceState = Type.Object({
  membership: Type.Object({
    planId: Type.String({ untold: "free" }),
    productId: nullable(Type.String()),
    startsAt: nullable(Iso),
    expiresAt: nullable(Iso),
    /** frozen at the purchase, or the free plan's where that is better by now; empty without a membership */
    benefitSnapshot: Type.Partial(BenefitSnapshot),
    benefitConfigVersion: nullable(Type.Integer()),
  }),
  /** of a live membership, as they were frozen, also where the free plan's are better by now */
  ownBenefits: Type.Optional(Type.Partial(BenefitSnapshot)),
  /** top in whole hours, rounded down */
  inventory: Type.Array(Type.Object({ type: Tool, quantity: Type.Integer() })),
  topSeconds: Type.Integer({ staysEmpty: true }),
  dailyBenefits: Type.Object({
    /** "2026-08-25", China Standard Time */
    date: Type.String(),
    freeRefreshUsed: Type.Integer(),
    freeRefreshLimit: Type.Integer(),
    freeRefreshRemaining: Type.Integer(),
  }),
  orders: Type.Optional(Type.Array(BoughtProduct)),
});
export type CommerceState = Static<typeof CommerceState>;

/** A membership that was bought, or stock that a task took or gave back */
const CommerceRecord = Type.Object({
  id: Type.String(),
  title: Type.String(),
  createdAt: Iso,
  order: Type.Optional(
    Type.Object({ orderNo: Type.String(), amountCents: Cents, paymentMethod: PaymentMethod }),
  ),
  use: Type.Optional(
    Type.Object({
      taskId: idOf<"task">(),
      taskTitle: Type.String(),
      /** refreshes, or seconds of top time; below 0 when taken */
      delta: Type.Integer(),
    }),
  ),
});
export type CommerceRecord = Static<typeof CommerceRecord>;

export const ListProducts = {
  route: "GET /products",
  reply: listOf(Product),
} satisfies Endpoint;

export const ListMembershipPlans = {
  route: "GET /membership-plans",
  reply: listOf(MembershipPlan),
} satisfies Endpoint;

export const ReadCommerce = {
  route: "GET /commerce/mine",
  reply: CommerceState,
} satisfies Endpoint;

export const ListCommerceRecords = {
  route: "GET /commerce/records",
  querystring: Type.Object({
    type: Type.Enum(["membership", "refresh", "top"]),
    before: Before,
  }),
  reply: pageOf(CommerceRecord),
} satisfies Endpoint;

export const BuyProduct = {
  route: "POST /product-orders",
  body: Type.Object({
    productId: Type.String({ maxLength: 200 }),
    paymentMethod: PaymentMethod,
    // Of the price and of the benefits that the buyer saw
    expectedVersion: Type.Optional(ExpectedVersion),
    expectedBenefitVersion: Type.Optional(ExpectedVersion),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({
    order: Type.Object({
      id: idOf<"order">(),
      status: Type.Enum(["pending", "paid", "failed", "refunded"]),
    }),
    /** only while outside money is due */
    payment: Type.Optional(Payment),
  }),
} satisfies Endpoint;
