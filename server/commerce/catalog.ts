/*
 * Answers what is on sale: the products, and the membership plans with the benefits they bring.
 * Both lists start from the configuration in force. The list of plans joins each membership
 * product to its benefits by plan id and puts the free plan, which has no product behind it, in
 * front.
 */
import { eq } from "drizzle-orm";
import {
  type BenefitSnapshot,
  ListMembershipPlans,
  ListProducts,
  type MembershipPlan,
} from "../../contract/commerce";
import { byRank, planIdOf } from "../../rules/memberships";
import type { Database } from "../database/connection";
import { memberships } from "../database/schema";
import type { ConfiguredProduct } from "../holdings/configured-product";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { configurations } from "../records/configuration";

export const catalogRoutes: Routes = async (app) => {
  answer(app, ListProducts, read(listProducts));
  answer(app, ListMembershipPlans, read(listPlans));
};

async function listProducts(db: Database, _asked: Asked<typeof ListProducts>) {
  const products = await productsInForce(db);
  return {
    items: products
      .filter(({ enabled }) => enabled)
      .map(({ id, type, quantity, priceCents, version }) => ({ id, type, quantity, priceCents, version })),
  };
}

/** Every product in its version in force, by sort order. */
async function productsInForce(db: Database) {
  const products = await configurations<ConfiguredProduct>(db, "product");
  // The configuration's key becomes the product's id.
  return [...products].map(([id, product]) => ({ id, ...product })).sort((a, b) => a.sortOrder - b.sortOrder);
}

async function listPlans(db: Database, { user }: Asked<typeof ListMembershipPlans>) {
  // A user without a membership row leaves own undefined, and then no withdrawn plan is shown to
  // him on that ground.
  const [products, benefits, [own]] = await Promise.all([
    productsInForce(db),
    configurations<BenefitSnapshot>(db, "membership_benefit"),
    db.select({ planId: memberships.planId }).from(memberships).where(eq(memberships.userId, user.id)),
  ]);
  // If no benefits are configured for the free plan, this gives an empty list and the plan is left
  // out.
  const free: MembershipPlan[] = [benefits.get("free")].flatMap((inForce) =>
    inForce ? [{ ...freePlan, benefits: inForce }] : [],
  );
  const sold = products.flatMap((product): MembershipPlan[] => {
    const planId = planIdOf(product.id);
    const inForce = benefits.get(planId);
    // A plan without benefits in force is dropped and not shown with gaps.
    if (product.type !== "membership" || !inForce) return [];
    // Who holds a plan that is sold no more still has to see what it is.
    if (!product.enabled && user.role !== "admin" && own?.planId !== planId) return [];
    return [
      {
        planId,
        productId: product.id,
        productVersion: product.version,
        name: product.name,
        durationDays: product.durationDays ?? 0,
        priceCents: product.priceCents,
        enabled: product.enabled,
        benefits: inForce,
        metadata: product.metadata,
      },
    ];
  });
  // Rank decides here and no longer the sort order, which only settles ties because sorting is
  // stable. The free plan stays first as it is added after the sorting.
  return { items: [...free, ...sold.sort(byRank)] };
}

/**
 * No product stands behind this plan, hence the nulls: there is nothing to order and no version to
 * agree on.
 */
const freePlan = {
  planId: "free",
  productId: null,
  productVersion: null,
  name: "普通用户",
  durationDays: 0,
  priceCents: 0,
  enabled: true,
  metadata: {},
};
