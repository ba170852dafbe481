/*
 * Keeps the schedule plans for topping and refreshing tasks, and carries them out from a timer.
 * Requests add, change, switch or delete plans in one list, which is read from storage once and
 * then shared in memory. Each second, and whenever a host asks for it, the due plans are run
 * against their tasks and take from the same stock as promotion by hand. Whoever changes the list
 * must call save() afterwards, since it also brings the counts on the tasks up to date.
 */
import type { Id } from "../../contract/common";
import type { AddSchedulePlan, ChangeSchedulePlan, PlanFields } from "../../contract/promotion";
import { type RunningPlan, runPlan } from "../../rules/plan-runs";
import {
  firstRunAfter,
  planRuleText,
  planStates,
  roomFault,
  scheduleOf,
  TOO_LATE_TO_RESUME,
} from "../../rules/plans";
import { promotionObstacle } from "../../rules/promotion";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { stampText } from "../common/time-text";
import { type Kept, keep, readKept } from "./kept";
import { pin, renew } from "./promotion";
import { announce, logOperation, ownTaskOf, published, savePublished, showPublished } from "./publisher";
import { refuse } from "./publisher-center";

/** Plans without a server: they run while the page is open. */
export const planAnswers = {
  "GET /publisher/tasks/:id/schedule-plans": ({ id }: SimulatedRequest<typeof AddSchedulePlan>) => ({
    items: plansOf(id),
  }),
  "POST /publisher/tasks/:id/schedule-plans"({ id: taskId, body }: SimulatedRequest<typeof AddSchedulePlan>) {
    const plan = { id: newId<"plan">(), taskId, version: 1, ...saved(taskId, body.type, body) };
    plans().push(plan);
    save();
    return { plan };
  },
  "PATCH /publisher/tasks/:id/schedule-plans/:planId"({
    id,
    body,
  }: SimulatedRequest<typeof ChangeSchedulePlan>) {
    const plan = planOf(id);
    // A function, so that the checks in resumed() run only when a switch was asked for and not on
    // an edit.
    const switched = () => (body.enabled ? resumed(plan) : planStates.paused);
    // A body without `enabled` is an edit of the fields, which also sets the count of runs back to
    // 0. The plan is changed in place, so it keeps its id and its position in the list.
    Object.assign(plan, body.enabled === undefined ? saved(plan.taskId, plan.type, body, plan) : switched());
    save();
    return { plan };
  },
  "DELETE /publisher/tasks/:id/schedule-plans/:planId"({ id }: SimulatedRequest<typeof ChangeSchedulePlan>) {
    // planOf refuses an unknown id first. Without that, indexOf would give -1 and splice would
    // remove the last plan instead.
    plans().splice(plans().indexOf(planOf(id)), 1);
    save();
  },
};

interface Plan extends RunningPlan {
  id: Id<"plan">;
  taskId: string;
  version: number;
}

const KEY = "korvel-schedule-plans-v1";
const kept: Kept<Plan[]> = {};

export function startPlans() {
  setInterval(() => runDuePlans(plans(), new Date()), 1000);
}

function plans(): Plan[] {
  if (kept.record) return kept.record;
  const stored = readKept(KEY, kept);
  // JSON keeps dates as text, and they must become dates again: comparing ISO text with a date in
  // `nextRunAt <= now` is always false, so no stored plan would ever run. An empty endsAt stays as
  // it is.
  kept.record = (Array.isArray(stored) ? stored : []).map((plan: Plan) => ({
    ...plan,
    startsAt: new Date(plan.startsAt),
    endsAt: plan.endsAt && new Date(plan.endsAt),
    nextRunAt: new Date(plan.nextRunAt),
  }));
  return kept.record;
}

