/*
 * Lists undecided reports with reporter, accused and pictures, and records the decision on one.
 * The list works out in SQL who is accused, then makes the links for all pictures at once before
 * the replies are put together. A decision locks the case, lets an exact repeat pass, refuses any
 * other second decision, and then updates, audits and notifies within one transaction.
 */
import { and, asc, eq, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import { ListReports, ReviewReport } from "../../contract/admin/queues";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { type Database, only, type Tx } from "../database/connection";
import { cases, conversations, tasks, users } from "../database/schema";
import { createDownloadLinks, WORKDAY_HOURS } from "../files/downloads";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { reportReply } from "../messages/reports";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import { type Case, lockCase, updateCase } from "../records/cases";
import { notifyUser, quoted } from "../records/notices";
import { whoColumns } from "../records/users";
import { disabledLast } from "./list-parts";
import { waitingIn } from "./waiting";

export const reportReviewRoutes: Routes = async (app) => {
  answer(app, ListReports, read(listReports), administrator);
  answer(app, ReviewReport, transact(reviewReport), administrator);
};

/**
 * Reporter and accused both come from users, so the second join needs a name of its own.
 */
const accused = alias(users, "accused");

/** Undecided ones, the oldest first. */
async function listReports(db: Database, { origin, settings }: Asked<typeof ListReports>) {
  // If the reporter is the publisher of the conversation, the accused is its member. Otherwise it
  // is the publisher of the task, also where there is no conversation: the comparison with null is
  // not true and falls to ELSE.
  const accusedId = sql`CASE WHEN ${conversations.publisherId} = ${cases.userId}
    THEN ${conversations.memberId} ELSE ${tasks.publisherId} END`;
  // The conversation is joined loosely because a report's target need not be one; an inner join
  // would drop those reports from the list.
  const rows = await db
    .select({
      report: cases,
      reporter: whoColumns,
      task: { id: tasks.id, title: tasks.title },
      accused: { publicId: accused.publicId, displayName: accused.displayName },
    })
    .from(cases)
    .innerJoin(users, eq(users.id, cases.userId))
    .innerJoin(tasks, eq(tasks.id, cases.taskId))
    .leftJoin(conversations, eq(conversations.id, cases.targetId))
    .innerJoin(accused, eq(accused.id, accusedId))
    .where(and(eq(cases.type, "report"), eq(cases.status, "pending")))
    .orderBy(disabledLast, asc(cases.id))
    .limit(200);
  const linkTo = await createDownloadLinks(
    db,
    rows.flatMap(({ report }) => picturesOf(report)),
    settings,
    WORKDAY_HOURS,
  );
  // The case is taken apart from the rest, so only the fields named below leave the server, and
  // not, say, the whole row.
  const items = rows.map(({ report, ...about }) => {
    const { id, category, targetType, targetId, description, createdAt } = reportReply(report);
    const evidence = picturesOf(report).map((fileId) => origin + linkTo(fileId));
    return { id, category, targetType, targetId, description, createdAt, evidence, ...about };
  });
  return { items, waiting: await waitingIn.reports(db) };
}

/** A report's pictures were uploaded, and are kept by their ids. */
const picturesOf = ({ evidence }: Case) => evidence as Id<"file">[];

async function reviewReport(tx: Tx, { user, params, body }: Asked<typeof ReviewReport>) {
  const report = await lockCase(tx, "report", params.id, "举报不存在");
  // The console repeats a decision by hand when its reply was lost.
  if (report.status === body.decision && report.resolution === body.resolution) return {};
  // Reached only when status or text differ from what is stored. A report resolved with one text
  // and sent again with another is refused, while the exact repeat has already returned without a
  // second notice.
  if (report.decidedAt) throw await alreadyDecided(tx, "report", report.id);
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
  // The case holds only the id of its task, and the notice needs the title.
  const isAbout = sql`${tasks.id} = ${report.taskId}`;
  const { title } = await only(tx.select({ title: tasks.title }).from(tasks).where(isAbout));
  // Goes to the reporter and not to the accused. The resolution is passed on word for word, so it
  // is no internal note.
  await notifyUser(tx, report.userId, {
    type: "report",
    title: body.decision === "resolved" ? "举报已处理" : "举报未成立",
    body: `你就任务${quoted(title)}提交的举报：${body.resolution}`,
    entityType: "report",
    entityId: report.id,
    wasAskedFor: true,
  });
  return {};
}
