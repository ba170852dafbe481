import type { OwnTask } from "../contract/tasks";
import { unusedFunds } from "./money";
import { unitRewardCents } from "./task-charges";

/* What the end of an order, or of the task itself, changes in the task's counters and sums. */

type Slots = Pick<OwnTask, "status" | "totalSlots" | "availableSlots" | "completedCount">;
type Funds = Parameters<typeof unusedFunds>[0];
type Priced = Parameters<typeof unitRewardCents>[0];

export function afterApproval(task: Slots & Funds, order: Priced) {
  return {
    completedCount: task.completedCount + 1,
    usedRewardCents: task.usedRewardCents + unitRewardCents(order),
  };
}

/** An order that ends without payment gives its slot back. */
export function afterClosing(task: Slots & Priced, order: Priced) {
  const { totalSlots, availableSlots } = task;
  // Since the price rose, this slot's money no longer pays for a sign-up: the slot closes, the money waits for the end.
  const isUnderfunded = unitRewardCents(order) < unitRewardCents(task);
  return isUnderfunded
    ? { totalSlots: totalSlots - 1, availableSlots }
    : { totalSlots, availableSlots: availableSlots + 1 };
}

export const afterRefund = (task: Funds) => ({
  refundedCents: task.refundedCents + unusedFunds(task).totalCents,
});

/** A running task ends with its last slot. */
export const isCompleted = ({ status, completedCount, totalSlots }: Slots) =>
  (status === "active" || status === "paused") && completedCount === totalSlots;

/** An order that is not over may still claim some of the task's money. */
export const hasOpenOrders = ({ totalSlots, availableSlots, completedCount }: Slots) =>
  availableSlots + completedCount < totalSlots;
