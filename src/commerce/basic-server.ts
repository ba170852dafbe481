/*
 * Fills in what a basic server leaves out of its commerce replies, so that the other modules find
 * the same fields whatever server answers. Each function gets the reply and what was really sent.
 * For plans and the user's own state it completes a sent answer, while for purchase records it
 * steps in only when nothing was sent.
 */
import type { CommerceState } from "../../contract/commerce";
import { productIdOf, tierName } from "../../rules/memberships";
import { HOUR_SECONDS } from "../../rules/promotion";
import { benefitsInForce } from "../client/account";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { stockOf } from "./holdings";

type Daily = CommerceState["dailyBenefits"];

/** A day without figures has what the plan gives, less what was used. The plans may be read later. */
function dailyOf({ dailyBenefits }: CommerceState, told?: Partial<Daily>): Daily {
  // One figure that is a number is enough to keep the reply's own, even 0; null counts as untold.
  if ((told?.freeRefreshLimit ?? told?.freeRefreshRemaining ?? null) !== null) return dailyBenefits;
  return {
    ...dailyBenefits,
    // Worked out at each reading, so plans that arrive later still count. Spreading the object
    // fixes the figures of that moment.
    get freeRefreshLimit() {
      return benefitsInForce().dailyFreeRefreshCount ?? 0;
    },
    // With a limit of 3 and 1 used, 2 remain. While the limit is still unknown it is 0, and the
    // floor keeps the rest from becoming -1.
    get freeRefreshRemaining() {
      return Math.max(0, this.freeRefreshLimit - this.freeRefreshUsed);
    },
  };
}

/** A basic server counts top time in hours, and lists what was bought beside what is there. */
supplement({
  "GET /membership-plans": ({ items }, sent) =>
    sent && {
      items: items.map((plan) => ({
        ...plan,
        productId: plan.planId === "free" ? null : plan.productId || productIdOf(plan.planId),
        name: plan.name || tierName(plan.planId),
      })),
    },
  "GET /commerce/mine": (reply, sent) =>
    sent && {
      ...reply,
      topSeconds: reply.topSeconds ?? stockOf("top", reply) * HOUR_SECONDS,
      dailyBenefits: dailyOf(reply, sent.dailyBenefits),
    },
  async "GET /commerce/records"(reply, sent, { query: { type } }) {
    if (sent) return;
    const { orders } = await api("GET /commerce/mine");
    // An empty list would wrongly say that nothing was ever bought.
    if (!orders) throw new Error("暂时无法查看购买记录");
    // "refresh" becomes "refresh_pack", while "membership" is the same in both.
    const productType = type === "membership" ? type : `${type}_pack`;
    const bought = orders.filter((order) => order.productType === productType && order.status === "paid");
    const items = bought.map((order) => ({
      id: order.id,
      title: order.productName,
      createdAt: order.createdAt,
      order: { ...order, orderNo: order.id },
    }));
    // Newest first.
    return { ...reply, items: items.sort((one, other) => (one.createdAt < other.createdAt ? 1 : -1)) };
  },
});
