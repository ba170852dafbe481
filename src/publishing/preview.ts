/*
 * Builds a task out of a form as it stands and hands it to the screen that shows tasks. The form's
 * body is read once and completed with what a form lacks: the signed-in user as its publisher, a
 * reward in micros written as a string, and fixed values for status and review. Without a session
 * nothing opens.
 */
import type { Id } from "../../contract/common";
import { MICROS_PER_CENT } from "../../rules/money";
import { profile } from "../client/account";
import { session } from "../client/session";
import { activePlanId } from "../commerce/holdings";
import { openTaskPreview } from "../detail/detail-screen";
import { bodyOf, type PublishForm, priceCents } from "./form";
import { shownAddress } from "./held-pictures";

/** The task that the form would make, on the page on which workers will see it. */
export function openFormPreview(form: PublishForm) {
  const user = session()?.user;
  if (!user) return;
  const body = bodyOf(form);
  // The body is spread first, so the fields named after it win. Nobody has done the task yet: 10
  // slots give 10 available and 0 completed.
  openTaskPreview(
    {
      ...body,
      id: `FORM_PREVIEW_${Date.now()}` as Id<"task">,
      version: 1,
      status: "draft",
      publisherId: user.id,
      publisherPublicId: user.publicId,
      publisherDisplayName: "",
      publisherAvatarUrl: profile.value?.avatarUrl ?? "",
      publisherBenefitPlanId: activePlanId(),
      device: form.device,
      stepDetails: body.stepDetails.map((step) => ({ ...step, asset: shownAddress(step.asset) })),
      unitRewardMicros: String(priceCents(form) * MICROS_PER_CENT),
      availableSlots: body.totalSlots,
      completedCount: 0,
      reviewMode: "standard",
      expeditedReview: false,
      quickReviewLimitMinutes: 60,
      createdAt: new Date().toISOString(),
      approvedAt: null,
      refreshedAt: null,
      toppedUntil: null,
      recommendationUntil: null,
    },
    { isOfForm: true },
  );
}
