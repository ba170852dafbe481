import { startOfChinaDay } from "./china-time";
import { addHours, addMinutes } from "./deadlines";

const DAY_MINUTES = 24 * 60;

/**
 * The hours at which a task is shown, as they run now or begin next. They may run past midnight; the last minute
 * counts, and hours that end as they begin are the whole day.
 */
export function displayPeriod(hours: { start: string; end: string }, now: Date): { from: Date; until: Date } {
  const [start, end] = [minutesOf(hours.start), minutesOf(hours.end)];
  const endsToday = addMinutes(startOfChinaDay(now), end + 1);
  const until = endsToday > now ? endsToday : addHours(endsToday, 24);
  const length = (end - start + DAY_MINUTES) % DAY_MINUTES || DAY_MINUTES;
  return { from: addMinutes(until, -length - 1), until };
}

function minutesOf(clock: string): number {
  const [hours = 0, minutes = 0] = clock.split(":").map(Number);
  return hours * 60 + minutes;
}
