import { type Static, Type } from "typebox";
import {
  MOST_APPROVED_AT_ONCE,
  MOST_RATING_TAGS,
  REJECTION_TOO_SHORT,
  ratingTags,
  SHORTEST_REASON,
  STEP_VALUE_LENGTH,
  taskLimits,
} from "./choices";
import { BenefitSnapshot } from "./commerce";
import {
  ApplicationCounts,
  Before,
  Cents,
  ExpectedVersion,
  IdempotencyKey,
  InlineJpeg,
  Iso,
  idOf,
  nullable,
  pageOf,
  pathId,
} from "./common";
import { DisputeStatus } from "./disputes";
import type { Endpoint } from "./endpoint";
import { applicationStatuses } from "./statuses";
import { TaskSnapshot } from "./tasks";

export const ApplicationStatus = Type.Enum(applicationStatuses);
export type ApplicationStatus = Static<typeof ApplicationStatus>;

/** What was handed in besides pictures; a phone number only masked */
const submittedTexts = {
  note: Type.String(),
  stepValues: Type.Array(
    Type.Object({
      stepNumber: Type.Integer(),
      type: Type.Enum(["info", "phone"]),
      label: Type.String(),
      value: Type.String(),
    }),
  ),
};

/** A worker's sign-up, the same record for the worker and for the task's publisher */
export const ServerApplication = Type.Object({
  id: idOf<"application">(),
  orderNo: Type.String(),
  taskId: idOf<"task">(),
  taskVersion: Type.Integer(),
  /** its unitRewardMicros is what this sign-up pays */
  taskSnapshot: Type.Object({
    ...TaskSnapshot.properties,
    /** where the task is begun; for those who have signed up */
    taskUrl: Type.Optional(Type.String()),
  }),
  status: ApplicationStatus,
  revision: Type.Integer(),
  registeredAt: Iso,
  submitDeadline: Iso,
  submittedAt: nullable(Iso),
  reviewDeadline: nullable(Iso),
  reviewedAt: nullable(Iso),
  resubmitDeadline: nullable(Iso),
  rejectionCount: Type.Integer(),
  rejectionReason: Type.String(),
  rejectionEvidence: Type.Array(Type.String()),
  /** after the third rejection: only a dispute is left */
  locked: Type.Boolean(),
  memberBenefitPlanId: nullable(Type.String()),
  memberBenefitVersion: nullable(Type.Integer()),
  memberPayoutRateBps: Type.Integer({ orElse: ["memberBenefitSnapshot.memberPayoutRateBps"] }),
  memberBenefitSnapshot: BenefitSnapshot,
  payoutCents: nullable(Cents),
  autoApproved: Type.Boolean(),
  occurrence: Type.Integer(),
  appeal: nullable(
    Type.Object({
      id: idOf<"case">(),
      status: DisputeStatus,
      reason: Type.String(),
      createdAt: Iso,
      reviewedAt: nullable(Iso),
    }),
  ),
  /** only while locked and not appealed */
  appealDeadline: Type.Union([Iso, Type.Null()], { default: null }),
  /** The stars that the member gave; sent to the member only */
  rating: Type.Optional(nullable(Type.Integer())),
  // Sent to the task's publisher only
  memberId: Type.Optional(idOf<"user">()),
  memberPublicId: Type.Optional(Type.String()),
  memberName: Type.Optional(Type.String()),
  proofFiles: Type.Optional(Type.Array(Type.Object({ fileId: idOf<"file">() }))),
  payload: Type.Optional(nullable(Type.Object({ ...submittedTexts, proofs: Type.Array(Type.String()) }))),
});
export type ServerApplication = Static<typeof ServerApplication>;

const application = Type.Object({ application: ServerApplication });

export const SignUp = {
  route: "POST /tasks/:id/applications",
  params: pathId<"task">(),
  body: Type.Object({
    expectedTaskVersion: ExpectedVersion,
    /** What the button promised: it depends on the worker's benefits too. */
    expectedPayoutCents: Type.Optional(Cents),
    idempotencyKey: IdempotencyKey,
  }),
  reply: application,
} satisfies Endpoint;

