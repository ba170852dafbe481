/*
 * Reports to administrators how the server and its database are doing: uptime, connections,
 * migrations, active rate limits and jobs that are due. The figures are read together, and one
 * failed query fails the whole report. The route's error handler then finds out whether the
 * database is gone and, if so, answers with 503.
 */
import { gt, sql } from "drizzle-orm";
import { ReadSystemHealth } from "../../contract/admin/system";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { type Database, knownMigrations } from "../database/connection";
import { attempts } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { countDueDeletions } from "../privacy/deletions";
import { countDuePlans } from "../promotion/plan-runs";

export const healthRoutes: Routes = async (app) => {
  answer(app, ReadSystemHealth, read(readHealth), {
    ...administrator,
    // Without its database the server cannot even tell who asks.
    errorHandler: async (error) => {
      // A refusal, such as one for a missing right, passes unchanged and without a query. Any
      // other error is passed on too if the database still answers, since the outage is then not
      // its cause.
      if (error instanceof Refusal || (await isReachable(app.db))) throw error;
      throw new Refusal("DATABASE_UNAVAILABLE", "服务暂时不可用，请稍后重试", { status: 503 });
    },
  });
};

/**
 * The query's result is an object and so becomes true; a failure becomes false. The promise thus
 * does not reject, and the handler can await it without a catch.
 */
const isReachable = (db: Database) => db.execute(sql`SELECT 1`).then(Boolean, () => false);

async function readHealth(db: Database, { settings }: Asked<typeof ReadSystemHealth>) {
  // Read before the queries below are started, so that the pool's figures do not include them.
  const { totalCount: total, idleCount: idle, waitingCount: waiting } = db.$client;
  const [migrations, activeBuckets, dueTaskPlans, dueAccountDeletions] = await Promise.all([
    readMigrations(db),
    db.$count(attempts, gt(attempts.until, clock.now())),
    countDuePlans(db),
    countDueDeletions(db),
  ]);
  return {
    generatedAt: clock.now().toISOString(),
    service: {
      status: "ok",
      uptimeSeconds: Math.floor(process.uptime()),
      environment: settings.production ? "production" : "development",
      nodeVersion: process.version,
    },
    database: { status: "ok", pool: { total, idle, waiting }, migrations },
    safeguards: { rateLimiting: { enabled: true, activeBuckets } },
    jobs: { dueTaskPlans, dueAccountDeletions },
  };
}

/** The database knows a migration only by the time at which it was written. */
async function readMigrations(db: Database) {
  const { rows } = await db.execute<{ writtenAt: number; appliedAt: string }>(sql`
    SELECT created_at AS "writtenAt", to_json(applied_at) AS "appliedAt"
    FROM drizzle.__drizzle_migrations ORDER BY created_at DESC LIMIT 1`);
  // With no migration recorded, both values are 0: the time of the last one is shown as the start
  // of 1970, and `current` is false as soon as the code knows a migration.
  const [{ writtenAt, appliedAt } = { writtenAt: 0, appliedAt: 0 }] = rows;
  const known = await knownMigrations();
  const required = known.at(-1) ?? { tag: "", when: 0 };
  // A database ahead of the code counts as current too. Its latest migration has no tag in the
  // list then, and its time is shown instead.
  return {
    current: writtenAt >= required.when,
    required: required.tag,
    latest: known.find(({ when }) => when === writtenAt)?.tag ?? String(writtenAt),
    latestAppliedAt: new Date(appliedAt).toISOString(),
  };
}
