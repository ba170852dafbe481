import { type Static, Type } from "typebox";
import { BenefitSnapshot } from "./commerce";
import {
  ApplicationCounts,
  Before,
  Bps,
  Cents,
  Code,
  type Id,
  Iso,
  idOf,
  Limit,
  listOf,
  Micros,
  nullable,
  pageOf,
  pathId,
  TaskCategory,
} from "./common";
import type { Endpoint } from "./endpoint";
import { taskStatuses } from "./statuses";
import { Violation } from "./violations";

export const TaskStatus = Type.Enum(taskStatuses);
export type TaskStatus = Static<typeof TaskStatus>;

const StepType = Type.Enum(["url", "qr", "image", "text", "copy", "screenshot", "info", "phone"]);

export const StepDetail = Type.Object({
  type: StepType,
  instruction: Type.String(),
  /** copy: the datum to copy; qr: the scanner to use; info and phone: the input's hint */
  proof: Type.String(),
  /** url: the web address; qr, image and screenshot: the picture's address */
  asset: Type.String(),
});
export type StepDetail = Static<typeof StepDetail>;

export const ReviewMode = Type.Enum(["standard", "quick"]);
export const RepeatMode = Type.Enum(["once", "daily", "unlimited"]);
export type RepeatMode = Static<typeof RepeatMode>;
export const Device = Type.Enum(["all", "android", "ios"]);
export type Device = Static<typeof Device>;
export const RegionMode = Type.Enum(["all", "specified"]);

/**
 * What every viewer gets of a task, and what a sign-up freezes. What its publisher writes also belongs in `TaskTerms`
 * (`admin/tasks.ts`): the platform approves a task by what it sees there.
 */
export const TaskSnapshot = Type.Object({
  id: idOf<"task">(),
  version: Type.Integer({ untold: 1 }),
  status: Type.Enum(taskStatuses, { untold: "active" }),
  /** "" where the server does not tell */
  publisherId: Type.Unsafe<Id<"user">>(Type.String()),
  publisherPublicId: Type.String(),
  publisherDisplayName: Type.String(),
  publisherAvatarUrl: Type.String(),
  publisherBenefitPlanId: Type.Union([Type.String(), Type.Null()], {
    orElse: ["publisherBenefitSnapshot.planId", "publisherBenefitSnapshot.id"],
  }),
  title: Type.String({ untold: "未命名任务" }),
  category: Type.Enum(TaskCategory.enum, { untold: "其他" }),
  bountyName: Type.String({ untold: "其他" }),
  description: Type.String(),
  steps: Type.Array(Type.String()),
  proofRequirements: Type.Array(Type.String()),
  stepDetails: Type.Array(
    Type.Object({ ...StepDetail.properties, type: Type.Enum(StepType.enum, { untold: "text" }) }),
  ),
  unitRewardMicros: Micros,
  totalSlots: Type.Integer(),
  availableSlots: Type.Integer(),
  completedCount: Type.Integer(),
  submitLimitMinutes: Type.Integer({ untold: 60 }),
  reviewLimitMinutes: Type.Integer({ untold: 60 }),
  quickReviewLimitMinutes: Type.Enum([5, 30, 60], { untold: 60 }),
  reviewMode: Type.Enum(["standard", "quick"], { untold: "standard" }),
  expeditedReview: Type.Boolean(),
  repeatMode: Type.Enum(RepeatMode.enum, { untold: "once" }),
  /** daily: number of days; unlimited: number of times, 0 = no limit; once: 1 */
  repeatMax: Type.Integer(),
  hideSameBountyAfterCompletion: Type.Boolean(),
  device: Type.Enum(Device.enum, { untold: "all" }),
  regionMode: Type.Enum(RegionMode.enum, { default: "all" }),
  /** full names, joined by "、" */
  regions: Type.String({ default: "" }),
  createdAt: Iso,
  approvedAt: nullable(Iso),
  refreshedAt: nullable(Iso),
  toppedUntil: nullable(Iso),
  recommendationUntil: nullable(Iso),
});
export type TaskSnapshot = Static<typeof TaskSnapshot>;

/** What only its publisher gets of a task */
const OwnersPart = Type.Object({
  taskUrl: Type.String(),
  /** why the platform rejected it or took it down */
  platformReason: Type.String(),
  updatedAt: Iso,
  pausedAt: nullable(Iso),
  endedAt: nullable(Iso),
  rewardBudgetCents: Cents,
  serviceFeeCents: Cents,
  refundedCents: Cents,
  usedRewardCents: Cents,
  usedServiceFeeCents: Cents,
  publisherServiceFeeBps: nullable(Bps),
  publisherBenefitVersion: nullable(Type.Integer()),
  /** empty on a draft */
  publisherBenefitSnapshot: Type.Partial(BenefitSnapshot),
  viewCount: Type.Integer(),
  applicationCounts: ApplicationCounts,
  signUpsLastDay: Type.Integer(),
  lastSignUpAt: nullable(Iso),
  privateNote: Type.String(),
  enabledPlans: Type.Object({ top: Type.Integer(), refresh: Type.Integer() }),
  /** while an active task is outside its display hours: when they begin */
  hiddenUntil: Type.Optional(Iso),
  /** the latest takedown; always there while the task is `violated` */
  violation: nullable(Violation),
});

