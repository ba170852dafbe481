import { type Static, Type } from "typebox";
import { APPEAL_TOO_SHORT, SHORTEST_APPEAL } from "./choices";
import {
  Before,
  Cents,
  IdempotencyKey,
  Iso,
  idOf,
  KeyOnly,
  Month,
  Nothing,
  nullable,
  PublicId,
  pageOf,
  pathId,
  Who,
} from "./common";
import type { Endpoint } from "./endpoint";

// A literal would be the default of an empty text.
const DuplicateDevice = Type.Enum(["DUPLICATE_REGISTRATION_DEVICE"]);

export const InviteRelation = Type.Object({
  relationStatus: Type.Enum(["unbound", "bound", "pending_review"], { untold: "unbound" }),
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
  level1Count: Type.Integer({ orElse: ["invitedCount"] }),
  level2Count: Type.Integer(),
  totalCount: Type.Integer(),
  todayLevel1Count: Type.Integer({ orElse: ["level1TodayCount"] }),
  todayLevel2Count: Type.Integer({ orElse: ["level2TodayCount"] }),
  rewardCents: Type.Integer({ orElse: ["totalRewardCents", "earnedRewardCents"] }),
  todayRewardCents: Type.Integer({ orElse: ["rewardTodayCents", "todayEarnedRewardCents"] }),
});

/** Why a friend does not count this month: the first of these that applies. */
export const QualificationReason = Type.Enum([
  "PLATFORM_IDENTITY_NOT_VERIFIED",
  "WECHAT_REAL_NAME_NOT_VERIFIED",
  "ALIPAY_IDENTITY_NOT_VERIFIED",
  "RELATION_OUTSIDE_PERIOD",
  "IDENTITY_BINDINGS_MISMATCH",
  "IDENTITY_NOT_COMPLETE",
  "IDENTITY_OUTSIDE_PERIOD",
  "REGISTRATION_DEVICE_REQUIRED",
  "OLD_REGISTRATION_DEVICE",
  "TASK_REWARD_NOT_ABOVE_MINIMUM",
  "FIRST_WITHDRAWAL_NOT_PAID",
  "FIRST_WITHDRAWAL_OUTSIDE_PERIOD",
  "DUPLICATE_DEVICE_COMMISSION_REVIEW",
  "CONFIRMED_FRAUD",
  "INVITEE_ACCOUNT_NOT_ACTIVE",
  "QUALIFIED",
]);
export type QualificationReason = Static<typeof QualificationReason>;

/** Why a reward is held or refused, shown as it is; else "". */
const HoldReason = Type.String();

export const InviteRecord = Type.Object({
  level: Type.Enum([1, 2]),
  publicId: Type.String({
    orElse: ["userPublicId", "inviteePublicId", "user.publicId", "invitee.publicId", "id"],
  }),
  displayName: Type.String(),
  boundAt: Type.String({ holds: "time", orElse: ["createdAt", "invitedAt", "relationCreatedAt"] }),
  /** this and the next: of level 1 only, for the running month */
  qualificationStatus: Type.Optional(Type.Enum(["qualified", "pending_review", "not_qualified"])),
  qualificationReasonCode: Type.Optional(QualificationReason),
});
export type InviteRecord = Static<typeof InviteRecord>;

