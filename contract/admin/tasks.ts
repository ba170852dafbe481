/*
 * Declares what administrators send and receive when they review new listings, take tasks down,
 * rule on statements about violations and look up any task. The schemas are built from parts of
 * `OwnTask`, `ViolationCase` and `TimelineEntry`, so a change to a field taken from those reaches
 * these replies as well. `TaskTerms` is the common core: it stands in the listings to review, and
 * optionally in violation cases and in the details of a task. Queues are read first, and the
 * decision then goes to a separate POST endpoint that names the task or statement.
 */
import { type Static, Type } from "typebox";
import {
  Bps,
  Cents,
  Code,
  countedPageOf,
  ExpectedVersion,
  Filter,
  IdempotencyKey,
  Iso,
  idOf,
  nullable,
  paging,
  pathId,
  Who,
} from "../common";
import type { Endpoint } from "../endpoint";
import { Device, OwnTask, RegionMode, RepeatMode, TaskStatus } from "../tasks";
import { ViolationCase, ViolationSubmission } from "../violations";
import { queueOf } from "./lists";
import { TimelineEntry } from "./system";

/** What has to be seen before a decision on a task. What is untold has none of a task's defaults here. */
export const TaskTerms = Type.Object({
  ...Type.Pick(OwnTask, ["description", "taskUrl", "stepDetails", "proofRequirements", "regions"]).properties,
  submitLimitMinutes: Type.Integer(),
  reviewLimitMinutes: Type.Integer(),
  repeatMode: RepeatMode,
  repeatMax: Type.Integer(),
  device: Device,
  regionMode: RegionMode,
});
/**
 * Type and schema share a name, which TypeScript keeps apart; the type follows the schema by
 * itself.
 */
export type TaskTerms = Static<typeof TaskTerms>;

/**
 * A `version` of 0 means unknown, not a first version. `ReviewListing` leaves `expectedVersion`
 * optional, so its schema admits a decision on such a listing without one.
 */
const ListingToReview = Type.Object({
  ...TaskTerms.properties,
  ...Type.Pick(OwnTask, ["id", "title", "bountyName", "category", "totalSlots", "unitRewardMicros"])
    .properties,
  /** 0 where the server does not tell */
  version: Type.Integer(),
  publisher: Who,
  /** suspended or banned by now */
  isPublisherDisabled: Type.Boolean(),
});

/**
 * The order matters: `id`, `taskId`, `title` and `code` come after the spread, so they replace
 * whatever `ViolationCase` declares under these names.
 */
const AdminViolationCase = Type.Object({
  ...ViolationCase.properties,
  id: idOf<"case">(),
  taskId: idOf<"task">(),
  title: Type.String(),
  code: Type.String(),
  submissions: Type.Array(ViolationSubmission),
  task: Type.Optional(TaskTerms),
});

const Decision = Type.Enum(["approve", "reject"]);
/**
 * The message repeats both limits as text, so it has to be changed together with them. A text of
 * one character is refused; one of two fits.
 */
const Reason = Type.String({ minLength: 2, maxLength: 2000, message: "请填写2至2000个字的说明" });

export const ListListingsToReview = {
  route: "GET /admin/tasks/review-queue",
  reply: queueOf(ListingToReview),
} satisfies Endpoint;

/** A rejection needs its reason. */
const listingDecision = { decision: Decision, reason: Type.Optional(Type.String({ maxLength: 2000 })) };

export const ReviewListing = {
  route: "POST /admin/tasks/:id/review",
  params: pathId<"task">(),
  body: Type.Object({
    ...listingDecision,
    expectedVersion: Type.Optional(ExpectedVersion),
    idempotencyKey: Type.Optional(IdempotencyKey),
  }),
} satisfies Endpoint;

/**
 * Versions are matched to tasks by position: with `taskIds` [a, b] and `expectedVersions` [3, 7],
 * a is expected at 3 and b at 7. Whoever filters or sorts one array must do the same to the other.
 */
