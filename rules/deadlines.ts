import { startOfChinaDay } from "./china-time";

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

export const RESUBMIT_HOURS = 24;
/** A worker's, against the last rejection */
export const APPEAL_HOURS = 48;
/** So long after a rejection an order waits for a worker who is suspended. */
export const SUSPENDED_HOURS = 7 * 24;
/** A publisher's, against a takedown */
export const TAKEDOWN_APPEAL_HOURS = 48;
export const DEFENSE_HOURS = 24;

/** So long a publisher's blacklist keeps a member away. */
export const BARRED_DAYS = 30;

/** So long nobody may have signed up for a task that its publisher ends. */
export const HOURS_WITHOUT_SIGN_UPS = 24;

/** So long the hall shows what the worker has done, once he has asked for it. */
export const SHOW_DONE_HOURS = 24;

// Of an account
export const DATA_COPY_HOURS = 24;
export const COOLING_OFF_DAYS = 7;
/** So long after a deletion its identity cannot be verified again: no month's boards pay one person twice. */
export const IDENTITY_REST_DAYS = 30;
/** The approved texts of `server/outside/sms.ts` name it. */
export const SMS_CODE_MINUTES = 5;
export const WECHAT_CODE_MINUTES = 10;
export const MINUTES_TO_PAY = 25;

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

/** Quick review only counts these hours of a day. */
const quickReviewHours = { opens: 7, closes: 23 };

/** 7 → "07:00" */
const clockText = (hour: number) => `${hour < 10 ? "0" : ""}${hour}:00`;

export const QUICK_REVIEW_TIME = `${clockText(quickReviewHours.opens)}–${clockText(quickReviewHours.closes)}`;

/** Until when the publisher has to decide. */
export function reviewDeadline(submittedAt: Date, { quickReview, reviewMinutes }: ReviewPolicy): Date {
  if (!quickReview) return addMinutes(submittedAt, reviewMinutes);
  const { opens, closes } = quickReviewSpan(submittedAt);
  const begins = Math.max(submittedAt.getTime(), opens);
  const ends = begins + reviewMinutes * MINUTE_MS;
  if (ends <= closes) return new Date(ends);
  const missing = ends - Math.max(begins, closes);
  return new Date(opens + DAY_MS + missing);
}

function quickReviewSpan(day: Date) {
  const midnight = startOfChinaDay(day).getTime();
  const at = (hour: number) => midnight + hour * 60 * MINUTE_MS;
  return { opens: at(quickReviewHours.opens), closes: at(quickReviewHours.closes) };
}

/** Whether the clock of a quick review runs. */
export function isQuickReviewTime(now: Date): boolean {
  const { opens, closes } = quickReviewSpan(now);
  return now.getTime() >= opens && now.getTime() < closes;
}
