/*
 * Closes a task inside the caller's transaction: promotion stops, the status changes, unused money
 * goes back to the publisher, and the end is logged and announced. The refund is worked out from
 * the task as it was passed in, so the caller must hold the lock and pass the row as it stands
 * under that lock.
 */
import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { unusedFunds, yuanText } from "../../rules/money";
import { recordTaskOperation } from "../audit";
import { clock } from "../clock";
import type { Tx } from "../database/connection";
import { tasks } from "../database/schema";
import { move } from "../money/move";
import { notifyUser } from "../notices";
import type { Task } from "../tasks/locks";
import { stopPromotion } from "./promotion";

/** Ends a locked task for good and gives back what no order used. Without an actor it ended by its last slot. */
export async function endTask(tx: Tx, task: Task, actorId?: Id<"user">): Promise<number> {
  const now = clock.now();
  await stopPromotion(tx, task);
  await tx.update(tasks).set({ status: "ended", endedAt: now, updatedAt: now }).where(eq(tasks.id, task.id));
  const refundedCents = await refundUnused(tx, task, "任务下架，退回未完成份数对应赏金与服务费");
  // The same words go into the log and the notice, so the two agree on the sum.
  const refund = refundedCents > 0 ? `退回 ¥${yuanText(refundedCents)}` : "无需退款";
  await recordTaskOperation(tx, task.id, "task-end", `${task.title} · ${refund}`, actorId);
  // The publisher is told even when nothing is refunded.
  await notifyUser(tx, task.publisherId, {
    type: "task_status",
    title: "任务已结束",
    body: `「${task.title}」已结束，${refund}。`,
    entityType: "task",
    entityId: task.id,
  });
  return refundedCents;
}

/** One ledger entry for everything that was paid in and neither used nor refunded. */
async function refundUnused(tx: Tx, task: Task, reason: string): Promise<number> {
  // The updates do not alter the task object, so its sums are those from before the end.
  const { totalCents, rewardCents, feeCents } = unusedFunds(task);
  // Without a rest there is neither an update nor a ledger entry.
  if (totalCents === 0) return 0;
  await tx
    .update(tasks)
    .set({ refundedCents: task.refundedCents + totalCents })
    .where(eq(tasks.id, task.id));
  // The entry has the same total that was just added to the task: 500 refunded before and 1200
  // left give 1700 on the task and 1200 here. A part that is zero is left out of the detail.
  await move(tx, task.publisherId, {
    wallet: "bounty",
    kind: "task_end_refund",
    amountCents: totalCents,
    sourceKey: `refund:${task.id}:${task.version}`,
    taskId: task.id,
    detail: {
      taskTitle: task.title,
      reason,
      ...(rewardCents > 0 && { refundRewardCents: rewardCents }),
      ...(feeCents > 0 && { refundFeeCents: feeCents }),
      refundTotalCents: totalCents,
    },
  });
  return totalCents;
}
