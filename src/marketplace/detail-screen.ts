import type { ServerTask } from "../../contract/tasks";
import { taskById } from "./tasks";

let openTaskId = "";

/** The task on the detail page, as the last synchronisation left it. */
export function openTask(): ServerTask | undefined {
  return taskById(openTaskId);
}

export function openDetail(taskId: string) {
  openTaskId = taskId;
}
