import { sql } from "drizzle-orm";
import {
  boolean,
  check,
  index,
  integer,
  jsonb,
  type PgColumn,
  pgSequence,
  pgTable,
  primaryKey,
  text,
  time,
  uniqueIndex,
  uuid,
} from "drizzle-orm/pg-core";
import type { ServerApplication } from "../../../contract/applications";
import type { BenefitSnapshot } from "../../../contract/commerce";
import type { Id, TaskCategory } from "../../../contract/common";
import type { SchedulePlan } from "../../../contract/promotion";
import type { TaskSettings } from "../../../contract/publisher";
import { applicationStatuses, taskStatuses } from "../../../contract/statuses";
import type { ServerTask, StepDetail, TaskSnapshot } from "../../../contract/tasks";
import { ofUser } from "./accounts";
import {
  amount,
  at,
  choice,
  count,
  createdAt,
  id,
  list,
  primaryId,
  updatedAt,
  valueChecks,
  words,
} from "./columns";

/** What of a task is read whole only. */
export interface TaskContent {
  description: string;
  taskUrl: string;
  steps: string[];
  stepDetails: StepDetail[];
  proofRequirements: string[];
  device: "all" | "android" | "ios";
  regionMode: "all" | "specified";
  regions: string;
}

/** The settings without a column of their own. */
export type StoredTaskSettings = Pick<
  TaskSettings,
  "privateNote" | "quickReplies" | "autoReply" | "displaySchedule"
>;

export const defaultSettings: StoredTaskSettings = {
  privateNote: "",
  quickReplies: [],
  autoReply: { enabled: false, message: "" },
  displaySchedule: { enabled: false, mode: "daily", start: "00:00", end: "23:59" },
};

/** Top time in use, by the stock it came from: what is left returns with its own expiry. */
export interface TopBatch {
  seconds: number;
  expiresAt: string | null;
}

export type StepValue = NonNullable<ServerApplication["payload"]>["stepValues"][number];

