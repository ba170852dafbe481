import { and, count, eq, getTableColumns, gt, inArray, max, type SQL, sql } from "drizzle-orm";
import type { ApplicationCounts, Id } from "../../contract/common";
import type { OwnTask } from "../../contract/tasks";
import { openStatuses } from "../../rules/applications";
import { addHours, HOURS_WITHOUT_SIGN_UPS } from "../../rules/deadlines";
import { displayPeriod } from "../../rules/display-hours";
import { usedFeeCents } from "../../rules/money";
import { clock, isoOrNull } from "../base/clock";
import { type Database, only, type Tx } from "../database/connection";
import { applications, schedulePlans, type Task, tasks, users } from "../database/schema";
import { taskColumns, taskReply } from "./task-reply";
import { latestViolations } from "./violation-reply";

/** The reply of every write to a task, and what its checks go by: the figures that its publisher sees. */
export function ownTaskReply(db: Database | Tx, id: Id<"task">, origin: string): Promise<OwnTask> {
  return only(ownTaskReplies(db, [id], origin));
}

/** Tasks as their publisher sees them, in the order of the ids. */
export async function ownTaskReplies(
  db: Database | Tx,
  ids: Id<"task">[],
  origin: string,
): Promise<OwnTask[]> {
  if (ids.length === 0) return [];
  const ofTask = eq(applications.taskId, tasks.id);
  const lastDay = gt(applications.createdAt, addHours(clock.now(), -HOURS_WITHOUT_SIGN_UPS));
  const rows = await db
    .select({
      ...getTableColumns(tasks),
      ...taskColumns,
      open: openCounts(ofTask),
      signUpsLastDay: db.$count(applications, and(ofTask, lastDay)),
      lastSignUpAt: sql<Date | null>`${db
        .select({ last: max(applications.createdAt) })
        .from(applications)
        .where(ofTask)}`.mapWith(applications.createdAt),
      plans: sql<string[]>`array${db
        .select({ type: schedulePlans.type })
        .from(schedulePlans)
        .where(and(eq(schedulePlans.taskId, tasks.id), eq(schedulePlans.enabled, true)))}`,
    })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(inArray(tasks.id, ids));
  const violations = await latestViolations(db, ids);
  return rows
    .sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id))
    .map((task) => {
      const plans = (type: string) => task.plans.filter((planned) => planned === type).length;
      return {
        ...taskReply(task, origin, "shown"),
        taskUrl: task.content.taskUrl,
        platformReason: task.platformReason,
        updatedAt: task.updatedAt.toISOString(),
        pausedAt: isoOrNull(task.pausedAt),
        endedAt: isoOrNull(task.endedAt),
        rewardBudgetCents: task.rewardBudgetCents,
        serviceFeeCents: task.serviceFeeCents,
        refundedCents: task.refundedCents,
        usedRewardCents: task.usedRewardCents,
        usedServiceFeeCents: usedFeeCents(task),
        publisherServiceFeeBps: task.feeBps,
        publisherBenefitVersion: task.benefits?.configVersion ?? null,
        publisherBenefitSnapshot: task.benefits ?? {},
        viewCount: task.viewCount,
        applicationCounts: withApproved(task.open, task.completedCount),
        signUpsLastDay: task.signUpsLastDay,
        lastSignUpAt: isoOrNull(task.lastSignUpAt),
        privateNote: task.settings.privateNote,
        enabledPlans: { top: plans("top"), refresh: plans("refresh") },
        violation: violations.get(task.id) ?? null,
        ...hiddenUntil(task),
      };
    });
}

/** Of a task whose publisher shows it at other hours only */
export function hiddenUntil({
  status,
  displayFrom,
  displayTo,
}: Pick<Task, "status" | "displayFrom" | "displayTo">) {
  if (status !== "active" || !displayFrom || !displayTo) return {};
  const now = clock.now();
  const { from } = displayPeriod({ start: displayFrom, end: displayTo }, now);
  return from > now && { hiddenUntil: from.toISOString() };
}

type OpenCounts = Partial<ApplicationCounts> | null;

/** A column: the running sign-ups by status. Approved ones only grow, so their task counts them. */
export function openCounts(among: SQL) {
  return sql<OpenCounts>`(SELECT json_object_agg(status, n) FROM (
    SELECT ${applications.status}, ${count()} AS n FROM ${applications}
    WHERE ${among} AND ${inArray(applications.status, [...openStatuses])} GROUP BY 1) counts)`;
}

export function withApproved(open: OpenCounts, approved: number): ApplicationCounts {
  return { doing: 0, pending: 0, member_rejected: 0, appealed: 0, ...open, approved };
}
