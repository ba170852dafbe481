import { and, asc, eq, inArray, lte, or, type SQL, sql } from "drizzle-orm";
import type { FastifyRequest } from "fastify";
import type { Id } from "../../contract/common";
import { standingAfter } from "../../rules/applications";
import { arguingStatuses } from "../../rules/disputes";
import { recordTaskOperation } from "../audit";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { withoutValues } from "../database/query-error";
import { applications, cases, tasks } from "../database/schema";
import { notifyUser } from "../notices";
import type { Sweep } from "../sweep";
import { inTransaction } from "../transact";
import type { Application } from "./application-reply";
import { lockDispute, passDeadline } from "./dispute-decisions";
import { lockOrder } from "./locks";
import { close, settle } from "./settle";

export const applyDeadlines: Sweep = (db) => applyDue(db);

/**
 * Route option of what shows or changes sign-ups. What has come due for the asker, or for the record that the address
 * names, is applied in transactions of its own: it stays when the request itself is refused.
 */
export const deadlinesFirst = {
  preHandler: async ({ server, user, params }: FastifyRequest) => {
    if (!user) return;
    const { id = "" } = params as { id?: string };
    await applyDue(server.db, (memberId) =>
      or(eq(memberId, user.id), eq(tasks.publisherId, user.id), sql`${tasks.id}::text = ${id}`),
    );
  },
};

type Concerning = (memberId: typeof applications.memberId | typeof cases.userId) => SQL | undefined;

async function applyDue(db: Database, concerning: Concerning = () => undefined) {
  const now = clock.now();
  // Few rows are due at any time, and an index holds them: the other conditions cost nothing.
  const [dueApplications, dueDisputes] = await Promise.all([
    db
      .select({ id: applications.id })
      .from(applications)
      .innerJoin(tasks, eq(tasks.id, applications.taskId))
      .where(and(lte(applications.dueAt, now), concerning(applications.memberId)))
      .orderBy(asc(applications.dueAt)),
    db
      .select({ id: cases.id })
      .from(cases)
      .innerJoin(tasks, eq(tasks.id, cases.taskId))
      .where(
        and(
          lte(cases.deadline, now),
          sql`${cases.decidedAt} IS NULL`,
          eq(cases.type, "order_dispute"),
          inArray(sql`${cases.status}`, [...arguingStatuses]),
          concerning(cases.userId),
        ),
      )
      .orderBy(asc(cases.deadline)),
  ]);
  for (const { id } of dueApplications) await applyOne(db, id, (tx) => runOut(tx, id));
  for (const { id } of dueDisputes) {
    await applyOne(db, id, async (tx) => {
      await passDeadline(tx, await lockDispute(tx, id));
    });
  }
}

async function applyOne(db: Database, id: string, run: (tx: Tx) => Promise<void>) {
  // A record that cannot be moved must hold up neither the others nor the user; the next round tries it again.
  await inTransaction(db, run).catch((error) =>
    console.error(`deadline of ${id} failed:`, withoutValues(error)),
  );
}

/** Another process, or the user at the last moment, may have been faster: then nothing is due any more. */
async function runOut(tx: Tx, id: Id<"application">) {
  const order = await lockOrder(tx, id);
  const { task, application } = order;
  const next = standingAfter("run_out", application, clock.now());
  if (!next) return;
  if (next.status === "approved") return settle(tx, [order]);
  await close(tx, order, next.status);
  if (next.status === "resubmit_expired") {
    await recordTaskOperation(tx, task.id, "submission-resubmit-expired", `${task.title} · 补交期限已过`);
  }
  await notifyUser(tx, application.memberId, {
    type: "application",
    severity: "warning",
    title: "任务单已关闭",
    body: `「${task.title}」${whatRanOut(application)}，本次任务单已关闭并释放名额。`,
    entityType: "application",
    entityId: id,
  });
}

function whatRanOut({ status, locked }: Application) {
  if (status === "doing") return "未在时限内提交";
  return locked ? "48小时申诉期限已过" : "24小时补交期限已过";
}
