/*
 * Turns a submission's fields into the short texts and small pieces of markup that the review
 * screens share, such as the status pill, the time left and the badges. Nothing is stored or
 * changed here: each result is worked out from the submission passed in, and the time left also
 * depends on the server's clock unless another time is given.
 */
import type { ApplicationStatus } from "../../contract/applications";
import { REJECTIONS_IN_WORDS } from "../../rules/applications";
import { QUICK_REVIEW_TIME, RESUBMIT_HOURS } from "../../rules/deadlines";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { shortTimeText } from "../common/time-text";
import { memberName, type Submission } from "../publisher/submissions";
import { reviewLabel } from "../tasks/resubmissions";
import { isQuick } from "../tasks/tasks";

/**
 * Each status has its label and the extra CSS class of its pill; an empty look adds no class. Two
 * statuses share "未通过", so code that must tell them apart has to use the status and not the text.
 */
const statuses: Record<ApplicationStatus, [text: string, look: string]> = {
  doing: ["进行中", "doing"],
  pending: ["待审核", "reviewing"],
  approved: ["已通过", "approved"],
  member_rejected: ["未通过", "rejected"],
  appealed: ["未通过", "rejected"],
  resubmit_expired: ["补交超时", ""],
  final_rejected: [`${REJECTIONS_IN_WORDS}驳回`, ""],
  appeal_rejected: ["申诉未通过", ""],
  cancelled: ["已取消", ""],
  expired: ["已超时", ""],
};

/** A newer server may know more of them. */
export const statusText = ({ status }: Submission) => statuses[status]?.[0] ?? status;

export const submissionPill = (submission: Submission): Markup =>
  html`<span class="pill ${statuses[submission.status]?.[1]}">${statusText(submission)}</span>`;

/**
 * Spreading splits the name by code point, so a name that starts with an emoji is not cut into
 * half a surrogate pair.
 */
export const memberAvatar = (submission: Submission): Markup =>
  html`<span class="avatar letter" aria-hidden="true">${[...memberName(submission)][0]}</span>`;

export function methodText({ status, autoApproved }: Submission): string {
  if (status === "doing") return "";
  if (status === "pending") return "等待处理";
  return autoApproved ? "自动审核" : "人工审核";
}

/** Until the clock approves it */
export function timeLeftText({ reviewDeadline }: Pick<Submission, "reviewDeadline">, now = serverNow()) {
  if (!reviewDeadline) return "";
  // Rounded up, so 30 seconds left still count as 1 minute, and 0 or less means the deadline has
  // been reached. 125 minutes read as 2小时5分, while 120 read as 2小时 with no minutes part.
  const minutes = Math.ceil((Date.parse(reviewDeadline) - now) / 60_000);
  if (minutes <= 0) return "等待系统自动通过";
  if (minutes < 60) return `剩余 ${minutes}分钟`;
  return `剩余 ${Math.floor(minutes / 60)}小时${minutes % 60 ? `${minutes % 60}分` : ""}`;
}

export function badges(submission: Submission): string[] {
  const { occurrence, rejectionCount, revision, autoApproved, status, resubmitDeadline } = submission;
  // A badge whose condition fails leaves a falsy value in the array, which the flatMap at the end
  // drops.
  return [
    occurrence > 1 && `第${occurrence}次提交`,
    reviewLabel(rejectionCount),
    revision > 1 && `资料版本 v${revision}`,
    autoApproved && "系统超时自动通过",
    status === "member_rejected" &&
      resubmitDeadline &&
      `${RESUBMIT_HOURS}小时补交 · 截止 ${shortTimeText(resubmitDeadline)}`,
    isQuick(submission.taskSnapshot) && `快审 ${QUICK_REVIEW_TIME}`,
  ].flatMap((badge) => badge || []);
}

/** What the member was asked to write */
export function textHeading({ taskSnapshot }: Submission): string {
  // A step with a blank instruction falls back on its proof text. A step where both are blank
  // gives an empty string, which is filtered out before joining.
  const asked = taskSnapshot.stepDetails
    .filter(({ type }) => type === "info")
    .map(({ instruction, proof }) => instruction.trim() || proof.trim());
  return asked.filter(Boolean).join("；") || "提交说明";
}

export const DEADLINE_NOTE = "审核时限内未处理，系统将自动通过并结算";
