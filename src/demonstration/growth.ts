/*
 * Simulates missions, invitations, red packets and leaderboards with fixed figures, and pays what
 * they earn into the wallet. Each payout goes through one claim function, which refuses a key it
 * has seen, marks it and then pays. The keys carry a kind and mostly a day or month, so the same
 * reward opens again in the next period. The states shown to the user are worked out from these
 * same keys on each request, so the text of a key must match wherever it is built.
 */
import type { Benefit } from "../../contract/benefits";
import type { Id } from "../../contract/common";
import type { InviteProgramState, InviteRecord, LoginRedPacket } from "../../contract/invites";
import type { RewardBoard, RewardConfiguration } from "../../contract/rewards";
import { chinaDay, chinaMonth } from "../../rules/china-time";
import { isListedFriend, milestoneStatus, prizeOf } from "../../rules/growth";
import { claimWindow, isWithin, monthBefore } from "../../rules/months";
import { missions } from "../../server/starting-data/benefit-missions";
import { leaders, program, tiers } from "../../server/starting-data/invitations";
import { boards } from "../../server/starting-data/reward-boards";
import { refusal, type SimulatedRequest } from "../client/demonstration";
import { sampleUser } from "./account";
import { hoursAgo } from "./hours-ago";
import { keptMarks } from "./kept";
import { invitationIncome, payReward } from "./wallet";

/** Friends, ranks and progress are samples that stand still. What they earn is claimed once, into the wallet. */
export const growthAnswers = {
  "GET /benefits": () => ({ items: benefits() }),
  "POST /benefits/:id/claim": claimBenefit,
  "POST /invites/reconcile": () => ({}),
  "GET /invites/mine": invitations,
  "GET /invites/friends": ({ query }: SimulatedRequest) => ({
    items: friends.filter((friend) =>
      isListedFriend(friend, { level: Number(query.get("level")), search: query.get("search") ?? "" }),
    ),
    nextBefore: null,
  }),
  "POST /invites/login-red-packets/:id/reveal"() {
    // Throws if today's packet was already opened. The packet is built after the claim so that the
    // answer shows it as claimed.
    claim(`packet:${today()}`, PACKET_CENTS, "好友首登微信红包");
    return { packet: packet(), walletCredited: true };
  },
  "POST /growth-rewards/:id/claim"({ id }: { id: string }) {
    // The id in the path is the tier's target as text: "10" finds the tier whose targetCount is
    // 10.
    const tier = tiers.find(({ targetCount }) => `${targetCount}` === id);
    claim(`milestone:${month()}:${id}`, tier?.rewardCents ?? 0, "裂变奖励");
  },
  "POST /leaderboards/rewards/promotion/:id/claim": () =>
    claim(`prize:${month()}`, PRIZE_CENTS, "推广榜奖金"),
  "POST /invites/leader-subsidies/:id/claim": () => claim(`subsidy:${month()}`, SUBSIDY_CENTS, "掌门人补贴"),
  "GET /reward-configurations": () => ({ items: boards }),
  "GET /leaderboards/rewards"({ query }: SimulatedRequest) {
    // Without a period in the query the current month is used. The period labels the boards but
    // does not change their figures.
    const period = query.get("period") ?? month();
    return {
      period,
      boards: Object.fromEntries(boards.map((one) => [one.activityType, board(one, period)])),
    };
  },
};

/**
 * Amounts are in cents and the underscore sets off the last two digits: 20_00 is 2000 cents, or 20
 * yuan.
 */
const [PACKET_CENTS, PRIZE_CENTS, SUBSIDY_CENTS] = [58, 20_00, 5_00];
/**
 * Must equal the number of friends marked "QUALIFIED" in the list below, which has three.
 */
const QUALIFIED_FRIENDS = 3;
const TASKS_TODAY = 4;

const today = () => chinaDay(new Date());
const month = () => chinaMonth(new Date());

/**
 * One store serves all kinds of reward; the prefixes packet, milestone, prize, subsidy and mission
 * keep their keys apart.
 */
const claims = keptMarks("korvel-growth-claims-v1");

function claim(key: string, cents: number, reason: string) {
  if (claims.has(key)) throw refusal("奖励已领取");
  // Marked before paying, so a second claim with this key stops at the check above.
  claims.add(key);
  // The prefix of the key also picks the wallet entry's type, so mission keys must go on beginning
  // with "mission".
  payReward(key.startsWith("mission") ? "benefit_reward" : "invite_reward", cents, reason);
}

