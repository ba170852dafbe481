import type { ServerTask } from "../contract/tasks";

/** What a store says of all its tasks */
export const storeCounts = (tasks: ServerTask[]) => ({
  openTaskCount: tasks.filter(({ availableSlots }) => availableSlots > 0).length,
  completedCount: tasks.reduce((sum, task) => sum + task.completedCount, 0),
});
