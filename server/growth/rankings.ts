import { and, desc, eq, gte, inArray, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { RewardBoard, RewardConfiguration } from "../../contract/rewards";
import { chinaMonth } from "../../rules/china-time";
import { addMinutes } from "../../rules/deadlines";
import { leastRanked } from "../../rules/growth";
import { clock } from "../base/clock";
import { advisoryLocks } from "../database/advisory-locks";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { type Board, rankings, rankMarks, users } from "../database/schema";

/*
 * Ranks are not stored with the scores, as one payout may change a million of them. The top of a board is read from
 * an index. `rank_marks` keeps every thousandth place, and a rank is counted from the nearest of these above it.
 */

const MARK_EVERY = 1000;
const MARKS_LAST_MINUTES = 20;

type Score = Pick<typeof rankings.$inferSelect, "board" | "userId" | "metric">;
type Place = Pick<typeof rankings.$inferSelect, "metric" | "reachedAt" | "userId">;

/** The sort key of a board: by metric, descending; of equal ones the first to reach it is ahead. */
const orderOf = ({ metric, reachedAt, userId }: typeof rankings | typeof rankMarks) =>
  sql`-${metric}, ${reachedAt}, ${userId}`;
const valuesOf = ({ metric, reachedAt, userId }: Place) =>
  sql`${-metric}::bigint, ${reachedAt.toISOString()}::timestamptz, ${userId}::uuid`;
const order = () => orderOf(rankings);

const isOn = (board: Board, period: string, table: typeof rankings | typeof rankMarks = rankings) =>
  and(eq(table.board, board), eq(table.period, period));
const isListed = (board: Board, period: string) => and(isOn(board, period), sql`${rankings.listed}`);
export const scoreOf = (board: Board, period: string, userId: Id<"user">) =>
  and(isOn(board, period), eq(rankings.userId, userId));

/** Whom the boards list: a person may have many numbers, but only one verified account. */
const isRanked = sql`(${users.status} = 'active' AND ${users.identityStatus} = 'verified')`;

export async function raiseScores(tx: Tx, period: string, gains: Score[], reachedAt: Date) {
  // Gains of one user are added up first: an upsert cannot change a row twice.
  const sums = new Map<string, Score>();
  for (const gain of gains) {
    const key = `${gain.board} ${gain.userId}`;
    sums.set(key, { ...gain, metric: gain.metric + (sums.get(key)?.metric ?? 0) });
  }
  if (sums.size === 0) return [];
  const earners = gains.map(({ userId }) => userId);
  const ranked = await tx
    .select({ id: users.id })
    .from(users)
    .where(and(inArray(users.id, earners), isRanked));
  const listed = new Set(ranked.map(({ id }) => id));
  return tx
    .insert(rankings)
    .values([...sums.values()].map((sum) => ({ ...sum, period, reachedAt, listed: listed.has(sum.userId) })))
    .onConflictDoUpdate({
      target: [rankings.board, rankings.period, rankings.userId],
      set: {
        metric: sql`${rankings.metric} + excluded.metric`,
        reachedAt: sql`greatest(${rankings.reachedAt}, excluded.reached_at)`,
      },
    })
    .returning({ metric: rankings.metric });
}

/** The first `size` ranks. */
export function topOf(db: Database | Tx, rules: RewardConfiguration, period: string, size: number) {
  const { userId, metric, prizeCents } = rankings;
  return db
    .select({ userId, metric, prizeCents, displayName: users.displayName })
    .from(rankings)
    .innerJoin(users, eq(users.id, userId))
    .where(and(isListed(rules.activityType, period), sql`-${metric} <= ${-leastRanked(rules)}`))
    .orderBy(order())
    .limit(size);
}

export async function placeOf(
  db: Database | Tx,
  rules: RewardConfiguration,
  period: string,
  userId: Id<"user">,
): Promise<Omit<RewardBoard["mine"], "needsRealName">> {
  const board = rules.activityType;
  const [own] = await db
    .select()
    .from(rankings)
    .where(scoreOf(board, period, userId));
  const metric = own?.metric ?? 0;
  const missing = leastRanked(rules) - metric;
  if (!own?.listed || missing > 0) return { rank: null, metric, gap: Math.max(missing, 0) };

  const [mark] = await db
    .select()
    .from(rankMarks)
    .where(and(isOn(board, period, rankMarks), sql`(${orderOf(rankMarks)}) < (${valuesOf(own)})`))
    .orderBy(desc(rankMarks.rank))
    .limit(1);
  const isAbove = and(isListed(board, period), sql`(${order()}) < (${valuesOf(own)})`);
  // Implied by the other conditions, but the planner needs it to expect few rows: else it starts parallel workers.
  const isInRange = sql`-${rankings.metric} BETWEEN ${-(mark?.metric ?? Number.MAX_SAFE_INTEGER)} AND ${-metric}`;
  const isBelowMark = mark && sql`(${order()}) > (${valuesOf(mark)})`;
  const between = await db.$count(rankings, and(isAbove, isBelowMark, isInRange));
  const [next] = await db
    .select({ metric: rankings.metric })
    .from(rankings)
    .where(isAbove)
    .orderBy(sql`-${rankings.metric} DESC`)
    .limit(1);
  return { rank: (mark?.rank ?? 0) + between + 1, metric, gap: (next?.metric ?? metric) - metric };
}

/** Takes off a month's boards whom they do not list any more, puts on whom they now do, and sets the marks anew. */
export async function tidyBoards(tx: Tx, period: string) {
  const { userId, listed } = rankings;
  const outdated = tx
    .select({ board: rankings.board, userId })
    .from(rankings)
    .innerJoin(users, eq(users.id, userId))
    .where(and(eq(rankings.period, period), sql`${listed} <> ${isRanked}`))
    .for("no key update", { of: rankings, skipLocked: true });
  await tx
    .update(rankings)
    .set({ listed: sql`NOT ${listed}` })
    .where(and(eq(rankings.period, period), sql`(${rankings.board}, ${userId}) IN ${outdated}`));
  await tx.delete(rankMarks).where(eq(rankMarks.period, period));
  for (const board of rankings.board.enumValues) {
    await tx.execute(sql`
      INSERT INTO rank_marks (board, period, user_id, metric, reached_at, rank, created_at)
      SELECT *, ${clock.now()} FROM (
        SELECT board, period, user_id, metric, reached_at, row_number() OVER (ORDER BY ${order()}) AS rank
        FROM rankings WHERE ${isListed(board, period)}
      ) ranked WHERE rank % ${MARK_EVERY} = 0`);
  }
}

/** Boards without marks are small, and are tidied in every round. */
export async function tidyRunningBoards(db: Database) {
  const now = clock.now();
  const period = chinaMonth(now);
  await inTransaction(db, async (tx) => {
    const { rows } = await tx.execute(
      sql`SELECT WHERE pg_try_advisory_xact_lock(${advisoryLocks.tidyingBoards})`,
    );
    const fresh = gte(rankMarks.createdAt, addMinutes(now, -MARKS_LAST_MINUTES));
    if (rows.length === 0 || (await tx.$count(rankMarks, and(eq(rankMarks.period, period), fresh)))) return;
    await tidyBoards(tx, period);
  });
}
