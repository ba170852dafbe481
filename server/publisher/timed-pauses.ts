import { and, eq, lte, notInArray, or } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { TaskSettings } from "../../contract/publisher";
import { displayPeriod } from "../../rules/display-hours";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { type Task, tasks } from "../database/schema";
import { inChunks } from "../database/sweep";
import { recordTaskOperation } from "../records/audit";
import { lockAnyTask } from "../tasks/own-task";
import { leaveOffer, tellPublisher } from "../tasks/task-status";

/** The columns by which a display schedule acts, when it is saved now. */
export function displayColumns({ enabled, mode, start, end }: TaskSettings["displaySchedule"], now: Date) {
  if (!enabled) return { displayFrom: null, displayTo: null, displayOnceAt: null };
  const displayOnceAt = mode === "once" ? displayPeriod({ start, end }, now).until : null;
  return { displayFrom: start, displayTo: end, displayOnceAt };
}

/** Out of its publisher's hands. What comes due meanwhile is applied once the task is on offer again, or was refused. */
const atPlatform: Task["status"][] = ["platform_review", "violated"];

/** Tasks whose publisher has set a time to pause them, or one period to show them: of him, or as a sweep of all. */
export async function pauseDueTasks(db: Database, publisherId?: Id<"user">) {
  const now = clock.now();
  const isDue = or(lte(tasks.expiryPauseAt, now), lte(tasks.displayOnceAt, now));
  const due = await db
    .select({ id: tasks.id })
    .from(tasks)
    .where(
      and(isDue, notInArray(tasks.status, atPlatform), publisherId && eq(tasks.publisherId, publisherId)),
    );
  // One at a time: each may lock its publisher's stock.
  await inChunks(db, due, (tx, [id]) => id && pauseIfDue(tx, id), 1);
}

/** Either setting acts once, and on an active task only. */
async function pauseIfDue(tx: Tx, id: Id<"task">) {
  const task = await lockAnyTask(tx, id);
  const now = clock.now();
  const isActive = task.status === "active";
  const hasExpired = task.expiryPauseAt !== null && task.expiryPauseAt <= now;
  const wasShown = task.displayOnceAt !== null && task.displayOnceAt <= now;
  if ((!hasExpired && !wasShown) || atPlatform.includes(task.status)) return;
  const displaySchedule = { ...task.settings.displaySchedule, enabled: false };
  await tx
    .update(tasks)
    .set({
      ...(hasExpired && { expiryPauseAt: null, ...(isActive && { expiryPausedAt: now }) }),
      ...(wasShown && {
        ...displayColumns(displaySchedule, now),
        settings: { ...task.settings, displaySchedule },
      }),
    })
    .where(eq(tasks.id, id));
  if (!isActive) return;
  await leaveOffer(tx, task, { status: "paused", pausedAt: now });
  const why = hasExpired ? "到期自动暂停" : "展示时段结束，自动暂停";
  await recordTaskOperation(tx, id, "task-expiry-pause", `${task.title} · ${why}`);
  await tellPublisher(tx, task, "info", "任务已自动暂停", "已按时间设置暂停展示，可随时重新开启。");
}
