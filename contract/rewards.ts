import { type Static, Type } from "typebox";
import { Cents, listOf } from "./common";
import type { Endpoint } from "./endpoint";

const ActivityType = Type.Enum(["task", "game", "promotion"]);

const RewardBoardRow = Type.Object({
  rank: Type.Integer(),
  publicId: Type.String(),
  /** masked */
  displayName: Type.String(),
  /** cents on the task and game boards, friends on the promotion board */
  metric: Type.Integer(),
  prizeCents: Cents,
  rewardQualifiedCount: Type.Optional(Type.Integer()),
});

export const RewardBoard = Type.Object({
  activityType: ActivityType,
  /** YYYY-MM */
  period: Type.String(),
  claimWindow: Type.String(),
  tieBreak: Type.String(),
  minimumQualifiedCount: Type.Optional(Type.Integer()),
  items: Type.Array(RewardBoardRow),
});
export type RewardBoard = Static<typeof RewardBoard>;

export const RewardConfiguration = Type.Object({
  activityType: ActivityType,
  period: Type.Literal("monthly"),
  claimWindow: Type.String(),
  tieBreak: Type.String(),
  minimumQualifiedCount: Type.Optional(Type.Integer()),
  /** the reward of each rank from rankFrom to rankTo */
  tiers: Type.Array(
    Type.Object({
      rankFrom: Type.Integer(),
      rankTo: Type.Integer(),
      rewardCents: Cents,
    }),
  ),
});
export type RewardConfiguration = Static<typeof RewardConfiguration>;

export const ReadLeaderboards = {
  route: "GET /leaderboards/rewards",
  response: {
    200: Type.Object({
      boards: Type.Object({
        task: RewardBoard,
        game: RewardBoard,
        promotion: RewardBoard,
      }),
      period: Type.String(),
    }),
  },
} satisfies Endpoint;

export const ListRewardConfigurations = {
  route: "GET /reward-configurations",
  response: { 200: listOf(RewardConfiguration) },
} satisfies Endpoint;
