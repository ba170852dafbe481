import { and, asc, count, eq, inArray, lt, lte, min, ne, or } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type RunningPlan, runPlan } from "../../rules/plan-runs";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { schedulePlans, tasks } from "../database/schema";
import { inChunks } from "../database/sweep";
import { updateRows } from "../database/update-rows";
import { changeStock, type Stock } from "../holdings/stock";
import { notifyUsers, quoted } from "../records/notices";
import { isOnOffer } from "../tasks/on-offer";
import { causeOf, pin } from "../tasks/promotion-effects";

/** People plan for full hours, so thousands come due together: they are run by the hundred, the longest due first. */
export async function runDuePlans(db: Database) {
  const due = await db
    .select({ id: tasks.id })
    .from(schedulePlans)
    .innerJoin(tasks, eq(tasks.id, schedulePlans.taskId))
    .where(needsLookingAt(clock.now()))
    .groupBy(tasks.id)
    .orderBy(min(schedulePlans.nextRunAt));
  await inChunks(db, due, runPlansOf);
}

export async function countDuePlans(db: Database): Promise<number> {
  const [due] = await db
    .select({ count: count() })
    .from(schedulePlans)
    .innerJoin(tasks, eq(tasks.id, schedulePlans.taskId))
    .where(needsLookingAt(clock.now()));
  return due?.count ?? 0;
}

/** A plan that waits is left alone until its task is on offer again, or its only period is over. */
function needsLookingAt(now: Date) {
  const { enabled, nextRunAt, lastStatus, repeatMode, endsAt } = schedulePlans;
  const isOver = and(eq(repeatMode, "once"), lt(endsAt, now));
  return and(eq(enabled, true), lte(nextRunAt, now), or(ne(lastStatus, "waiting"), isOnOffer(now), isOver));
}

function lockTasks(tx: Tx, ids: Id<"task">[]) {
  const { id, publisherId, title, refreshedAt, toppedUntil, topBatches } = tasks;
  const isListed = isOnOffer(clock.now());
  return tx
    .select({ id, publisherId, title, refreshedAt, toppedUntil, topBatches, isListed })
    .from(tasks)
    .where(inArray(id, ids))
    .orderBy(asc(id))
    .for("no key update");
}

type Plan = typeof schedulePlans.$inferSelect;
type PlannedTask = Awaited<ReturnType<typeof lockTasks>>[number];

/** A run leaves the task's version alone: its publisher's next press must not fail because of it. */
async function runPlansOf(tx: Tx, taskIds: Id<"task">[]) {
  const locked = new Map((await lockTasks(tx, taskIds)).map((task) => [task.id, task]));
  const now = clock.now();
  // The publisher, or another process, may have been faster.
  const plans = await tx
    .select()
    .from(schedulePlans)
    .where(
      and(
        inArray(schedulePlans.taskId, taskIds),
        eq(schedulePlans.enabled, true),
        lte(schedulePlans.nextRunAt, now),
      ),
    )
    .orderBy(asc(schedulePlans.nextRunAt));
  const listed = [...locked.values()].filter(({ isListed }) => isListed);
  await changeStock(
    tx,
    listed.map(({ publisherId }) => publisherId),
    (stock) => {
      for (const plan of plans) {
        const task = locked.get(plan.taskId);
        if (task) run(plan, task, stock, now);
      }
    },
  );
  await updateRows(tx, tasks, ["refreshedAt", "toppedUntil", "topBatches"], listed);
  await updateRows(tx, schedulePlans, ["enabled", "nextRunAt", "lastStatus", "lastMessage", "runs"], plans);
  await tellFailed(
    tx,
    locked,
    plans.filter(({ lastStatus }) => lastStatus === "failed"),
  );
}

/** Whoever relies on a plan does not look whether it still runs. One notice for each task. */
async function tellFailed(tx: Tx, tasks: Map<Id<"task">, PlannedTask>, failed: Plan[]) {
  const reasons = new Map(failed.map(({ taskId, lastMessage }) => [taskId, lastMessage]));
  const notices = [...reasons].flatMap(([taskId, reason]) => {
    const task = tasks.get(taskId);
    if (!task) return [];
    const body = `任务${quoted(task.title)}的执行计划已停用：${reason}。如需继续，请重新启用。`;
    return {
      userId: task.publisherId,
      type: "task_status" as const,
      severity: "warning" as const,
      title: "执行计划已停用",
      body,
      entityType: "task" as const,
      entityId: taskId,
    };
  });
  if (notices.length > 0) await notifyUsers(tx, notices);
}

function run(plan: RunningPlan, task: PlannedTask, stock: Stock, now: Date) {
  const change = (changes: Partial<PlannedTask> | null) => Boolean(changes && Object.assign(task, changes));
  const planned = {
    ...task,
    pin: (hours: number) => change(pin(stock, task, hours, "plan")),
    // The day's free refresh is left for the publisher's own hand.
    refresh: () => change(stock.take(causeOf(task, "refresh", "plan"), 1) && { refreshedAt: now }),
  };
  Object.assign(plan, runPlan(plan, planned, now));
}
