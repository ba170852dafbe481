/*
 * Reads the growth settings by key through `configured`, on whichever connection or transaction
 * the caller passes. No state is kept here between calls. Board rules come as one list from
 * `boardRules`, and `rulesOf` then picks a board from it without touching the database.
 */
import assert from "node:assert";
import type { InviteProgramConfiguration } from "../../contract/invites";
import type { RewardConfiguration } from "../../contract/rewards";
import { Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import type { Board } from "../database/schema";
import { configured } from "../records/configuration";
import type { ConfiguredGrowthTier, LeaderTerms } from "./configured-terms";

type Source = Database | Tx;

/**
 * Returned even while the programme is off: `updateRow` checks `enabled` itself, to add no new
 * friends yet still update the stored ones.
 */
export const inviteProgramme = (db: Source) => configured<InviteProgramConfiguration>(db, "invite_program");

/** For what only leads to rewards: it is refused while the programme is off. */
export async function runningProgramme(db: Source): Promise<InviteProgramConfiguration> {
  const programme = await inviteProgramme(db);
  if (programme.enabled) return programme;
  throw new Refusal("INVITE_PROGRAM_DISABLED", "邀请活动暂未开放", { status: 503 });
}

export const growthTiers = (db: Source) => configured<ConfiguredGrowthTier[]>(db, "growth_tiers");
export const leaderTerms = (db: Source) => configured<LeaderTerms>(db, "leader_terms");

/** A board without prizes names no time to claim them. */
export async function boardRules(db: Source): Promise<RewardConfiguration[]> {
  const boards = await configured<RewardConfiguration[]>(db, "reward_boards");
  // Spreads into a new object, so what `configured` returned stays unchanged.
  return boards.map((board) => (board.tiers.length > 0 ? board : { ...board, claimWindow: "" }));
}

export function rulesOf(boards: RewardConfiguration[], board: Board): RewardConfiguration {
  const rules = boards.find(({ activityType }) => activityType === board);
  // A missing board throws an assertion error, not a `Refusal`; it also narrows `rules` from
  // undefined.
  assert(rules, `no rules for the ${board} board`);
  return rules;
}
