/*
 * Turns an order that has been paid into what was bought, or into balance if it can no longer be
 * delivered. Money from outside enters through settleOrder, which locks the order and then the
 * membership, and either passes the order to deliver or credits its amount to the bounty wallet. A
 * delivery marks the order as paid, books what others earn by it, and then either begins a
 * membership or adds stock. The work runs in the caller's transaction, so status, goods, money and
 * notices stand or fall together.
 */
import { eq, inArray } from "drizzle-orm";
import type { BenefitSnapshot, ProductType, Tool } from "../../contract/commerce";
import type { Id } from "../../contract/common";
import { beijingTime } from "../../rules/china-time";
import { expiryAfterPurchase, planIdOf } from "../../rules/memberships";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { only, type Tx } from "../database/connection";
import { type ProductOrder, productOrders } from "../database/schema";
import { earnByPurchase } from "../growth/earnings";
import { changeMembership, isDowngrade, lockMembership } from "../holdings/memberships";
import { giveStock } from "../holdings/stock";
import { move } from "../ledger/move";
import { notifyUser } from "../records/notices";

/**
 * A type missing here adds no stock, though the buyer is still told of his purchase.
 */
const packContents: Partial<Record<ProductType, Tool>> = {
  refresh_pack: "refresh",
  top_pack: "top",
  expedite_pack: "expedite",
  recommend_pack: "recommend",
};

/** Hands over what a paid order holds, as it was when the order was made. Every way of paying ends here. */
export async function deliver(tx: Tx, order: ProductOrder) {
  const { id, userId, product, benefits } = order;
  // The status is not checked, so the caller has to make sure that the order is still open. The
  // order object keeps its old status and paidAt in the steps that follow.
  await tx.update(productOrders).set({ status: "paid", paidAt: clock.now() }).where(eq(productOrders.id, id));
  await earnByPurchase(tx, order);
  // The benefits saved with the order make it a membership, not the product's type.
  if (benefits) return beginMembership(tx, order, benefits);
  const type = packContents[product.type];
  if (type) await giveStock(tx, { userId, type, reason: "purchase" }, product.quantity);
  await notifyUser(tx, userId, {
    type: "product_order",
    severity: "success",
    title: "购买成功",
    body: `${product.name}已入账。`,
    entityType: "inventory",
    entityId: type,
  });
}

async function beginMembership(
  tx: Tx,
  { userId, productId, product }: ProductOrder,
  benefits: BenefitSnapshot,
) {
  // The lock keeps the old expiry from changing until the new one is written. Otherwise two
  // purchases at once could both add to the same date, and one would be lost.
  const membership = await lockMembership(tx, userId);
  const startsAt = clock.now();
  const expiresAt = expiryAfterPurchase(membership.expiresAt, product.durationDays ?? 0, startsAt);
  await changeMembership(tx, membership, {
    planId: planIdOf(productId),
    productId,
    startsAt,
    expiresAt,
    benefits,
  });
  // Gifted stock ends with the membership, while bought stock is given without an end.
  await giveStock(tx, { userId, type: "top", reason: "gift" }, benefits.giftedTopCount, expiresAt);
  await notifyUser(tx, userId, {
    type: "membership",
    severity: "success",
    title: `${product.name}已生效`,
    body: `有效期至${beijingTime(expiresAt)}。`,
    entityType: "membership",
    entityId: userId,
  });
}

/** Outside money has arrived for an order. What can no longer be delivered is the buyer's money all the same. */
export async function settleOrder(tx: Tx, id: Id<"order">): Promise<"paid" | "refunded"> {
  // Whoever comes second waits here and reads the status the first has left. Any status but
  // pending, paid included, leads to the credit below, so this must be called once for each
  // payment received.
  const order = await only(
    tx.select().from(productOrders).where(eq(productOrders.id, id)).for("no key update"),
  );
  const { userId, productId, product, amountCents } = order;
  const membership = await lockMembership(tx, userId);
  // The comparison uses product and price as ordered, not as they are now. Packs have no benefits
  // and are never too low.
  const isTooLow =
    order.benefits &&
    (await isDowngrade(tx, membership, { ...product, id: productId, priceCents: amountCents }));
  if (order.status === "pending" && !isTooLow) {
    await deliver(tx, order);
    return "paid";
  }
  await tx.update(productOrders).set({ status: "refunded" }).where(eq(productOrders.id, id));
  await move(tx, userId, {
    wallet: "bounty",
    kind: "recharge_confirmed",
    amountCents,
    sourceKey: `late-payment:${id}`,
    refId: id,
    detail: { reason: "订单已失效，款项存入悬赏钱包", orderId: order.orderNo },
  });
  await notifyUser(tx, userId, {
    type: "product_order",
    severity: "warning",
    title: "订单已失效",
    body: `${product.name}未开通，支付的 ¥${yuanText(amountCents)} 已存入悬赏钱包。`,
    entityType: "refund",
    entityId: id,
  });
  return "refunded";
}

/** Their payments have failed or were closed. */
export async function giveUpOrders(tx: Tx, ids: Id<"order">[]) {
  // The old status is not looked at, so only unpaid orders may be passed in. Should money arrive
  // later, settleOrder finds the order failed and credits the wallet.
  await tx.update(productOrders).set({ status: "failed" }).where(inArray(productOrders.id, ids));
}
