import type { Benefit } from "../../contract/benefits";
import type { GrowthTier } from "../../contract/invites";

/** What a benefit mission asks for and pays; how far a user has come is counted. */
export type BenefitMission = Pick<
  Benefit,
  | "id"
  | "type"
  | "title"
  | "description"
  | "rewardCents"
  | "target"
  | "validityDays"
  | "conditionType"
  | "minTaskRewardCents"
> & {
  /** The mission that has to be claimed before this one. */
  after?: string;
  requiredBindingType?: "alipay" | "wechat";
};

export type ConfiguredGrowthTier = Pick<GrowthTier, "targetCount" | "rewardCents" | "enabled" | "sortOrder">;

/** How many qualified friends make a leader, and the subsidy for what each later friend does. */
export interface LeaderTerms {
  targetCount: number;
  withdrawalCents: number;
  newcomerCents: number;
}
