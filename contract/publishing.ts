import { type Static, Type } from "typebox";
import { TOO_MANY_STEPS, taskCategories, taskLimits } from "./choices";
import { Cents, ExpectedVersion, IdempotencyKey, idOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";
import { Device, OwnTask, RegionMode, RepeatMode, ReviewMode, StepDetail } from "./tasks";

const Yuan = Type.String({ pattern: "^\\d{1,9}(\\.\\d{1,2})?$", message: "请输入有效的金额，最多两位小数" });
const Count = Type.Integer({ minimum: 0 });
const PlainSteps = Type.Array(Type.String({ maxLength: 500, message: "内容过长，请精简后重试" }), {
  maxItems: taskLimits.steps,
  message: TOO_MANY_STEPS,
});

/** What the form sends. A draft need not pass the checks of `rules/publishing-checks.ts`, only its greatest values. */
export const TaskBody = Type.Object({
  title: Type.String(),
  category: Type.Enum([...taskCategories], { message: "请选择悬赏类型" }),
  bountyName: Type.String(),
  description: Type.String(),
  taskUrl: Type.String(),
  steps: PlainSteps,
  /** A picture is a data address, or the address that the server gave it earlier. */
  stepDetails: Type.Array(StepDetail, { maxItems: taskLimits.steps, message: TOO_MANY_STEPS }),
  proofRequirements: PlainSteps,
  unitReward: Yuan,
  totalSlots: Count,
  submitLimitMinutes: Count,
  reviewLimitMinutes: Count,
  /** As it is: only a boost changes it. */
  reviewMode: Type.Optional(ReviewMode),
  repeatMode: RepeatMode,
  repeatMax: Type.Integer({ minimum: 0, maximum: 1000 }),
  hideSameBountyAfterCompletion: Type.Boolean(),
  device: Type.Optional(Device),
  regionMode: RegionMode,
  regions: Type.String(),
});
export type TaskBody = Static<typeof TaskBody>;

export const asSeen = { expectedVersion: ExpectedVersion, idempotencyKey: IdempotencyKey };

/**
 * `expectedChargeCents` is the sum on the button. Another one by now is refused with VERSION_CONFLICT, a short wallet
 * with BALANCE_INSUFFICIENT, both with `details: { requiredCents }`.
 */
const asCharged = { ...asSeen, expectedChargeCents: Type.Optional(Cents) };

export const ownTaskReply = Type.Object({ task: OwnTask });

export const CreateTask = {
  route: "POST /tasks",
  body: Type.Object({
    ...TaskBody.properties,
    intent: Type.Enum(["create", "clone"]),
    sourceTaskId: Type.Optional(idOf<"task">()),
    idempotencyKey: IdempotencyKey,
  }),
  reply: ownTaskReply,
} satisfies Endpoint;

export const EditTask = {
  route: "PATCH /publisher/tasks/:id",
  params: pathId<"task">(),
  body: Type.Object({ ...Type.Partial(TaskBody).properties, ...asSeen }),
  reply: ownTaskReply,
} satisfies Endpoint;

export const SubmitTask = {
  route: "POST /tasks/:id/submit-review",
  params: pathId<"task">(),
  body: Type.Object(asCharged),
  reply: ownTaskReply,
} satisfies Endpoint;

export const RemoveTask = {
  route: "DELETE /publisher/tasks/:id",
  params: pathId<"task">(),
} satisfies Endpoint;

export const PauseTask = {
  route: "POST /publisher/tasks/:id/pause",
  params: pathId<"task">(),
  body: Type.Object(asSeen),
  reply: ownTaskReply,
} satisfies Endpoint;

export const ResumeTask = {
  route: "POST /publisher/tasks/:id/resume",
  params: pathId<"task">(),
  body: Type.Object(asSeen),
  reply: ownTaskReply,
} satisfies Endpoint;

export const EndTask = {
  route: "POST /publisher/tasks/:id/end",
  params: pathId<"task">(),
  body: Type.Object(asSeen),
  /** refundedCents: by this call */
  reply: Type.Object({ task: OwnTask, refundedCents: Cents }),
} satisfies Endpoint;

export const AdjustTask = {
  route: "POST /publisher/tasks/:id/adjust",
  params: pathId<"task">(),
  /** Either more slots or a higher price */
  body: Type.Object({
    ...asCharged,
    additionalSlots: Type.Optional(Type.Integer({ minimum: 1, message: "加量份数必须为正整数" })),
    newUnitReward: Type.Optional(Yuan),
  }),
  reply: ownTaskReply,
} satisfies Endpoint;
