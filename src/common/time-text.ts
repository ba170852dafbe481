import { serverNow } from "./server-time";

const two = (value: number) => String(value).padStart(2, "0");

/** 2880 → "48小时", 90 → "90分钟" */
export function hoursText(minutes: number): string {
  return minutes % 60 === 0 ? `${minutes / 60}小时` : `${minutes}分钟`;
}

/** 2880 → "2天", shorter ones in hours or minutes */
export function daysText(minutes: number): string {
  return minutes % 1440 === 0 ? `${minutes / 1440}天` : hoursText(minutes);
}

/** The time left until a moment, "25时00分09秒"; never below zero. */
export function countdownText(until: string | number, now = serverNow()): string {
  const seconds = Math.max(0, Math.floor((new Date(until).getTime() - now) / 1000)) || 0;
  return `${two(Math.floor(seconds / 3600))}时${two(Math.floor(seconds / 60) % 60)}分${two(seconds % 60)}秒`;
}

/** "2026-08-18 10:30" in the device's time zone; "" for nothing. */
export function dateTimeText(iso: string | null | undefined): string {
  if (!iso) return "";
  const date = new Date(iso);
  return `${localDayKey(date)} ${two(date.getHours())}:${two(date.getMinutes())}`;
}

/** "2026-08-18 10:30:05" in the device's time zone; "--" for nothing. */
export function stampText(iso: string | null | undefined): string {
  return iso ? `${dateTimeText(iso)}:${two(new Date(iso).getSeconds())}` : "--";
}

/** "2026-08-18T10:30", as a field for date and time holds it */
export const fieldTimeText = (time: string | number | Date) =>
  dateTimeText(new Date(time).toISOString()).replace(" ", "T");

/** The time that such a field means; nothing while it is not filled in. */
export function timeOfField(text: string): string | undefined {
  // Parsed by hand, because older browsers read such a text as UTC.
  const [year = 0, month = 0, day, hour, minute] = text.split(/\D/).map(Number);
  const time = new Date(year, month - 1, day, hour, minute);
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString();
}

export function localDayKey(date = new Date()): string {
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** "08/18 10:30" */
export function shortTimeText(iso: string | null | undefined): string {
  return dateTimeText(iso).slice(5).replace("-", "/");
}

/** "2026年08月18日 10时30分05秒" in the device's time zone; "--" for what is no time */
export function fullTimeText(iso: string): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return "--";
  const day = `${date.getFullYear()}年${two(date.getMonth() + 1)}月${two(date.getDate())}日`;
  return `${day} ${two(date.getHours())}时${two(date.getMinutes())}分${two(date.getSeconds())}秒`;
}

/** "今天 13:53", "昨天 09:10", "08-18 21:06" */
export function viewTimeText(iso: string, now = new Date()): string {
  const date = new Date(iso);
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  const day = localDayKey(date);
  const names = { [localDayKey(now)]: "今天", [localDayKey(yesterday)]: "昨天" };
  return `${names[day] ?? day.slice(5)} ${two(date.getHours())}:${two(date.getMinutes())}`;
}

// One formatter for all rows of a list: making one takes longer than using it.
const secondFormat = new Intl.DateTimeFormat("zh-CN", {
  year: "numeric",
  month: "numeric",
  day: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
  hourCycle: "h23",
});

/** "2026/8/18 10:30:05"; "" for what is no time */
export function secondText(iso: string): string {
  return Number.isNaN(Date.parse(iso)) ? "" : secondFormat.format(new Date(iso));
}
