import { type Static, Type } from "typebox";
import { Cents, Iso, KeyOnly, listOf, nullable } from "./common";
import type { Endpoint } from "./endpoint";

export const Benefit = Type.Object({
  id: Type.String(),
  type: Type.Enum(["newcomer", "daily"]),
  title: Type.String({ untold: "平台福利" }),
  description: Type.String(),
  rewardCents: Cents,
  progress: Type.Integer(),
  target: Type.Integer({ untold: 1, orElse: ["requiredCount"] }),
  claimed: Type.Boolean({ orElse: ["claimedToday"] }),
  claimable: Type.Boolean(),
  claimDate: nullable(Type.String()),
  /** on every newcomer mission: the end of the programme; on a daily one only when it is limited, as yesterday's is */
  endsAt: Type.Optional(Iso),
  /** True while this tells of yesterday: it was done then, and its reward can be claimed until noon. */
  leftOver: Type.Optional(Type.Boolean()),
  /** Whether `progress` begins anew each day */
  progressScope: Type.Enum(["daily", "campaign"]),
  validityDays: Type.Optional(Type.Integer()),
  requiresPreviousCampaign: Type.Boolean(),
  prerequisiteMet: Type.Boolean({ untold: true }),
  /** True if the mission is paid only to verified accounts and the caller's is not verified. */
  needsRealName: Type.Boolean(),
  requiresWechatBinding: Type.Boolean(),
  wechatBindingMet: Type.Boolean({ untold: true }),
  requiredBindingType: nullable(Type.Enum(["alipay", "wechat"])),
  conditionType: Type.Enum(["approved_tasks", "game_tasks", "featured_tasks", "withdrawal"]),
  minTaskRewardCents: Cents,
});
export type Benefit = Static<typeof Benefit>;

export const ListBenefits = {
  route: "GET /benefits",
  reply: listOf(Benefit),
} satisfies Endpoint;

/** Nothing in the request names the day. So the app must not use a key on the next day: it would get the old reply. */
export const ClaimBenefit = {
  route: "POST /benefits/:id/claim",
  params: Type.Object({ id: Type.String({ maxLength: 200 }) }),
  body: KeyOnly,
  reply: Type.Object({ benefit: Benefit }),
} satisfies Endpoint;
