/*
 * Writes the texts of the ten benefits from the programme's configuration, the user's invitation
 * state and the prize rules. Four builders each make a group, and their results are joined in a
 * fixed order. Money arrives in cents and shares as rates, and both leave as finished text, so the
 * hub and the detail page only place them. The list is built anew on each call and stores nothing.
 */
import type { InviteProgramState } from "../../contract/invites";
import { RED_PACKET_HOURS, usualRedPacket } from "../../rules/growth";
import { CLAIM_WINDOW } from "../../rules/months";
import { leastFriends, prizePoolCents } from "./boards";
import { promisedText, rateText, totalText } from "./parts";
import { conditions, NO_PRIZES, prizesText } from "./rule-texts";

/** One of the ten things that inviting earns */
export interface InviteBenefit {
  /**
   * Other modules compare this text to choose a card's content, the extra leader cards and the
   * next step, so renaming one means changing them too.
   */
  id: string;
  icon: string;
  title: string;
  /**
   * Finished text and not always an amount: it may also be a pair of rates or a phrase such as
   * 双项补贴.
   */
  reward: string;
  summary: string;
  /**
   * A label to show, not a state to test. The leader's says 需主动申请 even after he has applied.
   */
  status: string;
  /** Who counts */
  target: string;
  settlement: string;
  /**
   * Shown as a numbered list in this order.
   */
  conditions: string[];
}

/**
 * Gives 3 + 3 + 3 + 1 entries. The hub groups the first three and numbers the rest by position, so
 * the order is part of the result.
 */
export function inviteBenefits(state: InviteProgramState): InviteBenefit[] {
  return [...firstSteps(state), ...shares(state), ...contests(state), redPacket(state)];
}

/**
 * `realName` is a function and is called whenever the benefits are built; the others are plain
 * texts. Calling it here once would freeze its wording at load.
 */
const { realName, ownDevice, countedTasks, milestoneEnd, qualifiedFriend } = conditions;
const RUNNING = "进行中";

function firstSteps({ programConfiguration: { configuration } }: InviteProgramState): InviteBenefit[] {
  // `target` and `deed` make up the title and the summary: 一级好友 and 新手福利 give 一级好友完成新手福利. The
  // three benefits thus differ only in what is passed in.
  const once = (
    id: string,
    icon: string,
    target: string,
    deed: string,
    cents: number,
    condition: string,
  ) => ({
    id,
    icon,
    target,
    title: `${target}完成${deed}`,
    reward: `奖励您${promisedText(cents)}`,
    summary: `每有一位${target}完成${deed}，您就获得一次奖励。`,
    status: RUNNING,
    settlement: "条件全部满足后自动存入您的收益钱包，每位好友一次；好友之后才完成实名的，届时发放。",
    conditions: [condition, realName(), ownDevice],
  });
  const newcomer = "好友与您绑定后，在新人福利有效期内完成全部新人福利任务。";
  const withdrawal = "好友绑定邀请关系后，其收益钱包的终身首次提现成功到账。";
  // The id "first-task" belongs to the first withdrawal of a second-level friend; only the level
  // and the amount set it apart from "identity".
  return [
    once("register", "新", "一级好友", "新手福利", configuration.newcomerLevel1Cents, newcomer),
    once("identity", "提", "一级好友", "首次提现", configuration.firstWithdrawalLevel1Cents, withdrawal),
    once("first-task", "提", "二级好友", "首次提现", configuration.firstWithdrawalLevel2Cents, withdrawal),
  ];
}

function shares({ programConfiguration: { configuration } }: InviteProgramState): InviteBenefit[] {
  const rates = (first: number, second: number) => `一级${rateText(first)} · 二级${rateText(second)}`;
  // Common to the two income shares. It is spread first, so a field written after it would win.
  // The third benefit counts first-level friends only and writes its own.
  const share = {
    status: RUNNING,
    target: "一级、二级好友",
    settlement:
      "好友的收入到账后，分成自动存入您的收益钱包，不足1分的部分不计；分成由平台支付，不扣减好友的收入。",
  };
  const fromThenOn = "只计算好友满足全部条件之后的新收益，之前的不累计、不补发。";
  return [
    {
      ...share,
      id: "task-share",
      icon: "分",
      title: "悬赏任务分成",
      reward: rates(configuration.taskCommissionLevel1Bps, configuration.taskCommissionLevel2Bps),
      summary: "好友每完成一个悬赏任务，您都按其到账收入获得分成。",
      conditions: [
        "好友的任务审核通过并到账。两级分成合计不超过平台在该任务单上的收入，超出时先减少二级分成。",
        realName(),
        ownDevice,
        fromThenOn,
      ],
    },
    {
      ...share,
      id: "game-share",
      icon: "游",
      title: "游戏试玩分成",
      reward: rates(configuration.gameCommissionLevel1Bps, configuration.gameCommissionLevel2Bps),
      summary: "好友在合作试玩平台获得收入，您按比例获得分成；合作平台接入后生效。",
      conditions: [
        "只适用于合作试玩平台的收入。任务大厅里的“游戏试玩”类悬赏按悬赏任务分成计算。",
        realName(),
        ownDevice,
        fromThenOn,
      ],
    },
    {
      id: "first-bounty",
      icon: "赏",
      title: "邀请悬赏主奖励",
      reward: "三层奖励",
      summary: "一级好友开通会员、发布悬赏、购买刷新包，您都有奖励。",
      status: "重点福利",
      target: "一级好友",
      settlement: `条件满足后自动存入您的收益钱包。${realName()}${ownDevice}`,
      conditions: [
        `好友终身首次付费购买会员，奖励实付金额的${rateText(configuration.publisherMembershipLevel1Bps)}，每位好友一次；已通过官方活动退回会员费的订单不计。`,
        `好友的悬赏上架，并首次审核通过一个任务单后，奖励${promisedText(configuration.publisherFirstBountyLevel1Cents)}，每位好友一次。`,
        `好友完成三方实名后每次购买刷新包，奖励实付金额的${rateText(configuration.publisherRefreshLevel1Bps)}，长期有效。`,
      ],
    },
  ];
}

