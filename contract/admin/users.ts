/*
 * Declares how administrators list users, read one in detail and take measures against them.
 * `AdminUser` is the row of the list and also the base of the detailed reply, which adds counts,
 * money, membership and recent events. One `Disposition` schema describes past measures in both
 * that reply and the list of them, while `DisposeUser` sends a new one.
 */
import { type Static, Type } from "typebox";
import { dispositions } from "../choices";
import {
  Cents,
  countedPageOf,
  Filter,
  IdempotencyKey,
  Iso,
  idOf,
  Limit,
  listOf,
  nullable,
  paging,
  pathId,
  Who,
} from "../common";
import type { Endpoint } from "../endpoint";
import { PayChannel } from "../profile";
import { ReviewStatus } from "./queues";

const Role = Type.Enum(["user", "admin"]);
/** A deleted account shows as disabled. */
const Status = Type.Enum(["active", "disabled"]);

/**
 * `id` follows the spread of `Who` and so replaces an `id` declared there.
 */
export const AdminUser = Type.Object({
  ...Who.properties,
  id: idOf<"user">(),
  /** in full; "" of a deleted account */
  phone: Type.String(),
  role: Role,
  status: Status,
  createdAt: Iso,
});
export type AdminUser = Static<typeof AdminUser>;

export const ListUsers = {
  route: "GET /admin/users",
  querystring: Type.Object({
    ...paging,
    q: Filter,
    role: Type.Optional(Role),
    status: Type.Optional(Status),
  }),
  reply: countedPageOf(AdminUser),
} satisfies Endpoint;

/**
 * `action` is an open string here, although `DisposeUser` accepts only the values in
 * `dispositions`: reading does not fail on a record with another action.
 */
const Disposition = Type.Object({
  id: Type.String(),
  user: Who,
  action: Type.String({ untold: "处置" }),
  reason: Type.String(),
  scoreDelta: Type.Number(),
  createdAt: Iso,
});
/**
 * Only the type leaves this module; the schema of the same name stays private to it.
 */
export type Disposition = Static<typeof Disposition>;

/**
 * The extra fields of `user` are added to this reply alone, so rows of `ListUsers` do not have
 * them. `benefitConfigVersion` may be null, and `realNameMasked` may be absent altogether.
 */
export const ReadUser = {
  route: "GET /admin/users/:id",
  params: pathId<"user">(),
  reply: Type.Object({
    user: Type.Object({
      ...AdminUser.properties,
      realNameStatus: Type.String({ holds: "code", untold: "unverified" }),
      realNameMasked: Type.Optional(Type.String()),
    }),
    counts: Type.Object({
      tasks: Type.Integer(),
      applications: Type.Integer(),
      violations: Type.Integer(),
    }),
    /** both wallets together */
    wallet: Type.Object({ balanceCents: Cents, frozenCents: Cents }),
    membership: Type.Object({
      planId: Type.String({ untold: "free" }),
      benefitConfigVersion: nullable(Type.Integer()),
    }),
    bindings: Type.Array(
      Type.Object({
        type: PayChannel,
        accountMasked: Type.String({ untold: "已脱敏" }),
        status: ReviewStatus,
        reviewReason: Type.String(),
      }),
    ),
    identityVerifications: Type.Array(
      Type.Object({ status: ReviewStatus, provider: Type.String(), createdAt: Iso }),
    ),
    recentLedger: Type.Array(
      Type.Object({
        kind: Type.String({ holds: "code", untold: "资金变动" }),
        amountCents: Cents,
        createdAt: Iso,
      }),
    ),
    recentViolations: Type.Array(Disposition),
  }),
} satisfies Endpoint;

export const ListDispositions = {
  route: "GET /admin/violations",
  querystring: Type.Object({ limit: Type.Optional(Limit), userId: Filter }),
  reply: listOf(Disposition),
} satisfies Endpoint;

/**
 * `scoreDelta` is optional because the other four actions go without it. Both bounds are included
 * and fractions fit: -100, 0.5 and 100 pass, 101 does not. The message spells out the range and
 * must change with it. Spreading `dispositions` copies the readonly list into a fresh array for
 * the enum, so an action added there is accepted here too.
 */
export const DisposeUser = {
  route: "POST /admin/violations",
  body: Type.Object({
    userId: idOf<"user">(),
    action: Type.Enum([...dispositions]),
    reason: Type.String({ minLength: 1, maxLength: 2000, message: "请填写2000字以内的处置原因" }),
    /** only and always with `score_adjust` */
    scoreDelta: Type.Optional(
      Type.Number({ minimum: -100, maximum: 100, message: "信誉分调整值须在 -100 至 100 之间" }),
    ),
    idempotencyKey: IdempotencyKey,
  }),
} satisfies Endpoint;