/** For a host: carries out the top plans that are due at a time of its choice. */
export function runScheduledTops(processedAt = Date.now()) {
  // The filtered list is new but holds the same plan objects, so what a run changes in them is
  // also changed in the kept list.
  const tops = plans().filter(({ type }) => type === "top");
  const results = runDuePlans(tops, new Date(processedAt))
    .filter(({ lastStatus }) => lastStatus !== "waiting")
    .map(({ taskId, lastStatus: status, lastMessage: message }) =>
      status === "success"
        ? { taskId, status, source: "置顶库存", walletCost: 0 }
        : { taskId, status, message },
    );
  if (results.length > 0) announce("scheduled-top-processed", { processedAt, results });
  return results;
}

/** Gives those that were due. */
function runDuePlans(some: Plan[], now: Date): Plan[] {
  // The state before, as text. The timer comes by every second, and the comparison below lets it
  // store and redraw only when a plan has really changed.
  const before = JSON.stringify(some);
  const due: Plan[] = [];
  for (const plan of some) {
    const task = published().tasks.find(({ id }) => id === plan.taskId);
    if (!task || !plan.enabled) continue;
    // An ended or violated task settles its enabled plans at once, even if their next run is still
    // far off. They do not count as due.
    if (task.status === "ended" || task.status === "violated") Object.assign(plan, planStates[task.status]);
    else if (plan.nextRunAt <= now) {
      // What a run may know of the task and do to it. Both actions report whether the stock
      // sufficed, and change the task only if it did.
      const planned = {
        isListed: !promotionObstacle(task),
        toppedUntil: new Date(task.toppedUntil ?? 0),
        pin: (hours: number) => pin(task, hours, "定时置顶执行"),
        refresh: () => renew(task, "自动刷新"),
      };
      const run = runPlan(plan, planned, now);
      if (plan.type === "refresh" && run.lastStatus === "waiting")
        run.lastMessage = "任务暂非展示中，计划保留且未扣除刷新包";
      // Object.assign gives back the plan itself, so callers see the outcome of the run on the
      // kept object.
      due.push(Object.assign(plan, run));
    }
  }
  if (JSON.stringify(some) !== before) {
    save();
    showPublished();
  }
  return due;
}

/**
 * Counts the enabled plans of each task before storing both records. Two enabled top plans and a
 * paused one give { top: 2, refresh: 0 }. The counts live on the tasks, so they have to be set
 * before savePublished.
 */
function save() {
  for (const task of published().tasks) {
    const enabled = (type: Plan["type"]) =>
      plansOf(task.id).filter((plan) => plan.enabled && plan.type === type).length;
    task.enabledPlans = { top: enabled("top"), refresh: enabled("refresh") };
  }
  savePublished();
  keep(KEY, plans());
}

const plansOf = (taskId: string) => plans().filter((plan) => plan.taskId === taskId);

function planOf(id: string): Plan {
  const plan = plans().find((plan) => plan.id === id);
  if (!plan) throw refusal("执行计划已变化，请刷新后重试");
  return plan;
}

/**
 * Checks the fields and gives what is to be put into a new or an edited plan. An edited plan is
 * left out of the others, or it would compete with its own former schedule for room. Both refusals
 * come before the log entry, so a refused plan leaves no trace; storing is left to the caller.
 */
function saved(taskId: string, type: Plan["type"], fields: PlanFields, edited?: Plan) {
  const schedule = scheduleOf(type, fields, new Date(), edited?.startsAt);
  if ("fault" in schedule) throw refusal(schedule.fault);
  refuse(
    roomFault(
      ownTaskOf(taskId),
      schedule,
      plansOf(taskId).filter((other) => other !== edited),
    ),
  );
  const start = { id: taskId, title: stampText(schedule.startsAt.toISOString()) };
  logOperation(start, `task-schedule-${type}`, planRuleText(schedule));
  return { ...schedule, ...planStates.scheduled, runs: 0 };
}

function resumed(plan: Plan) {
  // Reckoned from now, not from the moment of the pause. No further run means that it is too late
  // to resume.
  const nextRunAt = firstRunAfter(plan, new Date());
  refuse(nextRunAt ? roomFault(ownTaskOf(plan.taskId), plan, plansOf(plan.taskId)) : TOO_LATE_TO_RESUME);
  return { ...planStates.scheduled, nextRunAt };
}
