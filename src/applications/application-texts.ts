/*
 * Turns a sign-up's record into what its card says: the list it stands in, the pill, the deadline
 * line, the hint and the buttons. Several functions first ask whether the user is correcting a
 * rejected sign-up, because that overrides the status from the server, which still says rejected.
 * The tables hold the fixed words for lists, endings and view sources, while the functions add
 * counts, times and amounts.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ViewSource } from "../../contract/tasks";
import { MOST_REJECTIONS, REJECTIONS_IN_WORDS } from "../../rules/applications";
import { RESUBMIT_HOURS } from "../../rules/deadlines";
import { payoutCents, yuanText } from "../../rules/money";
import { quoted } from "../../rules/quotation";
import { serverNow } from "../common/server-time";
import { countdownText } from "../common/time-text";
import type { ApplicationRating } from "../tasks/ratings";
import { appealTimeText, isRevising, reviewLabel } from "../tasks/resubmissions";

/** What a sign-up says about itself, worked out from the server's record whenever it is drawn. */

export const statuses = {
  doing: "进行中",
  reviewing: "审核中",
  completed: "已完成",
  rejected: "未通过",
} as const;
/**
 * Follows the keys of the table above, so a list added there is a valid status at once.
 */
export type Status = keyof typeof statuses;

/** In which list a sign-up stands, and the word for it; a closed one stands in none. */
export const standings: Partial<Record<ServerApplication["status"], [list: Status, text: string]>> = {
  doing: ["doing", "任务进行中"],
  pending: ["reviewing", "审核中"],
  approved: ["completed", "审核通过"],
  member_rejected: ["rejected", "任务未通过"],
  appealed: ["rejected", "申诉处理中"],
};

/**
 * Null means that the sign-up stands in no list, as with a cancelled one.
 */
export const statusOf = (application: ServerApplication): Status | null =>
  isRevising(application) ? "doing" : (standings[application.status]?.[0] ?? null);

/**
 * Trimming first lets a name made of spaces take the placeholder as well.
 */
export const nameOf = ({ taskSnapshot }: ServerApplication) => taskSnapshot.bountyName.trim() || "待补充名称";

/**
 * Reckons with the reward in the sign-up's snapshot and the sign-up's own payout rate, not with
 * the task as it stands now.
 */
export const rewardOf = ({ taskSnapshot, memberPayoutRateBps }: ServerApplication) =>
  yuanText(payoutCents(taskSnapshot.unitRewardMicros, memberPayoutRateBps));

export function pillText(application: ServerApplication): string {
  const { status, rejectionCount, locked } = application;
  // Has to come before the table, which would still call this sign-up rejected.
  if (isRevising(application)) return `修改后提交 ${reviewLabel(rejectionCount)}`;
  // Only a repeated review gets the label here; with no rejection so far the plain word from the
  // table is used.
  if (__DEMONSTRATION__ && status === "pending" && rejectionCount > 0) return reviewLabel(rejectionCount);
  if (__DEMONSTRATION__ && status === "member_rejected" && locked) return `${REJECTIONS_IN_WORDS}驳回`;
  // A status that the table lacks, such as expired, reads as not passed.
  return standings[status]?.[1] ?? "任务未通过";
}

/** The line under the status: what runs out, and when. */
export function deadlineText(application: ServerApplication, now = serverNow()): string {
  // The order of the checks decides which of several deadlines is shown.
  const { status, submitDeadline, reviewDeadline, resubmitDeadline, appealDeadline } = application;
  // Looked at before the status, so a rejected sign-up shows the same line whether or not its
  // correction has begun. With 90 minutes left the countdown reads 01时30分00秒; from the deadline
  // on, the sentence about releasing the place takes over.
  if (resubmitDeadline) {
    return Date.parse(resubmitDeadline) > now
      ? `补交剩余 ${countdownText(resubmitDeadline, now)}`
      : "补交期限已结束，正在释放名额";
  }
  if (status === "pending") return reviewDeadline ? `审核剩余 ${countdownText(reviewDeadline, now)}` : "";
  if (status === "approved") return "奖励已进入真实钱包";
  // Reached only without a resubmission deadline and when the sign-up is neither pending nor
  // approved.
  if (appealDeadline) return appealTimeText(appealDeadline, now);
  // Written as a negated comparison so that a date that cannot be parsed, which gives NaN, also
  // leaves the line empty.
  if (status !== "doing" || !(Date.parse(submitDeadline) > now)) return "";
  return `请在 ${countdownText(submitDeadline, now)} 内完成并提交`;
}

