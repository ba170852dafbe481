import { taskLimits } from "../contract/choices";
import type { OwnTask } from "../contract/tasks";
import { MICROS_PER_CENT, serviceFeeCents, yuanText } from "./money";
import { TOO_DEAR, TOO_MANY_SLOTS } from "./publishing-checks";

/*
 * What a publisher pays for a task. The button shows `totalCents` and sends it as `expectedChargeCents`; the server
 * works it out again with the same functions. What comes back at the end is `unusedFunds` of `money.ts`.
 */

export interface Charge {
  /** How many slots it pays for */
  quantity: number;
  rewardCents: number;
  feeCents: number;
  totalCents: number;
}

/** Publishing: at the rate of the publisher's plan, which the task then keeps. */
export function slotsCharge(centsEach: number, quantity: number, feeBps: number): Charge {
  const rewardCents = centsEach * quantity;
  const feeCents = serviceFeeCents(rewardCents, feeBps);
  return { quantity, rewardCents, feeCents, totalCents: rewardCents + feeCents };
}

type RunningTask = Pick<
  OwnTask,
  "status" | "unitRewardMicros" | "totalSlots" | "availableSlots" | "publisherServiceFeeBps"
> & { applicationCounts: Pick<OwnTask["applicationCounts"], "doing" | "pending"> };

export const unitRewardCents = (task: { unitRewardMicros: string | number }) =>
  Number(task.unitRewardMicros) / MICROS_PER_CENT;

export function moreSlotsCharge(task: RunningTask, additionalSlots: number): Charge {
  return slotsCharge(unitRewardCents(task), additionalSlots, task.publisherServiceFeeBps ?? 0);
}

/** Approved, rejected and appealed orders keep their price. */
export function higherPriceCharge(task: RunningTask, increaseCents: number): Charge {
  const { doing, pending } = task.applicationCounts;
  return slotsCharge(increaseCents, doing + pending + task.availableSlots, task.publisherServiceFeeBps ?? 0);
}

export const priceIncreaseCents = { least: 10, most: 200 };
export const PRICE_INCREASES = `${yuanText(priceIncreaseCents.least)}–${yuanText(priceIncreaseCents.most)} 元`;

/** Why so many more slots cannot be added to a running task. */
export function moreSlotsFault(task: RunningTask, additionalSlots: number): string | null {
  if (!Number.isInteger(additionalSlots) || additionalSlots < 1) return "加量份数必须为正整数";
  return task.totalSlots + additionalSlots > taskLimits.slots.most ? TOO_MANY_SLOTS : null;
}

/** Why the price of a running task cannot rise by so much. */
export function higherPriceFault(task: RunningTask, increaseCents: number): string | null {
  const { least, most } = priceIncreaseCents;
  if (!(increaseCents >= least && increaseCents <= most)) return `单次加价请输入 ${PRICE_INCREASES}`;
  if (unitRewardCents(task) + increaseCents > taskLimits.unitRewardCents.most) return TOO_DEAR;
  return higherPriceCharge(task, increaseCents).quantity > 0
    ? null
    : "当前没有进行中、待审核或剩余名额可加价";
}

/** A typed price in cents, half a cent rounded up by its digits: "0.205" → 21. Null for anything but a number. */
export function roundedCents(text: string): number | null {
  const [, yuan, decimals = ""] = /^(?=\.?\d)(\d{0,9})(?:\.(\d*))?$/.exec(text.trim()) ?? [];
  if (yuan === undefined) return null;
  const tenthsOfCents = Number(yuan) * 1000 + Number(decimals.padEnd(3, "0").slice(0, 3));
  return Math.floor((tenthsOfCents + 5) / 10);
}
