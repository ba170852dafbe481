import { taskCategories } from "../../contract/choices";
import type { ServerTask } from "../../contract/tasks";
import { SHOW_DONE_HOURS } from "../../rules/deadlines";
import { readStored, store } from "../common/storage";
import { sampleFigures } from "../demonstration/sample-figures";
import { applicationOf, hasReachedRepeatLimit, isDoneProject } from "./applications";
import { blockedTaskIds } from "./task-marks";
import { asLastRead, bestTasks, chooseTasks, chosenTasks, isOnOffer, isOwnTask } from "./tasks";

export const categories = ["全部", ...taskCategories] as const;

/** The server's order behind each name; without one it goes by score. */
const orders = { 综合: undefined, 最新: "latest", 简单: undefined, 高价: "price", 精选: "featured" } as const;
export const sorts = Object.keys(orders) as (keyof typeof orders)[];

/** What the worker has chosen in the hall. It lasts as long as the page. */
export const filter = {
  category: "全部" as (typeof categories)[number],
  sort: "综合" as (typeof sorts)[number],
  keyword: "",
};

export function changeFilter(choice: Partial<typeof filter>) {
  const { category, sort, keyword } = Object.assign(filter, choice);
  const order = orders[sort];
  chooseTasks({
    ...(category !== "全部" && { category }),
    ...(order && { sort: order }),
    ...(keyword && { search: keyword }),
  });
}

const SHOW_DONE_KEY = "korvel-show-completed-until";
let showDoneUntil = Number(readStored(SHOW_DONE_KEY)) || 0;

export const hidesDone = () => showDoneUntil <= Date.now();

/** Tasks already done come back for a day; then they are hidden again. */
export function toggleHideDone() {
  showDoneUntil = hidesDone() ? Date.now() + SHOW_DONE_HOURS * 3_600_000 : 0;
  store(SHOW_DONE_KEY, showDoneUntil ? String(showDoneUntil) : null);
}

/** The best tasks for the home screen, whatever is chosen in the hall. */
export const recommendedTasks = () => visible(bestTasks.first?.items ?? []).slice(0, 9);

export const hallTasks = () =>
  visible(chosenTasks().items).filter(
    ({ id }) => !__DEMONSTRATION__ || filter.sort !== "简单" || sampleFigures(id)[3] !== false,
  );

/** What the worker could sign up for right now. */
function tasksToTake(): ServerTask[] {
  return visible(bestTasks.items).filter(
    (task) =>
      !isOwnTask(task) && !isDoneProject(task) && !applicationOf(task.id) && !hasReachedRepeatLimit(task),
  );
}

/** One of them by chance, and not the one named. */
export function anyTaskToTake(exceptId?: string): ServerTask | undefined {
  const tasks = tasksToTake().filter(({ id }) => id !== exceptId);
  return tasks[Math.floor(Math.random() * tasks.length)];
}

/** A task that has changed its place between two pages is in both, and is shown once. */
function visible(listed: ServerTask[]): ServerTask[] {
  const blocked = blockedTaskIds();
  return [...new Set(listed.map(asLastRead))].filter(
    (task) => isOnOffer(task) && !blocked.has(task.id) && !(hidesDone() && isDoneProject(task)),
  );
}
