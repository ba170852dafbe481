import type { ServerApplication } from "../../contract/applications";
import type { Id, TaskCategory } from "../../contract/common";
import type { OwnTask, TaskStatus } from "../../contract/tasks";
import type { ApplicationEvent } from "../../rules/applications";
import { addHours } from "../../rules/deadlines";
import { MICROS_PER_CENT } from "../../rules/money";
import { slotsCharge } from "../../rules/task-charges";
import { step } from "../../server/starting-data/sample/steps";
import { newId } from "../backend/demonstration";
import { sampleUser } from "./account";
import { advance, newApplication } from "./application-steps";
import { logOperation, type Published } from "./publisher";
import { payFromBounty } from "./wallet";

/** The sample user's own tasks, one in every state, and the members who have signed up. All names are invented. */

const FEE_BPS = 1500;
const SEED_PAYMENT_CENTS = 836_51;

const hoursAgo = (hours: number) => addHours(new Date(), -hours).toISOString();

/** A draft of the sample user's, for which nothing is paid yet. */
export function newOwnTask(values: Partial<OwnTask>): OwnTask {
  const createdAt = new Date().toISOString();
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

/** How a sign-up went: how many hours ago it began, then what happened, a twentieth of an hour apart. */
const stories = {
  doing: [0.2],
  pending: [0.3, "submit"],
  corrected: [0.4, "submit", "reject", "submit"],
  approved: [0.5, "submit", "approve"],
  paidLongAgo: [38, "submit", "approve"],
  rejected: [0.6, "submit", "reject"],
  finallyRejected: [0.6, ...thrice(), "run_out"],
  appealRefused: [0.6, ...thrice(), "appeal", "refuse_appeal"],
  notCorrected: [0.6, "submit", "reject", "run_out"],
  cancelled: [2, "cancel"],
  expired: [32, "run_out"],
} satisfies Record<string, [number, ...ApplicationEvent[]]>;

function thrice(): ApplicationEvent[] {
  return ["submit", "reject", "submit", "reject", "submit", "reject"];
}

type Figures = [cents: number, slots: number, completed: number, views: number, hoursOld: number];
type SignUps = Partial<Record<keyof typeof stories, number>>;
type Sample = [id: string, TaskStatus, TaskCategory, names: string, Figures, SignUps?, Partial<OwnTask>?];

const quick = { reviewMode: "quick", expeditedReview: true } as const;
const OUTSIDE_CONTACT = "任务步骤含站外联系方式，并引导会员私下交易";

// biome-ignore format: a table, one task a line
const samples = (): Sample[] => [
  ["ACTIVE_01", "active", "简单帮忙", "好友助力｜秒审 团圆拼购", [280, 60, 11, 286, 0.7], { doing: 8, pending: 7, corrected: 2, approved: 11, rejected: 2, finallyRejected: 3, appealRefused: 3, notCorrected: 1 }, quick],
  ["ACTIVE_02", "active", "简单帮忙", "点赞收藏｜安卓 青苔笔记", [120, 100, 2, 513, 5], { approved: 2 }, { device: "android", reviewLimitMinutes: 180 }],
  ["ACTIVE_03", "active", "网页注册", "网页注册｜限地区 远帆招聘", [550, 40, 1, 164, 12], { approved: 1 }, { ...quick, regionMode: "specified", regions: "福建省、浙江省、广东省" }],
  ["FULL_01", "active", "电商相关", "收藏店铺｜满额 橙子集市", [180, 20, 17, 368, 20], { doing: 2, pending: 1 }],
  ["PAUSED_RECENT", "paused", "电商相关", "浏览商品｜暂停 木棉优选", [80, 30, 1, 92, 28], { cancelled: 1 }, { pausedAt: hoursAgo(1) }],
  ["PAUSED_READY", "paused", "简单帮忙", "投票助力｜可下架 拾光相册", [300, 50, 2, 201, 80], { paidLongAgo: 2, expired: 1 }, { pausedAt: hoursAgo(26) }],
  ["REVIEW", "platform_review", "下载体验", "下载体验｜新版 晨风天气", [200, 20, 0, 0, 0.25], {}, { approvedAt: null }],
  ["REJECTED", "rejected", "认证绑卡", "实名认证｜新户 稻穗记账", [400, 15, 0, 0, 30], {}, { approvedAt: null, refundedCents: 69_00, platformReason: "请写明参与条件，并删除诱导性表述" }],
  ["DRAFT", "draft", "游戏试玩", "游戏试玩｜草稿 云端棋社", [600, 25, 0, 0, 2], {}, { approvedAt: null, rewardBudgetCents: 0, serviceFeeCents: 0 }],
  ["ENDED", "ended", "简单帮忙", "问卷调查｜完成 小满问卷", [500, 10, 10, 148, 120], {}, { endedAt: hoursAgo(90) }],
  ["VIOLATED", "violated", "网页注册", "注册领礼｜违规 蓝鲸商旅", [360, 20, 2, 126, 36], { doing: 1, pending: 1, approved: 2 }, { platformReason: OUTSIDE_CONTACT, violation: takedown("WG20260824001", OUTSIDE_CONTACT, 46) }],
];

export function takedown(
  caseNo: string,
  reason: string,
  appealHours: number,
  penalty = "任务违规下架，暂停新报名并进入平台处置",
): NonNullable<OwnTask["violation"]> {
  const open = { status: "open", fundStatus: "platform_reviewing", canRectify: true } as const;
  return {
    case: { ...open, caseNo, reason, penalty, appealDeadline: hoursAgo(-appealHours) },
    submissions: [],
  };
}

export function fillSamplePublisher({ tasks, submissions }: Published) {
  for (const sample of samples()) {
    const task = sampleTask(sample);
    tasks.push(task);
    for (const [story, count] of Object.entries(sample[5] ?? {})) {
      for (let made = 0; made < count; made++) {
        submissions.push(played(task, submissions.length, stories[story as keyof SignUps]));
      }
    }
  }
  tasks.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
  const title = `预置 ${tasks.length} 个测试任务与 ${submissions.length} 条报名记录`;
  logOperation({ id: "", title }, "demo-seed");
  try {
    payFromBounty("task_publish_payment", SEED_PAYMENT_CENTS, { detail: "预置 7 个多状态任务" });
  } catch {
    // A wallet that was spent in an earlier visit does not keep the samples away.
  }
}

function sampleTask([name, status, category, names, figures, , more]: Sample): OwnTask {
  const [cents, totalSlots, completedCount, viewCount, hoursOld] = figures;
  const [title = "", bountyName = ""] = names.split(" ");
  const id = `T_DEMO_${name}` as Id<"task">;
  const taskUrl = `https://example.com/demo/${id.toLowerCase()}`;
  const stepDetails = [
    step("url")(`从任务入口打开${bountyName}`, taskUrl),
    step("text")("按页面要求完成操作，并核对账号"),
    step("screenshot")("上传完整的结果页截图", "完成页面截图"),
  ];
  const { rewardCents, feeCents } = slotsCharge(cents, totalSlots, FEE_BPS);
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
    privateNote: "交互测试任务",
    ...more,
  });
}

export function memberSignUp(
  task: OwnTask,
  publicId: string,
  name: string,
  at = new Date(),
): ServerApplication {
  const member = { memberId: publicId as Id<"user">, memberPublicId: publicId, memberName: name };
  return { ...newApplication({ ...task }, at), ...member, proofFiles: [], payload: null };
}

function played(task: OwnTask, position: number, [hours, ...events]: [number, ...ApplicationEvent[]]) {
  const publicId = String(688_021 + position * 137);
  const begun = addHours(new Date(), -hours - position / 1000);
  const submission = memberSignUp(task, publicId, `榕帆用户_${publicId.slice(2)}`, begun);
  for (const [turn, event] of events.entries()) {
    const at = addHours(begun, (turn + 1) / 20);
    // A deadline that is to have passed is brought forward.
    if (event === "run_out")
      submission[submission.status === "doing" ? "submitDeadline" : "resubmitDeadline"] = at.toISOString();
    advance(submission, event, at);
    if (event === "reject") submission.rejectionReason = "截图未显示账号标识，请重新截取完整页面";
    if (event === "submit")
      submission.payload = { note: "已按步骤完成", stepValues: [], proofs: ["./logo.svg"] };
  }
  return submission;
}
