import { eq } from "drizzle-orm";
import type { BenefitSnapshot } from "../../../contract/commerce";
import type { Id } from "../../../contract/common";
import { addHours } from "../../../rules/deadlines";
import { createUser } from "../../account/users";
import { clock } from "../../clock";
import { configuration } from "../../configuration";
import type { Tx } from "../../database/connection";
import { memberships, productOrders, stock, stockMoves } from "../../database/schema";
import { newId } from "../../ids";
import type { ConfiguredProduct } from "../../money/configured-product";
import { move } from "../../money/move";
import { digest, encrypt } from "../../secrets";
import type { Settings } from "../../settings";
import { newOrderNo } from "../../tasks/sign-up";

export const publishers = {
  青禾工作室: { plan: "yearly", avatar: "avatar-leaf" },
  南窗科技: { plan: "halfyear", avatar: "avatar-wave" },
  一杯热茶: { plan: "quarterly", avatar: "avatar-cup" },
  风筝小站: { plan: "monthly", avatar: "avatar-kite" },
  周末拾荒者: { plan: "quarterly", avatar: null },
  阿梁同学: { plan: null, avatar: null },
  橘子汽水: { plan: null, avatar: null },
};
export type PublisherName = keyof typeof publishers;

export const members = [
  "清晨六点半",
  "山里来的风",
  "小鱼干",
  "一只橘猫",
  "赵大力",
  "南方的雪",
  "面包和盐",
  "阿宁",
  "跑步的蜗牛",
  "木子李",
  "夏天的蝉",
  "老周",
];

/** A user whose identity the platform has checked. */
export async function verifiedUser(
  tx: Tx,
  settings: Settings,
  values: Parameters<typeof createUser>[1] & { realName: string },
) {
  const { realName, ...columns } = values;
  return createUser(
    tx,
    {
      identityStatus: "verified",
      realNameEnc: encrypt(realName, settings),
      identityDigest: digest(`sample:${columns.phone}`, settings),
      verifiedAt: clock.now(),
      ...columns,
    },
    settings,
  );
}

/** Buys a membership from the bounty balance, with the top hours that come as a gift. */
export async function buyMembership(tx: Tx, userId: Id<"user">, planId: string) {
  const productId = `membership-${planId}`;
  const product = (await configuration<ConfiguredProduct>(tx, "product", productId)) as ConfiguredProduct;
  const benefits = (await configuration<BenefitSnapshot>(
    tx,
    "membership_benefit",
    planId,
  )) as BenefitSnapshot;
  const { type, name, version, quantity, durationDays, priceCents } = product;
  const now = clock.now();
  const expiresAt = addHours(now, 24 * (durationDays ?? 0));
  const orderId = newId<"order">();
  await recharge(tx, userId, priceCents);
  await tx.insert(productOrders).values({
    id: orderId,
    orderNo: newOrderNo(now),
    userId,
    productId,
    product: { type, name, version, quantity, durationDays },
    benefits,
    amountCents: priceCents,
    paymentMethod: "wallet",
    status: "paid",
    paidAt: now,
  });
  await move(tx, userId, {
    wallet: "bounty",
    kind: "product_purchase",
    amountCents: -priceCents,
    sourceKey: `order:${orderId}`,
    refId: orderId,
    detail: { reason: name, orderId },
  });
  await tx
    .update(memberships)
    .set({ planId, productId, startsAt: now, expiresAt, benefits, revision: 1 })
    .where(eq(memberships.userId, userId));
  await addStock(tx, userId, "top", benefits.giftedTopCount * 3600, "gift", expiresAt);
}

export async function addStock(
  tx: Tx,
  userId: Id<"user">,
  type: "top" | "recommend" | "refresh",
  quantity: number,
  reason: "gift" | "purchase" | "correction",
  expiresAt: Date | null = null,
) {
  await tx.insert(stock).values({ userId, type, quantity, expiresAt });
  await tx.insert(stockMoves).values({ userId, type, delta: quantity, reason });
}

export async function recharge(tx: Tx, userId: Id<"user">, amountCents: number) {
  await move(tx, userId, {
    wallet: "bounty",
    kind: "recharge_confirmed",
    amountCents,
    sourceKey: `sample-recharge:${newId()}`,
    detail: { providerReference: "样例充值" },
  });
}
