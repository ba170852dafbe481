import { type Static, Type } from "typebox";
import { Bps, Cents, Iso, idOf, listOf, nullable } from "./common";
import type { Endpoint } from "./endpoint";

export const ProductType = Type.Enum([
  "refresh_pack",
  "top_pack",
  "membership",
  "expedite_pack",
  "recommend_pack",
]);
export type ProductType = Static<typeof ProductType>;

export const Product = Type.Object({
  id: Type.String(),
  type: ProductType,
  /** refreshes, or top hours */
  quantity: Type.Integer(),
  priceCents: Cents,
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
  priceCents: Cents,
  enabled: Type.Boolean(),
  benefits: BenefitSnapshot,
  metadata: Type.Record(Type.String(), Type.Unknown()),
});
export type MembershipPlan = Static<typeof MembershipPlan>;

export const ProductOrder = Type.Object({
  id: idOf<"order">(),
  productType: ProductType,
  productId: Type.String(),
  productName: Type.String(),
  amountCents: Cents,
  paymentMethod: Type.Enum(["wallet", "external"]),
  status: Type.Enum(["pending", "paid", "failed", "refunded"]),
  createdAt: Iso,
  productSnapshot: Type.Object({
    version: Type.Integer(),
    quantity: Type.Integer(),
    durationDays: nullable(Type.Integer()),
  }),
  /** empty but for memberships */
  benefitSnapshot: Type.Partial(BenefitSnapshot),
  benefitVersion: nullable(Type.Integer()),
});
export type ProductOrder = Static<typeof ProductOrder>;

export const Tool = Type.Enum(["refresh", "top", "expedite", "recommend"]);

const CommerceState = Type.Object({
  membership: Type.Object({
    planId: Type.String(),
    productId: nullable(Type.String()),
    startsAt: nullable(Iso),
    expiresAt: nullable(Iso),
    /** frozen at the purchase; empty without a membership */
    benefitSnapshot: Type.Partial(BenefitSnapshot),
    benefitConfigVersion: nullable(Type.Integer()),
  }),
  inventory: Type.Array(Type.Object({ type: Tool, quantity: Type.Integer() })),
  dailyBenefits: Type.Object({
    /** "2026-08-25", China Standard Time */
    date: Type.String(),
    freeRefreshUsed: Type.Integer(),
    freeRefreshLimit: Type.Integer(),
    freeRefreshRemaining: Type.Integer(),
  }),
  orders: Type.Array(ProductOrder),
});

export const ListProducts = {
  route: "GET /products",
  response: { 200: listOf(Product) },
} satisfies Endpoint;

export const ListMembershipPlans = {
  route: "GET /membership-plans",
  response: { 200: listOf(MembershipPlan) },
} satisfies Endpoint;

export const ReadCommerce = {
  route: "GET /commerce/mine",
  response: { 200: CommerceState },
} satisfies Endpoint;
