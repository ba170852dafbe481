import { type Static, Type } from "typebox";
import { Bps, Cents, Empty, IdempotencyKey, Iso, idOf, nullable, PublicId, Who } from "./common";
import type { Endpoint } from "./endpoint";

const DuplicateDevice = Type.Literal("DUPLICATE_REGISTRATION_DEVICE");

export const InviteRelation = Type.Object({
  relationStatus: Type.Enum(["unbound", "bound", "pending_review"]),
  relationBindingSource: nullable(Type.Enum(["registration", "manual", "appeal"])),
  /** the inviter's public id, not the account's */
  inviterId: nullable(Type.String()),
  displayInviterType: Type.Enum(["user", "official"]),
  displayInviterName: nullable(Type.String()),
  reasonCode: nullable(DuplicateDevice),
  riskCaseId: nullable(idOf<"case">()),
  appealAvailable: Type.Boolean(),
  appealStatus: Type.Enum(["", "pending", "resolved", "closed"]),
});
export type InviteRelation = Static<typeof InviteRelation>;

export const CommissionReason = Type.Enum([
  "INVITE_RELATION_REQUIRED",
  "DEVICE_FINGERPRINT_REQUIRED",
  "DUPLICATE_REGISTRATION_DEVICE",
  "PLATFORM_IDENTITY_NOT_VERIFIED",
  "WECHAT_REAL_NAME_NOT_VERIFIED",
  "ALIPAY_IDENTITY_NOT_VERIFIED",
  "IDENTITY_BINDINGS_MISMATCH",
]);
export type CommissionReason = Static<typeof CommissionReason>;

/** Whether the caller's inviter earns commission on the caller's income */
const CommissionEligibility = Type.Object({
  eligible: Type.Boolean(),
  reasonCode: nullable(CommissionReason),
  eligibleFrom: nullable(Iso),
});

const InviteStats = Type.Object({
  level1Count: Type.Integer(),
  level2Count: Type.Integer(),
  totalCount: Type.Integer(),
  rewardCents: Cents,
});

export const InviteRecord = Type.Object({
  level: Type.Enum([1, 2]),
  publicId: Type.String(),
  displayName: Type.String(),
  boundAt: Iso,
  qualificationStatus: Type.Optional(Type.Enum(["qualified", "pending_review", "not_qualified"])),
  qualificationReasonCode: Type.Optional(Type.String()),
});
export type InviteRecord = Static<typeof InviteRecord>;

export const GrowthTier = Type.Object({
  targetCount: Type.Integer(),
  rewardCents: Cents,
  status: Type.Enum(["in_progress", "claimable", "claimed", "pending_review", "expired"]),
  reasonCode: nullable(Type.String()),
  enabled: Type.Boolean(),
  sortOrder: Type.Integer(),
  qualifiedCount: Type.Integer(),
  pendingReviewCount: Type.Integer(),
});
export type GrowthTier = Static<typeof GrowthTier>;

const GrowthProgress = Type.Object({
  completedLevel1Count: Type.Integer(),
  totalRewardCents: Cents,
  claimedTargets: Type.Array(Type.Integer()),
  tiers: Type.Array(GrowthTier),
});

const PromotionReward = Type.Object({
  status: Type.Enum(["claimable", "claimed", "pending_review", "rejected", "expired"]),
  /** YYYY-MM */
  periodKey: Type.String(),
  rewardCents: Cents,
});

const LeaderApplication = Type.Object({
  /** absent only while not_applied */
  id: Type.Optional(Type.String()),
  status: Type.Enum(["not_applied", "assessing", "qualified", "active", "expired"]),
  appliedAt: nullable(Iso),
  assessmentStartsAt: nullable(Iso),
  assessmentEndsAt: nullable(Iso),
  qualifiedAt: nullable(Iso),
  activatedAt: nullable(Iso),
  targetLevel1Count: Type.Integer(),
  rewardQualifiedLevel1Count: Type.Integer(),
});

