import { eq, sql } from "drizzle-orm";
import type { SignUp } from "../../../contract/applications";
import type { Id } from "../../../contract/common";
import {
  APPEAL_HOURS,
  addHours,
  DEFENSE_HOURS,
  RESUBMIT_HOURS,
  reviewDeadline,
} from "../../../rules/deadlines";
import { MICROS_PER_CENT, payoutCents } from "../../../rules/money";
import type { Asked } from "../../asked";
import { recordTaskOperation } from "../../audit";
import { clock } from "../../clock";
import type { Tx } from "../../database/connection";
import {
  applications,
  caseStatements,
  cases,
  files,
  revenue,
  submissions,
  tasks,
} from "../../database/schema";
import type { StepValue } from "../../database/schema/tasks";
import { newId } from "../../ids";
import { move } from "../../money/move";
import { notifyUser } from "../../notices";
import { signUp as signUpByRequest } from "../../tasks/sign-up";
import type { Drawing } from "./drawings";

type Application = typeof applications.$inferSelect;
type ApplicationId = Id<"application">;

export async function signUp(tx: Tx, taskId: Id<"task">, memberId: Id<"user">): Promise<ApplicationId> {
  const request = {
    user: { id: memberId },
    params: { id: taskId },
    body: { expectedTaskVersion: 1, idempotencyKey: "" },
    origin: "",
  };
  const { application } = await signUpByRequest(tx, request as Asked<typeof SignUp>);
  return application.id;
}

/** Hands in a drawing for each screenshot and a value for each field. */
export async function submit(tx: Tx, id: ApplicationId, proof: Drawing) {
  const application = await read(tx, id);
  const { stepDetails } = application.taskSnapshot;
  const now = clock.now();
  const proofFiles = stepDetails.filter(({ type }) => type === "screenshot").map(() => newId<"file">());
  await tx.insert(files).values(
    proofFiles.map((fileId) => ({
      id: fileId,
      ownerId: application.memberId,
      purpose: "task_proof" as const,
      uploadStatus: "uploaded" as const,
      scanStatus: "clean" as const,
      usedBy: id,
      ...proof,
    })),
  );
  await tx.insert(submissions).values({
    applicationId: id,
    revision: application.revision + 1,
    proofFiles,
    stepValues: stepDetails.flatMap(({ type, instruction }, index): StepValue[] =>
      type === "info" || type === "phone"
        ? [
            {
              stepNumber: index + 1,
              type,
              label: instruction,
              value: type === "phone" ? "13900001234" : "83026417",
            },
          ]
        : [],
    ),
  });
  await change(tx, id, {
    status: "pending",
    revision: application.revision + 1,
    submittedAt: now,
    dueAt: reviewDeadline(now, application),
  });
}

export async function approve(tx: Tx, id: ApplicationId, autoApproved = false) {
  const application = await read(tx, id);
  const { taskId, memberId, unitRewardMicros, payoutBps, taskSnapshot } = application;
  const [task] = await tx
    .update(tasks)
    .set({
      completedCount: sql`${tasks.completedCount} + 1`,
      usedRewardCents: sql`${tasks.usedRewardCents} + ${unitRewardMicros / MICROS_PER_CENT}`,
    })
    .where(eq(tasks.id, taskId))
    .returning({ publisherId: tasks.publisherId, feeBps: tasks.feeBps });
  const payout = payoutCents(unitRewardMicros, payoutBps);
  const entitled = Math.floor((unitRewardMicros * payoutBps) / 10_000);
  const rounding = entitled - payout * MICROS_PER_CENT;
  const fee = Math.floor((unitRewardMicros * (task?.feeBps ?? 0)) / 10_000);
  await change(tx, id, {
    status: "approved",
    reviewedAt: clock.now(),
    dueAt: null,
    payoutCents: payout,
    autoApproved,
  });
  await move(tx, memberId, {
    wallet: "income",
    kind: "task_reward_received",
    amountCents: payout,
    sourceKey: `payout:${id}`,
    taskId,
    applicationId: id,
    calculationMicros: entitled,
    roundingMicros: rounding,
    detail: { taskTitle: taskSnapshot.title, payoutRate: payoutBps / 100 },
  });
  await tx.insert(revenue).values([
    {
      kind: "task_commission",
      sourceId: id,
      taskId,
      grossMicros: unitRewardMicros,
      commissionMicros: unitRewardMicros - entitled,
      roundingMicros: rounding,
    },
    { kind: "task_service_fee", sourceId: id, taskId, grossMicros: fee, commissionMicros: fee },
  ]);
  await recordTaskOperation(
    tx,
    taskId,
    autoApproved ? "submission-auto-approved" : "submission-approved",
    taskSnapshot.title,
    autoApproved ? undefined : task?.publisherId,
  );
}

export async function reject(tx: Tx, id: ApplicationId, reason: string) {
  const { rejectionCount, taskId, memberId, taskSnapshot } = await read(tx, id);
  const now = clock.now();
  const locked = rejectionCount === 2;
  await change(tx, id, {
    status: "member_rejected",
    rejectionCount: rejectionCount + 1,
    rejectionReason: reason,
    locked,
    reviewedAt: now,
    dueAt: addHours(now, locked ? APPEAL_HOURS : RESUBMIT_HOURS),
  });
  await recordTaskOperation(tx, taskId, "submission-rejected", `${taskSnapshot.title} · ${reason}`);
  await notifyUser(tx, memberId, {
    type: "application",
    severity: "warning",
    title: "任务提交被驳回",
    body: `“${taskSnapshot.title}”未通过审核：${reason}`,
    entityType: "application",
    entityId: id,
  });
}

/** Ends a sign-up without pay; its slot is free again. */
export async function close(
  tx: Tx,
  id: ApplicationId,
  status: "cancelled" | "expired" | "resubmit_expired" | "final_rejected" | "appeal_rejected",
) {
  await change(tx, id, { status, dueAt: null, reviewedAt: clock.now() });
  const { taskId } = await read(tx, id);
  await tx
    .update(tasks)
    .set({ availableSlots: sql`${tasks.availableSlots} + 1` })
    .where(eq(tasks.id, taskId));
}

export async function appeal(tx: Tx, id: ApplicationId, reason: string, evidence: string[]) {
  const { memberId, taskId } = await read(tx, id);
  const deadline = addHours(clock.now(), DEFENSE_HOURS);
  const caseId = newId<"case">();
  await tx.insert(cases).values({
    id: caseId,
    type: "order_dispute",
    status: "awaiting_defense",
    userId: memberId,
    taskId,
    applicationId: id,
    reason,
    evidence,
    deadline,
  });
  await change(tx, id, { status: "appealed", dueAt: null });
  return caseId;
}

/** The platform refuses the appeal. */
export async function refuseAppeal(tx: Tx, id: ApplicationId, caseId: Id<"case">, resolution: string) {
  await tx.insert(caseStatements).values({
    caseId,
    type: "argument",
    side: "publisher",
    text: "截图中的编号与任务要求不一致，已多次说明。",
  });
  const now = clock.now();
  await tx
    .update(cases)
    .set({ status: "resolved", resolution, deadline: null, decidedAt: now, updatedAt: now })
    .where(eq(cases.id, caseId));
  await close(tx, id, "appeal_rejected");
}

async function read(tx: Tx, id: ApplicationId): Promise<Application> {
  const [application] = await tx.select().from(applications).where(eq(applications.id, id));
  return application as Application;
}

function change(tx: Tx, id: ApplicationId, values: Partial<Application>) {
  return tx.update(applications).set(values).where(eq(applications.id, id));
}
