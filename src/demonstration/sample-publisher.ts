/*
 * Builds the sample user's own tasks and the sign-ups on them. A table row goes through
 * sampleTask, which works out amounts and times and hands them to newOwnTask, where they replace
 * the defaults of an empty draft. fillSamplePublisher adds the results to lists that the caller
 * owns, first the tasks, then the submissions that are looked up by task id, and last books one
 * payment in the wallet. The takedown helpers shape the record of a violation, for the sample row
 * and for other callers.
 */
import type { ServerApplication } from "../../contract/applications";
import type { Id, TaskCategory } from "../../contract/common";
import type { Reply } from "../../contract/endpoint";
import type { TaskOperation } from "../../contract/publisher";
import type { ListBarredMembers } from "../../contract/stores";
import type { OwnTask, TaskStatus } from "../../contract/tasks";
import { HOURS_WITHOUT_SIGN_UPS } from "../../rules/deadlines";
import { MICROS_PER_CENT } from "../../rules/money";
import { slotsCharge } from "../../rules/task-charges";
import { step } from "../../server/starting-data/sample/steps";
import { newId, type SEED_VERSION } from "../client/demonstration";
import { sampleUser } from "./account";
import { hoursAgo } from "./hours-ago";
import { sampleSubmissions } from "./sample-submissions";
import { payFromBounty, worded } from "./wallet";

/** What the sample user has published, and what others have done with it. Every list has the newest first. */
export interface Published {
  demoSeedVersion: typeof SEED_VERSION;
  /**
   * Filled and sorted in place by fillSamplePublisher, so whoever holds this array sees the
   * samples without a new assignment.
   */
  tasks: OwnTask[];
  submissions: ServerApplication[];
  /**
   * fillSamplePublisher leaves this list and the operations as it finds them.
   */
  blacklist: Reply<typeof ListBarredMembers>["items"];
  operations: TaskOperation[];
}

/** The sample user's own tasks, one in every state. All names are invented. */

const FEE_BPS = 1500;
/**
 * In cents, with the separator before the last two digits: 836.51 yuan. It is a fixed sum, so a
 * change to the table of samples does not change the payment.
 */
const SEED_PAYMENT_CENTS = 836_51;

/** A draft of the sample user's, for which nothing is paid yet. */
export function newOwnTask(values: Partial<OwnTask>): OwnTask {
  // Read once, so that a new draft has equal createdAt and updatedAt. A caller that passes only
  // createdAt, as sampleTask does, leaves updatedAt at the moment of the call.
  const createdAt = new Date().toISOString();
  // The given values are spread last and so win over every default, even the new id. Nested
  // objects such as applicationCounts are replaced whole, not merged, so a caller must pass all
  // their keys.
  return {
    id: newId<"task">(),
    version: 1,
    status: "draft",
    publisherId: sampleUser.id,
    publisherPublicId: sampleUser.publicId,
    publisherDisplayName: sampleUser.displayName,
    publisherAvatarUrl: "./avatars/1.svg",
    publisherBenefitPlanId: "free",
    publisherServiceFeeBps: FEE_BPS,
    publisherBenefitVersion: 1,
    publisherBenefitSnapshot: {},
    title: "",
    category: "其他",
    bountyName: "",
    description: "",
    taskUrl: "",
    steps: [],
    stepDetails: [],
    proofRequirements: [],
    unitRewardMicros: "0",
    totalSlots: 0,
    availableSlots: 0,
    completedCount: 0,
    submitLimitMinutes: 60,
    reviewLimitMinutes: 60,
    quickReviewLimitMinutes: 60,
    reviewMode: "standard",
    expeditedReview: false,
    repeatMode: "once",
    repeatMax: 1,
    hideSameBountyAfterCompletion: false,
    device: "all",
    regionMode: "all",
    regions: "",
    createdAt,
    updatedAt: createdAt,
    approvedAt: null,
    refreshedAt: null,
    toppedUntil: null,
    recommendationUntil: null,
    pausedAt: null,
    endedAt: null,
    platformReason: "",
    rewardBudgetCents: 0,
    serviceFeeCents: 0,
    refundedCents: 0,
    usedRewardCents: 0,
    usedServiceFeeCents: 0,
    viewCount: 0,
    applicationCounts: { doing: 0, pending: 0, approved: 0, member_rejected: 0, appealed: 0 },
    signUpsLastDay: 0,
    lastSignUpAt: null,
    privateNote: "",
    enabledPlans: { top: 0, refresh: 0 },
    violation: null,
    ...values,
  };
}

