/*
 * Holds the announcements for publishers as tuples and turns them into published texts. Hours,
 * days and amounts that the rules define are inserted when the module loads, so the wording
 * follows those constants; fillStartingData leaves a stored text as it is, however. It also knows
 * a text by its slug, so a changed slug would add the text a second time. Line breaks inside a
 * content separate its lines, and indentation there would become part of the text.
 */
import { BARRED_DAYS, HOURS_WITHOUT_SIGN_UPS, QUICK_REVIEW_TIME } from "../../rules/deadlines";
import { yuanText } from "../../rules/money";
import { priceIncreaseCents } from "../../rules/task-charges";
import type { PublishedText } from "./texts";

/** The page numbers the lines of a text. */
const texts: [slug: string, day: string, title: string, summary: string, content: string][] = [
  [
    "publisher-ending-and-refund",
    "2026-08-21",
    "任务下架与退款规则更新",
    `没有未完成的订单，且最近${HOURS_WITHOUT_SIGN_UPS}小时内没有新报名时，可以下架任务并退回未使用的资金。`,
    `展示中和已暂停的任务，没有进行中、待审核、等待补交或正在申诉的报名时，即可下架退款。
最近${HOURS_WITHOUT_SIGN_UPS}小时内也不能有报名记录，已取消的报名也计算在内。
准备下架时，请先暂停任务，避免产生新的报名。
下架后，未使用的赏金和对应的服务费立即退回悬赏钱包。已下架的任务不能恢复，可以重新发布。`,
  ],
  [
    "publisher-review-in-time",
    "2026-08-20",
    "审核超时自动通过说明",
    "超过审核时限未处理的提交，系统会自动审核通过并结算赏金。",
    `会员提交验证资料后，请在任务设定的审核时限内处理。逾期未审核的，系统自动判定通过，赏金从任务预算中结算。
普通审核从提交时起连续计时。
快审只在每天${QUICK_REVIEW_TIME}之间计时，其余时间顺延到次日。
驳回时请写明具体原因，必要时附上截图，方便会员补充资料。无理由驳回、恶意拖延的，会员可以申诉，平台将依据双方材料裁决。`,
  ],
  [
    "publisher-funds",
    "2026-08-18",
    "悬赏资金冻结与退款说明",
    "赏金和服务费在提交审核时支付，未使用的部分原路退回悬赏钱包。",
    `提交上架审核时，从悬赏钱包一次性支付全部赏金和服务费。服务费率按提交时的会员权益确定，之后的加量、加价沿用这一费率。
平台未通过的任务，已付款项全额退回，修改后可以重新提交。
每通过一条提交，结算该订单的赏金和对应的服务费；任务下架时退回其余部分。
违规下架的任务，处置生效且订单全部结束后，退回未使用的赏金和服务费。`,
  ],
  [
    "publisher-safety",
    "2026-08-16",
    "悬赏主账号安全提醒",
    "请勿索要密码、验证码，也不要与会员私下转账。",
    `任务步骤和聊天中，不得索要会员的密码、短信验证码，不得要求垫付或私下转账。
悬赏主不能报名自己发布的任务。请勿出借账号，发现异常登录请立即修改密码。
遇到反复提交虚假资料的会员，可以将其加入黑名单，对方${BARRED_DAYS}天内不能再报名你的悬赏。`,
  ],
  [
    "publisher-operations",
    "2026-08-12",
    "发布与管理任务操作提醒",
    "加量、加价即时支付并生效；暂停任务会同时结束置顶和推荐。",
    `已上架的任务不能修改内容，可以加量或加价，费用从悬赏钱包即时支付。
每次可加价${yuanText(priceIncreaseCents.least)}至${yuanText(priceIncreaseCents.most)}元，对进行中、待审核的订单和剩余名额生效。
暂停任务后，未用完的置顶时长退回库存，推荐随即结束且不退回。已报名的会员仍可提交，审核时限照常计算。
任务的各项操作都记录在操作日志中，可随时查看。`,
  ],
];

/**
 * The day becomes nine in the morning, China time: 2026-08-21 is stored as 01:00 UTC.
 */
export const publisherAnnouncements: PublishedText[] = texts.map(([slug, day, title, summary, content]) => ({
  type: "announcement",
  audience: "publisher",
  slug,
  title,
  summary,
  content,
  publishedAt: new Date(`${day}T09:00:00+08:00`),
}));
