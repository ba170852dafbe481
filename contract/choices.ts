/**
 * What users choose from, and the limits of what they type: the app offers it, and the schemas take nothing else.
 * The app imports these values, so this file must never import the schema library.
 */

export const taskCategories = [
  "下载体验",
  "认证绑卡",
  "电商相关",
  "游戏试玩",
  "简单帮忙",
  "网页注册",
  "后续回收",
  "其他",
] as const;

/** Characters that a worker may type into one step of a proof */
export const STEP_VALUE_LENGTH = 2000;

export const ratingTags = [
  "审核快",
  "悬赏主态度好",
  "任务简单",
  "要求明确",
  "要求不明确",
  "超时风险",
  "审核久",
  "截图不好截",
  "态度恶劣",
] as const;

export const taskReportReasons = ["任务内容违规", "诱导私下交易", "虚假或欺诈", "其他问题"] as const;
export const chatReportReasons = ["违规引流", "私下交易", "辱骂骚扰", "违法违规", "其他"] as const;

/** What an administrator can do to a user */
export const dispositions = ["warn", "suspend", "ban", "restore", "score_adjust"] as const;

// Publishing and promoting a task

export const taskLimits = {
  unitRewardCents: { least: 10, most: 1_000_000 },
  slots: { least: 10, most: 100_000 },
  submitMinutes: { least: 5, most: 10_080 },
  reviewMinutes: { least: 5, most: 4320 },
  steps: 30,
};
export const quickReviewLimits = [5, 30, 60] as const;
export const recommendationDays = [1, 3, 7] as const;
export const planIntervals = [5, 10, 30, 60] as const;
export const TOP_HOURS_FAULT = "置顶时长须为1—72小时";

// Support

export const MOST_ATTACHMENTS = 3;