/**
 * The reward is for one slot. [280, 60, 11, 286, 0.7] means 2.80 yuan for each of 60 slots, 11 of
 * them completed, 286 views, and a task created 42 minutes ago. Its approval is put at nine tenths
 * of that age, about 38 minutes ago.
 */
type Figures = [cents: number, slots: number, completed: number, views: number, hoursOld: number];
/**
 * The id gets the prefix T_DEMO_, and the result must equal a key of the table in
 * sample-submissions, or the task has no sign-ups. The names hold the title and the bounty name
 * with one space between them. The optional last part overrides whatever sampleTask has worked
 * out.
 */
type Sample = [id: string, TaskStatus, TaskCategory, names: string, Figures, note: string, Partial<OwnTask>?];

/**
 * The mode and the flag are kept together here, so that a row cannot set one and forget the other.
 */
const quick = { reviewMode: "quick", expeditedReview: true } as const;
/**
 * Used both as the platform's reason on the task and as the reason of its case, so that the two
 * read the same.
 */
const OUTSIDE_CONTACT = "任务步骤含站外联系方式，并引导会员私下交易";

// biome-ignore format: a table, one task a line
const samples = (): Sample[] => [
  ["ACTIVE_01", "active", "简单帮忙", "好友助力｜秒审 团圆拼购", [280, 60, 11, 286, 0.7], "各种状态的报名都在这里", quick],
  ["ACTIVE_02", "active", "简单帮忙", "点赞收藏｜安卓 青苔笔记", [120, 100, 2, 513, 5], "仅限安卓，普通审核", { device: "android", reviewLimitMinutes: 180 }],
  ["ACTIVE_03", "active", "网页注册", "网页注册｜限地区 远帆招聘", [550, 40, 1, 164, 12], "限定地区，快审", { ...quick, regionMode: "specified", regions: "福建省、浙江省、广东省" }],
  ["FULL_01", "active", "电商相关", "收藏店铺｜满额 橙子集市", [180, 20, 17, 368, 20], "名额已满，可以加量"],
  ["PAUSED_RECENT", "paused", "电商相关", "浏览商品｜暂停 木棉优选", [80, 30, 1, 92, 28], `${HOURS_WITHOUT_SIGN_UPS}小时内有报名，暂不能下架`, { pausedAt: hoursAgo(1) }],
  ["PAUSED_READY", "paused", "简单帮忙", "投票助力｜可下架 拾光相册", [300, 50, 2, 201, 80], "可以下架退款", { pausedAt: hoursAgo(26) }],
  ["REVIEW", "platform_review", "下载体验", "下载体验｜新版 晨风天气", [200, 20, 0, 0, 0.25], "等待平台审核", { approvedAt: null }],
  ["REJECTED", "rejected", "认证绑卡", "实名认证｜新户 稻穗记账", [400, 15, 0, 0, 30], "平台驳回，可以修改后重新提交", { approvedAt: null, refundedCents: 69_00, platformReason: "请写明参与条件，并删除诱导性表述" }],
  ["DRAFT", "draft", "游戏试玩", "游戏试玩｜草稿 云端棋社", [600, 25, 0, 0, 2], "尚未支付的草稿", { approvedAt: null, rewardBudgetCents: 0, serviceFeeCents: 0 }],
  ["ENDED", "ended", "简单帮忙", "问卷调查｜完成 小满问卷", [500, 10, 10, 148, 120], "名额已全部完成", { endedAt: hoursAgo(90) }],
  ["VIOLATED", "violated", "网页注册", "注册领礼｜违规 蓝鲸商旅", [360, 20, 2, 126, 36], "违规下架，可以整改或申诉", { platformReason: OUTSIDE_CONTACT, violation: takedown("WG20260824001", OUTSIDE_CONTACT, 46), ...takedownNotes("active", "OUTSIDE_CONTACT", Date.parse(hoursAgo(2))) }],
];

