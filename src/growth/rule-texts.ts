/*
 * Composes the rule texts for the earnings boards and for the invitation programme. Numbers come
 * from the rule constants and from the configuration passed in, so the wording follows them.
 * `conditions` holds the sentences that several lists share, and `prizesText` feeds the prize
 * sentence of a board. Both lists are built anew at each call, and the invitation rules depend on
 * whether friends still pay.
 */
import type { InviteProgramState } from "../../contract/invites";
import type { RewardConfiguration } from "../../contract/rewards";
import { leastRanked, QUALIFYING_INCOME_CENTS, RED_PACKET_HOURS, SHOWN_RANKS } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { CLAIM_WINDOW } from "../../rules/months";
import { paysForFriends, wechatProof } from "../client/invitation";
import { html } from "../common/markup";
import { type BoardType, leastFriends, prizeTiers, REFRESH_MINUTES } from "./boards";
import { numberedList, promisedText } from "./parts";

/** Also true where there have never been any. */
export const NO_REWARDS = "目前邀请没有奖励，之后也不补发。";

export const NO_PRIZES = "本期未设奖金。";

/** These sentences promise what the server does: whoever changes one of its rules changes them too. */
export const conditions = {
  // A function, unlike its neighbours, because the required WeChat proof is asked for when the
  // sentence is used and not when the module loads.
  realName: () => `好友须完成平台、微信、支付宝三方实名，且为同一人；微信实名须${wechatProof()}才算完成。`,
  ownDevice: "一机一人一号：好友的注册设备不能注册过其他账号，也不能是您登录过的设备。",
  countedTasks: "悬赏主与接单人曾在同一台设备登录的，该任务不计入。",
  milestoneEnd: "跨月未领取失效；当月最后24小时内达成的，月底自动到账。",
  qualifiedFriend: `推广达标好友是在同一期内完成以下全部事项的一级好友：与您绑定、完成三方同主体实名、单笔任务到账高于${yuanText(QUALIFYING_INCOME_CENTS)}元、收益钱包终身首次提现到账。`,
};

export function rulesCard(rules: string[]) {
  return html`<section class="card"><header class="head"><h3>规则说明</h3></header>${numberedList(rules)}</section>
<p class="growth-footnote">活动周期、统计口径、有效条件、奖励金额、阶梯人数、排名方式及领取时间以当前生效活动规则为准。</p>`;
}

/** "第1—3名各100元，第4名20元" */
export function prizesText(type: BoardType): string {
  const prizes = prizeTiers(type).map(
    ({ rankFrom, rankTo, rewardCents }) =>
      `第${rankFrom}${rankTo > rankFrom ? `—${rankTo}名各` : "名"}${promisedText(rewardCents)}`,
  );
  // Without prize tiers this is an empty text, which `boardRuleTexts` takes as the sign to say
  // that there are no prizes.
  return prizes.join("，");
}

export function boardRuleTexts(board: RewardConfiguration): string[] {
  // `claimWindow` has to be a text, empty if there is none: it ends up in a plain template string,
  // where null would be printed as a word. A missing `tieBreak` simply drops its sentence.
  const { activityType, claimWindow, tieBreak } = board;
  const isGame = activityType === "game";
  const prizes = prizesText(activityType);
  return [
    `榜单统计活动时间内（北京时间）审核通过并已到账的${isGame ? "“游戏试玩”类任务收入" : "任务收入"}。${conditions.countedTasks}`,
    `榜单每${REFRESH_MINUTES}分钟刷新，本期收入满${promisedText(leastRanked(board))}后显示排名，展示前${SHOWN_RANKS}名；未实名和已停用的账号不参与排名。`,
    prizes
      ? `奖金按活动结束后的最终排名发放：${prizes}。奖金${claimWindow && `${claimWindow}，`}存入收益钱包。`
      : NO_PRIZES,
    ...(tieBreak ? [`${tieBreak}。`] : []),
  ];
}

export function invitationRules({ programConfiguration, leaderApplication }: InviteProgramState): string[] {
  const { leaderAssessmentDays } = programConfiguration.configuration;
  const levels =
    "通过您的邀请链接、海报或邀请码与您绑定的用户是一级好友；一级好友再邀请并绑定的用户是二级好友。邀请关系只有这两级。";
  // Built before the branch below because both lists contain it: what has been earned can still be
  // claimed after inviting has stopped paying.
  const claims = `推广榜奖金和掌门人补贴须在${CLAIM_WINDOW}手动领取，逾期失效。裂变奖励在当月逐档领取，${conditions.milestoneEnd}`;
  const oneInviter =
    "邀请关系以首次绑定为准，绑定后不能更换；绑定之前发生的行为不产生奖励。一人多号等作弊行为将封号处理，未发放的奖励作废。";
  // The short list leaves out every condition for earning something new and keeps the levels, the
  // claims and the binding to one inviter.
  if (!paysForFriends()) return [levels, NO_REWARDS, `此前获得的奖励仍可领取：${claims}`, oneInviter];
  return [
    levels,
    `福利1—9只计完整有效好友。${conditions.ownDevice}${conditions.realName()}`,
    `福利10只奖励邀请人：好友在注册时使用您的邀请码，完成平台实名并绑定微信即可，不要求三方实名。红包须在生成后${RED_PACKET_HOURS}小时内拆开，逾期失效、不补发。`,
    `推广榜与裂变奖励共用同一份达标好友名单，每位好友每期只计一次，至少${leastFriends()}名且您已实名才进入推广榜。${conditions.qualifiedFriend}`,
    claims,
    `掌门人须主动申请：申请后${leaderAssessmentDays}天内新增${leaderApplication.targetLevel1Count}名达标好友即通过考核，申请前的邀请不计入；通过后须手动开通，补贴从开通时开始计算。`,
    "任务和游戏分成只计算好友完成三方同主体实名之后的新收益，之前的不累计、不补发；每位好友一次的奖励会保留，届时发放。分成由平台支付，不扣减好友的收入。",
    "注册设备重复的账号不建立邀请关系，也不产生奖励；绑定后才发现重复的，相关奖励暂停发放，等待平台核验。",
    "设备重复的好友可在“我的—个人信息—我的邀请人”中申诉。申诉通过后自动绑定原邀请人，分成从通过时起计算。",
    oneInviter,
  ];
}