export const tasks = pgTable(
  "tasks",
  {
    id: primaryId<"task">(),
    publisherId: ofUser(),
    version: integer().notNull().default(1),
    /** The version at which the members' terms last changed. */
    termsVersion: integer().notNull().default(1),
    status: choice(taskStatuses).default("draft"),
    /** The status before a takedown. */
    statusBefore: text().$type<ServerTask["status"]>(),
    title: text().notNull(),
    category: text().$type<TaskCategory>().notNull(),
    bountyName: text().notNull(),
    /** The bounty name in NFKC and lower case, without white space. */
    projectKey: text().notNull(),
    content: jsonb().$type<TaskContent>().notNull(),
    unitRewardMicros: amount().notNull(),
    totalSlots: integer().notNull(),
    availableSlots: count(),
    completedCount: count(),
    autoApprovedCount: count(),
    /** Sign-ups that ended without payment. */
    closedCount: count(),
    /** Proofs handed in for the sign-ups that are paid or closed. */
    pastSubmissionCount: count(),
    submitLimitMinutes: integer().notNull(),
    reviewLimitMinutes: integer().notNull(),
    quickReview: boolean().notNull().default(false),
    quickLimitMinutes: integer().notNull().default(60),
    repeatMode: choice(["once", "daily", "unlimited"]).default("once"),
    repeatMax: integer().notNull().default(1),
    hideSameProject: boolean().notNull().default(false),
    rewardBudgetCents: amount().notNull().default(0),
    serviceFeeCents: amount().notNull().default(0),
    usedRewardCents: amount().notNull().default(0),
    refundedCents: amount().notNull().default(0),
    feeBps: integer(),
    benefits: jsonb().$type<BenefitSnapshot>(),
    priority: boolean().notNull().default(false),
    platformReason: words(),
    submittedAt: at(),
    approvedAt: at(),
    refreshedAt: at(),
    toppedUntil: at(),
    topBatches: list<TopBatch>(),
    recommendationUntil: at(),
    pausedAt: at(),
    expiryPauseAt: at(),
    /** When the task was paused because that time had come */
    expiryPausedAt: at(),
    endedAt: at(),
    removedAt: at(),
    settings: jsonb().$type<StoredTaskSettings>().notNull().default(defaultSettings),
    /** The daily hours in which the task is listed; null: all day. */
    displayFrom: time(),
    displayTo: time(),
    /** When the one period ends after which the task is paused */
    displayOnceAt: at(),
    viewCount: count(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    check(
      "tasks_slots",
      sql`${table.availableSlots} >= 0 and ${table.availableSlots} + ${table.completedCount} <= ${table.totalSlots}`,
    ),
    check(
      "tasks_refund",
      sql`${table.refundedCents} <= ${table.rewardBudgetCents} + ${table.serviceFeeCents}`,
    ),
    index().on(table.publisherId, table.id),
    index().on(table.status, table.submittedAt),
    index().on(table.createdAt),
    // A search reads this instead of the wide rows. Trigrams would not do: most Chinese words are too short for them.
    index("tasks_search").on(table.id, table.status, table.title, table.bountyName, taskNumber(table)),
    // The orders of the hall. None names the slots, so that a sign-up changes no index.
    ...[
      index("tasks_newest").on(table.quickReview, newSince(table), table.id),
      index("tasks_newest_by_category").on(table.category, table.quickReview, newSince(table), table.id),
      index("tasks_best_paid").on(table.unitRewardMicros, newSince(table), table.id),
      index("tasks_promoted").on(promotedUntil(table)),
    ].map((order) => order.where(sql`${table.status} = 'active'`)),
    index("tasks_expiring").on(table.expiryPauseAt).where(sql`${table.expiryPauseAt} is not null`),
    index("tasks_shown_once").on(table.displayOnceAt).where(sql`${table.displayOnceAt} is not null`),
  ],
);

type Columns<Name extends string> = Record<Name, PgColumn>;

/** The number that people read to each other */
export function taskNumber(task: Columns<"id">) {
  return sql`right(translate(${task.id}::text, 'abcdef-', ''), 8)`;
}

/** From when a task counts as new: a paid refresh starts it again. */
export function newSince(task: Columns<"refreshedAt" | "approvedAt" | "createdAt">) {
  return sql`coalesce(${task.refreshedAt}, ${task.approvedAt}, ${task.createdAt})`;
}

/** Until when a task is topped or recommended. PostgreSQL has statistics on it, made by hand in a migration. */
export function promotedUntil(task: Columns<"toppedUntil" | "recommendationUntil">) {
  return sql`greatest(${task.toppedUntil}, ${task.recommendationUntil})`;
}

export const schedulePlans = pgTable(
  "schedule_plans",
  {
    id: primaryId<"plan">(),
    taskId: id<"task">()
      .notNull()
      .references(() => tasks.id),
    version: integer().notNull().default(1),
    type: choice(["top", "refresh"]),
    startsAt: at().notNull(),
    nextRunAt: at().notNull(),
    endsAt: at(),
    durationHours: integer(),
    intervalMinutes: integer().$type<SchedulePlan["intervalMinutes"]>(),
    repeatMode: choice(["once", "daily"]).default("once"),
    enabled: boolean().notNull().default(true),
    lastStatus: text().$type<SchedulePlan["lastStatus"]>().notNull().default("scheduled"),
    lastMessage: words(),
    /** Since it was last saved: without any, a period that has passed is a failure. */
    runs: count(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.taskId),
    index("schedule_plans_due").on(table.nextRunAt).where(sql`${table.enabled}`),
  ],
);

/** The running part of order numbers, of applications and of product orders. */
export const orderNumbers = pgSequence("order_numbers", { maxValue: 999_999, cycle: true });

/** Names and pictures of people are read from their profiles. */
type StoredSnapshot = Omit<
  TaskSnapshot,
  "publisherPublicId" | "publisherDisplayName" | "publisherAvatarUrl"
> & {
  taskUrl?: string;
};

export const applications = pgTable(
  "applications",
  {
    id: primaryId<"application">(),
    orderNo: text().notNull().unique(),
    taskId: id<"task">()
      .notNull()
      .references(() => tasks.id),
    memberId: ofUser(),
    /** The task's, for the lists over all tasks of a publisher. */
    publisherId: id<"user">().notNull(),
    /** The task's at sign-up: who has done a project is known without its tasks. */
    projectKey: text().notNull(),
    status: choice(applicationStatuses).default("doing"),
    revision: count(),
    taskVersion: integer().notNull(),
    taskSnapshot: jsonb().$type<StoredSnapshot>().notNull(),
    /** The price this order pays, raised with the task's. */
    unitRewardMicros: amount().notNull(),
    // The next four are frozen at sign-up.
    quickReview: boolean().notNull(),
    reviewMinutes: integer().notNull(),
    payoutBps: integer().notNull(),
    memberBenefits: jsonb().$type<BenefitSnapshot>().notNull(),
    occurrence: integer().notNull().default(1),
    /** The task was recommended at sign-up. */
    featured: boolean().notNull().default(false),
    submitDeadline: at().notNull(),
    submittedAt: at(),
    reviewedAt: at(),
    /** The deadline now running: to submit, review, resubmit or appeal. */
    dueAt: at(),
    rejectionCount: count(),
    rejectionReason: words(),
    rejectionEvidence: list<string>(),
    locked: boolean().notNull().default(false),
    autoApproved: boolean().notNull().default(false),
    payoutCents: amount(),
    rating: integer(),
    ratingTags: text().array(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("applications_one_open")
      .on(table.taskId, table.memberId)
      .where(sql`${table.status} in ('doing', 'pending', 'member_rejected', 'appealed')`),
    index().on(table.memberId, table.id),
    index().on(table.memberId, table.status, table.id),
    index().on(table.memberId, table.taskId),
    index("applications_done_projects")
      .on(table.memberId, table.projectKey)
      .where(sql`${table.status} = 'approved'`),
    index().on(table.taskId, table.status, table.id),
    index().on(table.taskId, table.createdAt),
    index().on(table.publisherId, table.status, table.id),
    index("applications_waiting_by_task")
      .on(table.taskId, table.submittedAt, table.id)
      .where(sql`${table.status} = 'pending'`),
    index("applications_waiting_by_publisher")
      .on(table.publisherId, table.submittedAt, table.id)
      .where(sql`${table.status} = 'pending'`),
    index("applications_paid").on(table.reviewedAt).where(sql`${table.status} = 'approved'`),
    index("applications_paid_by_task")
      .on(table.taskId, table.reviewedAt)
      .where(sql`${table.status} = 'approved'`),
    index("applications_due").on(table.dueAt).where(sql`${table.dueAt} is not null`),
  ],
);

/** Each proof that was handed in. It changes only when its member deletes the account. */
export const submissions = pgTable(
  "submissions",
  {
    applicationId: id<"application">()
      .notNull()
      .references(() => applications.id),
    revision: integer().notNull(),
    note: words(),
    stepValues: list<StepValue>(),
    proofFiles: uuid().array().$type<Id<"file">[]>().notNull().default([]),
    createdAt: createdAt(),
  },
  (table) => [primaryKey({ columns: [table.applicationId, table.revision] })],
);

/** The names of the tasks that the platform has approved. */
export const projectNames = pgTable("project_names", {
  id: primaryId<"projectName">(),
  name: text().notNull(),
  nameKey: text().notNull().unique(),
  createdAt: createdAt(),
});

/** What a user has marked: a task, another user or a post. */
export const marks = pgTable(
  "marks",
  {
    userId: ofUser(),
    type: choice(["view", "favorite", "block", "follow", "blacklist", "like"]),
    targetId: id<"task" | "user" | "post">().notNull(),
    detail: words(),
    /** Of "blacklist": his days run from here. Null where an earlier release barred him, which knew only `updatedAt`. */
    barredAt: at(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    primaryKey({ columns: [table.userId, table.type, table.targetId] }),
    index().on(table.type, table.targetId, table.createdAt, table.userId),
  ],
);

export type Task = typeof tasks.$inferSelect;

/** A sign-up together with its task: what an approval or a returned slot changes. */
export interface Order {
  task: Task;
  application: Application;
}

export type Application = typeof applications.$inferSelect;
