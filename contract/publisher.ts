import { type Static, Type } from "typebox";
import { ServerApplication } from "./applications";
import { Iso, idOf, Limit, listOf, nullable, pathId, Who } from "./common";
import type { Endpoint } from "./endpoint";
import { ServerTask } from "./tasks";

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

const TaskOperation = Type.Object({
  id: Type.String(),
  operation: Type.String(),
  detail: Type.String(),
  /** null: the system */
  actor: nullable(Who),
  createdAt: Iso,
});

const ApplicationExport = Type.Object({
  id: idOf<"export">(),
  taskId: idOf<"task">(),
  fileName: Type.String(),
  createdAt: Iso,
  rowCount: Type.Integer(),
  downloadable: Type.Boolean(),
  expiresAt: Iso,
});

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

const _task = { 200: Type.Object({ task: ServerTask }) };

const limited = Type.Object({ limit: Type.Optional(Limit) });

export const ListOwnTasks = {
  route: "GET /publisher/tasks",
  querystring: limited,
  response: { 200: listOf(ServerTask) },
} satisfies Endpoint;

export const ListTaskApplications = {
  route: "GET /publisher/tasks/:id/applications",
  params: pathId<"task">(),
  response: { 200: listOf(ServerApplication) },
} satisfies Endpoint;

export const ReadTaskSettings = {
  route: "GET /publisher/tasks/:id/settings",
  params: pathId<"task">(),
  response: { 200: Type.Object({ settings: TaskSettings }) },
} satisfies Endpoint;

export const ListTaskOperations = {
  route: "GET /publisher/tasks/:id/operations",
  params: pathId<"task">(),
  querystring: limited,
  response: { 200: listOf(TaskOperation) },
} satisfies Endpoint;

export const ListSchedulePlans = {
  route: "GET /publisher/tasks/:id/schedule-plans",
  params: pathId<"task">(),
  response: { 200: listOf(SchedulePlan) },
} satisfies Endpoint;

export const ListExports = {
  route: "GET /publisher/application-exports",
  querystring: limited,
  response: { 200: listOf(ApplicationExport) },
} satisfies Endpoint;
