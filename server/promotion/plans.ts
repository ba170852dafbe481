/*
 * Lets a publisher list, add, change and remove the plans of a task. The three writes lock the
 * task and then read its plans whole, because a new or changed plan has to fit beside the others.
 * A change or removal must also name the version it saw. The rules about times come from the rules
 * module; here they are turned into refusals, stored values, a log line and a reply.
 */
import { asc, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import {
  AddSchedulePlan,
  ChangeSchedulePlan,
  ListSchedulePlans,
  type PlanFields,
  RemoveSchedulePlan,
  type SchedulePlan,
} from "../../contract/promotion";
import { chinaMinute } from "../../rules/china-time";
import { addMinutes } from "../../rules/deadlines";
import {
  firstRunAfter,
  planRuleText,
  planStates,
  roomFault,
  type Schedule,
  scheduleOf,
  TOO_LATE_TO_RESUME,
} from "../../rules/plans";
import { clock, isoOrNull } from "../base/clock";
import { conflict, invalid, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { schedulePlans, type Task } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { recordTaskOperation } from "../records/audit";
import { findOwnTask, lockOwnTask } from "../tasks/own-task";

/* Plans change and run only while their task is locked. */

export const planRoutes: Routes = async (app) => {
  // The list is a plain read without the lock; the other routes run in a transaction, which the
  // lock needs.
  answer(app, ListSchedulePlans, read(listPlans));
  answer(app, AddSchedulePlan, transact(addPlan));
  answer(app, ChangeSchedulePlan, transact(changePlan));
  answer(app, RemoveSchedulePlan, transact(removePlan));
};

type Plan = typeof schedulePlans.$inferSelect;

/** A task's plans are read whole. */
const MOST_PLANS = 200;

async function listPlans(db: Database, { user, params }: Asked<typeof ListSchedulePlans>) {
  await findOwnTask(db, params.id, user.id);
  return { items: (await plansOf(db, params.id)).map(planReply) };
}

async function addPlan(tx: Tx, { user, params, body }: Asked<typeof AddSchedulePlan>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // Read after the lock: of two plans sent at once, the second sees the first and can clash with
  // it. Read before it, both could be stored.
  const others = await plansOf(tx, task.id);
  if (others.length >= MOST_PLANS) throw conflict("该任务的计划过多，请先删除不再需要的计划");
  const values = await saved(tx, task, body, others);
  const added = tx.insert(schedulePlans).values({ taskId: task.id, ...values });
  return { plan: planReply(await only(added.returning())) };
}

async function changePlan(tx: Tx, asked: Asked<typeof ChangeSchedulePlan>) {
  const { task, plan, others } = await lockPlan(tx, asked);
  const { body } = asked;
  // Asking for the state the plan already has changes nothing and leaves the version as it is. An
  // edit carries no enabled value, so it passes on.
  if (body.enabled === plan.enabled) return { plan: planReply(plan) };
  // An edit keeps the stored type, whatever the form says, and passes the stored start, so that a
  // plan already under way can keep a start in the past. Otherwise the plan is resumed or paused.
  const changes =
    body.enabled === undefined
      ? await saved(tx, task, { ...body, type: plan.type }, others, plan.startsAt)
      : body.enabled
        ? resumed(task, plan, others)
        : planStates.paused;
  const changed = tx
    .update(schedulePlans)
    .set({ ...changes, version: plan.version + 1 })
    .where(eq(schedulePlans.id, plan.id));
  // The update is sent here; above it was just put together.
  return { plan: planReply(await only(changed.returning())) };
}

async function removePlan(tx: Tx, asked: Asked<typeof RemoveSchedulePlan>) {
  const { plan } = await lockPlan(tx, asked);
  await tx.delete(schedulePlans).where(eq(schedulePlans.id, plan.id));
  return {};
}

/**
 * Gives the plan and its neighbours once the task is locked. A plan that is gone has no version,
 * so it gets the same refusal as one that was changed elsewhere.
 */
async function lockPlan(tx: Tx, { user, params, body }: Omit<Asked<typeof RemoveSchedulePlan>, "endpoint">) {
  const task = await lockOwnTask(tx, params.id, user.id);
  const plans = await plansOf(tx, task.id);
  const plan = plans.find(({ id }) => id === params.planId);
  if (plan?.version !== body.expectedVersion)
    throw new Refusal("VERSION_CONFLICT", "执行计划已变化，请刷新后重试");
  // Without the plan itself, which would otherwise clash with its own old hours.
  return { task, plan, others: plans.filter((other) => other !== plan) };
}

/** What is stored of the form, once it is checked and logged. */
async function saved(
  tx: Tx,
  task: Task,
  form: PlanFields & Pick<Plan, "type">,
  others: Plan[],
  savedStart?: Date,
) {
  const schedule = scheduleOf(form.type, form, clock.now(), savedStart);
  if ("fault" in schedule) throw invalid(schedule.fault);
  // Needs a schedule without a fault, so it comes second. Nothing is logged before both checks
  // have passed.
  checkRoom(task, schedule, others);
  const { type, startsAt } = schedule;
  const line = `${task.title} · ${chinaMinute(startsAt)} · ${planRuleText(schedule)}`;
  await recordTaskOperation(tx, task.id, `task-schedule-${type}`, line, task.publisherId);
  // An edit starts over as scheduled with no runs, even if the plan was paused or had failed.
  return { ...schedule, ...planStates.scheduled, runs: 0 };
}

function resumed(task: Task, plan: Plan, others: Plan[]) {
  // Counted from now, so slots that passed during the pause are skipped: half-hour slots from 10,
  // resumed at 11.1, go on at 11.5. A plan with no slot left is refused before the room is looked
  // at.
  const nextRunAt = firstRunAfter(plan, clock.now());
  if (!nextRunAt) throw conflict(TOO_LATE_TO_RESUME);
  // Checked again, since other plans may have been added during the pause.
  checkRoom(task, plan, others);
  return { ...planStates.scheduled, nextRunAt };
}

function checkRoom(task: Task, schedule: Schedule, others: Plan[]) {
  const fault = roomFault(task, schedule, others);
  if (fault) throw conflict(fault);
}

function plansOf(db: Database | Tx, taskId: Id<"task">) {
  return db
    .select()
    .from(schedulePlans)
    .where(eq(schedulePlans.taskId, taskId))
    .orderBy(asc(schedulePlans.id));
}

function planReply({ taskId, runs, createdAt, ...plan }: Plan): SchedulePlan {
  // A waiting plan has no fixed time to show, so the reply says one minute from now instead of the
  // stored time.
  const nextRunAt = plan.lastStatus === "waiting" ? addMinutes(clock.now(), 1) : plan.nextRunAt;
  return {
    ...plan,
    startsAt: plan.startsAt.toISOString(),
    nextRunAt: nextRunAt.toISOString(),
    endsAt: isoOrNull(plan.endsAt),
  };
}
