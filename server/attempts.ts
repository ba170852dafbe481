import { and, eq, gt, gte, sql } from "drizzle-orm";
import type { FastifyRequest } from "fastify";
import { addMinutes } from "../rules/deadlines";
import { clock } from "./clock";
import type { Tx } from "./database/connection";
import { attempts } from "./database/schema";
import { rateLimited } from "./refusal";
import { digest } from "./secrets";
import type { Settings } from "./settings";
import { inTransaction } from "./transact";

interface Limit {
  count: number;
  /** When the count starts again. The last allowed attempt sets it anew, so that a full wait follows. */
  until: Date;
}

/**
 * Counts an attempt where all server processes see it and gives the seconds to wait, 0 when it is allowed.
 * Attempts at the same thing wait for each other until the transaction ends.
 */
export async function countAttempt(tx: Tx, what: string, { count, until }: Limit, settings: Settings) {
  const now = clock.now();
  const isOver = sql`${attempts.until} <= ${now}`;
  const next = sql`${attempts.count} + 1`;
  const [row] = await tx
    .insert(attempts)
    .values({ key: digest(what, settings), count: 1, until })
    .onConflictDoUpdate({
      target: attempts.key,
      set: {
        count: sql`case when ${isOver} then 1 else ${next} end`,
        until: sql`case when ${isOver} or ${next} = ${count} then excluded.until else ${attempts.until} end`,
      },
    })
    .returning();
  if (!row || row.count <= count) return 0;
  return Math.ceil((row.until.getTime() - now.getTime()) / 1000);
}

/** The seconds to wait where only failures count, which are counted afterwards. */
export async function secondsToWait(
  tx: Tx,
  what: string,
  { count }: Pick<Limit, "count">,
  settings: Settings,
) {
  const now = clock.now();
  const [row] = await tx
    .select()
    .from(attempts)
    .where(
      and(eq(attempts.key, digest(what, settings)), gt(attempts.until, now), gte(attempts.count, count)),
    );
  return row ? Math.ceil((row.until.getTime() - now.getTime()) / 1000) : 0;
}

/** Route option of what people write to others: at most 30 a minute from each user. */
export const thirtyAMinute = {
  preHandler: async ({ server, user, method, routeOptions }: FastifyRequest) => {
    const limit = { count: 30, until: addMinutes(clock.now(), 1) };
    const what = `${method} ${routeOptions.url} ${user?.id}`;
    const seconds = await inTransaction(server.db, (tx) => countAttempt(tx, what, limit, server.settings));
    if (seconds) throw rateLimited(`操作过于频繁，请${seconds}秒后再试`, seconds);
  },
};

export async function forgetAttempts(tx: Tx, what: string, settings: Settings) {
  await tx.delete(attempts).where(eq(attempts.key, digest(what, settings)));
}