/** The first page holds every open one, the most urgent first, then the newest of the others. */
export const ListOwnApplications = {
  route: "GET /applications/mine",
  querystring: Type.Object({
    status: Type.Optional(Type.Array(ApplicationStatus, { maxItems: 20 })),
    taskId: Type.Optional(idOf<"task">()),
    before: Before,
  }),
  reply: Type.Object({
    ...pageOf(ServerApplication).properties,
    applicationCounts: ApplicationCounts,
  }),
} satisfies Endpoint;

/** With what was handed in last. Its pictures can be read for an hour, and named again in a correction. */
export const ReadOwnApplication = {
  route: "GET /applications/:id",
  params: pathId<"application">(),
  reply: Type.Object({
    application: ServerApplication,
    submission: nullable(
      Type.Object({
        ...submittedTexts,
        proofs: Type.Array(Type.Object({ fileId: idOf<"file">(), url: Type.String() })),
      }),
    ),
  }),
} satisfies Endpoint;

export const SubmitProof = {
  route: "POST /applications/:id/submissions",
  params: pathId<"application">(),
  body: Type.Object({
    /** At most one a step: exports and the appeals queue make the links of hundreds of orders in one statement. */
    proofs: Type.Array(idOf<"file">(), { maxItems: taskLimits.steps }),
    note: Type.String({ maxLength: 20_000 }),
    stepValues: Type.Array(
      Type.Object({
        stepNumber: Type.Integer({ minimum: 1 }),
        value: Type.String({ minLength: 1, maxLength: STEP_VALUE_LENGTH }),
      }),
      { maxItems: 200 },
    ),
    expectedRevision: ExpectedVersion,
    idempotencyKey: IdempotencyKey,
  }),
  reply: application,
} satisfies Endpoint;

export const CancelApplication = {
  route: "POST /applications/:id/cancel",
  params: pathId<"application">(),
  body: Type.Object({
    expectedRevision: ExpectedVersion,
    idempotencyKey: IdempotencyKey,
  }),
} satisfies Endpoint;

export const RatingTag = Type.Enum([...ratingTags]);
export type RatingTag = Static<typeof RatingTag>;

export const RatePublisher = {
  route: "POST /applications/:id/review",
  params: pathId<"application">(),
  body: Type.Object({
    rating: Type.Integer({ minimum: 1, maximum: 5 }),
    tags: Type.Array(RatingTag, { minItems: 1, maxItems: MOST_RATING_TAGS }),
    content: Type.String({ maxLength: 1000 }),
  }),
} satisfies Endpoint;

const decision = {
  expectedRevision: ExpectedVersion,
  idempotencyKey: IdempotencyKey,
};

export const ReviewSubmission = {
  route: "POST /publisher/applications/:id/review",
  params: pathId<"application">(),
  // The rejection stands first because the first schema that does not fit words the refusal.
  body: Type.Union([
    Type.Object({
      decision: Type.Literal("reject"),
      ...decision,
      reason: Type.String({
        minLength: SHORTEST_REASON,
        maxLength: 1000,
        message: REJECTION_TOO_SHORT,
      }),
      evidence: Type.Array(InlineJpeg, { maxItems: 3 }),
    }),
    Type.Object({
      decision: Type.Literal("approve"),
      ...decision,
      /**
       * Approves only what still waits. A rejection does not change the revision, so the revision alone would let
       * somebody who has not seen the rejection overturn it.
       */
      onlyIfPending: Type.Optional(Type.Boolean()),
    }),
  ]),
  reply: application,
} satisfies Endpoint;

export const ApproveSubmissions = {
  route: "POST /publisher/applications/batch-review",
  body: Type.Object({
    items: Type.Array(
      Type.Object({
        id: idOf<"application">(),
        expectedRevision: ExpectedVersion,
      }),
      {
        minItems: 1,
        maxItems: MOST_APPROVED_AT_ONCE,
        message: `一次最多通过${MOST_APPROVED_AT_ONCE}份，请分批选择后再通过`,
      },
    ),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ updatedCount: Type.Integer() }),
} satisfies Endpoint;

export const CreateProofLink = {
  route: "POST /publisher/applications/:id/proofs/:n/token",
  params: Type.Object({
    id: idOf<"application">(),
    n: Type.Integer({ minimum: 0 }),
  }),
  body: Type.Object({
    expiresInSeconds: Type.Literal(300),
    maxDownloads: Type.Literal(1),
  }),
  reply: Type.Object({ singleUse: Type.Literal(true, { staysEmpty: true }), url: Type.String() }),
} satisfies Endpoint;
