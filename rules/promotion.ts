import { MOST_TOP_HOURS } from "../contract/choices";
import type { OwnTask } from "../contract/tasks";

export const HOUR_SECONDS = 3600;

/** Of top time that is bought or granted */
export const TOP_TIME_LASTS_DAYS = 365;

export const toolNames = { refresh: "刷新包", top: "置顶包", expedite: "快审包", recommend: "推荐包" };

export const TOP_TIME_RUNS_ON = "置顶时长连续计时，名额已满或不在展示时段时也不暂停。";

export const TOP_TIME_SHORT = "可用置顶时长不足";

export const NO_FREE_REFRESH = "已没有免费刷新，本次未刷新，也未扣刷新包";

export const ONLY_ACTIVE_TASKS = "只有展示中的任务可以使用推广工具";

/** Why nobody would see what stock is spent on; null for a task that is on offer. */
export function promotionObstacle(
  { status, availableSlots }: Pick<OwnTask, "status" | "availableSlots">,
  isInDisplayHours = true,
): string | null {
  if (status !== "active") return ONLY_ACTIVE_TASKS;
  if (availableSlots <= 0) return "任务名额已满，大厅暂不展示，请加量后再推广";
  return isInDisplayHours ? null : "任务当前不在展示时段，请在展示时段内推广";
}

export function areTopHours(hours: number | null | undefined): hours is number {
  return typeof hours === "number" && Number.isInteger(hours) && hours >= 1 && hours <= MOST_TOP_HOURS;
}

/** Time that is bought begins where the time still running ends. */
export function prolonged(until: Date | null, seconds: number, now: Date): Date {
  return new Date(Math.max(now.getTime(), until?.getTime() ?? 0) + seconds * 1000);
}

export function secondsLeft(until: Date | null, now: Date): number {
  return Math.max(0, Math.floor(((until?.getTime() || 0) - now.getTime()) / 1000));
}
