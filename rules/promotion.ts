export const HOUR_SECONDS = 3600;

/** Of top time that is bought or granted */
export const TOP_TIME_LASTS_DAYS = 365;

export const toolNames = { refresh: "刷新包", top: "置顶包", expedite: "快审包", recommend: "推荐包" };

export const MOST_TOP_HOURS = 72;

export const TOP_TIME_SHORT = "可用置顶时长不足";

export function areTopHours(hours: number | null | undefined): hours is number {
  return typeof hours === "number" && Number.isInteger(hours) && hours >= 1 && hours <= MOST_TOP_HOURS;
}

/** Time that is bought begins where the time still running ends. */
export function prolonged(until: Date | null, seconds: number, now: Date): Date {
  return new Date(Math.max(now.getTime(), until?.getTime() ?? 0) + seconds * 1000);
}

export function secondsLeft(until: Date | null, now: Date): number {
  return Math.max(0, Math.floor(((until?.getTime() ?? 0) - now.getTime()) / 1000));
}
