/*
 * Measures how the leaderboards read once a million people are on them. One verified user is put
 * on all three boards with scores below those of every rival and timed alone; then the rivals are
 * inserted in batches, the boards are tidied under a stopwatch, and the same read is timed for the
 * last and for the first on the list. The slower of the two is reported beside the time from
 * before the rivals came.
 */
import assert from "node:assert";
import { eq, sql } from "drizzle-orm";
import { chinaMonth } from "../../rules/china-time";
import { createUser } from "../../server/account/users";
import { only } from "../../server/database/connection";
import { users } from "../../server/database/schema";
import { boardRules, rulesOf } from "../../server/growth/programme";
import { placeOf, raiseScores, tidyBoards, topOf } from "../../server/growth/rankings";
import type { Bench } from "./measurement";
import type { BenchServer } from "./server";
import { timedReads } from "./timed-reads";

const AT_ONCE = 25_000;

export async function boards({ server, report }: Bench) {
  const { withFewMs, withManyMs, tidySeconds } = await measureBoards(server, 1_000_000);
  report({
    what: `1000000 人的榜单（整理一次 ${tidySeconds.toFixed(1)} 秒）：读三个榜，第一名与最后一名中较慢的`,
    measured: withManyMs,
    unit: "ms",
    baseline: [withFewMs, "加入这些人之前"],
    ratio: ["≤", 5],
    aim: ["<", 50],
  });
}

/** The slower of the reads of the first and the last of so many on the task board; a tenth of them are on the other two. */
async function measureBoards(server: BenchServer, count: number) {
  const { db, settings } = server;
  const period = chinaMonth(new Date());
  const { id: userId } = await db.transaction((tx) =>
    createUser(tx, { phone: null, passwordHash: "" }, settings),
  );
  // Nobody else is listed.
  await db.update(users).set({ identityStatus: "verified" }).where(eq(users.id, userId));
  // Each score lies just under the least a rival can get: 3000 against 3001 on the first two
  // boards, 3 against 4 on the last. This keeps the user last, which the assertion on the rank
  // relies on.
  const scores = [
    { board: "task", metric: 30_00, userId },
    { board: "game", metric: 30_00, userId },
    { board: "promotion", metric: 3, userId },
  ] as const;
  await db.transaction((tx) => raiseScores(tx, period, [...scores], new Date()));
  const timed = await timedReads(server, userId);
  const withFewMs = await timed("/leaderboards/rewards");

  // They have no ledger entries.
  for (let done = 0; done < count; done += AT_ONCE) {
    // One random number per rival decides the boards: a share of 1 takes in everybody, a share of
    // 0.1 about a tenth. Ids come from the running number, so batches cannot collide. A batch is
    // never cut short, so the count has to be a multiple of the batch size; a million makes 40
    // batches.
    await db.execute(sql`
      WITH rivals AS (
        INSERT INTO users (id, person_id, public_id, password_hash, display_name, identity_status, created_at)
        SELECT id, id, 'x' || to_hex(n), '', '-', 'verified', now()
        FROM generate_series(${done + 1}::int, ${done + AT_ONCE}::int) n, CAST(lpad(to_hex(n), 32, '0') AS uuid) id
        RETURNING id, random() AS luck
      )
      INSERT INTO rankings (board, period, user_id, metric, reached_at, created_at)
      SELECT board, ${period}, id, least + (random() * spread)::int, now(), now()
      FROM rivals JOIN (VALUES ('task', 1, 3001, 50000), ('game', 0.1, 3001, 20000), ('promotion', 0.1, 4, 40))
        boards (board, share, least, spread) ON luck < share`);
  }
  // Without fresh statistics PostgreSQL would plan the following queries as if the tables were
  // still small.
  await db.execute(sql`ANALYZE users, rankings`);
  const start = performance.now();
  await db.transaction((tx) => tidyBoards(tx, period));
  const tidySeconds = (performance.now() - start) / 1000;

  const rules = rulesOf(await boardRules(db), "task");
  // Proves that the rivals are really listed ahead, so that the read measured is that of a far
  // rank: with a million of them the user must come after rank 1000000.
  const { rank } = await placeOf(db, rules, period, userId);
  assert(rank && rank > count, `the last one has rank ${rank}`);
  // Above the first mark a rank is counted in another way.
  const first = await only(topOf(db, rules, period, 1));
  const readers = [timed, await timedReads(server, first.userId)];
  let withManyMs = 0;
  for (const read of readers) withManyMs = Math.max(withManyMs, await read("/leaderboards/rewards"));
  return { withFewMs, withManyMs, tidySeconds };
}
