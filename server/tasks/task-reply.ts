import { getTableColumns } from "drizzle-orm";
import type { TaskSnapshot } from "../../contract/tasks";
import { isoOrNull } from "../base/clock";
import { tasks, users } from "../database/schema";
import { absoluteAddress, avatarAddress } from "../http/picture-address";

/** What a task's reply is made of: select it `from(tasks).innerJoin(users, eq(users.id, tasks.publisherId))`. */
export const taskColumns = {
  ...getTableColumns(tasks),
  publisherPublicId: users.publicId,
  publisherDisplayName: users.displayName,
  publisherAvatarId: users.avatarId,
};

export type TaskRow = typeof tasks.$inferSelect & {
  publisherPublicId: string;
  publisherDisplayName: string;
  publisherAvatarId: string | null;
};

/** Until somebody has signed up, the picture of a QR step is the publisher's secret. */
type QrPictures = "shown" | "hidden";

export function taskReply(task: TaskRow, origin: string, qrPictures: QrPictures): TaskSnapshot {
  return {
    ...taskTerms(task, origin, qrPictures),
    publisherPublicId: task.publisherPublicId,
    publisherDisplayName: task.publisherDisplayName,
    publisherAvatarUrl: avatarAddress(origin, task.publisherAvatarId),
  };
}

/** A task without its publisher's name and picture: what a sign-up keeps of it. */
export function taskTerms(task: typeof tasks.$inferSelect, origin: string, qrPictures: QrPictures) {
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
