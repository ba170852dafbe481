import { type Static, Type } from "typebox";
import { ServerApplication } from "./applications";
import {
  Cents,
  ExpectedVersion,
  IdempotencyKey,
  Iso,
  idOf,
  Limit,
  listOf,
  nullable,
  pathId,
  TaskCategory,
  Who,
} from "./common";
import { Device, RegionMode, RepeatMode, ReviewMode, ServerTask, StepType } from "./tasks";

export const TaskSettings = Type.Object({
  privateNote: Type.String(),
  quickReplies: Type.Array(Type.String()),
  autoReply: Type.Object({ enabled: Type.Boolean(), message: Type.String() }),
  /** start and end as "HH:mm" */
  displaySchedule: Type.Object({
    enabled: Type.Boolean(),
    mode: Type.Enum(["daily", "once"]),
    start: Type.String(),
    end: Type.String(),
  }),
  expiryPauseAt: nullable(Iso),
  recommendationUntil: nullable(Iso),
  autoReview: Type.Object({
    enabled: Type.Literal(false),
    rule: Type.Literal("evidence_count_gte_1"),
    action: Type.Literal("manual"),
  }),
});
export type TaskSettings = Static<typeof TaskSettings>;

export const SchedulePlan = Type.Object({
  id: idOf<"plan">(),
  version: Type.Integer(),
  type: Type.Enum(["top", "refresh"]),
  startsAt: Iso,
  nextRunAt: Iso,
  durationHours: nullable(Type.Integer()),
  endsAt: nullable(Iso),
  intervalMinutes: nullable(Type.Enum([5, 10, 30, 60])),
  repeatMode: Type.Enum(["once", "daily"]),
  enabled: Type.Boolean(),
  lastStatus: Type.Enum(["scheduled", "waiting", "success", "failed", "paused"]),
  lastMessage: Type.String(),
});
export type SchedulePlan = Static<typeof SchedulePlan>;

export const TaskOperation = Type.Object({
  id: Type.String(),
  operation: Type.String(),
  detail: Type.String(),
  /** null: the system */
  actor: nullable(Who),
  createdAt: Iso,
});
export type TaskOperation = Static<typeof TaskOperation>;

export const ApplicationExport = Type.Object({
  id: idOf<"export">(),
  taskId: idOf<"task">(),
  fileName: Type.String(),
  createdAt: Iso,
  rowCount: Type.Integer(),
  downloadable: Type.Boolean(),
  expiresAt: Iso,
});
export type ApplicationExport = Static<typeof ApplicationExport>;

export const ViolationCase = Type.Object({
  caseNo: Type.String(),
  reason: Type.String(),
  penalty: Type.String(),
  fundStatus: Type.Enum(["platform_reviewing", "in_use", "refunded"]),
  status: Type.Enum(["open", "restored", "upheld"]),
  canRectify: Type.Boolean(),
  appealDeadline: Iso,
});
export type ViolationCase = Static<typeof ViolationCase>;

export const ViolationSubmission = Type.Object({
  id: idOf<"case">(),
  submissionType: Type.Enum(["remediation", "appeal"]),
  status: Type.Enum(["pending", "approved", "rejected"]),
  statement: Type.String(),
  resolution: Type.String(),
});
export type ViolationSubmission = Static<typeof ViolationSubmission>;

/** A picture of 8 MiB as a data address, or the address of one that the server already has */
const StepAsset = Type.String({
  maxLength: 11_184_900,
  message: "单张图片不能超过8MB",
});

/** What a draft may hold. What a task needs to be published is tested when it is submitted. */
export const TaskBody = Type.Object({
  title: Type.String({ maxLength: 60 }),
  category: TaskCategory,
  bountyName: Type.String({ maxLength: 100 }),
  description: Type.String({ maxLength: 10_000 }),
  taskUrl: Type.String({ maxLength: 2000 }),
  steps: Type.Array(Type.String({ maxLength: 1000 }), { maxItems: 100 }),
  stepDetails: Type.Array(
    Type.Object({
      type: StepType,
      instruction: Type.String({ maxLength: 200 }),
      proof: Type.String({ maxLength: 500 }),
      asset: StepAsset,
    }),
    { maxItems: 100 },
  ),
  proofRequirements: Type.Array(Type.String({ maxLength: 1000 }), {
    maxItems: 100,
  }),
  /** yuan, "0.10" */
  unitReward: Type.String({
    pattern: "^\\d{1,7}(\\.\\d{1,2})?$",
    message: "请输入正确的单份赏金",
  }),
  totalSlots: Type.Integer({ minimum: 0, maximum: 1_000_000 }),
  submitLimitMinutes: Type.Integer({ minimum: 0, maximum: 1_000_000 }),
  reviewLimitMinutes: Type.Integer({ minimum: 0, maximum: 1_000_000 }),
  /** ignored: a draft always has the standard review */
  reviewMode: Type.Optional(ReviewMode),
  repeatMode: RepeatMode,
  repeatMax: Type.Integer({ minimum: 0, maximum: 1000 }),
  hideSameBountyAfterCompletion: Type.Boolean(),
  device: Type.Optional(Device),
  regionMode: RegionMode,
  regions: Type.String({ maxLength: 20_000 }),
});
export type TaskBody = Static<typeof TaskBody>;

const task = { 200: Type.Object({ task: ServerTask }) };

export const CreateTask = {
  body: Type.Object({
    ...TaskBody.properties,
    intent: Type.Enum(["create", "clone"]),
    sourceTaskId: Type.Optional(idOf<"task">()),
    idempotencyKey: IdempotencyKey,
  }),
  response: task,
};

/** Members left out stay as they are. */
export const EditTask = {
  params: pathId<"task">(),
  body: Type.Object({
    ...Type.Partial(TaskBody).properties,
    expectedVersion: ExpectedVersion,
    idempotencyKey: IdempotencyKey,
  }),
  response: task,
};

const versionedWrite = {
  params: pathId<"task">(),
  body: Type.Object({
    expectedVersion: ExpectedVersion,
    idempotencyKey: IdempotencyKey,
  }),
};

export const SubmitTask = { ...versionedWrite, response: task };

export const PauseTask = { ...versionedWrite, response: task };

export const ResumeTask = { ...versionedWrite, response: task };

export const EndTask = {
  ...versionedWrite,
  response: { 200: Type.Object({ task: ServerTask, refundedCents: Cents }) },
};

const limited = Type.Object({ limit: Type.Optional(Limit) });

export const ListOwnTasks = {
  querystring: limited,
  response: { 200: listOf(ServerTask) },
};

export const ListTaskApplications = {
  params: pathId<"task">(),
  response: { 200: listOf(ServerApplication) },
};

export const ReadTaskSettings = {
  params: pathId<"task">(),
  response: { 200: Type.Object({ settings: TaskSettings }) },
};

export const ListTaskOperations = {
  params: pathId<"task">(),
  querystring: limited,
  response: { 200: listOf(TaskOperation) },
};

export const ListSchedulePlans = {
  params: pathId<"task">(),
  response: { 200: listOf(SchedulePlan) },
};

export const ListExports = {
  querystring: limited,
  response: { 200: listOf(ApplicationExport) },
};

/** Answers with the file. */
export const DownloadExport = { params: pathId<"export">() };

export const ReadViolation = {
  params: pathId<"task">(),
  response: {
    200: Type.Object({
      case: ViolationCase,
      submissions: Type.Array(ViolationSubmission),
    }),
  },
};
