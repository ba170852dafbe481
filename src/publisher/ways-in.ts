import { taskDisplayNo } from "../../rules/task-number";
import { byId, onInside } from "../common/dom";
import { statusMessage } from "../common/problem";
import { closeDialog } from "../shell/dialog";
import { openEntry } from "../shell/entries";
import { setOut } from "../shell/place";
import { notify } from "../shell/toast";
import { closeAnnouncements } from "./announcements";
import { dataView } from "./data-view";
import { isMyTasksShown, myTasks, openMyTasks, returnToMyTasks } from "./my-tasks";
import { overview } from "./overview";
import { readOwnTask } from "./own-tasks";
import { publisherPage } from "./publisher-page";
import { closeRules } from "./rules";
import { openViolation } from "./violation";

export function startWaysIn() {
  const page = byId("publisherPage");
  onInside(page, "click", "[data-publisher-mode]", (control) => {
    const { publisherMode } = control.dataset;
    // The overview's own ways lead to what it counts, and so from the beginning.
    if (control.closest(".tabs")) turnCenter(publisherMode);
    else openCenter(publisherMode);
  });
  onInside(page, "click", '[data-publisher-action="create"]', () => openEntry("publish"));
}

/** The center's four views stand side by side. The reviews lie over the list of tasks, to which they lead back. */
export function openCenter(mode = "overview") {
  if (mode !== "tasks" && mode !== "reviews") {
    closeCenter();
    return publisherPage.open(mode === "data" ? dataView : overview);
  }
  if (isMyTasksShown()) publisherPage.open(myTasks);
  else openMyTasks();
  if (mode === "reviews") openEntry("all-reviews", { id: "pending" });
}

/** By its tabs, the user finds the two lists on the chips that he has left, and that of tasks with its search. */
function turnCenter(mode: string | undefined) {
  if (mode !== "tasks" && mode !== "reviews") return openCenter(mode);
  returnToMyTasks();
  if (mode === "reviews") openEntry("all-reviews");
}

export function closeCenter() {
  closeDialog();
  closeAnnouncements();
  closeRules();
  publisherPage.close();
}

/**
 * Where a notification about a task leads: to the list in which it stands now, searched for its number because all
 * cards may have one name, and to its case if it has one.
 */
export async function openOwnTask(id: string | undefined) {
  openMyTasks();
  if (!id) return;
  const isStillHere = setOut();
  try {
    const { status } = await readOwnTask(id);
    if (!isStillHere()) return;
    openMyTasks(status, taskDisplayNo(id));
    if (status === "violated") openViolation(id);
  } catch (error) {
    if (isStillHere()) notify(statusMessage(error));
  }
}
