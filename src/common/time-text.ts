import { serverNow } from "./server-time";

const two = (value: number) => String(value).padStart(2, "0");

/** 3600 → "1小时", 5400 → "90分钟" */
export function limitText(seconds: number): string {
  return seconds % 3600 === 0 ? `${seconds / 3600}小时` : `${Math.ceil(seconds / 60)}分钟`;
}

/** 1440 → "1天", 120 → "2小时", 90 → "90分钟" */
export function minutesText(minutes: number): string {
  const whole = Math.max(1, Math.round(minutes || 60));
  if (whole % 1440 === 0) return `${whole / 1440}天`;
  return whole % 60 === 0 ? `${whole / 60}小时` : `${whole}分钟`;
}

/** The time left until a moment, "25时00分09秒"; never below zero. */
export function countdownText(until: string | number, now = serverNow()): string {
  const seconds = Math.max(0, Math.floor((new Date(until).getTime() - now) / 1000));
  return `${two(Math.floor(seconds / 3600))}时${two(Math.floor(seconds / 60) % 60)}分${two(seconds % 60)}秒`;
}

/** "2026-08-18 10:30" in the device's time zone; "" for nothing. */
export function dateTimeText(iso: string | null | undefined): string {
  if (!iso) return "";
  const date = new Date(iso);
  return `${localDayKey(date)} ${two(date.getHours())}:${two(date.getMinutes())}`;
}

export function localDayKey(date = new Date()): string {
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** "08/18 10:30" */
export function shortTimeText(iso: string | null | undefined): string {
  return dateTimeText(iso).slice(5).replace("-", "/");
}