/**
 * A daily mission's key ends in the day, so it can be claimed again tomorrow. For other types that
 * part is empty, which allows a single claim.
 */
const missionKey = ({ id, type }: Pick<Benefit, "id" | "type">) =>
  `mission:${id}:${type === "daily" ? today() : ""}`;

function benefits(): Benefit[] {
  // Takes after and requiredBindingType out of the mission, so that after does not reach the
  // answer through the spread below.
  return missions.map(({ after, requiredBindingType = null, ...mission }) => {
    // The sample tasks count only for missions that accept tasks paying under 100 cents.
    const isCounted = mission.conditionType === "approved_tasks" && mission.minTaskRewardCents < 100;
    // Capped at the target: with 4 tasks done, a target of 3 shows 3 and is reached, while a
    // target of 10 shows 4 and is not.
    const progress = isCounted ? Math.min(TASKS_TODAY, mission.target) : 0;
    const claimed = claims.has(missionKey(mission));
    // Claimable needs progress equal to the target, which the cap above makes possible. The
    // mission named by after is looked up as a newcomer one, whose key has no day, so having
    // claimed it counts for good.
    return {
      ...mission,
      progress,
      claimed,
      claimable: !claimed && progress === mission.target,
      claimDate: claimed ? today() : null,
      progressScope: mission.conditionType === "withdrawal" ? "campaign" : "daily",
      requiresPreviousCampaign: after !== undefined,
      prerequisiteMet: !after || claims.has(missionKey({ id: after, type: "newcomer" })),
      needsRealName: false,
      requiresWechatBinding: requiredBindingType === "wechat",
      wechatBindingMet: true,
      requiredBindingType,
    };
  });
}

function claimBenefit({ id }: { id: string }) {
  // Builds the missions anew instead of relying on what the page last showed. An unknown id is
  // refused like an unfinished mission.
  const benefit = benefits().find((one) => one.id === id);
  if (!benefit?.claimable) throw refusal("尚未满足领取条件");
  claim(missionKey(benefit), benefit.rewardCents, benefit.title);
  // The benefit was read before the claim, so both flags are set by hand.
  return { benefit: { ...benefit, claimed: true, claimable: false } };
}

/**
 * Must agree with the stats in invitations: four friends at level 1, one at level 2, and one bound
 * today. The times are fixed when the module loads.
 */
const friends: InviteRecord[] = [
  {
    level: 1,
    publicId: "731904",
    displayName: "小满",
    boundAt: hoursAgo(0),
    qualificationReasonCode: "WECHAT_REAL_NAME_NOT_VERIFIED",
  },
  {
    level: 1,
    publicId: "640258",
    displayName: "阿禾",
    boundAt: hoursAgo(30),
    qualificationReasonCode: "QUALIFIED",
  },
  {
    level: 1,
    publicId: "418377",
    displayName: "南风",
    boundAt: hoursAgo(52),
    qualificationReasonCode: "QUALIFIED",
  },
  {
    level: 1,
    publicId: "295816",
    displayName: "青柠",
    boundAt: hoursAgo(75),
    qualificationReasonCode: "QUALIFIED",
  },
  { level: 2, publicId: "850463", displayName: "木子", boundAt: hoursAgo(26) },
];

/** A new one every day */
function packet(): LoginRedPacket {
  // The key contains the day, so after midnight in China no claim is found and the packet is
  // pending again.
  const state = claims.has(`packet:${today()}`)
    ? { status: "claimed" as const, rewardCents: PACKET_CENTS }
    : { status: "pending" as const };
  // The day serves as the id, and hoursAgo(-24) lies 24 hours ahead, so the expiry moves along
  // with each reading.
  return {
    id: today() as Id<"reward">,
    reason: "",
    createdAt: hoursAgo(0),
    expiresAt: hoursAgo(-24),
    ...state,
  };
}

