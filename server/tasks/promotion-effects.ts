import { and, eq } from "drizzle-orm";
import { planStates } from "../../rules/plans";
import { HOUR_SECONDS, prolonged, secondsLeft } from "../../rules/promotion";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import { schedulePlans, type Task, type TopBatch, tasks } from "../database/schema";
import { type Cause, changeStock, type Stock } from "../holdings/stock";

type Promoted = Pick<Task, "id" | "publisherId" | "toppedUntil" | "topBatches">;

export function causeOf(task: Promoted, type: Cause["type"], reason: Cause["reason"]): Cause {
  return { userId: task.publisherId, taskId: task.id, type, reason };
}

/** Takes hours from the stock and gives what changes in the task; null when there are too few. */
export function pin(stock: Stock, task: Promoted, hours: number, reason: "use" | "plan") {
  const taken = stock.take(causeOf(task, "top", reason), hours * HOUR_SECONDS);
  if (!taken) return null;
  const now = clock.now();
  const added = taken.map(({ quantity, expiresAt }) => ({
    seconds: quantity,
    expiresAt: expiresAt?.toISOString() ?? null,
  }));
  return {
    toppedUntil: prolonged(task.toppedUntil, hours * HOUR_SECONDS, now),
    topBatches: [...unusedTopTime(task, now), ...added],
  };
}

/** A pin uses its batches in their order, so what is left of it belongs to the last ones. */
function unusedTopTime({ toppedUntil, topBatches }: Promoted, now: Date): TopBatch[] {
  let left = secondsLeft(toppedUntil, now);
  const unused: TopBatch[] = [];
  for (const batch of topBatches.toReversed()) {
    if (left > 0) unused.unshift({ ...batch, seconds: Math.min(left, batch.seconds) });
    left -= batch.seconds;
  }
  return unused;
}

/**
 * A locked task leaves the hall: unused top time goes back to the batches it came from, and the recommendation ends.
 * Plans outlast only a pause.
 */
export async function stopPromotion(tx: Tx, task: Task, becomes: "paused" | "ended" | "violated") {
  if (becomes !== "paused") {
    await tx
      .update(schedulePlans)
      .set(planStates[becomes])
      .where(and(eq(schedulePlans.taskId, task.id), eq(schedulePlans.enabled, true)));
  }
  if (!task.toppedUntil && !task.recommendationUntil) return;
  const unused = unusedTopTime(task, clock.now()).map(({ seconds, expiresAt }) => ({
    quantity: seconds,
    expiresAt: expiresAt ? new Date(expiresAt) : null,
  }));
  await changeStock(tx, [task.publisherId], ({ add }) => add(causeOf(task, "top", "return"), ...unused));
  await tx
    .update(tasks)
    .set({ toppedUntil: null, topBatches: [], recommendationUntil: null })
    .where(eq(tasks.id, task.id));
}