export function hintText(application: ServerApplication, rating?: ApplicationRating): string {
  if (isRevising(application)) {
    return `原提交资料已保留，请根据驳回原因修改后提交${reviewLabel(application.rejectionCount)}。`;
  }
  // A rating passed in has no effect on the hint unless __DEMONSTRATION__ is set.
  if (__DEMONSTRATION__ && rating) return `已评价：${rating.stars}星 · ${rating.tags.join("、")}`;
  // Who reads only how long the review may last stays away for as long, and misses the time for a correction.
  const mayCorrect = application.status === "pending" && application.rejectionCount < MOST_REJECTIONS - 1;
  // With a limit of three, a pending sign-up with one rejection gives 1 < 2 and gets the sentence.
  // With two it does not, since the next rejection would be the last.
  return `${standingText(application)}${mayCorrect ? `如被驳回，须在${RESUBMIT_HOURS}小时内修改后重新提交。` : ""}`;
}

/**
 * The field is renamed while unpacking because the imported function has the same name.
 */
export function standingText({ status, payoutCents: paid, rejectionReason }: ServerApplication): string {
  if (status === "doing") return "请按任务步骤完成并在截止时间前提交真实凭证。";
  if (status === "pending") return "凭证已写入后端，等待悬赏主审核。";
  if (status === "approved") return `奖励已结算：¥${yuanText(paid ?? 0)}`;
  // Every status not handled above ends here, an appealed one included. If no reason was recorded,
  // a general request to correct stands in.
  return `驳回原因：${rejectionReason ? quoted(rejectionReason) : "请按要求修改后重新提交"}`;
}

interface CardAction {
  text: string;
  /** Without one the button only informs. */
  action?: "continue" | "view" | "cancel" | "rate" | "reason" | "revise" | "appeal";
}

/**
 * Without stars, or with 0, an approved sign-up offers the rating; with stars the button only
 * reports them. The buttons' order matters to callers that pick one by position, as the tests do.
 */
export function cardActions(application: ServerApplication, ratedStars?: number): CardAction[] {
  const label = reviewLabel(application.rejectionCount);
  const reason: CardAction = { text: "查看原因", action: "reason" };
  switch (application.status) {
    case "doing":
      return [
        { text: "继续任务", action: "continue" },
        { text: "取消报名", action: "cancel" },
      ];
    case "pending":
      // An empty label takes its separator with it.
      return [{ text: label ? `查看提交 · ${label}` : "查看提交", action: "view" }];
    case "approved":
      return [
        { text: "查看详情", action: "view" },
        ratedStars ? { text: `已评价 · ${ratedStars}星` } : { text: "评价", action: "rate" },
      ];
    case "appealed":
      // The first button shares its action with the rejection reason; the second has none and
      // merely states that the appeal is running.
      return [{ text: "查看申诉", action: "reason" }, { text: "申诉处理中" }];
    default:
      // A rejected sign-up can no longer be given up: whoever does not correct it lets its time run out.
      if (isRevising(application)) return [{ text: "继续任务", action: "continue" }, reason];
      // A locked sign-up can only be appealed, any other can be corrected. After two rejections
      // the second button reads 修改并提交 复审（2/2）.
      return [
        reason,
        application.locked
          ? { text: "发起申诉", action: "appeal" }
          : { text: `修改并提交 ${label}`, action: "revise" },
      ];
  }
}

/** How a sign-up ended without a reward: the sentence and the word for it. */
export const endings: Partial<Record<ServerApplication["status"], [source: string, tag: string]>> = {
  cancelled: ["用户主动取消", "已取消"],
  expired: ["提交超时，名额已退回", "已超时"],
  resubmit_expired: ["补交超时，名额已释放", "已超时"],
  final_rejected: [`${REJECTIONS_IN_WORDS}驳回后未申诉，名额已释放`, "未通过"],
  appeal_rejected: ["申诉未获支持，名额已释放", "申诉失败"],
};

/**
 * The full Record makes the compiler demand a text for each source, unlike the partial tables for
 * statuses, where a gap is allowed.
 */
export const viewSources: Record<ViewSource, string> = {
  task_hall: "任务大厅",
  home_recommendation: "首页推荐",
  publisher_store: "发布者店铺",
  discovery: "发现",
  history: "浏览记录",
};
