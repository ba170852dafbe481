/** What users choose from: the app offers it, and the schemas take nothing else. */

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