/**
 * The appeal time is given in hours from now and negated for hoursAgo: 46 becomes -46 hours ago, a
 * deadline 46 hours ahead. The result is only the record of the violation; the task's status and
 * platformReason are for the caller to set.
 */
export function takedown(
  caseNo: string,
  reason: string,
  appealHours: number,
  penalty = "任务违规下架，暂停新报名并进入平台处置",
): NonNullable<OwnTask["violation"]> {
  // The constant assertion keeps the literal types, which a plain object would widen to string and
  // boolean.
  const open = { status: "open", fundStatus: "platform_reviewing", canRectify: true } as const;
  return {
    case: { ...open, caseNo, reason, penalty, appealDeadline: hoursAgo(-appealHours) },
    submissions: [],
  };
}

/** Kept with the task for hosts: no screen shows them. */
export const takedownNotes = (preViolationStatus: TaskStatus, code = "", violatedAt = Date.now()) => ({
  preViolationStatus,
  violationCode: code || "TASK_POLICY",
  violatedAt,
  violationResolution: "",
  violationResolvedAt: 0,
});

export function fillSamplePublisher({ tasks, submissions }: Published) {
  // The tasks go in first, because sampleSubmissions finds its records through the tasks in this
  // list. The table is a function, so its times are counted from this call and not from the
  // loading of the module.
  tasks.push(...samples().map(sampleTask));
  submissions.push(...sampleSubmissions(tasks));
  // ISO times of one format sort as text in order of time, so comparing b with a puts the newest
  // first. Sorting before the submissions are made would give them other names and numbers, which
  // follow from the order of the tasks.
  tasks.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
  try {
    // The payment comes last: when it throws, the tasks and submissions are already in the lists
    // and stay there.
    const line = worded("交互测试任务支付", ["预置 7 个多状态任务"], "已支付");
    payFromBounty("task_publish_payment", SEED_PAYMENT_CENTS, line);
  } catch {
    // A wallet that was spent in an earlier visit does not keep the samples away.
  }
}

function sampleTask([name, status, category, names, figures, privateNote, more]: Sample): OwnTask {
  const [cents, totalSlots, completedCount, viewCount, hoursOld] = figures;
  // "好友助力｜秒审 团圆拼购" gives the title "好友助力｜秒审" and the bounty name "团圆拼购". Anything after a second
  // space would be dropped.
  const [title = "", bountyName = ""] = names.split(" ");
  const id = `T_DEMO_${name}` as Id<"task">;
  const taskUrl = `https://example.com/demo/${id.toLowerCase()}`;
  // The plain steps below are taken from the instructions of these details, so both have the same
  // number and order.
  const stepDetails = [
    step("url")(`从任务入口打开${bountyName}`, taskUrl),
    step("text")("按页面要求完成操作，并核对账号"),
    step("screenshot")("上传完整的结果页截图", "", "完成页面截图"),
  ];
  // The rate is in basis points, so 1500 is 15 percent. The charge is for all slots, completed or
  // not; what is used up so far is counted apart, as 280 × 11 = 3080 cents for the first row.
  const { rewardCents, feeCents } = slotsCharge(cents, totalSlots, FEE_BPS);
  // The row's own extras come last, so they can undo what was derived: the draft sets its budget
  // and fee back to 0 and its approval to null, though its age would give it an approval time.
  return newOwnTask({
    ...{
      id,
      status,
      category,
      title,
      bountyName,
      taskUrl,
      stepDetails,
      totalSlots,
      completedCount,
      viewCount,
    },
    description: "请从任务入口开始，按步骤提交真实、清晰、可核验的资料；不得使用旧图、他人资料或私下交易。",
    steps: stepDetails.map(({ instruction }) => instruction),
    proofRequirements: ["完整的结果页", "可见账号标识与手机时间", "不得使用旧图或他人资料"],
    unitRewardMicros: String(cents * MICROS_PER_CENT),
    rewardBudgetCents: rewardCents,
    serviceFeeCents: feeCents,
    usedRewardCents: cents * completedCount,
    createdAt: hoursAgo(hoursOld),
    approvedAt: hoursAgo(hoursOld * 0.9),
    privateNote,
    ...more,
  });
}
