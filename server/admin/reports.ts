import { and, asc, eq } from "drizzle-orm";
import { type AdminReport, ListReports, ReviewReport } from "../../contract/admin";
import type { Id } from "../../contract/common";
import { administrator } from "../access";
import { whoColumns } from "../account/user-reference";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { recordDecision } from "../audit";
import { lockCase, updateCase } from "../cases";
import { clock } from "../clock";
import type { Tx } from "../database/connection";
import { cases, users } from "../database/schema";
import { createDownloadLink } from "../files/downloads";
import { reportReply } from "../messages/reports";
import { notifyUser } from "../notices";
import { conflict } from "../refusal";
import { transact } from "../transact";

export const reportReviewRoutes: Routes = async (app) => {
  answer(app, ListReports, transact(listReports), administrator);
  answer(app, ReviewReport, transact(reviewReport), administrator);
};

/** Undecided ones, the oldest first. Their pictures can be looked at for an hour. */
async function listReports(tx: Tx, { origin }: Asked<typeof ListReports>): Promise<{ items: AdminReport[] }> {
  const rows = await tx
    .select({ report: cases, reporter: whoColumns })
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
  const report = await lockCase(tx, "report", params.id, "举报不存在");
  // The console repeats a decision by hand when its reply was lost.
  if (report.status === body.decision) return {};
  if (report.decidedAt) throw conflict("该举报已处理");
  await updateCase(tx, report, {
    status: body.decision,
    resolution: body.resolution,
    decidedBy: user.id,
    decidedAt: clock.now(),
  });
  await recordDecision(tx, user.id, {
    entityType: "report",
    entityId: report.id,
    decision: body.decision,
    from: report.status,
    to: body.decision,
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
