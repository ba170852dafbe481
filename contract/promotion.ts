import { type Static, Type } from "typebox";
import { planIntervals, quickReviewLimits, recommendationDays, TOP_HOURS_FAULT } from "./choices";
import { IdempotencyKey, Iso, idOf, listOf, nullable, pathId } from "./common";
import type { Endpoint } from "./endpoint";
import { asSeen, ownTaskReply } from "./publishing";

const Hours = Type.Integer({ message: TOP_HOURS_FAULT });

export const BoostTask = {
  route: "POST /publisher/tasks/:id/boosts",
  params: pathId<"task">(),
  body: Type.Object({
    ...asSeen,
    type: Type.Enum(["refresh", "top", "expedite"]),
    /** of a refresh: it was offered as free, and is refused if it would cost a bought one */
    isFree: Type.Optional(Type.Boolean()),
    /** of a top */
    durationHours: Type.Optional(Hours),
    // Of quick review
    enabled: Type.Optional(Type.Boolean()),
    quickReviewLimitMinutes: Type.Optional(Type.Enum([...quickReviewLimits])),
  }),
  reply: ownTaskReply,
} satisfies Endpoint;

export const RecommendTask = {
  route: "POST /publisher/tasks/:id/recommendation",
  params: pathId<"task">(),
  body: Type.Object({
    days: Type.Enum([...recommendationDays]),
    /** until when it ran when the publisher decided: refused if that is no longer so */
    expectedUntil: Type.Optional(nullable(Iso)),
    idempotencyKey: IdempotencyKey,
  }),
  reply: ownTaskReply,
} satisfies Endpoint;

export const StopRecommendation = {
  route: "DELETE /publisher/tasks/:id/recommendation",
  params: pathId<"task">(),
  /** as above */
  querystring: Type.Object({ expectedUntil: Type.Optional(Iso) }),
  reply: ownTaskReply,
} satisfies Endpoint;

const PlanType = Type.Enum(["top", "refresh"]);
const PlanRepeat = Type.Enum(["once", "daily"]);
const PlanInterval = Type.Enum([...planIntervals], { message: "请选择有效的刷新频率" });

export const SchedulePlan = Type.Object({
  id: idOf<"plan">(),
  /** raised by a change, never by a run */
  version: Type.Integer({ untold: 1 }),
  type: PlanType,
  startsAt: Type.String({ holds: "time", staysEmpty: true }),
  /** while it waits for its task: the next minute */
  nextRunAt: Type.String({ holds: "time", orElse: ["startsAt"] }),
  durationHours: nullable(Type.Integer()),
  endsAt: nullable(Iso),
  intervalMinutes: nullable(PlanInterval),
  repeatMode: Type.Enum(PlanRepeat.enum, { untold: "once" }),
  enabled: Type.Boolean(),
  lastStatus: Type.Enum(["scheduled", "waiting", "success", "failed", "paused"], { untold: "scheduled" }),
  lastMessage: Type.String(),
});
export type SchedulePlan = Static<typeof SchedulePlan>;

/** What the form sends: hours for a top, end and interval for refreshes. `rules/plans.ts` says what is missing. */
const PlanFields = Type.Partial(
  Type.Object({
    startsAt: Iso,
    repeatMode: PlanRepeat,
    durationHours: Hours,
    endsAt: Iso,
    intervalMinutes: PlanInterval,
  }),
);
export type PlanFields = Static<typeof PlanFields>;

const planPath = Type.Object({ id: idOf<"task">(), planId: idOf<"plan">() });
const plan = Type.Object({ plan: SchedulePlan });

export const ListSchedulePlans = {
  route: "GET /publisher/tasks/:id/schedule-plans",
  params: pathId<"task">(),
  reply: listOf(SchedulePlan),
} satisfies Endpoint;

export const AddSchedulePlan = {
  route: "POST /publisher/tasks/:id/schedule-plans",
  params: pathId<"task">(),
  body: Type.Object({ type: PlanType, ...PlanFields.properties, idempotencyKey: IdempotencyKey }),
  reply: plan,
} satisfies Endpoint;

export const ChangeSchedulePlan = {
  route: "PATCH /publisher/tasks/:id/schedule-plans/:planId",
  params: planPath,
  /** Either the switch, or new fields, which also enable it */
  body: Type.Object({ ...asSeen, enabled: Type.Optional(Type.Boolean()), ...PlanFields.properties }),
  reply: plan,
} satisfies Endpoint;

export const RemoveSchedulePlan = {
  route: "DELETE /publisher/tasks/:id/schedule-plans/:planId",
  params: planPath,
  body: Type.Object(asSeen),
} satisfies Endpoint;
