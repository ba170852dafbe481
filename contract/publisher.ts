import { type Static, Type } from "typebox";
import { ApplicationStatus, ServerApplication } from "./applications";
import { MOST_QUICK_REPLIES, TOO_MANY_QUICK_REPLIES } from "./choices";
import {
  ApplicationCounts,
  Before,
  Cents,
  Iso,
  idOf,
  Limit,
  listOf,
  nullable,
  pageOf,
  pathId,
  Who,
  withChanges,
} from "./common";
import type { Endpoint } from "./endpoint";
import { OwnTask, TaskStatus } from "./tasks";

const ClockTime = Type.String({ pattern: "^([01]\\d|2[0-3]):[0-5]\\d$" });
const text = (maxLength: number) => Type.String({ maxLength, message: "内容过长，请精简后重试" });

const QuickReplies = Type.Array(text(500), { maxItems: MOST_QUICK_REPLIES, message: TOO_MANY_QUICK_REPLIES });
const AutoReply = Type.Object({ enabled: Type.Boolean(), message: text(500) });
const DisplaySchedule = Type.Object({
  enabled: Type.Boolean(),
  mode: Type.Enum(["daily", "once"]),
  start: ClockTime,
  end: ClockTime,
});
/** null again once it is carried out */
const expiryPauseAt = nullable(Iso);

export const TaskSettings = Type.Object({
  privateNote: Type.String(),
  quickReplies: QuickReplies,
  autoReply: AutoReply,
  displaySchedule: Type.Object({
    enabled: Type.Boolean(),
    mode: Type.Enum(["daily", "once"], { untold: "daily" }),
    start: Type.String({ untold: "00:00" }),
    end: Type.String({ untold: "23:59" }),
  }),
  expiryPauseAt,
  /** when the last expiry pause was carried out */
  expiryPausedAt: nullable(Iso),
  recommendationUntil: nullable(Iso),
  autoReview: Type.Object({
    enabled: Type.Literal(false),
    rule: Type.Literal("evidence_count_gte_1"),
    action: Type.Literal("manual"),
  }),
});
export type TaskSettings = Static<typeof TaskSettings>;

export const TaskOperation = Type.Object({
  id: Type.String(),
  /** empty for what concerns no single task */
  taskId: Type.String(),
  operation: Type.String(),
  detail: Type.String(),
  /** null: the system */
  actor: nullable(Who),
  createdAt: Iso,
});
export type TaskOperation = Static<typeof TaskOperation>;

/** Over every sign-up there ever was */
const taskFigures = {
  signUpCount: Type.Integer(),
  /** corrections included */
  submissionCount: Type.Integer(),
  approvedCount: Type.Integer(),
};

const limited = Type.Object({ limit: Type.Optional(Limit) });

export const ListOwnTasks = {
  route: "GET /publisher/tasks",
  querystring: Type.Object({
    status: Type.Optional(TaskStatus),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    before: Before,
    ...limited.properties,
  }),
  reply: Type.Object({
    ...pageOf(OwnTask).properties,
    // Both over all own tasks, whatever was asked for
    taskCounts: Type.Record(TaskStatus, Type.Integer(), { staysEmpty: true }),
    applicationCounts: ApplicationCounts,
  }),
} satisfies Endpoint;

export const ReadPublisherFigures = {
  route: "GET /publisher/figures",
  querystring: Type.Object({ before: Before }),
  reply: Type.Object({
    totals: Type.Object({
      ...taskFigures,
      autoApprovedCount: Type.Integer(),
      /** what the tasks under review, on display and paused would give back now */
      refundableCents: Cents,
      /** used reward and fee */
      settledCents: Cents,
    }),
    tasks: Type.Array(
      Type.Object({
        ...taskFigures,
        id: idOf<"task">(),
        title: Type.String(),
        status: TaskStatus,
        hiddenUntil: OwnTask.properties.hiddenUntil,
        viewCount: Type.Integer(),
      }),
    ),
    nextBefore: nullable(Type.String()),
    /** the last 20 */
    operations: Type.Array(TaskOperation),
  }),
} satisfies Endpoint;

/** The longest waiting `pending` first, the others newest first */
const submissionPage = {
  querystring: Type.Object({
    status: Type.Optional(Type.Array(ApplicationStatus)),
    before: Before,
    ...limited.properties,
  }),
  reply: pageOf(ServerApplication),
};

export const ListPublisherApplications = {
  route: "GET /publisher/applications",
  ...submissionPage,
} satisfies Endpoint;

export const ListTaskApplications = {
  route: "GET /publisher/tasks/:id/applications",
  params: pathId<"task">(),
  ...submissionPage,
} satisfies Endpoint;

export const ReadPublisherApplication = {
  route: "GET /publisher/applications/:id",
  params: pathId<"application">(),
  reply: Type.Object({ application: ServerApplication }),
} satisfies Endpoint;

const settings = Type.Object({ settings: TaskSettings });

export const ReadTaskSettings = {
  route: "GET /publisher/tasks/:id/settings",
  params: pathId<"task">(),
  reply: settings,
} satisfies Endpoint;

export const ChangeTaskSettings = {
  route: "PUT /publisher/tasks/:id/settings",
  params: pathId<"task">(),
  /** What is absent stays, also inside of a member: another device may have changed it since. */
  body: withChanges({
    privateNote: text(200),
    addedReplies: QuickReplies,
    removedReplies: QuickReplies,
    /** the whole list, from apps that do not say what they have changed of it */
    quickReplies: QuickReplies,
    autoReply: Type.Partial(AutoReply),
    displaySchedule: Type.Partial(DisplaySchedule),
    expiryPauseAt,
  }),
  reply: settings,
} satisfies Endpoint;

export const ListTaskOperations = {
  route: "GET /publisher/tasks/:id/operations",
  params: pathId<"task">(),
  querystring: limited,
  reply: listOf(TaskOperation),
} satisfies Endpoint;
