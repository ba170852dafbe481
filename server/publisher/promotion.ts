import { eq } from "drizzle-orm";
import { clock } from "../clock";
import type { Tx } from "../database/connection";
import { stock, stockMoves, tasks } from "../database/schema";
import { lockMembership, type Task } from "../tasks/locks";

/** A task that leaves the hall gives unused top time back to the stock it came from, and is no longer recommended. */
export async function stopPromotion(tx: Tx, task: Task) {
  if (!task.toppedUntil && !task.recommendationUntil) return;
  const now = clock.now();
  await lockMembership(tx, task.publisherId);
  let secondsLeft = Math.max(0, Math.floor(((task.toppedUntil?.getTime() ?? 0) - now.getTime()) / 1000));
  // The batches were used in this order, so what is left belongs to the last ones.
  for (const batch of task.topBatches.toReversed()) {
    const quantity = Math.min(secondsLeft, batch.seconds);
    secondsLeft -= quantity;
    const expiresAt = batch.expiresAt ? new Date(batch.expiresAt) : null;
    if (quantity === 0 || (expiresAt && expiresAt <= now)) continue;
    const { publisherId: userId, id: taskId } = task;
    await tx.insert(stock).values({ userId, type: "top", quantity, expiresAt });
    await tx.insert(stockMoves).values({ userId, type: "top", delta: quantity, reason: "return", taskId });
  }
  await tx
    .update(tasks)
    .set({ toppedUntil: null, topBatches: [], recommendationUntil: null })
    .where(eq(tasks.id, task.id));
}
