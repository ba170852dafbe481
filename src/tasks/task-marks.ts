import type { Id } from "../../contract/common";
import type { ViewSource } from "../../contract/tasks";
import { SHOW_DONE_HOURS } from "../../rules/deadlines";
import { api } from "../client/api";
import { isUnanswered } from "../client/api-error";
import { paged } from "../client/paged";
import { type Remote, refresh, remote } from "../client/remote";
import { session } from "../client/session";
import { statusMessage } from "../common/problem";
import { serverNow } from "../common/server-time";
import { readStored, store } from "../common/storage";
import type { Tab } from "../shell/tabs";
import { currentTab } from "../shell/tabs";
import { notify } from "../shell/toast";

/** The tasks that the user has kept, hidden and looked at. */
export const favorites = paged(({ before }) => api("GET /task-favorites/mine", { query: { before } }));
export const taskBlocks = remote(async () => (await api("GET /task-blocks/mine")).items, []);
/** Those that no list recommends to the user any more */
export const blockedTaskIds = () => new Set<string>(taskBlocks.value.map(({ taskId }) => taskId));
export const taskViews = remote(async () => (await api("GET /task-views/mine")).items, []);

const SHOW_DONE_KEY = "korvel-show-completed-until";
let showDoneUntil = Number(readStored(SHOW_DONE_KEY)) || 0;

export const hidesDone = () => showDoneUntil <= Date.now();

/** Tasks already done come back for a day; then they are hidden again. */
export function toggleHideDone() {
  showDoneUntil = hidesDone() ? Date.now() + SHOW_DONE_HOURS * 3_600_000 : 0;
  store(SHOW_DONE_KEY, showDoneUntil ? String(showDoneUntil) : null);
}

const favoriteMarks = new Map<string, Remote<boolean>>();

/** Whether a task is a favourite */
export function favoriteMark(taskId: string): Remote<boolean> {
  const query = { taskId: taskId as Id<"task"> };
  const ask = async () => (await api("GET /task-favorites/mine", { query })).items.length > 0;
  const known = favoriteMarks.get(taskId) ?? remote(ask, false);
  favoriteMarks.set(taskId, known);
  return known;
}

const sourceOfTab: Record<Tab, ViewSource> = {
  home: "home_recommendation",
  hall: "task_hall",
  discover: "discovery",
  mine: "task_hall",
};

/** Every opening of a task's page counts, for its publisher and for the worker's own history. */
export async function recordTaskView(taskId: string, source = sourceOfTab[currentTab()]): Promise<boolean> {
  if (!session()) return false;
  const isFromHistory = source === "history";
  if (isFromHistory) moveUp(taskId);
  try {
    await api("POST /tasks/:id/views", { id: taskId, body: { source } });
    if (isFromHistory) await refresh(taskViews);
    return true;
  } catch (error) {
    // A lost answer is not told: the user only wanted to see the page, and does not know that its views are counted.
    if (!isUnanswered(error)) notify(statusMessage(error));
    return false;
  }
}

/** The list that the user comes back to begins with what he has just looked at. */
function moveUp(taskId: string) {
  const view = taskViews.value.find((known) => known.taskId === taskId);
  if (!view) return;
  const viewedNow = { ...view, source: "history" as const, viewedAt: new Date(serverNow()).toISOString() };
  taskViews.extend([viewedNow, ...taskViews.value.filter((known) => known !== view)]);
}
