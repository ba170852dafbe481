import type { GrowthTier, InviteRecord } from "../contract/invites";
import type { RewardConfiguration } from "../contract/rewards";

/** A friend qualifies only with one task income above this. */
export const QUALIFYING_INCOME_CENTS = 70;

/** So long a red packet can be opened. */
export const RED_PACKET_HOURS = 24;

export const SHOWN_RANKS = 100;

/** Its tasks count on the game board too. */
export const GAME_CATEGORY = "游戏试玩";

/** The least metric that has a rank: cents, or friends on the promotion board. */
export function leastRanked({
  activityType,
  minimumQualifiedCount = 3,
}: Pick<RewardConfiguration, "activityType" | "minimumQualifiedCount">): number {
  return { task: 30_00, game: 20_00, promotion: minimumQualifiedCount }[activityType];
}

export function prizeOf({ tiers }: RewardConfiguration, rank: number): number {
  return tiers.find(({ rankFrom, rankTo }) => rank >= rankFrom && rank <= rankTo)?.rewardCents ?? 0;
}

export function milestoneStatus(
  tier: Pick<GrowthTier, "targetCount" | "qualifiedCount" | "pendingReviewCount">,
  isClaimed: boolean,
): GrowthTier["status"] {
  if (isClaimed) return "claimed";
  if (tier.qualifiedCount >= tier.targetCount) return "claimable";
  return tier.qualifiedCount + tier.pendingReviewCount >= tier.targetCount ? "pending_review" : "in_progress";
}

/** `search`: part of the user number */
export const isListedFriend = (
  { level, publicId }: Pick<InviteRecord, "level" | "publicId">,
  asked: { level?: number | undefined; search?: string | undefined },
) => level === asked.level && publicId.includes(asked.search ?? "");

export const commissionCents = (cents: number, bps: number) => Math.floor((cents * bps) / 10_000);

/** Of both levels. Together they never exceed what the platform earned on the sign-up; the second is cut first. */
export function taskCommissions(
  incomeCents: number,
  [firstBps, secondBps]: [number, number],
  ceilingCents: number,
): [number, number] {
  const first = Math.min(commissionCents(incomeCents, firstBps), ceilingCents);
  return [first, Math.min(commissionCents(incomeCents, secondBps), ceilingCents - first)];
}

/** What a red packet holds, but for one in a hundred */
export const usualRedPacket = { leastCents: 30, mostCents: 60 };

/** `draw` gives a whole number from one to below the other. */
export function redPacketCents(maximumCents: number, draw: (least: number, above: number) => number): number {
  const { leastCents, mostCents } = usualRedPacket;
  if (maximumCents > mostCents && draw(0, 100) === 0) return draw(mostCents + 1, maximumCents + 1);
  return Math.min(draw(leastCents, mostCents + 1), maximumCents);
}
