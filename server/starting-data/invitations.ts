/*
 * Sets the first terms for inviting friends: payments and commissions, rewards by number of
 * friends, and the terms of leaders. They are three versions of different types, so one can change
 * without the others.
 */
import type { InviteProgramConfiguration } from "../../contract/invites";
import type { ConfiguredGrowthTier, LeaderTerms } from "../growth/configured-terms";
import type { FirstVersion } from "./first-versions";

/**
 * Bps are hundredths of a percent: 800 is 8%, which makes 80 cents of 10 yuan.
 */
export const program: InviteProgramConfiguration = {
  enabled: true,
  newcomerLevel1Cents: 900,
  firstWithdrawalLevel1Cents: 200,
  firstWithdrawalLevel2Cents: 100,
  taskCommissionLevel1Bps: 800,
  taskCommissionLevel2Bps: 400,
  gameCommissionLevel1Bps: 2000,
  gameCommissionLevel2Bps: 1000,
  publisherMembershipLevel1Bps: 9000,
  publisherFirstBountyLevel1Cents: 500,
  publisherRefreshLevel1Bps: 1000,
  loginPacketMaximumCents: 990,
  leaderAssessmentDays: 30,
};

/**
 * The underscore parts yuan from cents: 10_00 is 1000 cents, 10 yuan.
 */
export const tiers: ConfiguredGrowthTier[] = [
  { targetCount: 3, rewardCents: 10_00, enabled: true, sortOrder: 1 },
  { targetCount: 10, rewardCents: 50_00, enabled: true, sortOrder: 2 },
  { targetCount: 30, rewardCents: 200_00, enabled: true, sortOrder: 3 },
  { targetCount: 100, rewardCents: 800_00, enabled: true, sortOrder: 4 },
];

export const leaders: LeaderTerms = { targetCount: 10, withdrawalCents: 100, newcomerCents: 100 };

export const invitations: FirstVersion[] = [
  { type: "invite_program", data: program },
  { type: "growth_tiers", data: tiers },
  { type: "leader_terms", data: leaders },
];
