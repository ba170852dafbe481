/*
 * Turns a task's row into the reply that clients read. The column lists above all serve the
 * queries, and the row types are kept in line with them, so that a selected row can be handed
 * straight to taskReply. That function adds the publisher's name and picture to publicTerms, which
 * can also be used alone. Nothing here reads the database: the caller brings the row, the origin
 * for picture addresses and the decision on QR pictures.
 */
import type { TaskSnapshot } from "../../contract/tasks";
import { isoOrNull } from "../base/clock";
import { tasks, users } from "../database/schema";
import { absoluteAddress, avatarAddress } from "../http/picture-address";
import { shownAvatarId, shownName } from "../records/users";

/** What everybody may see of a task. The other half of its columns is its publisher's. */
const termColumns = {
  id: tasks.id,
  version: tasks.version,
  status: tasks.status,
  publisherId: tasks.publisherId,
  benefits: tasks.benefits,
  title: tasks.title,
  category: tasks.category,
  bountyName: tasks.bountyName,
  content: tasks.content,
  unitRewardMicros: tasks.unitRewardMicros,
  totalSlots: tasks.totalSlots,
  availableSlots: tasks.availableSlots,
  completedCount: tasks.completedCount,
  submitLimitMinutes: tasks.submitLimitMinutes,
  reviewLimitMinutes: tasks.reviewLimitMinutes,
  quickLimitMinutes: tasks.quickLimitMinutes,
  quickReview: tasks.quickReview,
  repeatMode: tasks.repeatMode,
  repeatMax: tasks.repeatMax,
  hideSameProject: tasks.hideSameProject,
  createdAt: tasks.createdAt,
  approvedAt: tasks.approvedAt,
  refreshedAt: tasks.refreshedAt,
  toppedUntil: tasks.toppedUntil,
  recommendationUntil: tasks.recommendationUntil,
};

/** What a task's reply is made of: select it `from(tasks).innerJoin(users, eq(users.id, tasks.publisherId))`. */
export const taskColumns = {
  ...termColumns,
  projectKey: tasks.projectKey,
  publisherPublicId: users.publicId,
  publisherDisplayName: shownName,
  publisherAvatarId: shownAvatarId,
};

/**
 * Takes its keys from termColumns, so a column added there is at once required of every row given
 * to publicTerms. A whole task row fits as well.
 */
type PublicTerms = Pick<typeof tasks.$inferSelect, keyof typeof termColumns>;

/**
 * Has to be kept in step with taskColumns by hand for the fields added here.
 */
export type TaskRow = PublicTerms & {
  /**
   * Is not sent with the reply; forViewer uses it to find out whether the viewer has done a task
   * of the same project.
   */
  projectKey: string;
  publisherPublicId: string;
  publisherDisplayName: string;
  publisherAvatarId: string | null;
};

/** Until somebody has signed up, the picture of a QR step is the publisher's secret. */
type QrPictures = "shown" | "hidden";

/**
 * Makes a new object at each call. The reply with hidden pictures may be shared by many readers,
 * and the task list keeps its written bytes by object, so a reply must not be changed once it is
 * handed out.
 */
export function taskReply(task: TaskRow, origin: string, qrPictures: QrPictures): TaskSnapshot {
  return {
    ...publicTerms(task, origin, qrPictures),
    publisherPublicId: task.publisherPublicId,
    publisherDisplayName: task.publisherDisplayName,
    publisherAvatarUrl: avatarAddress(origin, task.publisherAvatarId),
  };
}

/** A task without its publisher's name and picture: what a sign-up keeps of it. */
export function publicTerms(task: PublicTerms, origin: string, qrPictures: QrPictures) {
  // Hiding concerns only steps of type "qr"; the assets of other steps get their absolute address
  // either way. Some names differ between column and reply, such as quickLimitMinutes and
  // quickReviewLimitMinutes, so renaming a column must leave the reply's name alone. The review
  // mode and the expedited flag both come from quickReview and cannot disagree.
  const { content } = task;
  return {
    id: task.id,
    version: task.version,
    status: task.status,
    publisherId: task.publisherId,
    publisherBenefitPlanId: task.benefits?.planId ?? null,
    title: task.title,
    category: task.category,
    bountyName: task.bountyName,
    description: content.description,
    steps: content.steps,
    proofRequirements: content.proofRequirements,
    stepDetails: content.stepDetails.map((step) => ({
      ...step,
      asset: step.type === "qr" && qrPictures === "hidden" ? "" : absoluteAddress(origin, step.asset),
    })),
    unitRewardMicros: String(task.unitRewardMicros),
    totalSlots: task.totalSlots,
    availableSlots: task.availableSlots,
    completedCount: task.completedCount,
    submitLimitMinutes: task.submitLimitMinutes,
    reviewLimitMinutes: task.reviewLimitMinutes,
    quickReviewLimitMinutes: task.quickLimitMinutes as TaskSnapshot["quickReviewLimitMinutes"],
    reviewMode: task.quickReview ? ("quick" as const) : ("standard" as const),
    expeditedReview: task.quickReview,
    repeatMode: task.repeatMode,
    repeatMax: task.repeatMax,
    hideSameBountyAfterCompletion: task.hideSameProject,
    device: content.device,
    regionMode: content.regionMode,
    regions: content.regions,
    createdAt: task.createdAt.toISOString(),
    approvedAt: isoOrNull(task.approvedAt),
    refreshedAt: isoOrNull(task.refreshedAt),
    toppedUntil: isoOrNull(task.toppedUntil),
    recommendationUntil: isoOrNull(task.recommendationUntil),
  };
}
