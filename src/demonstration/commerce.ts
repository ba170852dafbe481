/*
 * Works out what the sample user can buy, holds and has used, from the starting data and one kept
 * record of possessions. Products and plans are derived anew on each call, and the live plan joins
 * them with the kept membership to give the benefits that count now. Changes of stock go through
 * one function, which tries the free refresh first, then the counter or the pin time, and records
 * and saves only after success. Pin time is kept in batches, and each task remembers which batches
 * its pin took so that they can be given back.
 */
import type {
  BenefitSnapshot,
  CommerceState,
  ListCommerceRecords,
  MembershipPlan,
} from "../../contract/commerce";
import type { Reply } from "../../contract/endpoint";
import type { OwnTask } from "../../contract/tasks";
import { chinaDay } from "../../rules/china-time";
import { isAhead } from "../../rules/deadlines";
import { productIdOf } from "../../rules/memberships";
import { HOUR_SECONDS } from "../../rules/promotion";
import type { ConfiguredProduct } from "../../server/holdings/configured-product";
import { memberships } from "../../server/starting-data/memberships";
import { products as packs } from "../../server/starting-data/products";
import type { SimulatedRequest } from "../client/demonstration";
import { addRecord, owned, saveOwned } from "./owned";
import { takeSeconds, usableBatches, usableSeconds } from "./top-time";

/** Memberships and stock without a server, at the list prices that a server begins with. */
export const commerceAnswers = {
  "GET /products": () => ({ items: products() }),
  "GET /membership-plans": () => ({ items: plans() }),
  "GET /commerce/mine": readCommerce,
  "GET /commerce/records": ({
    query,
  }: SimulatedRequest<typeof ListCommerceRecords>): Reply<typeof ListCommerceRecords> => ({
    items: owned().records.filter(({ shelf }) => shelf === query.get("type")),
    nextBefore: null,
  }),
};

/** Hosts know the packs as "r10" and "t200". */
export function products() {
  // Of the key only the prefix is shortened: "refresh-10" becomes "r10" and "top-200" becomes
  // "t200". A key with neither prefix stays as it is.
  return [...memberships, ...packs]
    .filter(({ type }) => type === "product")
    .map(({ key = "", data }) => ({
      id: key.replace(/^(r)efresh-|^(t)op-/, "$1$2"),
      ...(data as ConfiguredProduct),
    }));
}

export function plans(): MembershipPlan[] {
  return memberships
    .filter(({ type }) => type === "membership_benefit")
    .map(({ key: planId = "", data }) => {
      // A plan for which no product is found takes these defaults: no product id, the name of an
      // ordinary user, a price of 0 and, below, 0 days.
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
  // A membership that has run out counts as "free" without the kept record being changed.
  const planId = isAhead(owned().expiresAt, Date.now()) ? owned().planId : "free";
  // The cast relies on the starting data having a plan for the kept planId and one called "free";
  // otherwise the result would be undefined.
  return plans().find((plan) => plan.planId === planId) as MembershipPlan;
}

export function readCommerce(): CommerceState {
  const { planId, expiresAt, stock, topBatches, refreshedFreeOn } = owned();
  const topSeconds = usableSeconds(topBatches);
  const { productId, benefits } = livePlan();
  const date = chinaDay(new Date());
  // The record holds just the day of the last free refresh, so the used count is 0 or 1. The
  // remainder is held at 0 because a plan with a limit of 0 after a free refresh today would give
  // -1.
  const [freeRefreshLimit, freeRefreshUsed] = [
    benefits.dailyFreeRefreshCount,
    Number(refreshedFreeOn === date),
  ];
  // Pin time is given exactly in topSeconds and as whole hours in the inventory: with 3600 seconds
  // to the hour, 5400 show as 1.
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
      { type: "top", quantity: Math.floor(topSeconds / HOUR_SECONDS) },
      { type: "recommend", quantity: stock.recommend },
    ],
    topSeconds,
    dailyBenefits: {
      date,
      freeRefreshLimit,
      freeRefreshUsed,
      freeRefreshRemaining: Math.max(0, freeRefreshLimit - freeRefreshUsed),
    },
  };
}

export const hasFreeRefresh = () => readCommerce().dailyBenefits.freeRefreshRemaining > 0;

/** A task takes stock, or gives it back. False when there is too little. */
export function moveStock(
  { id, title }: OwnTask,
  type: "refresh" | "top" | "recommend",
  delta: number,
  what: string,
): boolean {
  // The wording in what is more than a label: this exact text opens the way to the free refresh,
  // so callers must pass it unchanged.
  const isFree = what === "任务刷新" && hasFreeRefresh();
  // Marks today as used and leaves the stock alone. Otherwise delta is in seconds for "top" and in
  // pieces for the other types, negative when taking.
  if (isFree) owned().refreshedFreeOn = chinaDay(new Date());
  else if (!(type === "top" ? moveTopTime(id, delta) : moveCount(type, delta))) return false;
  if (type !== "recommend") addRecord(type, what, { use: { taskId: id, taskTitle: title, delta } });
  // Reached only after a successful move, so a refusal saves nothing.
  saveOwned();
  return true;
}

function moveCount(type: "refresh" | "recommend", delta: number): boolean {
  // With 2 in stock, a delta of -3 gives -1 and is refused before anything changes.
  if (owned().stock[type] + delta < 0) return false;
  owned().stock[type] += delta;
  return true;
}

/** Of a pin that ends early, what was taken last comes back first, and is lost if it has lapsed meanwhile. */
function moveTopTime(taskId: string, seconds: number): boolean {
  const own = owned();
  const pin = own.pins[taskId] ?? [];
  // Lapsed batches do not count: with 7200 usable seconds, taking 10800 is refused. Giving back
  // passes, as it adds to the sum.
  if (usableSeconds(own.topBatches) + seconds < 0) return false;
  own.topBatches = usableBatches(own.topBatches);
  // Whatever is taken is added to the task's pin, so extending a pin keeps its earlier batches.
  // Nothing else here lowers the stock, so this relies on takeSeconds shortening the list it is
  // given.
  if (seconds < 0) own.pins[taskId] = [...pin, ...takeSeconds(own.topBatches, -seconds)];
  else {
    own.topBatches.push(...takeSeconds(pin.reverse(), seconds));
    // What is left in the pin after giving back is time already used, so it goes with the pin.
    delete own.pins[taskId];
  }
  return true;
}
