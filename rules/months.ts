import { chinaMonth } from "./china-time";
import { addHours } from "./deadlines";

/** The end is the first moment that no longer belongs to it. */
export interface Span {
  start: Date;
  end: Date;
}

/** Of a month of China's calendar, "2026-08" */
export function monthSpan(month: string): Span {
  const startOf = (key: string) => new Date(`${key}-01T00:00:00+08:00`);
  const start = startOf(month);
  return { start, end: startOf(chinaMonth(addHours(start, 31 * 24))) };
}

export const monthBefore = (month: string) => chinaMonth(addHours(monthSpan(month).start, -1));
export const monthAfter = (month: string) => chinaMonth(monthSpan(month).end);

const CLAIM_DAYS = 5;
export const CLAIM_WINDOW = `次月1—${CLAIM_DAYS}日`;

/** What was won in a month is claimed on the first days of the next. */
export function claimWindow(month: string): Span {
  const start = monthSpan(month).end;
  return { start, end: addHours(start, CLAIM_DAYS * 24) };
}

export function isWithin(date: Date | null, { start, end }: Span): boolean {
  return date !== null && date >= start && date < end;
}
