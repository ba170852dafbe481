import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { isOpenStatus, openStatuses } from "../../rules/applications";
import { payoutCents, yuanText } from "../../rules/money";
import { memberPayoutBps } from "../client/account";
import { api } from "../client/api";
import { type Remote, refresh, remote } from "../client/remote";
import { redraw } from "../shell/redraw";
import { rememberTasks, taskById } from "./tasks";

/** The worker's open sign-ups and the newest of the others. Those of long ago are counted by their tasks. */
export const ownApplications = remote(
  async () => {
    const { items, applicationCounts } = await api("GET /applications/mine");
    return { items, paidCount: applicationCounts.approved };
  },
  { items: [], paidCount: 0 },
  {
    // A rejection that is not shown costs the worker his time to correct it.
    retries: true,
    follow({ items }, before) {
      rememberSnapshots(items);
      tellListeners(before.items);
    },
  },
);

const listeners: ((before: ServerApplication[]) => unknown)[] = [];

function tellListeners(before: ServerApplication[]) {
  for (const listener of listeners) listener(before);
}

/** After every reading and every write; `before` is what was known until then. */
export function whenApplicationsChange(listener: (typeof listeners)[number]) {
  listeners.push(listener);
}

/** A task that is not known otherwise opens at once as it was signed up for. */
export function rememberSnapshots(items: ServerApplication[]) {
  rememberTasks(items.filter(({ taskId }) => !taskById(taskId)).map(({ taskSnapshot }) => taskSnapshot));
}

/** Asks for the few open ones; all are read anew only when something has happened. */
export async function readApplicationNews() {
  const news = await api("GET /applications/mine", { query: { status: [...openStatuses] } });
  const isAsKnown =
    ownApplications.isRead &&
    news.applicationCounts.approved === ownApplications.value.paidCount &&
    JSON.stringify(news.items) === JSON.stringify(openApplications());
  if (!isAsKnown) await ownApplications.read();
}

/** What a reply has told of one sign-up shows at once. */
export function takeOver(application: ServerApplication) {
  if (!ownApplications.isRead) return;
  const { items, paidCount } = ownApplications.value;
  const isNew = isOpen(application) && !applicationById(application.id);
  const others = items.map((item) => (item.id === application.id ? application : item));
  ownApplications.set({ items: isNew ? [application, ...others] : others, paidCount });
}

export const isOpen = ({ status }: ServerApplication) => isOpenStatus(status);
export const openApplications = () => ownApplications.value.items.filter(isOpen);
export const applicationById = (id: string) => ownApplications.value.items.find((item) => item.id === id);

/** While one is open, no other can follow it. */
export const lastSignUp = (taskId: string) =>
  ownApplications.value.items.find((item) => item.taskId === taskId) ?? signUpsLongAgo.get(taskId)?.value;

/** Of tasks that were done before the newest sign-ups, by task; each from the moment it is asked for */
export const signUpsLongAgo = new Map<string, Remote<ServerApplication | undefined>>();

/** Asks once, and only for a task that the worker has done for good while his sign-up is not known. */
export async function readSignUpLongAgo(taskId: string) {
  const task = taskById(taskId);
  if (!task || !ownApplications.isRead || lastSignUp(taskId) || !hasReachedRepeatLimit(task)) return;
  const asked = signUpsLongAgo.get(taskId);
  if (asked && !asked.problem) return;
  const query = { taskId: task.id };
  const ask = async () => (await api("GET /applications/mine", { query })).items[0];
  const source =
    asked ?? remote(ask, undefined, { follow: () => tellListeners(ownApplications.value.items) });
  signUpsLongAgo.set(taskId, source);
  redraw();
  await refresh(source);
}

/** The sign-up that governs a task: the open one, else a paid one while no other is allowed. */
export function applicationOf(taskId: string): ServerApplication | undefined {
  const last = lastSignUp(taskId);
  if (!last || isOpen(last)) return last;
  const task = taskById(taskId);
  return task && last.status === "approved" && hasReachedRepeatLimit(task) ? last : undefined;
}

/** What the viewer is paid for the task: by the terms of the sign-up that governs it, else by those of today. */
export const rewardText = (task: ServerTask) => yuanText(payoutOf(task));

export function payoutOf(task: ServerTask): number {
  const signedUp = applicationOf(task.id);
  return signedUp
    ? payoutCents(signedUp.taskSnapshot.unitRewardMicros, signedUp.memberPayoutRateBps)
    : payoutCents(task.unitRewardMicros, memberPayoutBps());
}

/** A sign-up that runs or was paid: its worker may write to the publisher. */
export function isSignedUpOrPaid(taskId: string): boolean {
  return applicationOf(taskId) !== undefined || (taskById(taskId)?.viewerDone?.total ?? 0) > 0;
}

/** The last sign-up ran out before anything was submitted. */
export const hasExpired = (taskId: string) => lastSignUp(taskId)?.status === "expired";

/** How often the worker has done the task, by its repeat rule: today, or at all. */
export function completedCount({ repeatMode, viewerDone }: ServerTask): number {
  return (repeatMode === "daily" ? viewerDone?.today : viewerDone?.total) ?? 0;
}

export function hasReachedRepeatLimit(task: ServerTask): boolean {
  const done = completedCount(task);
  if (task.repeatMode === "daily" && hasDoneAllDays(task)) return true;
  if (task.repeatMode === "once" || task.repeatMode === "daily") return done >= 1;
  return task.repeatMax > 0 && done >= task.repeatMax;
}

/** A daily task is offered to each worker on a limited number of days. */
export function hasDoneAllDays({ repeatMax, viewerDone }: ServerTask): boolean {
  return repeatMax > 0 && (viewerDone?.total ?? 0) >= repeatMax;
}