const LeaderSubsidyPeriod = Type.Object({
  periodKey: Type.String(),
  status: Type.Enum([
    "waiting",
    "settling",
    "claimable",
    "claimed",
    "expired",
    "unavailable",
    "pending_review",
  ]),
  amountCents: Cents,
  withdrawalCount: Type.Integer(),
  newcomerCount: Type.Integer(),
  availableAt: Iso,
  /** exclusive */
  expiresAt: Iso,
});

const LoginRedPacket = Type.Object({
  id: idOf<"reward">(),
  status: Type.Enum(["pending", "claimed", "pending_review", "expired", "rejected", "frozen"]),
  /** only once claimed: a waiting packet does not give its amount away */
  rewardCents: Type.Optional(Cents),
  createdAt: Iso,
  expiresAt: Iso,
});

const LoginRedPacketState = Type.Object({
  /** yuan */
  maximumReward: Type.Number(),
  pendingCount: Type.Integer(),
  pendingPackets: Type.Array(LoginRedPacket),
  packets: Type.Array(LoginRedPacket),
});

export const InviteProgramConfiguration = Type.Object({
  newcomerLevel1Cents: Cents,
  firstWithdrawalLevel1Cents: Cents,
  firstWithdrawalLevel2Cents: Cents,
  taskCommissionLevel1Bps: Bps,
  taskCommissionLevel2Bps: Bps,
  gameCommissionLevel1Bps: Bps,
  gameCommissionLevel2Bps: Bps,
  publisherMembershipLevel1Bps: Bps,
  publisherFirstBountyLevel1Cents: Cents,
  publisherRefreshLevel1Bps: Bps,
  loginPacketMaximumCents: Cents,
  leaderAssessmentDays: Type.Integer(),
});
export type InviteProgramConfiguration = Static<typeof InviteProgramConfiguration>;

/** The first three members describe the caller as an invited friend, the others as an inviter. */
export const InviteProgramState = Type.Object({
  invitation: InviteRelation,
  commissionEligibility: CommissionEligibility,
  inviter: nullable(Who),
  stats: InviteStats,
  items: Type.Array(InviteRecord),
  growth: GrowthProgress,
  leaderPromotionQualification: Type.Object({
    periodKey: Type.String(),
    qualified: Type.Boolean(),
    rank: nullable(Type.Integer()),
    rewardQualifiedCount: Type.Integer(),
  }),
  leaderSubsidyPeriods: Type.Array(LeaderSubsidyPeriod),
  promotionReward: nullable(PromotionReward),
  loginRedPacket: LoginRedPacketState,
  leaderApplication: LeaderApplication,
  programConfiguration: Type.Object({
    configuration: InviteProgramConfiguration,
  }),
});
export type InviteProgramState = Static<typeof InviteProgramState>;

export const ReconcileInvites = {
  route: "POST /invites/reconcile",
  response: { 200: Empty },
} satisfies Endpoint;

export const ReadInvites = {
  route: "GET /invites/mine",
  response: { 200: InviteProgramState },
} satisfies Endpoint;

export const BindInviter = {
  route: "POST /invites/bind",
  body: Type.Object({ inviterPublicId: PublicId }),
  response: {
    200: Type.Object({
      relationStatus: InviteRelation.properties.relationStatus,
      reasonCode: InviteRelation.properties.reasonCode,
    }),
  },
} satisfies Endpoint;

export const AppealDeviceCase = {
  route: "POST /invites/risk-cases/:riskCaseId/appeal",
  params: Type.Object({ riskCaseId: idOf<"case">() }),
  body: Type.Object({
    reason: Type.String({
      minLength: 10,
      maxLength: 1000,
      message: "申诉理由至少填写10个字",
    }),
    idempotencyKey: IdempotencyKey,
  }),
  response: { 200: Empty },
} satisfies Endpoint;
