/*
 * Ties tasks and sign-ups to the app as one area. The bare import runs for its effect alone and
 * registers how replies are completed. After `start`, each change of the sign-ups reaches the two
 * listeners; `read` and `readNews` bring changes in, and `forget` empties what is kept of one
 * user.
 */
import "./basic-server";
import type { ViewSource } from "../../contract/tasks";
import { taskDisplayNo } from "../../rules/task-number";
import type { Area } from "../client/area";
import { refresh } from "../client/remote";
import { awaitNextDeadline, followEndings } from "./application-deadlines";
import { ownApplications, readApplicationNews, signUpsLongAgo, whenApplicationsChange } from "./applications";
import { setTaskDescriptions } from "./category-texts";
import { getApplicationRatings, publisherRatingSummary, setApplicationRatings } from "./ratings";
import { favorites, recordTaskView, taskBlocks, taskViews } from "./task-marks";
import { forgetTasks, readOnIfNoneIsLeft, syncPublicTasks, taskAt, taskIndexOf } from "./tasks";

/** Tasks and sign-ups as the app knows them. Other areas draw them. */
export const tasks: Area = {
  start() {
    // Listeners run in the order they are added: endings are followed first, then the timer is set
    // anew.
    whenApplicationsChange(followEndings);
    whenApplicationsChange(awaitNextDeadline);
  },
  readPublic: syncPublicTasks,
  read: () => Promise.all([ownApplications.read(), readTaskBlocks()]),
  readNews: readApplicationNews,
  forget() {
    setApplicationRatings([]);
    forgetTasks();
    // Left in place, `lastSignUp` would give the next user the sign-ups of the one before.
    signUpsLongAgo.clear();
  },
  host: {
    // Hosts name a task by its index, which `getTaskIndex` tells.
    korvelCriticalStateSync: {
      syncApplications: ownApplications.read,
      getTaskIndex: taskIndexOf,
    },
    korvelRecordTaskView: recordViewForHost,
    korvelTaskDisplayNo: (id: string | number = "") => taskDisplayNo(String(id)),
    korvelSetApplicationRatings: setApplicationRatings,
    korvelSetPublisherRatings: setApplicationRatings,
    korvelGetApplicationRatings: getApplicationRatings,
    korvelGetPublisherRatingSummary: publisherRatingSummary,
    setTaskDescriptions,
  },
  hostState: () => ({
    favorites: favorites.items,
    taskBlocks: taskBlocks.value,
    views: taskViews.value,
  }),
};

/**
 * An index without a task gives false and sends nothing. The views are read again only after one
 * was recorded.
 */
async function recordViewForHost(index: unknown, source?: ViewSource) {
  const task = taskAt(index);
  const isRecorded = task !== undefined && (await recordTaskView(task.id, source));
  if (isRecorded) await refresh(taskViews);
  return isRecorded;
}

async function readTaskBlocks() {
  // Noted before the refresh, which may change it: only the first reading of the blocks goes on to
  // look for further tasks.
  const wereKnown = taskBlocks.isRead;
  await refresh(taskBlocks);
  if (!wereKnown) await readOnIfNoneIsLeft();
}
