import { eq, sql } from "drizzle-orm";
import { clock } from "./clock";
import type { Tx } from "./database/connection";
import { attempts } from "./database/schema";
import { digest } from "./secrets";
import type { Settings } from "./settings";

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

export async function forgetAttempts(tx: Tx, what: string, settings: Settings) {
  await tx.delete(attempts).where(eq(attempts.key, digest(what, settings)));
}
