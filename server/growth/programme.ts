import assert from "node:assert";
import type { InviteProgramConfiguration } from "../../contract/invites";
import type { RewardConfiguration } from "../../contract/rewards";
import type { Database, Tx } from "../database/connection";
import type { Board } from "../database/schema";
import { configured } from "../records/configuration";
import type { ConfiguredGrowthTier, LeaderTerms } from "./configured-terms";

type Source = Database | Tx;

export const inviteProgramme = (db: Source) => configured<InviteProgramConfiguration>(db, "invite_program");
export const growthTiers = (db: Source) => configured<ConfiguredGrowthTier[]>(db, "growth_tiers");
export const leaderTerms = (db: Source) => configured<LeaderTerms>(db, "leader_terms");
export const boardRules = (db: Source) => configured<RewardConfiguration[]>(db, "reward_boards");

export function rulesOf(boards: RewardConfiguration[], board: Board): RewardConfiguration {
  const rules = boards.find(({ activityType }) => activityType === board);
  assert(rules, `no rules for the ${board} board`);
  return rules;
}
