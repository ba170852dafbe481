import { type Static, Type } from "typebox";
import { Cents, KeyOnly, listOf, Month, nullable } from "./common";
import type { Endpoint } from "./endpoint";

const ActivityType = Type.Enum(["task", "game", "promotion"]);

const RewardBoardRow = Type.Object({
  rank: Type.Integer(),
  /** masked */
  displayName: Type.String(),
  publicId: Type.Optional(Type.String()),
  /** cents on the task and game boards, friends on the promotion board */
  metric: Type.Integer({ orElse: ["rewardCents"] }),
  prizeCents: Cents,
  rewardQualifiedCount: Type.Optional(Type.Integer()),
});

export const RewardBoard = Type.Object({
  activityType: ActivityType,
  period: Month,
  claimWindow: Type.String(),
  tieBreak: Type.String(),
  minimumQualifiedCount: Type.Optional(Type.Integer()),
  /** ranks 1 to 100, without gaps */
  items: Type.Array(RewardBoardRow),
  /** the caller's; gap: to the rank above, without a rank to the least metric that is ranked */
  mine: Type.Object({
    rank: nullable(Type.Integer()),
    metric: Type.Integer(),
    gap: Type.Integer({ staysEmpty: true }),
    /** Only verified accounts are ranked, and the caller's is not one. */
    needsRealName: Type.Boolean(),
  }),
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
  /** without a period: the running month */
  querystring: Type.Object({ period: Type.Optional(Month) }),
  reply: Type.Object({
    boards: Type.Object({
      task: RewardBoard,
      game: RewardBoard,
      promotion: RewardBoard,
    }),
    period: Month,
    /** The task board's, where a server has no other */
    items: Type.Optional(Type.Array(RewardBoardRow)),
  }),
} satisfies Endpoint;

export const ListRewardConfigurations = {
  route: "GET /reward-configurations",
  reply: listOf(RewardConfiguration),
} satisfies Endpoint;

export const ClaimPromotionPrize = {
  route: "POST /leaderboards/rewards/promotion/:periodKey/claim",
  params: Type.Object({ periodKey: Month }),
  body: KeyOnly,
} satisfies Endpoint;

/**
 * Nothing in the request names the month. So the app must not use a key in the next month: it would get the old
 * reply.
 */
export const ClaimMilestone = {
  route: "POST /growth-rewards/:targetCount/claim",
  params: Type.Object({ targetCount: Type.Integer({ minimum: 1 }) }),
  body: KeyOnly,
} satisfies Endpoint;