/** The paid sign-ups of a viewer who is signed in */
const ViewerDone = Type.Object({
  total: Type.Integer(),
  /** signed up for today */
  today: Type.Integer(),
  /** one of any task with this project name */
  sameProject: Type.Boolean(),
});

export const ServerTask = Type.Object({
  ...TaskSnapshot.properties,
  viewerDone: Type.Optional(ViewerDone),
  /** Of a task read by itself: its publisher shows it at other hours, so its slots are not offered now. */
  outsideHours: Type.Optional(Type.Boolean()),
  ...Type.Partial(OwnersPart).properties,
});
export type ServerTask = Static<typeof ServerTask>;

export const OwnTask = Type.Object({
  ...TaskSnapshot.properties,
  ...OwnersPart.properties,
  // Untold, they are none: his form would save whatever stood in their place.
  title: Type.String(),
  bountyName: Type.String(),
});
export type OwnTask = Static<typeof OwnTask>;

export const ViewSource = Type.Enum([
  "task_hall",
  "home_recommendation",
  "publisher_store",
  "discovery",
  "history",
]);
export type ViewSource = Static<typeof ViewSource>;

export const TaskView = Type.Object({
  taskId: idOf<"task">(),
  title: Type.String(),
  category: TaskCategory,
  bountyName: Type.String(),
  status: TaskStatus,
  unitRewardMicros: Micros,
  viewedAt: Iso,
  source: ViewSource,
});
export type TaskView = Static<typeof TaskView>;

export const FavoriteTask = Type.Object({
  taskId: idOf<"task">(),
  title: Type.String(),
  bountyName: Type.String(),
  category: TaskCategory,
  status: TaskStatus,
  publisherPublicId: Type.String(),
  publisherDisplayName: Type.String({ orElse: ["publisher.displayName"] }),
  publisherAvatarUrl: Type.String({ orElse: ["publisher.avatarUrl", "publisher.avatar"] }),
});
export type FavoriteTask = Static<typeof FavoriteTask>;

const TaskBlock = Type.Object({
  taskId: idOf<"task">(),
  title: Type.String(),
});

const ProjectName = Type.Object({
  id: idOf<"projectName">(),
  name: Type.String(),
  /** Ours lists approved names only. */
  status: Type.Optional(Code),
});

export const ListTasks = {
  route: "GET /tasks",
  querystring: Type.Object({
    limit: Type.Optional(Limit),
    before: Before,
    category: Type.Optional(TaskCategory),
    /** part of the title, the project name or the task number */
    search: Type.Optional(Type.String({ maxLength: 200 })),
    sort: Type.Optional(Type.Enum(["score", "latest", "price", "featured"])),
  }),
  reply: pageOf(ServerTask),
} satisfies Endpoint;

export const ReadTask = {
  route: "GET /tasks/:id",
  params: pathId<"task">(),
  reply: Type.Object({ task: Type.Object(ServerTask.properties, { orElse: ["item", ""] }) }),
} satisfies Endpoint;

export const RecordTaskView = {
  route: "POST /tasks/:id/views",
  params: pathId<"task">(),
  body: Type.Object({ source: ViewSource }),
} satisfies Endpoint;

export const ListTaskViews = {
  route: "GET /task-views/mine",
  reply: listOf(TaskView),
} satisfies Endpoint;

export const AddFavorite = {
  route: "PUT /tasks/:id/favorite",
  params: pathId<"task">(),
} satisfies Endpoint;

export const RemoveFavorite = {
  route: "DELETE /tasks/:id/favorite",
  params: pathId<"task">(),
} satisfies Endpoint;

export const ListFavorites = {
  route: "GET /task-favorites/mine",
  /** `taskId`: only that one, if it is a favourite */
  querystring: Type.Object({ before: Before, taskId: Type.Optional(idOf<"task">()) }),
  reply: Type.Object({ ...pageOf(FavoriteTask).properties, total: Type.Integer() }),
} satisfies Endpoint;

export const BlockTask = {
  route: "PUT /tasks/:id/block",
  params: pathId<"task">(),
} satisfies Endpoint;

export const ListTaskBlocks = {
  route: "GET /task-blocks/mine",
  reply: listOf(TaskBlock),
} satisfies Endpoint;

export const ListProjectNames = {
  route: "GET /project-names",
  querystring: Type.Object({
    search: Type.Optional(Type.String({ maxLength: 200 })),
    limit: Type.Optional(Limit),
  }),
  reply: listOf(ProjectName),
} satisfies Endpoint;
