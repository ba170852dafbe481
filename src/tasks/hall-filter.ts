import { taskCategories } from "../../contract/choices";
import type { ServerTask } from "../../contract/tasks";
import { sampleFigures } from "../demonstration/sample-figures";
import { applicationOf, hasReachedRepeatLimit } from "./applications";
import { bestTasks, chooseTasks, chosenTasks, isDoneProject, isOwnTask, readOffers, visible } from "./tasks";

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

/** The best tasks for the home screen, whatever is chosen in the hall. */
export const recommendedTasks = () => visible(bestTasks.first?.items ?? []).slice(0, 9);

export const hallTasks = () =>
  visible(chosenTasks().items).filter(
    ({ id }) => !__DEMONSTRATION__ || filter.sort !== "简单" || sampleFigures(id)[3] !== false,
  );

/** One of them that the worker could sign up for right now, by chance, and not the one named. */
export function anyTaskToTake(among: ServerTask[], exceptId?: string): ServerTask | undefined {
  const tasks = visible(among).filter(
    (task) =>
      task.id !== exceptId &&
      !isOwnTask(task) &&
      !isDoneProject(task) &&
      !applicationOf(task.id) &&
      !hasReachedRepeatLimit(task),
  );
  return tasks[Math.floor(Math.random() * tasks.length)];
}

const MOST_LOOKED_THROUGH = 1000;

/** The same among the tasks behind the best ones. Their pages are not kept: each synchronisation would read them again. */
export async function readOnForTask(isStillWanted: () => boolean, exceptId?: string) {
  let before = bestTasks.first?.nextBefore;
  let lookedThrough = bestTasks.first?.items.length ?? 0;
  while (before !== null && lookedThrough < MOST_LOOKED_THROUGH && isStillWanted()) {
    const { items, nextBefore } = await readOffers(before);
    const task = anyTaskToTake(items, exceptId);
    if (task) return task;
    before = nextBefore;
    lookedThrough += items.length;
  }
}
