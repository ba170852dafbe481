import type { NotificationPreferences } from "../contract/account";
import { addMinutes } from "./deadlines";

export const defaultPreferences: NotificationPreferences = {
  inAppEnabled: true,
  smsEnabled: false,
  securitySmsEnabled: true,
  quietHoursStart: null,
  quietHoursEnd: null,
  timezone: "Asia/Shanghai",
};

/** Why the quiet hours cannot be saved; "" when they can. */
export function quietHoursFault({
  quietHoursStart,
  quietHoursEnd,
}: Partial<NotificationPreferences>): string {
  return !quietHoursStart === !quietHoursEnd ? "" : "免打扰开始和结束时间必须同时填写或同时清空";
}

const DAY_MINUTES = 24 * 60;

/** Now, or the end of the quiet hours while they last. They may pass midnight; equal times mean none. */
export function afterQuietHours(preferences: NotificationPreferences, now: Date): Date {
  const { quietHoursStart: start, quietHoursEnd: end, timezone: timeZone } = preferences;
  if (!start || !end) return now;
  const time = now.toLocaleTimeString("en-GB", { timeZone, hourCycle: "h23" });
  const left = minutesBetween(time, end);
  return left <= minutesBetween(start, end) ? addMinutes(now, left) : now;
}

/** From "23:30" to the next "00:10": 40 */
function minutesBetween(from: string, to: string): number {
  const minutesOf = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));
  return (minutesOf(to) - minutesOf(from) + DAY_MINUTES) % DAY_MINUTES;
}