function invitations(): InviteProgramState {
  // Every tier is measured against the same counts; only its target and its claim set it apart.
  const counts = { qualifiedCount: QUALIFIED_FRIENDS, pendingReviewCount: 0 };
  const claimedTargets = tiers
    .map((tier) => tier.targetCount)
    .filter((target) => claims.has(`milestone:${month()}:${target}`));
  // Prizes are for the month before, and can be claimed while now lies in that month's claim
  // window.
  const closed = monthBefore(month());
  const canClaim = isWithin(new Date(), claimWindow(closed));
  // Having claimed outweighs the window, so a claimed reward still reads "claimed" after the
  // window has shut. The key uses the current month, as the claim answers do.
  const statusOf = (what: string) =>
    claims.has(`${what}:${month()}`) ? "claimed" : canClaim ? "claimable" : "expired";
  // The subsidy shows the closed month while its window is open, and otherwise the current month
  // as "waiting".
  const periodKey = canClaim ? closed : month();
  // Holds one packet or none, so its length can serve as the pending count.
  const pendingPackets = [packet()].filter(({ status }) => status === "pending");
  // The assessment ends at 120 hours ago plus its length: for 7 days, 120 - 168 is -48, which is
  // 48 hours ahead. The largest packet is divided by 100 because this field is in yuan.
  return {
    invitation: {
      relationStatus: "bound",
      relationBindingSource: "registration",
      inviterId: "276689",
      displayInviterType: "user",
      displayInviterName: "276689",
      reasonCode: null,
      riskCaseId: null,
      appealAvailable: false,
      appealStatus: "",
    },
    commissionEligibility: { eligible: true, reasonCode: null, eligibleFrom: null },
    inviter: { publicId: "276689", displayName: "276689" },
    inviteUrl: `https://example.com/register?inviteCode=${sampleUser.publicId}`,
    stats: {
      level1Count: 4,
      level2Count: 1,
      totalCount: 5,
      todayLevel1Count: 1,
      todayLevel2Count: 0,
      ...invitationIncome(),
    },
    growth: {
      completedLevel1Count: QUALIFIED_FRIENDS,
      totalRewardCents: tiers.reduce((sum, { rewardCents }) => sum + rewardCents, 0),
      claimedTargets,
      tiers: tiers.map((tier) => ({
        ...tier,
        ...counts,
        reason: "",
        status: milestoneStatus({ ...tier, ...counts }, claimedTargets.includes(tier.targetCount)),
      })),
    },
    leaderPromotionQualification: {
      periodKey: month(),
      qualified: true,
      rank: 6,
      rewardQualifiedCount: QUALIFIED_FRIENDS,
    },
    leaderSubsidyRates: leaders,
    leaderSubsidyPeriods: [
      {
        periodKey,
        status: canClaim ? statusOf("subsidy") : "waiting",
        amountCents: SUBSIDY_CENTS,
        reason: "",
        withdrawalCount: 3,
        newcomerCount: 2,
        availableAt: claimWindow(periodKey).start.toISOString(),
        expiresAt: claimWindow(periodKey).end.toISOString(),
      },
    ],
    promotionReward: { status: statusOf("prize"), periodKey: closed, rewardCents: PRIZE_CENTS, reason: "" },
    loginRedPacket: {
      maximumReward: program.loginPacketMaximumCents / 100,
      pendingCount: pendingPackets.length,
      pendingPackets,
      packets: [packet()],
    },
    leaderApplication: {
      status: "active",
      appliedAt: hoursAgo(120),
      assessmentStartsAt: hoursAgo(120),
      assessmentEndsAt: hoursAgo(120 - 24 * program.leaderAssessmentDays),
      qualifiedAt: hoursAgo(100),
      activatedAt: hoursAgo(99),
      targetLevel1Count: 10,
      rewardQualifiedLevel1Count: 10,
    },
    programConfiguration: { configuration: program },
  };
}

/**
 * One row for each activity type, highest first, with the sample user's own figure last. The
 * promotion row ends in QUALIFIED_FRIENDS so that it agrees with the invitation page.
 */
const metrics = {
  task: [4992_06, 3871_40, 2640_15, 1988_00, 145_00, 126_30],
  game: [1260_50, 934_20, 702_00, 415_80, 80_00, 48_60],
  promotion: [46, 31, 18, 9, 5, QUALIFIED_FRIENDS],
};

/** The sample user is sixth on each. */
function board(rules: RewardConfiguration, period: string): RewardBoard {
  // Matches the rows by position, so the sixth name is the sample user's; a seventh figure would
  // get an empty name.
  const names = ["林***舟", "陈***雨", "苏***安", "何***川", "周***禾", "榕***1"];
  const all = metrics[rules.activityType];
  // Takes the last two figures, the rank above and the user's own. For tasks these are 145_00 and
  // 126_30, which makes a gap of 18_70.
  const [above = 0, metric = 0] = all.slice(-2);
  return {
    ...rules,
    period,
    items: all.map((metric, index) => ({
      rank: index + 1,
      displayName: names[index] ?? "",
      metric,
      prizeCents: prizeOf(rules, index + 1),
    })),
    mine: { rank: all.length, metric, gap: above - metric, needsRealName: false },
  };
}
