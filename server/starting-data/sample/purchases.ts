/*
 * Lets publishers buy products and spend what they hold on promoting tasks, all inside one
 * transaction. Whatever an action uses up is provided just before it: buy first recharges the
 * wallet, and recommendForAWeek first grants the days.
 */
import type { BuyProduct } from "../../../contract/commerce";
import type { Id } from "../../../contract/common";
import type { BoostTask, RecommendTask } from "../../../contract/promotion";
import { buyProduct } from "../../commerce/orders";
import type { Tx } from "../../database/connection";
import type { ConfiguredProduct } from "../../holdings/configured-product";
import { giveStock } from "../../holdings/stock";
import { boost, recommend } from "../../promotion/boosts";
import { configuration } from "../../records/configuration";
import { lockAnyTask } from "../../tasks/own-task";
import type { Asking } from "./asked";
import { recharge } from "./people";

/** What the sample's publishers buy, and do with it. */
export function purchasesIn(tx: Tx, asking: Asking) {
  const idempotencyKey = "sample";

  async function buy(userId: Id<"user">, productId: string) {
    const product = await configuration<ConfiguredProduct>(tx, "product", productId);
    // The recharge equals the price, so a purchase at that price leaves the bounty wallet's
    // balance as it was. An unknown product recharges 0 and is left for buyProduct to deal with.
    await recharge(tx, userId, product?.priceCents ?? 0);
    const order = { productId, paymentMethod: "wallet" as const, idempotencyKey };
    await buyProduct(tx, await asking<typeof BuyProduct>(userId, "", order));
  }

  /** Nothing on sale gives them: only the console does. */
  function grantRecommendation(userId: Id<"user">, days: number) {
    return giveStock(tx, { userId, type: "recommend", reason: "correction" }, days);
  }

  async function pin(taskId: Id<"task">, durationHours: number) {
    // Publisher and version both come from the locked task, so the request matches the task as it
    // stands at this moment, whatever changed it before.
    const { publisherId, version } = await lockAnyTask(tx, taskId);
    const wish = { type: "top" as const, durationHours, expectedVersion: version, idempotencyKey };
    await boost(tx, await asking<typeof BoostTask>(publisherId, taskId, wish));
  }

  async function recommendForAWeek(taskId: Id<"task">) {
    const { publisherId } = await lockAnyTask(tx, taskId);
    // The grant must come before the request and cover the same number of days: 7 go in and 7 are
    // asked for.
    await grantRecommendation(publisherId, 7);
    await recommend(tx, await asking<typeof RecommendTask>(publisherId, taskId, { days: 7, idempotencyKey }));
  }

  return { buy, grantRecommendation, pin, recommendForAWeek };
}
