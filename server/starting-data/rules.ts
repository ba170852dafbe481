/*
 * Holds the platform's rules as tuples and turns them into published texts for everybody. Limits,
 * hours and fees from the contract and the rules are inserted when the module loads. The
 * percentages for service fees and payouts are typed into the text instead, so they must be
 * changed by hand together with the plans in memberships.ts: 15% there is 1500, 90% is 9000. A
 * database that already has a rule keeps its stored wording, because fillStartingData adds only
 * slugs it does not find.
 */
import {
  MOST_TASK_REPORT_PICTURES,
  MOST_TOP_HOURS,
  quickReviewLimits,
  taskLimits,
} from "../../contract/choices";
import { CORRECTIONS_IN_WORDS, REJECTIONS_IN_WORDS } from "../../rules/applications";
import {
  APPEAL_HOURS,
  HOURS_WITHOUT_SIGN_UPS,
  QUICK_REVIEW_TIME,
  RESUBMIT_HOURS,
  TAKEDOWN_APPEAL_HOURS,
} from "../../rules/deadlines";
import { bountyWithdrawalFee, yuanText } from "../../rules/money";
import type { PublishedText } from "./texts";

/**
 * The text on quick review names exactly these three choices, so a fourth limit would not appear
 * in it until the sentence is extended.
 */
const [shortest, middle, longest] = quickReviewLimits;
/**
 * Amounts here are in cents and go through yuanText before they reach a sentence; counts and
 * minutes are printed as they are.
 */
const { unitRewardCents, slots, submitMinutes, titleCharacters } = taskLimits;

