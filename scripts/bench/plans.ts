/*
 * Times how fast the server works through plans that come due together. The plans are written with
 * a start an hour ahead, then one update moves them to the present and the clock starts. The
 * server runs them in its own processes, while this side polls the stock moves until there are as
 * many with the reason "plan" as there are plans.
 */
import assert from "node:assert";
import { setTimeout as sleep } from "node:timers/promises";
import { and, eq, inArray, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { createUser } from "../../server/account/users";
import { newId } from "../../server/base/ids";
import { schedulePlans, stockMoves, tasks } from "../../server/database/schema";
import { giveStock } from "../../server/holdings/stock";
import { displayTask } from "../../server/starting-data/task";
import type { Bench } from "./measurement";
import type { BenchServer } from "./server";

const TASKS_EACH = 10;

export async function plans({ server, report }: Bench) {
  const measured = await measurePlans(server, 10_000);
  report({ what: "同一分钟到期的 10000 个计划各执行一次", measured, unit: "秒", aim: ["<", 60] });
}

/** Seconds from the moment at which so many plans come due, each on a task of its own, until the server has run them. */
async function measurePlans({ db, settings }: BenchServer, count: number) {
  const ids: Id<"task">[] = [];
  // Far enough ahead that nothing is due while the rows are still being written. The same moment
  // later picks these plans out for the update.
  const later = addHours(new Date(), 1);
  for (let done = 0; done < count; done += TASKS_EACH) {
    await db.transaction(async (tx) => {
      const { id: userId } = await createUser(tx, { phone: null, passwordHash: "" }, settings);
      await giveStock(tx, { userId, type: "top", reason: "correction" }, TASKS_EACH);
      await giveStock(tx, { userId, type: "refresh", reason: "correction" }, TASKS_EACH);
      const task = await displayTask(tx, { publisherId: userId });
      const others = Array.from({ length: TASKS_EACH - 1 }, () => newId<"task">());
      ids.push(task.id, ...others);
      // The copies have no ledger entries.
      await tx.insert(tasks).values(others.map((id) => ({ ...task, id })));
      // Even places refresh and odd ones top, so ten tasks give five plans of each type.
      const plans = [task.id, ...others].map((taskId, place) => ({
        ...{ taskId, startsAt: later, nextRunAt: later },
        ...(place % 2
          ? { type: "top" as const, durationHours: 1 }
          : { type: "refresh" as const, endsAt: later, intervalMinutes: 60 as const }),
      }));
      await tx.insert(schedulePlans).values(plans);
    });
  }
  await db.execute(sql`ANALYZE`);

  // Taken before the update, so the time of the update itself is part of the result.
  const dueAt = new Date();
  const isOurs = inArray(schedulePlans.taskId, ids);
  await db
    .update(schedulePlans)
    .set({ startsAt: dueAt, nextRunAt: dueAt })
    .where(eq(schedulePlans.startsAt, later));
  while ((await db.$count(stockMoves, eq(stockMoves.reason, "plan"))) < count) await sleep(100);
  const seconds = (Date.now() - dueAt.getTime()) / 1000;
  // A plan that ran twice has `runs` at 2 and drops out of this count, so the figure is returned
  // only if every plan ran exactly once.
  assert.equal(await db.$count(schedulePlans, and(isOurs, eq(schedulePlans.runs, 1))), count);
  return seconds;
}