export const ReviewListings = {
  route: "POST /admin/tasks/batch-review",
  body: Type.Object({
    ...listingDecision,
    taskIds: Type.Array(idOf<"task">(), { minItems: 1, maxItems: 200 }),
    /** in the order of `taskIds` */
    expectedVersions: Type.Optional(Type.Array(ExpectedVersion)),
  }),
  reply: Type.Object({ updatedCount: Type.Optional(Type.Integer()) }),
} satisfies Endpoint;

/**
 * `code` and `penalty` are free texts under the same limits as `reason`, not values of an enum.
 * The key is required here, while `ReviewListing` and `RuleOnStatement` let it be left out.
 * `fundStatus` and `appealDeadline` borrow their schemas from `ViolationCase`, so both sides
 * accept the same values.
 */
export const TakeTaskDown = {
  route: "POST /admin/tasks/:id/violation",
  params: pathId<"task">(),
  body: Type.Object({
    code: Reason,
    reason: Reason,
    penalty: Reason,
    canRectify: Type.Boolean(),
    /** Our own server sets these two itself. */
    fundStatus: Type.Optional(ViolationCase.properties.fundStatus),
    appealDeadline: Type.Optional(ViolationCase.properties.appealDeadline),
    idempotencyKey: IdempotencyKey,
  }),
} satisfies Endpoint;

export const ListTaskViolations = {
  route: "GET /admin/task-violations",
  reply: queueOf(AdminViolationCase),
} satisfies Endpoint;

/**
 * The id in the path is that of a statement, not of the task or the case.
 */
export const RuleOnStatement = {
  route: "POST /admin/task-violation-submissions/:id/review",
  params: pathId<"statement">(),
  body: Type.Object({
    decision: Decision,
    resolution: Reason,
    idempotencyKey: Type.Optional(IdempotencyKey),
  }),
} satisfies Endpoint;

export const AdminTask = Type.Object({
  id: idOf<"task">(),
  title: Type.String(),
  bountyName: Type.String(),
  status: TaskStatus,
  publisher: Who,
  applicationCount: Type.Integer(),
  pendingApplicationCount: Type.Integer(),
  rewardBudgetCents: Cents,
  serviceFeeCents: Cents,
});
export type AdminTask = Static<typeof AdminTask>;

export const ListAllTasks = {
  route: "GET /admin/tasks",
  /** `q`: the task's id or number, or a part of its title or project name */
  querystring: Type.Object({ ...paging, q: Filter, status: Type.Optional(TaskStatus) }),
  reply: countedPageOf(AdminTask),
} satisfies Endpoint;

/**
 * The keys of `applicationStats` are open strings, so a reader must cope with a status that is
 * missing or new to it. `publisherServiceFeeBps` is in basis points: 1500 would be 15%, and null
 * is allowed, so check before calculating. Each operation takes three fields from `TimelineEntry`
 * but has `operation` in place of `action`.
 */
export const ReadAnyTask = {
  route: "GET /admin/tasks/:id",
  params: pathId<"task">(),
  reply: Type.Object({
    task: Type.Pick(OwnTask, ["id", "title", "status", "createdAt", "completedCount", "availableSlots"]),
    terms: Type.Optional(TaskTerms),
    funding: Type.Object({
      rewardBudgetCents: Cents,
      remainingRewardCents: Cents,
      serviceFeeCents: Cents,
      publisherServiceFeeBps: nullable(Bps),
    }),
    publisher: Who,
    /** by the sign-ups' status */
    applicationStats: Type.Record(Type.String(), Type.Integer()),
    recentApplications: Type.Array(
      Type.Object({ member: Who, status: Code, registeredAt: Iso, payoutCents: nullable(Cents) }),
    ),
    operations: Type.Array(
      Type.Object({
        operation: Type.String(),
        ...Type.Pick(TimelineEntry, ["detail", "actor", "createdAt"]).properties,
      }),
    ),
  }),
} satisfies Endpoint;
