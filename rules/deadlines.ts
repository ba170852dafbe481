import { startOfChinaDay } from "./china-time";

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

export const RESUBMIT_HOURS = 24;
export const APPEAL_HOURS = 48;
export const DEFENSE_HOURS = 24;

export function addMinutes(date: Date, minutes: number): Date {
  return new Date(date.getTime() + minutes * MINUTE_MS);
}

export function addHours(date: Date, hours: number): Date {
  return addMinutes(date, hours * 60);
}

export function isAhead(iso: string | null, now: number): boolean {
  return iso !== null && Date.parse(iso) > now;
}

export interface ReviewPolicy {
  quickReview: boolean;
  reviewMinutes: number;
}

/** Until when the publisher has to decide. Quick review only counts the hours from 07:00 to 23:00. */
export function reviewDeadline(submittedAt: Date, { quickReview, reviewMinutes }: ReviewPolicy): Date {
  if (!quickReview) return addMinutes(submittedAt, reviewMinutes);
  const { opens, closes } = quickReviewHours(submittedAt);
  const begins = Math.max(submittedAt.getTime(), opens);
  const ends = begins + reviewMinutes * MINUTE_MS;
  if (ends <= closes) return new Date(ends);
  const missing = ends - Math.max(begins, closes);
  return new Date(opens + DAY_MS + missing);
}

function quickReviewHours(day: Date) {
  const midnight = startOfChinaDay(day).getTime();
  return { opens: midnight + 7 * 60 * MINUTE_MS, closes: midnight + 23 * 60 * MINUTE_MS };
}

/** Whether the clock of a quick review runs. */
export function isQuickReviewTime(now: Date): boolean {
  const { opens, closes } = quickReviewHours(now);
  return now.getTime() >= opens && now.getTime() < closes;
}
