/** Days, months, limits and clock times are those of China: UTC+8, without summer time. */
const OFFSET_MS = 8 * 3_600_000;
const DAY_MS = 86_400_000;

/** "2026-08-25" */
export function chinaDay(date: Date): string {
  return new Date(date.getTime() + OFFSET_MS).toISOString().slice(0, 10);
}

/** "2026-08" */
export function chinaMonth(date: Date): string {
  return chinaDay(date).slice(0, 7);
}

/** "07:30" */
export function chinaClock(date: Date): string {
  return new Date(date.getTime() + OFFSET_MS).toISOString().slice(11, 16);
}

/** "2026-08-25 07:30" */
export const chinaMinute = (date: Date) => chinaSecond(date).slice(0, 16);

/** "北京时间 2026-08-25 07:30", for notices: beside them stands when they came, by the phone's clock. */
export const beijingTime = (date: Date) => `北京时间 ${chinaMinute(date)}`;

/** "2026-08-25 07:30:05" */
export function chinaSecond(date: Date): string {
  return new Date(date.getTime() + OFFSET_MS).toISOString().slice(0, 19).replace("T", " ");
}

export const nextChinaDay = (date: Date) => startOfChinaDay(new Date(date.getTime() + DAY_MS));

export function startOfChinaDay(date: Date): Date {
  return new Date(Math.floor((date.getTime() + OFFSET_MS) / DAY_MS) * DAY_MS - OFFSET_MS);
}
