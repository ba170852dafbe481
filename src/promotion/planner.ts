/*
 * Opens the schedule page of one task, for pinning or for refreshing, and turns its form into the
 * fields of a plan. The state of an open page is a single Planner object: the view draws from it
 * and edit changes it in place. What the user types is not kept there but stays in the form, so
 * typedFields can only be called while that form is in the document.
 */
import { planIntervals } from "../../contract/choices";
import type { PlanFields, SchedulePlan } from "../../contract/promotion";
import { ownCommerce } from "../client/account";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { byId } from "../common/dom";
import { serverNow } from "../common/server-time";
import { keepToolData, ownTaskSource } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { viewStates } from "../publisher/view-states";
import { readTogether } from "../shell/lists";
import { redrawNow } from "../shell/redraw";
import type { View } from "../shell/views";
import { type Planner, plannerBody } from "./planner-view";

const planners = viewStates<Planner>();

export const shownPlanner = planners.shown;

export function openPlanner(taskId: string, type: Planner["type"]) {
  const ask = async () => {
    const { items } = await api("GET /publisher/tasks/:id/schedule-plans", { id: taskId });
    return items.filter((plan) => plan.type === type);
  };
  const follow = (read: SchedulePlan[]) =>
    keepToolData(taskId, type === "top" ? { topPlans: read } : { refreshPlans: read });
  const plans = remote(ask, [], { follow });
  const view: View = {
    kind: type === "top" ? "schedule-multi" : "schedule-refresh",
    id: taskId,
    title: type === "top" ? "定时置顶" : "自动刷新",
    // The view and `opened` refer to each other. That works because this function runs only when
    // the page is drawn, by which time the constant below has its value.
    draw: () => plannerBody(opened, editedPlan(opened)),
    read: () => readTogether(plans, ownTaskSource(taskId), ownCommerce),
  };
  const opened: Planner = { taskId, type, plans, editedId: "", filledAt: serverNow(), view };
  publisherPage.open(planners.with(opened, view));
}

/**
 * Looked up anew at each drawing, so a plan that a later read no longer contains gives undefined,
 * just as when none is chosen.
 */
export const editedPlan = ({ plans, editedId }: Planner) => plans.value.find(({ id }) => id === editedId);

/** Fills the form with a plan, or with the proposals for a new one, over whatever was typed. */
export function edit(shown: Planner, planId: string) {
  // Changed in place: the view's draw function holds this very object, and the comparison below
  // goes by identity.
  Object.assign(shown, { editedId: planId, filledAt: serverNow() });
  redrawNow();
  // Must follow the redraw: reset returns the fields to the defaults in the markup, which are the
  // new plan's only once it has been drawn.
  if (shownPlanner() === shown) byId<HTMLFormElement>("publisherPlanForm").reset();
}

/** What is missing or wrong is the server's to say. */
export function typedFields(shown: Planner): PlanFields {
  const typed = (id: string) => byId<HTMLInputElement>(id).value;
  // An empty or unreadable date gives "", since toISOString would throw on it. Text without a zone
  // counts as local time: at UTC+8, "2026-08-18T09:30" becomes "2026-08-18T01:30:00.000Z".
  const time = (id: string) => (Date.parse(typed(id)) ? new Date(typed(id)).toISOString() : "");
  const fields = {
    startsAt: time("publisherPlanStart"),
    repeatMode: typed("publisherPlanRepeat") === "daily" ? ("daily" as const) : ("once" as const),
  };
  // "2.9" is sent as 2 and an empty field as 0.
  if (shown.type === "top")
    return { ...fields, durationHours: Math.trunc(Number(typed("publisherPlanDuration"))) };
  const intervalMinutes =
    planIntervals.find((minutes) => String(minutes) === typed("publisherPlanFrequency")) ?? 30;
  return { ...fields, endsAt: time("publisherPlanEnd"), intervalMinutes };
}
