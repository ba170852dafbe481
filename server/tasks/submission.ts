/*
 * Takes in what a member hands over for an application: a note, texts for the steps that ask for
 * them, and pictures. It locks the application, asks the rules whether a submission is possible
 * now, checks the content against the task as it was frozen at sign-up, and claims the pictures.
 * Then it stores a numbered submission, moves the application to its next standing and notifies
 * the publisher, all through the same transaction handle. The helpers below word the refusal and
 * prepare the step texts.
 */
import { eq } from "drizzle-orm";
import { SubmitProof } from "../../contract/applications";
import type { StepDetail } from "../../contract/tasks";
import { isOverdue, ONLY_APPEAL_LEFT, paidText, standingAfter, tooLateTexts } from "../../rules/applications";
import { beijingTime } from "../../rules/china-time";
import { maskAccount } from "../../rules/masks";
import { infoText } from "../../rules/submissions";
import { clock } from "../base/clock";
import { conflict, invalid } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { type Application, applications, submissions } from "../database/schema";
import type { StepValue } from "../database/schema/tasks";
import { takeFiles } from "../files/uploads";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { notifyUser, quoted } from "../records/notices";
import { applicationReply } from "./application-reply";
import { deadlinesFirst } from "./deadlines";
import { checkRevision, lockApplication } from "./locks";

export const submissionRoutes: Routes = async (app) => {
  answer(app, SubmitProof, transact(submitProof), deadlinesFirst);
};

export async function submitProof(tx: Tx, { user, params, body, origin }: Asked<typeof SubmitProof>) {
  const now = clock.now();
  const application = await lockApplication(tx, params.id, user.id);
  // Yields the columns to write for the new standing, or nothing if no submission is possible. It
  // is asked before the revision is checked, so a member who is too late learns that first.
  const next = standingAfter("submit", application, now);
  if (!next) throw conflict(whyNotNow(application, now));
  checkRevision(application, body.expectedRevision);

  const { taskSnapshot: task } = application;
  const { proofs } = body;
  if (proofs.length === 0 && body.stepValues.length === 0 && !body.note) {
    throw invalid("提交内容或证据至少填写一项");
  }
  const stepValues = readStepValues(task.stepDetails, body.stepValues);
  const wanted = task.stepDetails.filter(({ type }) => type === "screenshot").length;
  // Requires distinct pictures, at least one for each screenshot step. With one wanted, [a, b]
  // passes, but [a, a] has size 1 against 2 and is refused; with none wanted and none sent, 0
  // against 0 passes.
  if (new Set(proofs).size < Math.max(wanted, proofs.length)) throw invalid("请按步骤要求上传全部验证图");
  // Pictures are claimed for the application, not for one revision, so a correction may send the
  // same ones again.
  const holder = { ownerId: user.id, purpose: "task_proof", usedBy: application.id } as const;
  await takeFiles(tx, proofs, holder, "验证图无效或已被使用，请重新上传");

  const revision = application.revision + 1;
  // Compared with the values as they were sent, before the phone number is masked. A note that
  // says nothing more is stored empty.
  const repeatsValues = body.note === infoText(stepValues);
  await tx.insert(submissions).values({
    applicationId: application.id,
    revision,
    note: repeatsValues ? "" : body.note,
    stepValues: stepValues.map(withoutPhone),
    proofFiles: proofs,
  });
  // Writes the same revision as the row just inserted, so the application points to its latest
  // submission.
  const submitted = await only(
    tx
      .update(applications)
      .set({ ...next, revision, submittedAt: now })
      .where(eq(applications.id, application.id))
      .returning(),
  );
  const until = next.dueAt && beijingTime(next.dueAt);
  await notifyUser(tx, task.publisherId, {
    type: "task",
    title: "有新的提交待审核",
    body: `任务${quoted(task.title)}收到一份验证资料，请在${until} 前审核，逾期自动通过并付款。`,
    entityType: "submission",
    entityId: application.id,
  });
  return { application: await applicationReply(tx, submitted, origin) };
}

/**
 * Only words the refusal; the decision has been made by then. A deadline that has passed gives the
 * same answer whether or not the status has been changed yet. The locked case comes before the
 * overdue one, so a locked rejection points to the appeal even when its time is up.
 */
function whyNotNow(application: Application, now: Date): string {
  const { status, locked, payoutCents } = application;
  if (status === "approved") return paidText(payoutCents);
  if (status === "expired" || (status === "doing" && isOverdue(application, now))) {
    return tooLateTexts.expired;
  }
  if (status === "member_rejected" && locked) return ONLY_APPEAL_LEFT;
  if (status === "resubmit_expired" || (status === "member_rejected" && isOverdue(application, now))) {
    return tooLateTexts.resubmit_expired;
  }
  return "当前记录不能提交";
}

/** Every step that asks for a text gets one. Its type and label come from the task, whatever was sent. */
function readStepValues(
  steps: StepDetail[],
  sent: { stepNumber: number; value: string }[],
): (StepValue & { type: "info" | "phone" })[] {
  // The index runs over all steps, before the others are dropped, so text, info, phone gives the
  // numbers 2 and 3. Entries sent for other steps are ignored, the first of two for one step
  // counts, and an empty value is treated as missing.
  return steps.flatMap(({ type, instruction }, index) => {
    if (type !== "info" && type !== "phone") return [];
    const stepNumber = index + 1;
    const value = sent.find((entry) => entry.stepNumber === stepNumber)?.value;
    if (!value) throw invalid(`请填写第${stepNumber}步要求的信息`);
    // Eleven digits in all: 13812345678 passes, 12812345678 does not.
    if (type === "phone" && !/^1[3-9]\d{9}$/.test(value)) {
      throw invalid(`请在第${stepNumber}步填写正确的手机号`);
    }
    return [{ stepNumber, type, label: instruction, value }];
  });
}

/** Nobody is ever shown the whole number, so it is not kept. */
function withoutPhone(value: StepValue): StepValue {
  // Returns a copy, so the values read from the request keep the full number.
  return value.type === "phone" ? { ...value, value: maskAccount(value.value) } : value;
}
