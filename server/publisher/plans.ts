/*
 * Lists the schedule plans of one task for its publisher, in the order of their ids, with dates
 * turned into ISO text for the reply.
 */
import { asc, eq } from "drizzle-orm";
import { ListSchedulePlans, type SchedulePlan } from "../../contract/publisher";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import type { Database } from "../database/connection";
import { schedulePlans } from "../database/schema";
import { isoOrNull } from "../tasks/task-reply";
import { read } from "../transact";
import { findOwnTask } from "./own-task";

export const planRoutes: Routes = async (app) => {
  answer(app, ListSchedulePlans, read(listPlans));
};

async function listPlans(db: Database, { user, params }: Asked<typeof ListSchedulePlans>) {
  // The result is not used, but the call must stay ahead of the query, which filters by the task
  // alone and would return the plans of any publisher.
  await findOwnTask(db, params.id, user.id);
  const rows = await db
    .select()
    .from(schedulePlans)
    .where(eq(schedulePlans.taskId, params.id))
    .orderBy(asc(schedulePlans.id));
  return { items: rows.map(planReply) };
}

function planReply(plan: typeof schedulePlans.$inferSelect): SchedulePlan {
  // Takes taskId and createdAt out of the reply. Any other column passes through rest, so a column
  // added to the table would appear in the reply too.
  const { taskId, createdAt, ...rest } = plan;
  return {
    ...rest,
    startsAt: plan.startsAt.toISOString(),
    nextRunAt: plan.nextRunAt.toISOString(),
    endsAt: isoOrNull(plan.endsAt),
    intervalMinutes: plan.intervalMinutes as SchedulePlan["intervalMinutes"],
  };
}
