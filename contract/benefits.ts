import { type Static, Type } from "typebox";
import { Cents, IdempotencyKey, Iso, listOf, nullable } from "./common";

export const Benefit = Type.Object({
  id: Type.String(),
  type: Type.Enum(["newcomer", "daily"]),
  title: Type.String(),
  description: Type.String(),
  rewardCents: Cents,
  progress: Type.Integer(),
  target: Type.Integer(),
  claimed: Type.Boolean(),
  claimable: Type.Boolean(),
  claimDate: nullable(Type.String()),
  endsAt: Type.Optional(Iso),
  progressScope: Type.Enum(["daily", "campaign"]),
  validityDays: Type.Optional(Type.Integer()),
  requiresPreviousCampaign: Type.Boolean(),
  prerequisiteMet: Type.Boolean(),
  requiresWechatBinding: Type.Boolean(),
  wechatBindingMet: Type.Boolean(),
  requiredBindingType: nullable(Type.Enum(["alipay", "wechat"])),
  conditionType: Type.Enum(["approved_tasks", "game_tasks", "featured_tasks", "withdrawal"]),
  minTaskRewardCents: Cents,
});
export type Benefit = Static<typeof Benefit>;

const RewardShare = Type.Object({
  mode: Type.Enum(["percent", "fixed"]),
  value: Type.Number(),
});

export const OfficialActivity = Type.Object({
  id: Type.String(),
  title: Type.String(),
  status: Type.Enum(["active", "upcoming", "ended"]),
  summary: Type.String(),
  categoryLabel: Type.Optional(Type.String()),
  entryEnabled: Type.Boolean(),
  announcement: Type.Optional(
    Type.Object({
      title: Type.String(),
      publisher: Type.String(),
      statusLabel: Type.String(),
      items: Type.Array(Type.Object({ label: Type.String(), value: Type.String() })),
      footer: Type.String(),
    }),
  ),
  rewardConfig: Type.Optional(
    Type.Object({
      membership: RewardShare,
      firstBounty: RewardShare,
      refresh: RewardShare,
    }),
  ),
});
export type OfficialActivity = Static<typeof OfficialActivity>;

export const RefundOrder = Type.Object({
  orderNo: Type.String(),
  paidAt: Iso,
  amountCents: Cents,
});
export type RefundOrder = Static<typeof RefundOrder>;

export const OfficialRefundState = Type.Object({
  activity: OfficialActivity,
  eligibility: Type.Object({
    eligible: Type.Boolean(),
    refunded: Type.Boolean(),
    message: Type.String(),
  }),
  order: nullable(RefundOrder),
  /** only once refunded */
  refund: Type.Optional(Type.Object({ order: RefundOrder, amountCents: Cents, completedAt: Iso })),
  bountyBalanceCents: Cents,
});
export type OfficialRefundState = Static<typeof OfficialRefundState>;

const slug = Type.Object({ id: Type.String() });

export const ListBenefits = { response: { 200: listOf(Benefit) } };

export const ClaimBenefit = {
  params: slug,
  body: Type.Object({ idempotencyKey: IdempotencyKey }),
  response: { 200: Type.Object({ benefit: Benefit }) },
};

export const ListActivities = { response: { 200: listOf(OfficialActivity) } };

export const ReadActivity = {
  params: slug,
  response: { 200: OfficialRefundState },
};

export const RefundMembership = {
  params: slug,
  body: Type.Object({ idempotencyKey: IdempotencyKey }),
  response: { 200: OfficialRefundState },
};
