/*
 * Sells a product to a user inside the transaction that the route supplies. The offer is first
 * compared with what the buyer saw; then open membership purchases are given up, and a downgrade
 * or a second free claim is refused. Only after these checks is the order row written. Price and
 * payment method decide the rest: an external purchase stops at an open payment and is settled
 * later, while a free one, or one paid from the bounty wallet, is delivered at once.
 */
import { and, asc, eq, inArray, isNotNull } from "drizzle-orm";
import { type BenefitSnapshot, BuyProduct } from "../../contract/commerce";
import type { Id } from "../../contract/common";
import { DOWNGRADE_FAULT, planIdOf } from "../../rules/memberships";
import { clock } from "../base/clock";
import { conflict, Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { newOrderNo } from "../database/order-numbers";
import { payments, productOrders } from "../database/schema";
import type { ConfiguredProduct } from "../holdings/configured-product";
import { isDowngrade, lockMembership } from "../holdings/memberships";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { transact } from "../http/transact";
import { payFromBounty } from "../ledger/bounty";
import { configuration } from "../records/configuration";
import { deliver, giveUpOrders } from "./delivery";
import { openPayment } from "./payments";

export const orderRoutes: Routes = async (app) => {
  answer(app, BuyProduct, transact(buyProduct), thirtyAMinute);
};

type Buying = Asked<typeof BuyProduct>;

export async function buyProduct(tx: Tx, { user, body, origin, settings }: Buying) {
  const { productId, paymentMethod } = body;
  const { product, benefits } = await offerAsSeen(tx, body);
  // Settlement locks its payment row before it touches the order. Taking the membership first here
  // would reverse that direction, so the open payments come first.
  if (benefits) await giveUpOpenMemberships(tx, user.id);
  const membership = await lockMembership(tx, user.id);
  if (benefits && (await isDowngrade(tx, membership, { id: productId, ...product }))) {
    throw new Refusal("MEMBERSHIP_DOWNGRADE", DOWNGRADE_FAULT);
  }
  const { type, name, version, quantity, durationDays, priceCents: amountCents } = product;
  // Asked before the insert below, since the new zero-cent order would itself be counted.
  if (amountCents === 0 && (await hasTakenFree(tx, user.id, productId))) {
    throw conflict("该免费商品每个账号限领一次，你已领取过");
  }
  // The order keeps its own copy of the product's terms and benefits, so a later change of the
  // configuration leaves what was bought as it was.
  const made = tx.insert(productOrders).values({
    orderNo: newOrderNo(clock.now()),
    userId: user.id,
    productId,
    product: { type, name, version, quantity, durationDays },
    benefits,
    amountCents,
    paymentMethod,
  });
  const order = await only(made.returning());
  // A price of 0 skips both payment branches whatever the method: a free product ordered with
  // "external" goes straight to delivery.
  if (amountCents > 0 && paymentMethod === "external") {
    const due = { userId: user.id, type: "product_purchase" as const, amountCents, orderId: order.id };
    return {
      order: { id: order.id, status: order.status },
      payment: await openPayment(tx, due, origin, settings),
    };
  }
  if (amountCents > 0) {
    await payFromBounty(tx, user, amountCents, {
      kind: "product_purchase",
      sourceKey: `order:${order.id}`,
      refId: order.id,
      detail: { reason: name, orderId: order.orderNo },
    });
  }
  await deliver(tx, order);
  return { order: { id: order.id, status: "paid" as const } };
}

async function hasTakenFree(tx: Tx, userId: Id<"user">, product: string): Promise<boolean> {
  const { userId: buyer, productId, amountCents } = productOrders;
  // Orders count whatever their status, but only at 0 cents: having bought the same product for
  // 100 cents does not use up the free claim.
  return (
    (await tx.$count(productOrders, and(eq(buyer, userId), eq(productId, product), eq(amountCents, 0)))) > 0
  );
}

/** The product on sale, with its benefits if it is a membership, unless the buyer was shown others. */
async function offerAsSeen(tx: Tx, { productId, expectedVersion, expectedBenefitVersion }: Buying["body"]) {
  const product = await configuration<ConfiguredProduct>(tx, "product", productId);
  // Without a configured product, the id alone tells whether a plan was meant: planIdOf changes
  // it. This affects only the wording of the refusal, as a missing product is refused either way.
  const isPlan = product ? product.type === "membership" : planIdOf(productId) !== productId;
  const benefits = isPlan
    ? await configuration<BenefitSnapshot>(tx, "membership_benefit", planIdOf(productId))
    : null;
  if (!product?.enabled || (isPlan && !benefits)) {
    throw new Refusal("PRODUCT_UNAVAILABLE", isPlan ? "会员套餐不存在" : "推广包不存在或已下架", {
      status: 404,
    });
  }
  // A client that names no version is compared with the current one and passes; one that expects 3
  // while 4 is on sale is refused.
  if ((expectedVersion ?? product.version) !== product.version) {
    throw new Refusal("VERSION_CONFLICT", "商品价格已更新，请刷新后重试");
  }
  if (benefits && (expectedBenefitVersion ?? benefits.configVersion) !== benefits.configVersion) {
    throw new Refusal("VERSION_CONFLICT", "会员权益已更新，请刷新后重试");
  }
  return { product, benefits };
}

/**
 * A page left open at the provider must not switch the plan later. Its payment stays open until it expires: perhaps it
 * was paid, and then the money is the buyer's.
 */
async function giveUpOpenMemberships(tx: Tx, userId: Id<"user">) {
  // The join drops wallet top-ups, which have no order. Only the payment rows are locked, in order
  // of id, so that two such purchases at once queue up instead of deadlocking.
  const open = await tx
    .select({ orderId: productOrders.id })
    .from(payments)
    .innerJoin(productOrders, eq(productOrders.id, payments.orderId))
    .where(
      and(
        eq(payments.userId, userId),
        inArray(payments.status, ["created", "pending"]),
        isNotNull(productOrders.benefits),
      ),
    )
    .orderBy(asc(payments.id))
    .for("no key update", { of: payments });
  await giveUpOrders(
    tx,
    open.map(({ orderId }) => orderId),
  );
}
