import { isAhead } from "./deadlines";

/** How the demonstration orders the hall. The server has the same score in SQL, and a test holds the two together. */
interface Ranked {
  createdAt: string;
  approvedAt: string | null;
  refreshedAt: string | null;
  toppedUntil: string | null;
  recommendationUntil: string | null;
  expeditedReview: boolean;
}

/** The time from which a task counts as new: a paid refresh starts it again. */
export function effectiveAt({ refreshedAt, approvedAt, createdAt }: Ranked): number {
  return Date.parse(refreshedAt ?? approvedAt ?? createdAt);
}

/** The sample tasks have weights of their own. */
export function hallScore(task: Ranked, now: number, ownWeight?: number): number {
  const minutesOld = Math.min(999, Math.max(0, (now - effectiveAt(task)) / 60_000));
  return (
    (isAhead(task.toppedUntil, now) ? 1_000_000 : 0) +
    (ownWeight ?? (isAhead(task.recommendationUntil, now) ? 1000 : 100)) * 1000 +
    (1000 - minutesOld) * 10 +
    (task.expeditedReview ? 250 : 0)
  );
}
