import { and, asc, eq, inArray, lt, lte, min, ne, or } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addMinutes } from "../../rules/deadlines";
import { firstRunAfter, periodAt } from "../../rules/plans";
import { HOUR_SECONDS, secondsLeft } from "../../rules/promotion";
import { clock } from "../clock";
import { changeStock, type Stock } from "../commerce/stock";
import type { Database, Tx } from "../database/connection";
import { schedulePlans, tasks } from "../database/schema";
import { updateRows } from "../database/update-rows";
import { inChunks } from "../sweep";
import { isOnOffer } from "../tasks/on-offer";
import { causeOf, pin, TOP_TIME_SHORT } from "./effects";
import { type Plan, scheduled } from "./plans";

/** The sweep comes a little after its time: the run at the end of a period may be this late. */
const DELAY_MINUTES = 2;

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

/** A plan that waits is left alone until its task is on offer again, or its only period is over. */
function needsLookingAt(now: Date) {
  const { enabled, nextRunAt, lastStatus, repeatMode, endsAt } = schedulePlans;
  const isOver = and(eq(repeatMode, "once"), lt(endsAt, now));
  return and(eq(enabled, true), lte(nextRunAt, now), or(ne(lastStatus, "waiting"), isOnOffer(now), isOver));
}

function lockTasks(tx: Tx, ids: Id<"task">[]) {
  const { id, publisherId, refreshedAt, toppedUntil, topBatches } = tasks;
  const isListed = isOnOffer(clock.now());
  return tx
    .select({ id, publisherId, refreshedAt, toppedUntil, topBatches, isListed })
    .from(tasks)
    .where(inArray(id, ids))
    .orderBy(asc(id))
    .for("no key update");
}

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
        if (task) Object.assign(plan, run(plan, task, stock, now));
      }
    },
  );
  await updateRows(tx, tasks, ["refreshedAt", "toppedUntil", "topBatches"], listed);
  await updateRows(tx, schedulePlans, ["enabled", "nextRunAt", "lastStatus", "lastMessage", "runs"], plans);
}

/** Carries out one due plan on its task, and gives what changes in the plan. */
function run(plan: Plan, task: PlannedTask, stock: Stock, now: Date): Partial<Plan> {
  const hasWaited = plan.lastStatus === "waiting";
  const latest = addMinutes(periodAt(plan, now).end, hasWaited ? 0 : DELAY_MINUTES);
  if (plan.type === "refresh" && now > latest) return periodPassed(plan, now);
  if (!task.isListed) return { lastStatus: "waiting", lastMessage: "任务暂非展示中，计划保留且未扣除资源" };
  const lastMessage = plan.type === "top" ? runTop(plan, task, stock, now) : runRefresh(task, stock, now);
  if (!lastMessage)
    return failed(plan.type === "top" ? TOP_TIME_SHORT : "自动刷新需要刷新包，请先购买刷新包");
  const nextRunAt = firstRunAfter(plan, now, hasWaited ? now : plan.nextRunAt);
  return {
    lastStatus: "success",
    lastMessage,
    runs: plan.runs + 1,
    ...(nextRunAt ? { nextRunAt } : { enabled: false }),
  };
}

function periodPassed(plan: Plan, now: Date): Partial<Plan> {
  const nextRunAt = firstRunAfter(plan, now);
  if (nextRunAt) return { ...scheduled, nextRunAt };
  if (plan.runs === 0) return failed("执行时段已过，未扣除刷新包");
  return { enabled: false, lastStatus: "success", lastMessage: "本次定时刷新计划已完成" };
}

const failed = (lastMessage: string) => ({ enabled: false, lastStatus: "failed" as const, lastMessage });

/** The sentence of its success; null when the stock is short. */
function runTop(
  { durationHours, repeatMode }: Plan,
  task: PlannedTask,
  stock: Stock,
  now: Date,
): string | null {
  let hours = durationHours ?? 0;
  // Such a plan meets its own pin every day, and only fills that up.
  if (repeatMode === "daily" && hours > 24)
    hours -= Math.round(secondsLeft(task.toppedUntil, now) / HOUR_SECONDS);
  if (hours <= 0) return "置顶仍在生效，未扣除置顶时长";
  const pinned = pin(stock, task, hours, "plan");
  Object.assign(task, pinned);
  return pinned && `已执行 ${hours} 小时置顶 · 置顶库存`;
}

/** The day's free refresh is left for the publisher's own hand. */
function runRefresh(task: PlannedTask, stock: Stock, now: Date): string | null {
  if (!stock.take(causeOf(task, "refresh", "plan"), 1)) return null;
  task.refreshedAt = now;
  return "已使用1次刷新包完成定时刷新";
}
