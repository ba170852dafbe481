/*
 * Describes how a dispute over an order is opened, listed, argued and ended. Opening goes by the
 * application's id; the reply brings the case's id, which reading, arguing and ending take. These
 * four answer with the whole `OrderDispute`, so a client can replace its copy after each call,
 * while the list leaves out evidence and arguments. Each write carries an idempotency key.
 */
import { type Static, Type } from "typebox";
import { APPEAL_TOO_SHORT, MOST_APPEAL_PICTURES, SHORTEST_APPEAL } from "./choices";
import { Before, type Id, IdempotencyKey, InlineJpeg, Iso, idOf, Micros, pageOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * `OrderDispute` builds its `status` from this `enum`, so a state added here is accepted there as
 * well.
 */
export const DisputeStatus = Type.Enum([
  "awaiting_defense",
  "defending",
  "service_review",
  "resolved",
  "auto_resolved",
  "closed",
]);
export type DisputeStatus = Static<typeof DisputeStatus>;

/** Always written from the viewer's side */
export const OrderDispute = Type.Object({
  id: Type.Unsafe<Id<"case">>(Type.String({ minLength: 1, orElse: ["caseId"] })),
  applicationId: idOf<"application">(),
  orderNo: Type.String({ orElse: ["applicationId", "id", "caseId"] }),
  taskId: idOf<"task">(),
  taskTitle: Type.String({ untold: "任务订单" }),
  reason: Type.String({ untold: "订单争议" }),
  evidence: Type.Array(Type.String()),
  status: Type.Enum(DisputeStatus.enum, { untold: "awaiting_defense" }),
  createdAt: Type.String({ holds: "time", orElse: ["updatedAt"] }),
  updatedAt: Iso,
  defenseDeadline: Iso,
  currentRole: Type.Enum(["publisher", "member"], { untold: "member" }),
  /** Our own server accuses none but publishers. */
  accusedRole: Type.Enum(["publisher", "member"], { untold: "publisher" }),
  direction: Type.Enum(["sent", "involved"], { untold: "sent" }),
  myTurnsUsed: Type.Integer(),
  otherTurnsUsed: Type.Integer(),
  /** display text of the member's payout, "¥1.80" */
  reward: Type.String({ orElse: ["amount"] }),
  /** where a server tells no text */
  rewardMicros: Type.Optional(Micros),
  memberName: Type.String({ untold: "订单会员" }),
  publisherName: Type.String({ untold: "悬赏主" }),
  arguments: Type.Array(
    Type.Object({
      side: Type.Enum(["mine", "other"], { untold: "other" }),
      turnNumber: Type.Integer({ untold: 1 }),
      statement: Type.String(),
      evidence: Type.Array(Type.String()),
      createdAt: Iso,
    }),
  ),
  resolution: Type.String({ orElse: ["outcome"] }),
  /** The platform has accepted the appeal: the case is over, and the order went back to the publisher's review. */
  returnedToReview: Type.Boolean(),
});
export type OrderDispute = Static<typeof OrderDispute>;

/**
 * Gives opening, reading and ending one reply shape. `ArgueDispute` adds a member and therefore
 * spells out its own.
 */
const dispute = Type.Object({ dispute: OrderDispute });

/**
 * The pattern splits `reason` at the first "：", since the part before it may not contain one. Only
 * what follows counts towards the shortest length: if that were 10, "其他原因：" with nine more
 * characters would fail, though the whole text has 14. `[^]` also matches line breaks, so the
 * worker's words may span several lines and contain further colons.
 */
export const OpenDispute = {
  route: "POST /applications/:id/disputes",
  params: pathId<"application">(),
  body: Type.Object({
    category: Type.Enum(["已按要求完成", "审核结果有误", "补充验证材料", "其他原因"]),
    /** the category, "：" and the worker's own words */
    reason: Type.String({
      pattern: `^[^：]+：[^]{${SHORTEST_APPEAL},}$`,
      message: APPEAL_TOO_SHORT,
    }),
    evidence: Type.Array(InlineJpeg, {
      minItems: 1,
      maxItems: MOST_APPEAL_PICTURES,
      message: "申诉必须上传证据",
    }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: dispute,
} satisfies Endpoint;

/** Running cases first. What was written and shown stands in the single record. */
export const ListDisputes = {
  route: "GET /order-disputes",
  querystring: Type.Object({
    direction: Type.Optional(Type.Enum(["all", "involved", "sent"])),
    before: Before,
  }),
  reply: Type.Object({
    ...pageOf(Type.Omit(OrderDispute, ["evidence", "arguments"])).properties,
    counts: Type.Object({ involved: Type.Integer(), sent: Type.Integer() }),
  }),
} satisfies Endpoint;

/**
 * The kinds "case" and "application" differ only for the compiler. At run time `pathId` checks the
 * same id pattern for both, so an application's id passes the schema here.
 */
export const ReadDispute = {
  route: "GET /order-disputes/:id",
  params: pathId<"case">(),
  reply: dispute,
} satisfies Endpoint;

/**
 * Both bounds of `evidence` are 1, so each argument carries exactly one JPEG, unlike the opening,
 * which may carry several up to its own limit.
 */
export const ArgueDispute = {
  route: "POST /order-disputes/:id/arguments",
  params: pathId<"case">(),
  body: Type.Object({
    statement: Type.String({ minLength: 1, maxLength: 1000 }),
    evidence: Type.Array(InlineJpeg, { minItems: 1, maxItems: 1 }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({
    dispute: OrderDispute,
    automaticallyResolved: Type.Boolean(),
  }),
} satisfies Endpoint;

/**
 * One route serves both endings, told apart by `action`.
 */
export const EndDispute = {
  route: "POST /order-disputes/:id/actions",
  params: pathId<"case">(),
  body: Type.Object({
    action: Type.Enum(["publisher_approve", "member_abandon"]),
    idempotencyKey: IdempotencyKey,
  }),
  reply: dispute,
} satisfies Endpoint;
