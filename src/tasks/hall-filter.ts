import type { ServerTask } from "../../contract/tasks";
import { taskCategories } from "../../rules/choices";
import { effectiveAt, hallScore } from "../../rules/hall";
import { serverNow } from "../common/server-time";
import { readStored, store } from "../common/storage";
import { applicationOf, hasReachedRepeatLimit, isDoneProject } from "./applications";
import { taskBlocks } from "./task-marks";
import { isOwnTask, isRecommended, publicTasks, rewardText } from "./tasks";

export const categories = ["全部", ...taskCategories] as const;
export const sorts = ["综合", "最新", "简单", "高价", "精选"] as const;

/** What the worker has chosen in the hall. It lasts as long as the page. */
export const filter = {
  category: "全部" as (typeof categories)[number],
  sort: "综合" as (typeof sorts)[number],
  keyword: "",
};

const SHOW_DONE_KEY = "korvel-show-completed-until";
const DAY_MS = 86_400_000;
let showDoneUntil = Number(readStored(SHOW_DONE_KEY)) || 0;

export const hidesDone = () => showDoneUntil <= Date.now();

/** Tasks already done come back for a day; then they are hidden again. */
export function toggleHideDone() {
  showDoneUntil = hidesDone() ? Date.now() + DAY_MS : 0;
  store(SHOW_DONE_KEY, showDoneUntil ? String(showDoneUntil) : null);
}

/** The best tasks for the home screen, whatever is chosen in the hall. */
export function recommendedTasks(): ServerTask[] {
  return byScore(publicTasks.filter(isVisible)).slice(0, 9);
}

export function hallTasks(): ServerTask[] {
  const { category, keyword, sort } = filter;
  const fitting = publicTasks.filter(
    (task) =>
      isVisible(task) &&
      (category === "全部" || task.category === category) &&
      (!keyword || `${task.title}\n${task.bountyName}`.toLowerCase().includes(keyword)),
  );
  return sorted(fitting, sort);
}

/** What the worker could sign up for right now. */
function tasksToTake(): ServerTask[] {
  return publicTasks.filter(
    (task) =>
      isVisible(task) &&
      !isOwnTask(task) &&
      !isDoneProject(task) &&
      !applicationOf(task.id) &&
      !hasReachedRepeatLimit(task),
  );
}

/** One of them by chance, and not the one named. */
export function anyTaskToTake(exceptId?: string): ServerTask | undefined {
  const tasks = tasksToTake().filter(({ id }) => id !== exceptId);
  return tasks[Math.floor(Math.random() * tasks.length)];
}

function isVisible(task: ServerTask): boolean {
  return (
    task.availableSlots > 0 &&
    !taskBlocks.value.some(({ taskId }) => taskId === task.id) &&
    !(hidesDone() && isDoneProject(task))
  );
}

function sorted(tasks: ServerTask[], sort: (typeof sorts)[number]): ServerTask[] {
  const best = byScore(tasks);
  if (sort === "最新") return best.sort((a, b) => effectiveAt(b) - effectiveAt(a));
  if (sort === "高价") return best.sort((a, b) => Number(rewardText(b)) - Number(rewardText(a)));
  return sort === "精选" ? best.filter(isRecommended) : best;
}

function byScore(tasks: ServerTask[]): ServerTask[] {
  const now = serverNow();
  const scores = new Map(tasks.map((task) => [task, hallScore(task, now)]));
  return [...tasks].sort((a, b) => (scores.get(b) ?? 0) - (scores.get(a) ?? 0));
}
