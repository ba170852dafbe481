import { and, eq, gt, isNull, or, type Placeholder, sql } from "drizzle-orm";
import { tasks } from "../database/schema";

/** Open for sign-up. */
export function isOnOffer(now: Date) {
  // Hidden from the planner's statistics: few of all tasks have free slots, but nearly all of the active ones.
  const hasSlots = sql`greatest(${tasks.availableSlots}, 0) <> 0`;
  return sql<boolean>`${and(eq(tasks.status, "active"), hasSlots, isDisplayedAt(now))}`;
}

/**
 * Publishers may show a task at certain hours only, which may run past midnight. The last minute counts, and
 * hours that end as they begin are the whole day. A timed pause holds from its second, before the sweep has come.
 */
export function isDisplayedAt(now: Date | Placeholder) {
  const time = sql`date_trunc('minute', ${now}::timestamptz AT TIME ZONE interval '8 hours')::time`;
  const { displayFrom: from, displayTo: to } = tasks;
  const isInHours = sql`CASE WHEN ${from} < ${to} THEN ${time} BETWEEN ${from} AND ${to} ELSE ${time} >= ${from} OR ${time} <= ${to} END`;
  // Column by column: the planner has no statistics for `least(…)`, and would sort every open task.
  const isBeforePauses = [tasks.expiryPauseAt, tasks.displayOnceAt].map((at) => or(isNull(at), gt(at, now)));
  return and(or(isNull(from), isInHours), ...isBeforePauses);
}

/** Column of a task query: the slots that somebody could take now. */
export function slotsOnOffer(now: Date) {
  return sql<number>`CASE WHEN ${isOnOffer(now)} THEN ${tasks.availableSlots} ELSE 0 END`;
}
