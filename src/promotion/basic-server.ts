/*
 * Completes replies to plan writes that lack the plan, by reading the task's plans and searching
 * them. A changed plan is found by its id, a new one by type and start.
 */
import type { SchedulePlan } from "../../contract/promotion";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { madeAmong } from "../tasks/basic-server";

/** The plan that a write has made or changed, for replies that do not tell it */
async function findPlan(id: string | number, isIt: (plan: SchedulePlan) => boolean) {
  const { items } = await api("GET /publisher/tasks/:id/schedule-plans", { id });
  return { plan: madeAmong(items.reverse(), isIt) };
}

// Starts are compared as instants, because one moment can be written with different offsets.
supplement({
  "POST /publisher/tasks/:id/schedule-plans": (reply, _sent, { id, body: { type, startsAt = "" } }) =>
    reply.plan
      ? reply
      : findPlan(id, (plan) => plan.type === type && Date.parse(plan.startsAt) === Date.parse(startsAt)),
  "PATCH /publisher/tasks/:id/schedule-plans/:planId": (reply, _sent, { id, planId }) =>
    reply.plan ? reply : findPlan(id, (plan) => plan.id === planId),
});
