/*
 * Describes the first missions and wraps them as one FirstVersion, so the list is stored as a
 * whole and not mission by mission. Shared fields come from the bases newcomer and daily; a
 * mission spreads its base first and its own values after it. Amounts are in cents: a rewardCents
 * of 10 is 0.1 yuan.
 */
import type { BenefitMission } from "../growth/configured-terms";
import type { FirstVersion } from "./first-versions";

/**
 * Has neither a description nor a condition, so newcomer missions give both themselves. Their
 * `after` values name ids in the list and chain them: renaming an id means changing the mission
 * that follows it.
 */
const newcomer = { type: "newcomer", validityDays: 7 } as const;
/**
 * Values after the spread win: daily-games replaces conditionType and keeps the 0 of
 * minTaskRewardCents.
 */
const daily = {
  type: "daily",
  description: "",
  conditionType: "approved_tasks",
  minTaskRewardCents: 0,
} as const;

/** In the order shown. */
export const missions: BenefitMission[] = [
  {
    ...newcomer,
    id: "newcomer-first-tasks",
    title: "完成4个0.3元以上任务",
    description: "当天审核通过4个单价不低于0.3元的任务，须在次日12:00前、有效期内领取",
    rewardCents: 10,
    target: 4,
    conditionType: "approved_tasks",
    minTaskRewardCents: 30,
  },
  {
    ...newcomer,
    id: "newcomer-wechat-tasks",
    title: "再完成6个1元以上任务并绑定微信",
    description: "当天审核通过6个单价不低于1元的任务并绑定微信，须在次日12:00前、有效期内领取",
    rewardCents: 50,
    target: 6,
    conditionType: "approved_tasks",
    minTaskRewardCents: 100,
    after: "newcomer-first-tasks",
    requiredBindingType: "wechat",
  },
  {
    ...newcomer,
    id: "newcomer-withdrawal",
    title: "支付宝完成一次提现",
    description: "收益钱包首次提现到支付宝并到账后，即可领取奖励",
    rewardCents: 20,
    target: 1,
    conditionType: "withdrawal",
    minTaskRewardCents: 0,
    after: "newcomer-wechat-tasks",
    requiredBindingType: "alipay",
  },
  {
    ...daily,
    id: "daily-better-tasks",
    title: "完成3个单价大于0.3元的任务",
    rewardCents: 20,
    target: 3,
    minTaskRewardCents: 30,
  },
  {
    ...daily,
    id: "daily-games",
    title: "完成3个游戏试玩任务",
    rewardCents: 30,
    target: 3,
    conditionType: "game_tasks",
  },
  {
    ...daily,
    id: "daily-featured",
    title: "完成3个精选任务",
    rewardCents: 30,
    target: 3,
    conditionType: "featured_tasks",
  },
  { ...daily, id: "daily-5-tasks", title: "完成5个有效任务", rewardCents: 60, target: 5 },
  { ...daily, id: "daily-10-tasks", title: "完成10个有效任务", rewardCents: 120, target: 10 },
];

export const benefitMissions: FirstVersion[] = [{ type: "benefit_missions", data: missions }];
