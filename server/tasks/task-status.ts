import type { Id } from "../../contract/common";
import type { Severity } from "../../contract/notifications";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import type { Task } from "../database/schema";
import { recordTaskOperation } from "../records/audit";
import { notifyUser, quoted } from "../records/notices";
import type { SmsNews } from "../records/sms-news";
import { changeTask } from "./own-task";
import { stopPromotion } from "./promotion-effects";
import { refundUnused } from "./task-funds";

/** The one way by which a locked task stops being on offer, whoever pauses it, ends it or takes it down. */
export async function leaveOffer(
  tx: Tx,
  task: Task,
  changes: Partial<Task> & { status: "paused" | "ended" | "violated" },
): Promise<Task> {
  await stopPromotion(tx, task, changes.status);
  return changeTask(tx, task, changes);
}

/** Ends a locked task for good and gives back what no order used. Without an actor it ended by its last slot. */
export async function endTask(tx: Tx, task: Task, actorId?: Id<"user">): Promise<number> {
  const ended = await leaveOffer(tx, task, { status: "ended", endedAt: clock.now() });
  const reason = "任务下架，退回未完成份数对应赏金与服务费";
  const refundedCents = await refundUnused(tx, ended, "task_end_refund", reason);
  const refund = refundedCents > 0 ? `退回 ¥${yuanText(refundedCents)}` : "无需退款";
  await recordTaskOperation(tx, task.id, "task-end", `${task.title} · ${refund}`, actorId);
  await tellPublisher(tx, task, "info", "任务已结束", `已结束，${refund}。`);
  return refundedCents;
}

/** A notice that begins with the task's title and leads to the task. */
export function tellPublisher(
  tx: Tx,
  task: Task,
  severity: Severity,
  title: string,
  whatHappened: string,
  deadlineSms?: SmsNews,
) {
  return notifyUser(tx, task.publisherId, {
    type: "task_status",
    severity,
    deadlineSms,
    title,
    body: `任务${quoted(task.title)}${whatHappened}`,
    entityType: "task",
    entityId: task.id,
  });
}
