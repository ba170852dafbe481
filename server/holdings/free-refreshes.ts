/*
 * Counts and takes the free refreshes of a day in China. The stock moves with reason `free` are
 * the only counter, so taking one means inserting a move that the next count finds.
 */
import { and, eq, gte } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { stockMoves } from "../database/schema";
import { benefitsInForce } from "./benefits-in-force";
import { lockMembership } from "./memberships";

/** Free refreshes are no stock: the day's are the limit of the benefits in force, less the moves since midnight. */
export async function freeRefreshes(db: Database | Tx, userId: Id<"user">, now: Date) {
  const { dailyFreeRefreshCount: freeRefreshLimit } = await benefitsInForce(db, userId);
  const today = gte(stockMoves.createdAt, startOfChinaDay(now));
  const freeRefreshUsed = await db.$count(
    stockMoves,
    and(eq(stockMoves.userId, userId), eq(stockMoves.reason, "free"), today),
  );
  // The limit can drop during the day, as when a membership ends: 4 used of a limit that is now 2
  // gives 0, not -2.
  const freeRefreshRemaining = Math.max(0, freeRefreshLimit - freeRefreshUsed);
  return { date: chinaDay(now), freeRefreshUsed, freeRefreshLimit, freeRefreshRemaining };
}

/** False when none is left today. */
export async function takeFreeRefresh(tx: Tx, userId: Id<"user">, taskId: Id<"task">): Promise<boolean> {
  // The lock comes before the count, or two requests at once could both take the last refresh. The
  // time is read after it, so a wait past midnight counts for the new day.
  await lockMembership(tx, userId);
  const createdAt = clock.now();
  if ((await freeRefreshes(tx, userId, createdAt)).freeRefreshRemaining === 0) return false;
  await tx
    .insert(stockMoves)
    .values({ userId, type: "refresh", delta: -1, reason: "free", taskId, createdAt });
  return true;
}
