/*
 * Runs the quick-earn action and the hall's buttons for daily missions and ongoing orders. The
 * hall's part is drawn from the open applications and the home configuration, with a countdown
 * written every second. Quick earning first reads what it needs to choose a task, then tries the
 * tasks at hand and at last reads on for more. It gives up without a word if the worker has
 * meanwhile gone elsewhere.
 */
import { nextChinaDay } from "../../rules/china-time";
import { statusOf } from "../applications/application-texts";
import { openApplicationsPage } from "../applications/applications-screen";
import type { Action } from "../client/area";
import { hasDailyMissions } from "../client/home-config";
import { byId, show } from "../common/dom";
import { serverNow } from "../common/server-time";
import { openDetail } from "../detail/detail-screen";
import { openTask } from "../detail/open-task";
import { setCount } from "../shell/badge";
import { openEntry } from "../shell/entries";
import { everySecond } from "../shell/every-second";
import { setOut } from "../shell/place";
import { drawsItself } from "../shell/redraw";
import { openApplications, ownApplications } from "../tasks/applications";
import { anyTaskToTake, readOnForTask } from "../tasks/hall-filter";
import { taskBlocks } from "../tasks/task-marks";
import { bestTasks } from "../tasks/tasks";

/** The buttons that float over home and hall. */
export function startQuickButtons() {
  drawsItself(byId("hall"), drawOngoing);
  everySecond(byId("hall"), writeDailyCountdown);
  byId("hallDailyBenefit").addEventListener("click", () => openEntry("daily"));
  byId("hallMyOrders").addEventListener("click", () => openApplicationsPage("doing"));
}

export const quickActions: Action[] = [{ control: "#homeQuickEarn", run: earnQuickly }];

let nothingToEarn: number | undefined;

/** Opens any task that the worker could take now, but not the last one again while there is another. */
async function earnQuickly() {
  const isStillWanted = setOut();
  // The choice needs the offers, the worker's own applications and the blocks together, so it
  // waits for all three.
  await Promise.all([bestTasks, ownApplications, taskBlocks].map((source) => source.readOnce()));
  if (!isStillWanted()) return;
  const last = openTask();
  // Tried in this order: another task from the best ones, then the one opened last, and only then
  // further reading, which costs requests.
  const task =
    anyTaskToTake(bestTasks.items, last?.id) ??
    anyTaskToTake(last ? [last] : []) ??
    (await readOnForTask(isStillWanted));
  // Asked again, because reading on takes time in which the worker may have left; a task must not
  // open over another page.
  if (!isStillWanted()) return;
  if (task) return openDetail(task.id);
  const label = byId("homeQuickEarnText");
  label.textContent = "暂无任务";
  // A repeated tap keeps the message for a full 1200 ms from the last one.
  clearTimeout(nothingToEarn);
  nothingToEarn = window.setTimeout(() => (label.textContent = "立即赚钱"), 1200);
}

function drawOngoing() {
  const ongoing = openApplications().filter((application) => statusOf(application) === "doing").length;
  setCount("hallMyOrdersCount", ongoing);
  byId("hallMyOrders").setAttribute(
    "aria-label",
    ongoing ? `进入我的报名，${ongoing}个任务进行中` : "进入我的报名",
  );
  // Without daily missions the button goes, and the countdown is simply written unseen.
  show(byId("hallDailyBenefit"), hasDailyMissions());
  writeDailyCountdown();
}

/** Daily missions begin anew at midnight in China. */
function writeDailyCountdown() {
  const now = serverNow();
  const next = nextChinaDay(new Date(now)).getTime();
  // The difference read as a UTC time: 90 minutes before midnight gives 01:30:00.
  byId("hallDailyCountdown").textContent = new Date(next - now).toISOString().slice(11, 19);
}
