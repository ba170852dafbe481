/*
 * Answers what can be bought and what a user already has. Products and plan benefits are read from
 * configuration, and a plan is offered only where a membership product and benefits of the same
 * plan id meet. The user's own overview joins the stored membership, the remaining stock, today's
 * free refreshes and the paid orders. All three routes only read.
 */
import { and, asc, eq, gt, gte, isNull, or, sql } from "drizzle-orm";
import {
  type BenefitSnapshot,
  ListMembershipPlans,
  ListProducts,
  type MembershipPlan,
  type ProductOrder,
  ReadCommerce,
  Tool,
} from "../../contract/commerce";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import { configurations } from "../configuration";
import type { Database } from "../database/connection";
import { memberships, productOrders, stock, stockMoves } from "../database/schema";
import { read } from "../transact";
import { benefitsInForce } from "./benefits-in-force";
import type { ConfiguredProduct } from "./configured-product";

export const commerceRoutes: Routes = async (app) => {
  answer(app, ListProducts, read(listProducts));
  answer(app, ListMembershipPlans, read(listPlans));
  answer(app, ReadCommerce, read(readCommerce));
};

/**
 * Fields are picked one by one, so a field added to the configuration does not reach the reply by
 * itself.
 */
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
  return [...products].map(([id, product]) => ({ id, ...product })).sort((a, b) => a.sortOrder - b.sortOrder);
}

async function listPlans(db: Database, { user }: Asked<typeof ListMembershipPlans>) {
  // The user's own plan is needed as well, since it decides whether a disabled product is still
  // listed.
  const [products, benefits, [own]] = await Promise.all([
    productsInForce(db),
    configurations<BenefitSnapshot>(db, "membership_benefit"),
    db.select({ planId: memberships.planId }).from(memberships).where(eq(memberships.userId, user.id)),
  ]);
  // Without configured benefits the free plan is left out of the list, although benefitsInForce
  // would still fall back to its constant.
  const free: MembershipPlan[] = [benefits.get("free")].flatMap((inForce) =>
    inForce ? [{ ...freePlan, benefits: inForce }] : [],
  );
  const sold = products.flatMap((product): MembershipPlan[] => {
    // Product "membership-gold" sells plan "gold", and its benefits are looked up under "gold".
    // Renaming a product therefore cuts it off from its benefits.
    const planId = product.id.replace(/^membership-/, "");
    const inForce = benefits.get(planId);
    // An empty array makes flatMap drop the product: other goods are no plans, and a plan without
    // benefits could not be described.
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
  return { items: [...free, ...sold] };
}

/**
 * The null product fields mark a plan that no product sells. Its benefits are added from
 * configuration in listPlans.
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

async function readCommerce(db: Database, { user }: Asked<typeof ReadCommerce>) {
  const now = clock.now();
  const ofUser = eq(stockMoves.userId, user.id);
  // Stock is added up per type over all batches that have not expired; a batch without an expiry
  // stays. The free refreshes used are counted from the stock moves since the start of the China
  // day.
  const [[membership], inForce, batches, freeRefreshUsed, orders] = await Promise.all([
    db.select().from(memberships).where(eq(memberships.userId, user.id)),
    benefitsInForce(db, user.id),
    db
      .select({ type: stock.type, quantity: sql<number>`sum(${stock.quantity})::bigint` })
      .from(stock)
      .where(and(eq(stock.userId, user.id), or(isNull(stock.expiresAt), gt(stock.expiresAt, now))))
      .groupBy(stock.type),
    db.$count(
      stockMoves,
      and(ofUser, eq(stockMoves.reason, "free"), gte(stockMoves.createdAt, startOfChinaDay(now))),
    ),
    db
      .select()
      .from(productOrders)
      .where(and(eq(productOrders.userId, user.id), eq(productOrders.status, "paid")))
      .orderBy(asc(productOrders.id)),
  ]);
  // The limit follows the benefits in force and can drop during the day: with 5 used and a limit
  // now of 3, the remainder below is 0 and not -2.
  const freeRefreshLimit = inForce.dailyFreeRefreshCount;
  // The membership is shown as it is stored, even after it has expired, whereas the daily limits
  // then already follow the free plan. A user without a row is shown as "free".
  return {
    membership: {
      planId: membership?.planId ?? "free",
      productId: membership?.productId ?? null,
      startsAt: membership?.startsAt?.toISOString() ?? null,
      expiresAt: membership?.expiresAt?.toISOString() ?? null,
      benefitSnapshot: membership?.benefits ?? {},
      benefitConfigVersion: membership?.benefits?.configVersion ?? null,
    },
    inventory: Tool.enum.map((type) => {
      // A type without any live batch gives no row, so it is listed with 0.
      const quantity = batches.find((batch) => batch.type === type)?.quantity ?? 0;
      // Stock of type "top" is divided by 3600 and rounded down: 9000 becomes 2, and 3599 becomes
      // 0.
      return { type, quantity: type === "top" ? Math.floor(quantity / 3600) : quantity };
    }),
    dailyBenefits: {
      date: chinaDay(now),
      freeRefreshUsed,
      freeRefreshLimit,
      freeRefreshRemaining: Math.max(0, freeRefreshLimit - freeRefreshUsed),
    },
    orders: orders.map(orderReply),
  };
}

function orderReply(order: typeof productOrders.$inferSelect): ProductOrder {
  // Name, version and duration come from the copy kept in the order, so a later change to the
  // product does not alter what the buyer sees here.
  const { type, name, version, quantity, durationDays } = order.product;
  return {
    id: order.id,
    productType: type,
    productId: order.productId,
    productName: name,
    amountCents: order.amountCents,
    paymentMethod: order.paymentMethod,
    status: order.status,
    createdAt: order.createdAt.toISOString(),
    productSnapshot: { version, quantity, durationDays },
    benefitSnapshot: order.benefits ?? {},
    benefitVersion: order.benefits?.configVersion ?? null,
  };
}
