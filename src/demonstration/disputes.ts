/*
 * Lets the sample user appeal against a rejection and read the appeals back. Opening one first
 * moves the application on a step, then builds the dispute from the task snapshot stored with the
 * application, and saves both together in the shared workflow record. The user is the sender of
 * every dispute here, so the "involved" direction is empty and any other lists them all.
 */
import type { ListDisputes, OpenDispute, OrderDispute, ReadDispute } from "../../contract/disputes";
import type { Reply } from "../../contract/endpoint";
import { CORRECTIONS_IN_WORDS } from "../../rules/applications";
import { addHours, DEFENSE_HOURS } from "../../rules/deadlines";
import { payoutCents, yuanText } from "../../rules/money";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { sampleUser } from "./account";
import { advance } from "./application-steps";
import { saveWorkflow, storedApplication, workflow } from "./workflow";

/** The worker's appeals against a rejection, without a server. */
export const disputeAnswers = {
  "POST /applications/:id/disputes": openDispute,
  "GET /order-disputes": ({ query }: SimulatedRequest): Reply<typeof ListDisputes> => ({
    items: query.get("direction") === "involved" ? [] : workflow().disputes,
    nextBefore: null,
    counts: { involved: 0, sent: workflow().disputes.length },
  }),
  "GET /order-disputes/:id": ({ id }: SimulatedRequest<typeof ReadDispute>) => ({
    dispute: workflow().disputes.find((dispute) => dispute.id === id),
  }),
};

function openDispute({ id, body }: SimulatedRequest<typeof OpenDispute>): Reply<typeof OpenDispute> {
  const application = storedApplication(id);
  // Comes first because it decides whether an appeal is allowed: when the step is refused, no
  // dispute is built or saved.
  if (!advance(application, "appeal")) throw refusal(`${CORRECTIONS_IN_WORDS}复审机会用完后才能发起申诉`);
  const { orderNo, taskId, taskSnapshot: task } = application;
  // One instant serves both times, so the defence deadline lies exactly DEFENSE_HOURS after
  // createdAt.
  const now = new Date();
  const createdAt = now.toISOString();
  // The reward is a finished text, worked out from the snapshot's unit reward and the
  // application's own payout rate, so later changes to the task do not alter it.
  const dispute: OrderDispute = {
    id: newId<"case">(),
    applicationId: id,
    orderNo,
    taskId,
    taskTitle: task.title,
    reason: body.reason,
    evidence: body.evidence,
    status: "awaiting_defense",
    createdAt,
    updatedAt: createdAt,
    defenseDeadline: addHours(now, DEFENSE_HOURS).toISOString(),
    currentRole: "member",
    accusedRole: "publisher",
    direction: "sent",
    myTurnsUsed: 0,
    otherTurnsUsed: 0,
    reward: `¥${yuanText(payoutCents(task.unitRewardMicros, application.memberPayoutRateBps))}`,
    memberName: sampleUser.displayName,
    publisherName: task.publisherDisplayName,
    arguments: [],
    resolution: "",
    returnedToReview: false,
  };
  // Put in front, so the latest appeal is listed first.
  workflow().disputes.unshift(dispute);
  const { status, reason } = dispute;
  // The application carries a short copy that points to the dispute by id. It is a separate
  // object, so a later change of the dispute's status must be made here too.
  application.appeal = { id: dispute.id, status, reason, createdAt, reviewedAt: null };
  // One save covers the new dispute and the changed application, so it has to follow both.
  saveWorkflow();
  return { dispute };
}
