/**
 * What users choose from, and the limits of what they type: the app offers it, and the schemas take nothing else.
 * The app imports these values, so this file must never import the schema library. The page's `.html` files name
 * them too: `${MOST_RATING_TAGS}`.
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

// Texts, in characters, and the pictures that go with them

export const SHORTEST_PASSWORD = 8;
export const LONGEST_PASSWORD = 128;
export const SHORTEST_NICKNAME = 2;
export const LONGEST_NICKNAME = 12;
export const NICKNAME_LENGTH_FAULT = `昵称须为${SHORTEST_NICKNAME}—${LONGEST_NICKNAME}个字符`;
export const LONGEST_ALIPAY_ACCOUNT = 50;
export const SHORTEST_AUTO_REPLY = 2;
export const MOST_QUICK_REPLIES = 50;
export const TOO_MANY_QUICK_REPLIES = `最多保存 ${MOST_QUICK_REPLIES} 条快捷回复`;

/** Why somebody rejects a proof or a listing, or changes the configuration */
export const SHORTEST_REASON = 2;
export const REJECTION_TOO_SHORT = `请填写至少${SHORTEST_REASON}个字的驳回原因`;

/** Against a rejection, a takedown or the finding that a device is known */
export const SHORTEST_APPEAL = 10;
export const APPEAL_TOO_SHORT = `申诉理由至少填写${SHORTEST_APPEAL}个字`;
export const STATEMENT_TOO_SHORT = `说明至少填写${SHORTEST_APPEAL}个字`;
export const LONGEST_APPEAL = 500;
export const MOST_APPEAL_PICTURES = 3;

export const SHORTEST_REPORT = 5;
export const LONGEST_TASK_REPORT = 300;
export const MOST_TASK_REPORT_PICTURES = 3;
export const LONGEST_CHAT_REPORT = 200;
export const MOST_CHAT_REPORT_PICTURES = 2;

export const PICTURE_MEGABYTES = 8;
/** The greatest picture that a user may choose or the server takes. */
export const PICTURE_BYTES = PICTURE_MEGABYTES * 1024 * 1024;
/** What the canvas of an old phone still holds */
export const PICTURE_PIXELS = 16_000_000;
export const PICTURE_TOO_LARGE = `单张图片不能超过${PICTURE_MEGABYTES}MB`;
/** Such as Android's HEIC photos, which Chrome cannot show: choosing another of them would not help. */
export const UNREADABLE_PICTURE = "图片无法读取，请截屏后上传截图";
export const SCREENSHOT_TOO_LARGE = `单张截图不能超过${PICTURE_MEGABYTES}MB`;

export const MOST_RATING_TAGS = 3;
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
  titleCharacters: 10,
  unitRewardCents: { least: 10, most: 1_000_000 },
  slots: { least: 10, most: 100_000 },
  submitMinutes: { least: 5, most: 10_080 },
  reviewMinutes: { least: 5, most: 4320 },
  steps: 30,
};
export const TOO_MANY_STEPS = `操作步骤不能超过${taskLimits.steps}步`;
export const quickReviewLimits = [5, 30, 60] as const;
export const recommendationDays = [1, 3, 7] as const;
export const planIntervals = [5, 10, 30, 60] as const;
export const MOST_TOP_HOURS = 72;
export const TOP_HOURS_FAULT = `置顶时长须为1—${MOST_TOP_HOURS}小时`;

/** Orders that a publisher approves in one request: their task is locked meanwhile. */
export const MOST_APPROVED_AT_ONCE = 500;

// Money

export const LEAST_TOP_UP_YUAN = 10;
export const TOP_UP_TOO_SMALL = `悬赏钱包最低${LEAST_TOP_UP_YUAN}元起充`;
export const NO_WECHAT_PAYOUTS = "暂不支持提现到微信，请提现到支付宝";

/** So long an export of its orders, and the links in it, can be opened. */
export const EXPORT_HOURS = 24;

// Support

export const MOST_ATTACHMENTS = 3;
