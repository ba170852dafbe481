import "./basic-server";
import "./publisher.css";
import type { Area } from "../client/area";
import { startPublisherAnnouncements } from "./announcements";
import { barredMemberActions, barredMembers } from "./barred-members";
import { startFloatingButtons } from "./floating-buttons";
import { announceChanges, firstTasks, publisherHost } from "./for-hosts";
import { increaseActions } from "./increase-dialogs";
import { beginMyTasks, isMyTasksShown, myTasks, openMyTasks, startMyTasks } from "./my-tasks";
import { forgetOwnTasks } from "./own-tasks";
import { publisherPage } from "./publisher-page";
import { startRules } from "./rules";
import { startTaskDialogs, taskActions } from "./task-actions";
import { startViolations, violationActions } from "./violation";
import { openCenter, openOwnTask, startWaysIn } from "./ways-in";

/** The publisher's center: all his tasks, and what he does to them. */
export const publisher: Area = {
  start() {
    publisherPage.start();
    startWaysIn();
    startMyTasks();
    startFloatingButtons();
    startTaskDialogs();
    startViolations();
    startPublisherAnnouncements();
    startRules();
    announceChanges();
  },
  // The first action that fits a control is taken: after a takedown, that is a refusal of what it forbids.
  actions: [...violationActions, ...taskActions, ...increaseActions, ...barredMemberActions],
  entries: {
    "publish-center": () => openCenter("tasks"),
    "publisher-reviews": () => openMyTasks(),
    "own-task": ({ id }) => openOwnTask(id),
  },
  read: firstTasks.read,
  readNews: async () => isMyTasksShown() && myTasks.read?.(),
  forget() {
    forgetOwnTasks();
    beginMyTasks();
  },
  host: publisherHost,
  hostState: () => ({ blacklist: barredMembers.value }),
};