export const GrowthTier = Type.Object({
  targetCount: Type.Integer(),
  rewardCents: Cents,
  status: Type.Enum(["in_progress", "claimable", "claimed", "pending_review", "expired"], {
    untold: "in_progress",
  }),
  reason: HoldReason,
  /** false hides the tier */
  enabled: Type.Boolean({ untold: true }),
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

export const PromotionReward = Type.Object({
  status: Type.Enum(["claimable", "claimed", "pending_review", "rejected", "expired"]),
  periodKey: Month,
  rewardCents: Cents,
  reason: HoldReason,
});
export type PromotionReward = Static<typeof PromotionReward>;

export const LeaderApplication = Type.Object({
  /** absent only while not_applied */
  id: Type.Optional(idOf<"leaderApplication">()),
  status: Type.Enum(["not_applied", "assessing", "qualified", "active", "expired"], {
    untold: "not_applied",
  }),
  appliedAt: nullable(Iso),
  assessmentStartsAt: nullable(Iso),
  assessmentEndsAt: nullable(Iso),
  qualifiedAt: nullable(Iso),
  activatedAt: nullable(Iso),
  targetLevel1Count: Type.Integer(),
  rewardQualifiedLevel1Count: Type.Integer({ orElse: ["currentLevel1Count"] }),
});
export type LeaderApplication = Static<typeof LeaderApplication>;

export const LeaderSubsidyPeriod = Type.Object({
  periodKey: Month,
  status: Type.Enum(
    ["waiting", "settling", "claimable", "claimed", "expired", "unavailable", "pending_review"],
    { untold: "waiting" },
  ),
  amountCents: Cents,
  reason: HoldReason,
  withdrawalCount: Type.Integer(),
  newcomerCount: Type.Integer(),
  availableAt: Iso,
  /** exclusive */
  expiresAt: Iso,
});
export type LeaderSubsidyPeriod = Static<typeof LeaderSubsidyPeriod>;

export const LoginRedPacket = Type.Object({
  id: idOf<"reward">(),
  status: Type.Enum(["pending", "claimed", "pending_review", "expired", "rejected", "frozen"], {
    untold: "pending",
  }),
  /** only once claimed: a waiting packet does not give its amount away */
  rewardCents: Type.Optional(Cents),
  reason: HoldReason,
  createdAt: Iso,
  expiresAt: Iso,
});
export type LoginRedPacket = Static<typeof LoginRedPacket>;

const LoginRedPacketState = Type.Object({
  /** yuan */
  maximumReward: Type.Number({ untold: 9.9 }),
  pendingCount: Type.Integer(),
  pendingPackets: Type.Array(LoginRedPacket),
  /** the pending ones and those changed in the last 24 hours, latest change first */
  packets: Type.Array(LoginRedPacket, { orElse: ["pendingPackets"] }),
});

export const InviteProgramConfiguration = Type.Object({
  /** while false, relations are recorded, but what happens earns nothing, also later */
  enabled: Type.Boolean({ untold: true }),
  newcomerLevel1Cents: Type.Integer({ untold: 900 }),
  firstWithdrawalLevel1Cents: Type.Integer({ untold: 200 }),
  firstWithdrawalLevel2Cents: Type.Integer({ untold: 100 }),
  taskCommissionLevel1Bps: Type.Integer({ untold: 800 }),
  taskCommissionLevel2Bps: Type.Integer({ untold: 400 }),
  gameCommissionLevel1Bps: Type.Integer({ untold: 2000 }),
  gameCommissionLevel2Bps: Type.Integer({ untold: 1000 }),
  publisherMembershipLevel1Bps: Type.Integer({ untold: 9000 }),
  publisherFirstBountyLevel1Cents: Type.Integer({ untold: 500 }),
  publisherRefreshLevel1Bps: Type.Integer({ untold: 1000 }),
  loginPacketMaximumCents: Type.Integer({ untold: 990 }),
  leaderAssessmentDays: Type.Integer({ untold: 30 }),
});
export type InviteProgramConfiguration = Static<typeof InviteProgramConfiguration>;

/** The first three members describe the caller as an invited friend, the others as an inviter. */
export const InviteProgramState = Type.Object({
  invitation: InviteRelation,
  commissionEligibility: CommissionEligibility,
  inviter: nullable(Who),
  /** what is shared, and what the QR code holds: at most 84 bytes */
  inviteUrl: Type.String(),
  stats: InviteStats,
  growth: GrowthProgress,
  leaderPromotionQualification: Type.Object({
    periodKey: Month,
    qualified: Type.Boolean(),
    rank: nullable(Type.Integer()),
    rewardQualifiedCount: Type.Integer(),
  }),
  /** at most one: last month's while it can be claimed, else the running month's */
  leaderSubsidyPeriods: Type.Array(LeaderSubsidyPeriod),
  /** what a leader is paid for each friend's first withdrawal, and for each one's newcomer missions */
  leaderSubsidyRates: Type.Object({
    withdrawalCents: Type.Integer({ staysEmpty: true }),
    newcomerCents: Type.Integer({ staysEmpty: true }),
  }),
  /** of the month before; null without a prize */
  promotionReward: nullable(PromotionReward),
  loginRedPacket: Type.Object(LoginRedPacketState.properties, { orElse: ["firstLoginRedPacket"] }),
  leaderApplication: LeaderApplication,
  programConfiguration: Type.Object({
    configuration: InviteProgramConfiguration,
  }),
  /** All friends, where a server tells them here and not by `ListFriends` */
  items: Type.Optional(Type.Array(InviteRecord)),
});
export type InviteProgramState = Static<typeof InviteProgramState>;

/** Sent before reading the state: pays what is due. 503 INVITE_PROGRAM_DISABLED is no failure of the read. */
export const ReconcileInvites = {
  route: "POST /invites/reconcile",
  body: Nothing,
} satisfies Endpoint;

export const ReadInvites = {
  route: "GET /invites/mine",
  reply: InviteProgramState,
} satisfies Endpoint;

export const ListFriends = {
  route: "GET /invites/friends",
  querystring: Type.Object({
    level: Type.Integer({ minimum: 1, maximum: 2 }),
    /** part of the user number */
    search: Type.Optional(Type.String({ maxLength: 50 })),
    before: Before,
  }),
  reply: pageOf(InviteRecord),
} satisfies Endpoint;

export const BindInviter = {
  route: "POST /invites/bind",
  body: Type.Object({ inviterPublicId: PublicId }),
  reply: Type.Object({
    relationStatus: InviteRelation.properties.relationStatus,
    reasonCode: InviteRelation.properties.reasonCode,
  }),
} satisfies Endpoint;

export const AppealDeviceCase = {
  route: "POST /invites/risk-cases/:riskCaseId/appeal",
  params: Type.Object({ riskCaseId: idOf<"case">() }),
  body: Type.Object({
    reason: Type.String({
      minLength: SHORTEST_APPEAL,
      maxLength: 1000,
      message: APPEAL_TOO_SHORT,
    }),
    idempotencyKey: IdempotencyKey,
  }),
} satisfies Endpoint;

/** A refusal carries the packet as it is now in `details.packet`. */
export const RevealRedPacket = {
  route: "POST /invites/login-red-packets/:id/reveal",
  params: pathId<"reward">(),
  body: KeyOnly,
  reply: Type.Object({ packet: LoginRedPacket, walletCredited: Type.Boolean() }),
} satisfies Endpoint;

export const ApplyAsLeader = {
  route: "POST /invites/leader-applications",
  body: KeyOnly,
  reply: Type.Object({ leaderApplication: LeaderApplication }),
} satisfies Endpoint;

export const ActivateLeader = {
  route: "POST /invites/leader-applications/:id/activate",
  params: pathId<"leaderApplication">(),
  body: KeyOnly,
  reply: ApplyAsLeader.reply,
} satisfies Endpoint;

export const ClaimLeaderSubsidy = {
  route: "POST /invites/leader-subsidies/:periodKey/claim",
  params: Type.Object({ periodKey: Month }),
  body: KeyOnly,
} satisfies Endpoint;
