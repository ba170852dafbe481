import { type Static, Type } from "typebox";
import { Cents, Iso, listOf, nullable } from "./common";
import type { Endpoint } from "./endpoint";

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

export const ListBenefits = {
  route: "GET /benefits",
  response: { 200: listOf(Benefit) },
} satisfies Endpoint;
