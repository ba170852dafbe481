import type { ServerTask } from "../contract/tasks";
import { isAhead } from "./deadlines";
import { taskDisplayNo } from "./task-number";

/*
 * How the hall is searched and ordered where no server does it. Ours has the same in SQL, and a test holds the two
 * together.
 */

type Ranked = Pick<
  ServerTask,
  "createdAt" | "approvedAt" | "refreshedAt" | "toppedUntil" | "recommendationUntil" | "expeditedReview"
>;

/** The time from which a task counts as new: a paid refresh starts it again. */
export function effectiveAt({ refreshedAt, approvedAt, createdAt }: Ranked): number {
  return Date.parse(refreshedAt ?? approvedAt ?? createdAt);
}

/** The sample tasks have weights of their own. */
export function hallScore(task: Ranked, now: number, ownWeight?: number): number {
  const minutesOld = Math.min(999, Math.max(0, (now - effectiveAt(task)) / 60_000 || 0));
  return (
    (isAhead(task.toppedUntil, now) ? 1_000_000 : 0) +
    (ownWeight ?? (isAhead(task.recommendationUntil, now) ? 1000 : 100)) * 1000 +
    (1000 - minutesOld) * 10 +
    (task.expeditedReview ? 250 : 0)
  );
}

/** Those of the tasks that are asked for, the best first */
export function hallPage(
  tasks: ServerTask[],
  { category, search = "", sort }: { [Name in "category" | "search" | "sort"]?: string | undefined },
  now: number,
  weightOf?: (task: ServerTask) => number | undefined,
): ServerTask[] {
  const wanted = search.toLowerCase();
  const score = (task: ServerTask) => hallScore(task, now, weightOf?.(task));
  const rank = (task: ServerTask) =>
    sort === "latest" ? effectiveAt(task) || 0 : sort === "price" ? Number(task.unitRewardMicros) : 0;
  return tasks
    .filter((task) => !category || task.category === category)
    .filter((task) => sort !== "featured" || isAhead(task.recommendationUntil, now))
    .filter(
      ({ title, bountyName, id }) =>
        `${title}\n${bountyName}`.toLowerCase().includes(wanted) ||
        // A few digits are a title's "10元" rather than a number.
        (/^\d{5,8}$/.test(search) && taskDisplayNo(id).includes(search)),
    )
    .sort((a, b) => rank(b) - rank(a) || score(b) - score(a));
}
