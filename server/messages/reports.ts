import { and, asc, desc, eq, inArray, isNull } from "drizzle-orm";
import { type AdminReport, ListReports, ReviewReport } from "../../contract/admin";
import type { Id } from "../../contract/common";
import { FileReport, ListOwnReports, type Report } from "../../contract/reports";
import { administrator } from "../access";
import type { Routes } from "../app";
import type { Asked } from "../asked";
import { thirtyAMinute } from "../attempts";
import { record } from "../audit";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { cases, conversations, files, tasks, users } from "../database/schema";
import { createDownloadLink } from "../files/downloads";
import { newId } from "../ids";
import { notifyAdministrators, notifyUser } from "../notices";
import { conflict, invalid, notFound } from "../refusal";
import { read, transact } from "../transact";
import { isTakingPart } from "./conversation-reply";

export const reportRoutes: Routes = async (app) => {
  app.post("/reports", { schema: FileReport, ...thirtyAMinute }, transact(fileReport));
  app.get("/reports/mine", { schema: ListOwnReports }, read(listOwnReports));
  app.get("/admin/reports", { schema: ListReports, ...administrator }, transact(listReports));
  app.post("/admin/reports/:id/review", { schema: ReviewReport, ...administrator }, transact(reviewReport));
};

async function fileReport(tx: Tx, { user, body }: Asked<typeof FileReport>) {
  const taskId = await reportedTask(tx, user.id, body);
  const [open] = await tx
    .select()
    .from(cases)
    .where(
      and(
        eq(cases.type, "report"),
        eq(cases.userId, user.id),
        eq(cases.targetId, body.targetId),
        eq(cases.reason, body.description),
        isNull(cases.decidedAt),
      ),
    );
  if (open) return { report: reportReply(open) };

  const id = newId<"case">();
  await takeEvidence(tx, user.id, body.evidence, id);
  const [report] = await tx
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
  await notifyAdministrators(tx, {
    type: "report",
    title: "收到新的举报",
    body: `${body.category}：${body.description}`,
    entityType: "report",
    entityId: id,
  });
  return { report: reportReply(report as NonNullable<typeof report>) };
}

/** The task that a report is about. A conversation is reported by those who take part in it only. */
async function reportedTask(
  tx: Tx,
  userId: Id<"user">,
  target: Pick<Asked<typeof FileReport>["body"], "targetType" | "targetId">,
) {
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

async function takeEvidence(tx: Tx, ownerId: Id<"user">, fileIds: Id<"file">[], reportId: Id<"case">) {
  const taken = await tx
    .update(files)
    .set({ usedBy: reportId })
    .where(
      and(
        inArray(files.id, fileIds),
        eq(files.ownerId, ownerId),
        eq(files.purpose, "report_evidence"),
        eq(files.scanStatus, "clean"),
        isNull(files.usedBy),
      ),
    );
  if (taken.rowCount !== fileIds.length) throw invalid("举报截图无效，请重新上传");
}

async function listOwnReports(db: Database, { user }: Asked<typeof ListOwnReports>) {
  const rows = await db
    .select()
    .from(cases)
    .where(and(eq(cases.type, "report"), eq(cases.userId, user.id)))
    .orderBy(desc(cases.id));
  return { items: rows.map(reportReply) };
}

function reportReply(report: typeof cases.$inferSelect): Report {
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

/** Undecided ones, the oldest first. Their pictures can be looked at for an hour. */
async function listReports(tx: Tx, { origin }: Asked<typeof ListReports>): Promise<{ items: AdminReport[] }> {
  const rows = await tx
    .select({ report: cases, reporter: { publicId: users.publicId, displayName: users.displayName } })
    .from(cases)
    .innerJoin(users, eq(users.id, cases.userId))
    .where(and(eq(cases.type, "report"), eq(cases.status, "pending")))
    .orderBy(asc(cases.id))
    .limit(200);
  const items: AdminReport[] = [];
  for (const { report, reporter } of rows) {
    const { id, category, targetType, targetId, description, createdAt } = reportReply(report);
    const evidence: string[] = [];
    for (const fileId of report.evidence) {
      const link = await createDownloadLink(tx, fileId as Id<"file">, { seconds: 3600, downloads: null });
      evidence.push(origin + link);
    }
    items.push({ id, category, targetType, targetId, description, createdAt, reporter, evidence });
  }
  return { items };
}

async function reviewReport(tx: Tx, { user, params, body }: Asked<typeof ReviewReport>) {
  const [report] = await tx
    .select()
    .from(cases)
    .where(and(eq(cases.type, "report"), eq(cases.id, params.id)))
    .for("update");
  if (!report) throw notFound("举报不存在");
  // The console repeats a decision by hand when its reply was lost.
  if (report.status === body.decision) return {};
  if (report.decidedAt) throw conflict("该举报已处理");
  const now = clock.now();
  await tx
    .update(cases)
    .set({
      status: body.decision,
      resolution: body.resolution,
      decidedBy: user.id,
      decidedAt: now,
      updatedAt: now,
    })
    .where(eq(cases.id, report.id));
  await record(tx, {
    source: "admin_action",
    action: `report_${body.decision}`,
    entityType: "report",
    entityId: report.id,
    actorId: user.id,
    reason: body.resolution,
  });
  await notifyUser(tx, report.userId, {
    type: "report",
    title: body.decision === "resolved" ? "举报已处理" : "举报未成立",
    body: body.resolution,
    entityType: "report",
    entityId: report.id,
  });
  return {};
}
