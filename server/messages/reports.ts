/*
 * Takes in users' reports about tasks and conversations and stores each as a case of type
 * "report". The target is resolved to its task first; then, with the user locked, undecided
 * reports are searched for a duplicate and counted. Only after that are the files taken, the case
 * inserted and the administrators told, all in one transaction, so a refusal on the way leaves
 * nothing behind.
 */
import { and, eq, isNull } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { FileReport, type Report } from "../../contract/reports";
import { newId } from "../base/ids";
import { conflict, notFound } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { cases, conversations, tasks } from "../database/schema";
import { areSamePictures } from "../files/pictures";
import { takeFiles } from "../files/uploads";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { transact } from "../http/transact";
import type { Case } from "../records/cases";
import { notifyAdministrators, quoted } from "../records/notices";
import { lockUser } from "../records/users";
import { isTakingPart } from "./conversation-reply";

export const reportRoutes: Routes = async (app) => {
  answer(app, FileReport, transact(fileReport), thirtyAMinute);
};

/** The queue shows only its oldest reports: no user may push those of others out of sight. */
const MOST_UNDECIDED = 10;

async function fileReport(tx: Tx, { user, body }: Asked<typeof FileReport>) {
  const taskId = await reportedTask(tx, user.id, body);
  // The lock must come before the select. Otherwise several reports sent at once could each count
  // fewer than ten and all be inserted.
  await lockUser(tx, user.id);
  const undecided = await tx
    .select()
    .from(cases)
    .where(and(eq(cases.type, "report"), eq(cases.userId, user.id), isNull(cases.decidedAt)));
  for (const known of undecided) {
    const { targetId, category, reason, evidence } = known;
    const isSame = targetId === body.targetId && category === body.category && reason === body.description;
    // Pictures are compared last, only when the target, category and words agree. A repeat is
    // answered before the limit is checked, so it gets its report back even when ten are waiting.
    if (isSame && (await areSamePictures(tx, evidence, body.evidence))) return { report: reportReply(known) };
  }
  if (undecided.length >= MOST_UNDECIDED) {
    throw conflict(`您已有${MOST_UNDECIDED}条举报等待处理，请在平台处理后再提交`);
  }

  // The id is made here rather than by the insert, because the files are marked as used by it
  // first.
  const id = newId<"case">();
  const holder = { ownerId: user.id, purpose: "report_evidence", usedBy: id } as const;
  await takeFiles(tx, body.evidence, holder, "举报截图无效，请重新上传");
  const inserted = tx
    .insert(cases)
    .values({
      id,
      type: "report",
      status: "pending",
      userId: user.id,
      taskId,
      targetId: body.targetId,
      category: body.category,
      reason: body.description,
      evidence: body.evidence,
    })
    .returning();
  const report = await only(inserted);
  await notifyAdministrators(tx, {
    type: "report",
    title: "收到新的举报",
    body: `${body.category}，举报人的说明：${quoted(body.description)}`,
    entityType: "report",
    entityId: id,
  });
  return { report: reportReply(report) };
}

/** The task that a report is about. A conversation is reported by those who take part in it only. */
async function reportedTask(
  tx: Tx,
  userId: Id<"user">,
  target: Pick<Asked<typeof FileReport>["body"], "targetType" | "targetId">,
) {
  // For a task the id found is the target itself; for a conversation it is that of the task it
  // belongs to.
  const [found] =
    target.targetType === "task"
      ? await tx
          .select({ taskId: tasks.id })
          .from(tasks)
          .where(eq(tasks.id, target.targetId as Id<"task">))
      : await tx
          .select({ taskId: conversations.taskId })
          .from(conversations)
          .where(and(eq(conversations.id, target.targetId as Id<"conversation">), isTakingPart(userId)));
  if (!found) throw notFound("举报对象不存在");
  return found.taskId;
}

export function reportReply(report: Case): Report {
  // The kind of target is not stored but derived: a report on task T has T as both targetId and
  // taskId, while one on a conversation has two different ids.
  return {
    id: report.id,
    targetType: report.targetId === report.taskId ? "task" : "conversation",
    targetId: report.targetId ?? "",
    category: report.category,
    description: report.reason,
    status: report.status as Report["status"],
    resolution: report.resolution,
    createdAt: report.createdAt.toISOString(),
  };
}
