import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { projectKey } from "../../rules/projects";
import { api } from "../backend/api";
import { newest } from "../backend/newest";
import { serverNow } from "../common/server-time";
import { localDayKey } from "../common/time-text";
import { redraw } from "../shell/redraw";
import { followDeadlines } from "./application-deadlines";
import { rememberTasks, taskById } from "./tasks";

/** The worker's sign-ups, newest first. What a task shows about them is always worked out from here. */
export let applications: ServerApplication[] = [];
/** Before the first reply nobody knows whether there are none. */
export let areApplicationsRead = false;
let byTask = new Map<string, ServerApplication[]>();
let doneProjects = new Set<string>();

const open = new Set<ServerApplication["status"]>(["doing", "pending", "member_rejected", "appealed"]);

export async function syncApplications() {
  await newest(
    "applications",
    () => api("GET /applications/mine"),
    ({ items }) => {
      areApplicationsRead = true;
      setApplications(items);
    },
  );
}

export function forgetApplications() {
  areApplicationsRead = false;
  setApplications([]);
}

export function setApplications(items: ServerApplication[]) {
  const before = applications;
  applications = items;
  byTask = new Map();
  for (const item of items) byTask.set(item.taskId, [...(byTask.get(item.taskId) ?? []), item]);
  doneProjects = new Set(
    items.filter(isApproved).map(({ taskSnapshot }) => projectKey(taskSnapshot.bountyName)),
  );
  rememberTasks(items.filter(({ taskId }) => !taskById(taskId)).map(({ taskSnapshot }) => taskSnapshot));
  followDeadlines(before);
  redraw();
}

export function isOpen({ status }: ServerApplication) {
  return open.has(status);
}

const isApproved = ({ status }: ServerApplication) => status === "approved";

/** The sign-up that governs a task: the open one, else a paid one while no other is allowed. */
export function applicationOf(taskId: string): ServerApplication | undefined {
  const ofTask = byTask.get(taskId);
  if (!ofTask) return undefined;
  const task = taskById(taskId);
  return ofTask.find(isOpen) ?? (task && hasReachedRepeatLimit(task) ? ofTask.find(isApproved) : undefined);
}

/** A sign-up that runs or was paid: its worker may write to the publisher. */
export function isSignedUpOrPaid(taskId: string): boolean {
  return (byTask.get(taskId) ?? []).some((application) => isOpen(application) || isApproved(application));
}

export const lastSignUp = (taskId: string) => byTask.get(taskId)?.[0];

/** The last sign-up ran out before anything was submitted. */
export const hasExpired = (taskId: string) => lastSignUp(taskId)?.status === "expired";

/** How often the worker has done the task, by its repeat rule: today, or at all. */
export function completedCount(task: ServerTask): number {
  const done = (byTask.get(task.id) ?? []).filter(isApproved);
  if (task.repeatMode !== "daily") return done.length;
  const today = localDayKey(new Date(serverNow()));
  return done.filter(({ registeredAt }) => localDayKey(new Date(registeredAt)) === today).length;
}

export function hasReachedRepeatLimit(task: ServerTask): boolean {
  const done = completedCount(task);
  if (task.repeatMode === "daily" && hasDoneAllDays(task)) return true;
  if (task.repeatMode === "unlimited") return task.repeatMax > 0 && done >= task.repeatMax;
  return done >= 1;
}

/** A daily task is offered to each worker on a limited number of days. */
export function hasDoneAllDays({ id, repeatMax }: ServerTask): boolean {
  return repeatMax > 0 && (byTask.get(id) ?? []).filter(isApproved).length >= repeatMax;
}

/** The task hides itself from workers who have already done one of the same project. */
export function isDoneProject(task: ServerTask): boolean {
  return task.hideSameBountyAfterCompletion && doneProjects.has(projectKey(task.bountyName));
}
