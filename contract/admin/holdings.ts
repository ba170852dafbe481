/*
 * Describes how administrators see and correct what users hold: tools in stock and memberships.
 * For both there is a list of holders, a history of one user's adjustments and a request that
 * makes an adjustment. An adjustment gives a reason and an idempotency key, and states the
 * quantity or revision it was based on, which the lists supply.
 */
import { type TProperties, Type } from "typebox";
import { Tool } from "../commerce";
import {
  countedPageOf,
  ExpectedVersion,
  Filter,
  IdempotencyKey,
  Iso,
  idOf,
  listOf,
  nullable,
  paging,
  pathId,
} from "../common";
import type { Endpoint } from "../endpoint";
import { Administrator, AdminUserRef, Instant, snapshotOr, writtenText } from "./lists";

/**
 * Spread into both lists, so that a disabled account can be told apart before it is adjusted.
 */
const holder = { user: AdminUserRef, userStatus: Type.Enum(["active", "disabled"]) };

/**
 * What a request for an adjustment must bring; `adjusted` below is its counterpart in the
 * histories, with the administrator and the time in place of the key.
 */
const adjusting = {
  reason: writtenText("调整原因", 3, 500),
  idempotencyKey: IdempotencyKey,
};

const adjusted = { reason: Type.String(), admin: Administrator, createdAt: Iso };

export const ListStock = {
  route: "GET /admin/inventory",
  querystring: Type.Object({ ...paging, q: Filter, type: Type.Optional(Tool) }),
  reply: countedPageOf(
    Type.Object({
      ...holder,
      type: Tool,
      /** uses; of top time whole hours */
      quantity: Type.Integer(),
      updatedAt: nullable(Iso),
    }),
  ),
} satisfies Endpoint;

/**
 * The id in the path is the user's, so the history mixes his tools and each entry has to name its
 * `type`.
 */
export const ListStockAdjustments = {
  route: "GET /admin/inventory/:id/history",
  params: pathId<"user">(),
  querystring: Type.Object(paging),
  reply: listOf(
    Type.Object({
      type: Tool,
      delta: Type.Integer(),
      quantityBefore: Type.Integer(),
      quantityAfter: Type.Integer(),
      ...adjusted,
    }),
  ),
} satisfies Endpoint;

/**
 * The range alone would let 0 through, hence the `not`: -5 fits, 0 does not. Stock has no revision
 * in its list, so the quantity last seen, `expectedQuantity`, takes that part.
 */
export const AdjustStock = {
  route: "POST /admin/inventory/adjustments",
  body: Type.Object({
    userId: idOf<"user">(),
    type: Tool,
    delta: Type.Integer({
      minimum: -1_000_000,
      maximum: 1_000_000,
      not: { const: 0 },
      message: "调整数量必须是±1000000之内的非零整数",
    }),
    expectedQuantity: Type.Integer(),
    ...adjusting,
  }),
} satisfies Endpoint;

const MembershipStatus = Type.Enum(["free", "active", "expired"]);

/**
 * `revision` is what an adjustment sends back as `expectedRevision`; after a change the list must
 * be read again for the new one.
 */
export const ListMemberships = {
  route: "GET /admin/memberships",
  querystring: Type.Object({ ...paging, q: Filter, status: Type.Optional(MembershipStatus), planId: Filter }),
  reply: countedPageOf(
    Type.Object({
      ...holder,
      status: MembershipStatus,
      planId: Type.String({ untold: "free" }),
      benefitConfigVersion: nullable(Type.Integer()),
      startsAt: nullable(Iso),
      expiresAt: nullable(Iso),
      revision: Type.Integer(),
    }),
  ),
} satisfies Endpoint;

export const ListMembershipAdjustments = {
  route: "GET /admin/memberships/:id/history",
  params: pathId<"user">(),
  querystring: Type.Object(paging),
  reply: listOf(
    Type.Object({
      action: Type.String(),
      beforeSnapshot: snapshotOr("before"),
      afterSnapshot: snapshotOr("after"),
      ...adjusted,
    }),
  ),
} satisfies Endpoint;

/**
 * `Action` is a type parameter so that the literal survives: with a plain `string` the members of
 * the union below could no longer be told apart by `action`.
 */
function adjustment<Action extends string, Members extends TProperties>(action: Action, members: Members) {
  return Type.Object({
    action: Type.Literal(action),
    expectedRevision: ExpectedVersion,
    ...adjusting,
    ...members,
  });
}

/**
 * "extend" counts in days, while "set_plan" gives the end itself as a moment. "expire" needs
 * nothing beyond the shared members.
 */
export const AdjustMembership = {
  route: "POST /admin/memberships/:id/adjustments",
  params: pathId<"user">(),
  body: Type.Union([
    adjustment("extend", { days: Type.Integer() }),
    adjustment("set_plan", { planId: Type.String({ maxLength: 200 }), expiresAt: Instant }),
    adjustment("expire", {}),
  ]),
} satisfies Endpoint;
