import { and, desc, eq, gt, or, type SQL, sql } from "drizzle-orm";
import type { Query } from "../../contract/endpoint";
import type { ListTasks } from "../../contract/tasks";
import { clock } from "../base/clock";
import type { Database } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { newSince, promotedUntil, taskNumber, tasks, users } from "../database/schema";
import { contains } from "../database/search";
import { limitOf } from "../http/asked";
import { isOnOffer } from "./on-offer";
import { taskColumns } from "./task-reply";

const STEP_MS = 10_000;

type HallQuery = Query<typeof ListTasks>;

/** One page of the tasks on offer. However many there are, only the best of each run are looked at. */
export async function readHallPage(db: Database, query: HallQuery) {
  const { category, search, sort = "score" } = query;
  const size = limitOf(query);
  const last = query.before ? keysBefore(query.before, "rankedAt", "rank", "since") : undefined;
  // Scores sink as time passes: all pages go by those of one moment. First pages of the same ten seconds share theirs, so
  // that their readers share the next pages too.
  const now = clock.now().getTime();
  const rankedAt = new Date(last?.rankedAt ?? now - (now % STEP_MS));
  const { rank, runs } = sortings[sort](rankedAt);
  const keys = [...(rank ? [rank] : []), since, tasks.id];
  const fits = and(
    isOnOffer(clock.now()),
    category && eq(tasks.category, category),
    search ? await amongMatches(db, search) : undefined,
    last && sql`${keys} < ${[...(rank ? [last.rank] : []), new Date(last.since), last.id]}`,
  );
  const bestOfRuns = runs.map(({ among, isNewestFirst }) =>
    db
      .select({ id: tasks.id })
      .from(tasks)
      .where(and(fits, among))
      .orderBy(...(isNewestFirst ? [since, tasks.id] : keys).map(desc))
      .limit(size + 1),
  );
  const rows = await db
    .select({
      ...taskColumns,
      rank: sql`${rank ?? 0}`.mapWith(Number),
      since: sql`${since}`.mapWith(tasks.createdAt),
    })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(sql`${tasks.id} = ANY(ARRAY(${sql.join(bestOfRuns, sql` UNION ALL `)}))`)
    .orderBy(...keys.map(desc))
    .limit(size + 1);
  return cutPage(rows, size, (row) => [rankedAt, row.rank, row.since, row.id]);
}

const MOST_MATCHES = 1000;

/**
 * An index holds all that a search looks at, and soon tells which few tasks it fits. Otherwise each run would read the
 * wide rows of all. Where it fits many, every run finds its page among its first ones.
 */
async function amongMatches(db: Database, search: string) {
  const matches = taskMatches(search);
  const found = await db
    .select({ id: tasks.id })
    .from(tasks)
    .where(and(eq(tasks.status, "active"), matches))
    .limit(MOST_MATCHES + 1);
  if (found.length > MOST_MATCHES) return matches;
  return sql`${tasks.id} = ANY(${sql.param(found.map(({ id }) => id))})`;
}

const since = newSince(tasks);

/** Highest rank first, among equals the newest. An index holds each run in this order, or the run is short. */
interface Sorting {
  rank?: SQL;
  runs: { among?: SQL | undefined; isNewestFirst?: true }[];
}

const sortings: Record<NonNullable<HallQuery["sort"]>, (at: Date) => Sorting> = {
  score: (at) => ({
    rank: score(at),
    runs: [{ among: isPromoted(at) }, ...byAge(sql`${isPromoted(at)} IS NOT TRUE`)],
  }),
  featured: (at) => ({
    rank: score(at),
    runs: [{ among: and(isPromoted(at), gt(tasks.recommendationUntil, at)) }],
  }),
  latest: () => ({ runs: byAge() }),
  price: () => ({ rank: sql`${tasks.unitRewardMicros}`, runs: [{}] }),
};

const isPromoted = (at: Date) => sql`(${promotedUntil(tasks)} > ${at})`;

/** Of two tasks with the same kind of review and no promotion, the older never scores higher. */
function byAge(among?: SQL): Sorting["runs"] {
  return [true, false].map((quick) => ({
    among: and(among, eq(tasks.quickReview, quick)),
    isNewestFirst: true,
  }));
}

/**
 * The score of `rules/hall-order.ts`, times 6000: then a millisecond of age costs one point, and all are
 * whole.
 */
function score(at: Date) {
  return sql`round(6000 * (CASE WHEN ${tasks.toppedUntil} > ${at} THEN 1000000 ELSE 0 END
    + CASE WHEN ${tasks.recommendationUntil} > ${at} THEN 1000000 ELSE 100000 END
    + (1000 - least(999, greatest(0, extract(epoch FROM ${at}::timestamptz - ${since}) / 60))) * 10
    + CASE WHEN ${tasks.quickReview} THEN 250 ELSE 0 END))`;
}

export function taskMatches(search: string) {
  return or(
    contains(tasks.title, search),
    contains(tasks.bountyName, search),
    // A few digits are a title's "10元" rather than a number, and would match tasks by chance.
    /^\d{5,8}$/.test(search) ? contains(taskNumber(tasks), search) : undefined,
  );
}