/** A line that begins with a Chinese numeral and "、" is shown as a heading. */
const rules: [slug: string, title: string, summary: string, content: string][] = [
  [
    "publish-rule",
    "发布规则",
    "悬赏主发布任务前须了解的要求与费用",
    `一、发布条件
完成实名认证后方可发布任务。每个任务都需经平台审核，审核通过后在任务大厅展示。
二、内容要求
悬赏标题不超过${titleCharacters}个字，悬赏名称须与实际项目一致。
步骤要写清楚在哪里操作、操作到哪一步，并至少设置一步“收集截图”。
单份赏金不低于${yuanText(unitRewardCents.least)}元，名额不少于${slots.least}个，提交时限和审核时限均不少于${submitMinutes.least}分钟。
三、禁止发布
禁止发布赌博、色情、诈骗、刷单、虚假评价、买卖账号或银行卡等违法违规内容。
禁止索要短信验证码、支付密码，禁止要求会员垫付费用或私下联系。
四、费用
提交审核时，从悬赏钱包一次性支付全部赏金和服务费。服务费按发布时的会员等级计算：普通用户15%，会员10%至13%。
平台未通过的任务，已付款项全额退回悬赏钱包。
五、审核会员提交
请在审核时限内处理会员提交。逾期未处理的，系统自动审核通过并结算赏金。`,
  ],
  [
    "accept-rule",
    "接单规则",
    "会员报名、提交与领取赏金的规则",
    `一、报名
报名即占用一个名额。请先看完任务要求，确认自己符合条件再报名。
二、提交
请在提交时限内上传真实、清晰的验证资料。超时未提交的，报名自动取消，名额退回。
不想继续做的任务，可以在提交前主动取消。
三、审核与驳回
悬赏主通过后，赏金立即进入收益钱包；超过审核时限未处理的，系统自动通过。
被驳回后，请在${RESUBMIT_HOURS}小时内按原因补充资料。每个任务单有${CORRECTIONS_IN_WORDS}复审机会，逾期未补交的任务单自动关闭。
四、申诉
第${REJECTIONS_IN_WORDS}被驳回后，可以在${APPEAL_HOURS}小时内提交申诉并上传证据，由平台裁决。
五、结算比例
普通用户按任务赏金的90%结算，会员按100%结算。报名时的单价和比例会固定在任务单中。`,
  ],
  [
    "report-rule",
    "举报规则",
    "哪些情况可以举报，如何提交有效举报",
    `一、可以举报的情况
任务内容违规，或与实际要求不符。
诱导私下交易、索要验证码、要求先行付款。
聊天中辱骂骚扰、发布联系方式引流。
二、举报方式
在任务详情的更多菜单或聊天页面点击举报，选择原因，写明经过，并上传1至${MOST_TASK_REPORT_PICTURES}张截图。
三、处理
平台收到举报后会核实双方记录，处理结果通过消息通知举报人。被举报方不会知道举报人是谁。
四、诚信举报
请勿编造事实或重复提交相同内容。多次恶意举报的，将影响本人信誉。`,
  ],
  [
    "penalty-rule",
    "惩罚规则",
    "违规行为的处理方式与申诉途径",
    `一、会员违规
提交虚假、盗用或重复截图的，驳回提交；多次发生的，给予警告或暂停账号。
使用多个账号、模拟设备骗取赏金或推广奖励的，取消相应奖励并封禁账号。
二、悬赏主违规
任务内容违规的，下架任务。悬赏主可在${TAKEDOWN_APPEAL_HOURS}小时内申诉；可以整改的，也可提交整改说明。
恶意驳回、诱导私下交易、骗取个人信息的，封禁账号，并依法配合有关部门处理。
三、任务资金
任务被下架期间资金保留在任务中，已提交的任务单继续审核。处罚生效且任务单全部结束后，未使用的赏金和服务费退回悬赏钱包。
四、申诉
对处理结果有异议的，可以联系客服并提供材料，平台会重新核实。`,
  ],
  [
    "credit-rule",
    "信誉规则",
    "悬赏主信誉分的计算方式",
    `一、信誉分的来源
会员完成任务后可以为悬赏主评价。信誉分是四星和五星评价所占的百分比，没有评价时为100分。
二、平台调整
经核实的违规行为会扣减信誉分。信誉分始终在0至100之间。
三、评价要求
每个任务单只能评价一次，提交后不能修改。请根据真实体验评价。
四、提升建议
任务要求写清楚，审核及时，驳回时说明原因，有助于获得更好的评价。`,
  ],
  [
    "promotion-rule",
    "优化推广",
    "刷新、置顶、快审与推荐的使用说明",
    `一、刷新
刷新后任务按新任务排序。会员每天有1次免费刷新，用完后消耗刷新包次数。
二、置顶
置顶期间任务排在普通任务之前。每次可选1至${MOST_TOP_HOURS}小时；任务暂停或下架时，未用完的时长退回库存。
三、快审
开启快审后，承诺在${shortest}、${middle}或${longest}分钟内完成审核，时限只计算每天${QUICK_REVIEW_TIME}。快审免费，逾期自动通过。
四、推荐
推荐任务显示在精选列表，并排在普通任务之前。
五、计划执行
置顶和刷新都可以提前安排时间。库存不足时计划会停止，不会产生欠费。`,
  ],
  [
    "disclaimer",
    "免责声明",
    "平台、悬赏主与会员各自的责任",
    `一、平台的角色
平台提供任务发布、审核、结算和争议处理服务。任务由悬赏主发布，任务中涉及的第三方产品由其提供方负责。
二、第三方服务
打开外部链接或安装第三方应用前，请自行核对其身份、权限和收费说明。
三、私下行为
因绕开平台私下交易、转账或泄露验证码造成的损失，由当事人自行承担，平台会协助提供记录。
四、服务中断
因网络故障、系统维护等原因导致服务暂时中断的，平台会尽快恢复，并保留已产生的任务记录和资金记录。
五、法定权利
本声明不排除或限制您依法享有的权利。`,
  ],
  [
    "funds-rule",
    "资金冻结与退款规则",
    "任务预付款、提现冻结与退款的说明",
    `一、任务预付款
提交任务审核时支付的赏金和服务费，保留在该任务中，只用于结算该任务。
二、任务退款
平台未通过的任务，全额退回。
任务下架时，未完成名额对应的赏金和服务费退回悬赏钱包；已完成部分不退。
三、下架条件
没有进行中、待审核或申诉中的任务单，且最近${HOURS_WITHOUT_SIGN_UPS}小时内没有新报名，才可以下架退款。
四、提现
申请提现后，相应金额先行冻结，到账后扣除；被退回的，金额原路返回钱包。
收益钱包提现免手续费；悬赏钱包提现手续费为${bountyWithdrawalFee.bps / 100}%，最低${bountyWithdrawalFee.minimumCents / 100}元。
五、划转
收益钱包可以免费划转到悬赏钱包，划转后不能转回。`,
  ],
];

/**
 * All rules share one moment of publication, so it cannot put them in order. Their place in the
 * list does that: fillStartingData numbers them in sequence after the announcements.
 */
export const publishedRules: PublishedText[] = rules.map(([slug, title, summary, content]) => ({
  type: "rule",
  audience: "all",
  slug,
  title,
  summary,
  content,
  publishedAt: new Date("2026-08-01T09:00:00+08:00"),
}));