function contests({
  growth,
  leaderApplication,
  leaderSubsidyRates: rates,
  programConfiguration,
}: InviteProgramState): InviteBenefit[] {
  const { leaderAssessmentDays } = programConfiguration.configuration;
  // Empty when the board has no prizes. Reward, summary, settlement and the last condition all
  // depend on it, so they cannot contradict each other.
  const prizes = prizesText("promotion");
  // The pool counts a tier once for each of its ranks: ranks 2 to 3 at 500 cents add 1000. Without
  // prizes the condition that lists them is left out altogether, since an empty text would still
  // take a number. The least number of friends comes from the same rules as the board's threshold.
  return [
    {
      id: "ranking",
      icon: "榜",
      title: "月度推广榜",
      reward: prizes ? totalText(prizePoolCents("promotion")) : "未设奖金",
      summary: `按本期推广达标好友人数排名，${prizes ? "名次靠前即可获得奖金。" : NO_PRIZES}`,
      status: RUNNING,
      target: "推广用户",
      settlement: prizes
        ? `月末结榜，${CLAIM_WINDOW}在推广榜单页手动领取，存入收益钱包，逾期失效。`
        : NO_PRIZES,
      conditions: [
        qualifiedFriend,
        `${realName()}${countedTasks}`,
        `您已完成实名认证，且至少有${leastFriends()}名推广达标好友才进入榜单，人数相同按较早达到当前人数者优先。`,
        ...(prizes ? [`本期奖金：${prizes}。`] : []),
      ],
    },
    {
      id: "milestone",
      icon: "阶",
      title: "裂变阶梯奖",
      reward: totalText(growth.totalRewardCents),
      summary: "本期达标好友每达到一档人数，就能领取一档奖励，多档可累计。",
      status: RUNNING,
      target: "本期推广达标一级好友",
      settlement: `达到人数后在裂变奖励页逐档领取，存入收益钱包；进度按月重置，${milestoneEnd}`,
      conditions: [
        qualifiedFriend,
        `${realName()}${countedTasks}`,
        "与推广榜共用同一份达标好友名单，每位好友每期只计一次。",
      ],
    },
    {
      id: "leader",
      icon: "掌",
      title: "掌门人补贴",
      reward: "双项补贴",
      summary: "达标开通后，按月享受两项一级好友补贴",
      status: "需主动申请",
      target: "推广用户",
      settlement: `进入当月推广榜最终榜单后，${CLAIM_WINDOW}在本页手动领取，存入收益钱包，逾期失效。`,
      conditions: [
        `申请后${leaderAssessmentDays}天内新增${leaderApplication.targetLevel1Count}名推广达标好友即通过考核，申请前的邀请不计入；未通过可重新申请。`,
        "通过考核后须手动开通；补贴只统计开通之后、当月新绑定且完成三方实名的一级好友。",
        `提现人数补贴：按上述好友中，当月终身首次提现到账的人数计算${each(rates.withdrawalCents)}。`,
        `新人福利补贴：按上述好友中，当月完成全部新人福利任务的人数计算${each(rates.newcomerCents)}。`,
      ],
    },
  ];
}

/** Not every server tells the rate. */
const each = (cents: number | undefined) => (cents === undefined ? "" : `，每人${promisedText(cents)}`);

function redPacket({ programConfiguration: { configuration } }: InviteProgramState): InviteBenefit {
  const most = promisedText(configuration.loginPacketMaximumCents);
  const { leastCents, mostCents } = usualRedPacket;
  // Says what most packets hold only if the maximum lies above the usual range. With a maximum
  // equal to `mostCents` this is false, and `usual || ""` below keeps the word "false" out of the
  // sentence.
  const usual =
    configuration.loginPacketMaximumCents > mostCents &&
    `绝大多数为${promisedText(leastCents)}至${promisedText(mostCents)}，`;
  return {
    id: "login-red-packet",
    icon: "包",
    title: "好友首登微信红包",
    reward: `最高${most}`,
    summary: "每位符合条件的一级好友带来一次拆红包机会，多邀多得",
    status: "限时领取",
    target: "一级好友",
    settlement: "在邀请好友页点击“拆红包”，复核通过后立即存入收益钱包。",
    conditions: [
      "好友是新用户，通过您的邀请链接或海报注册，或在注册时填写您的邀请码。",
      "注册之后才补填邀请人的，不产生红包。",
      "好友完成平台实名，并绑定微信；不要求绑定支付宝或提现。",
      ownDevice,
      "红包只奖励邀请人，二级好友不产生红包。",
      "每位好友只带来一个红包，注销后重新注册不再计算。",
      `金额在红包生成时随机确定，${usual || ""}单个最高${most}。`,
      `红包生成后${RED_PACKET_HOURS}小时内领取，逾期失效、不补发。`,
      "拆开时会再次核验资格；好友的注册设备正在核验的，通过后才能领取。",
      "好友因作弊被封禁的，未拆开的红包作废。",
    ],
  };
}
