/*
 * Sets the first prizes of the monthly boards and stores all boards as one version. prizes() gives
 * one tier to each rank: in prizes(288, 188) rank 1 gets 28800 cents and rank 2 gets 18800.
 */
import type { RewardConfiguration } from "../../contract/rewards";
import { CLAIM_WINDOW } from "../../rules/months";
import type { FirstVersion } from "./first-versions";

/** One prize for each rank from the first on. */
const prizes = (...yuan: number[]) =>
  yuan.map((reward, index) => ({ rankFrom: index + 1, rankTo: index + 1, rewardCents: reward * 100 }));

/**
 * Shared by the boards that rank by amount; the promotion board ranks by people and states its own
 * terms.
 */
const byAmount = {
  period: "monthly",
  claimWindow: "次月1日自动到账",
  tieBreak: "同金额按先达到该金额的时间排序",
} as const;

/** In the order of the page. */
export const boards: RewardConfiguration[] = [
  { activityType: "task", ...byAmount, tiers: prizes(288, 188, 128, 108, 78) },
  { activityType: "game", ...byAmount, tiers: prizes(188, 128, 88, 68, 38) },
  {
    activityType: "promotion",
    period: "monthly",
    claimWindow: `${CLAIM_WINDOW}手动领取`,
    tieBreak: "人数相同按较早达到当前人数者优先",
    minimumQualifiedCount: 3,
    tiers: [
      { rankFrom: 1, rankTo: 3, rewardCents: 100_00 },
      { rankFrom: 4, rankTo: 10, rewardCents: 20_00 },
    ],
  },
];

export const rewardBoards: FirstVersion[] = [{ type: "reward_boards", data: boards }];
