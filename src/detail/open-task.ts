import type { ServerTask } from "../../contract/tasks";
import { taskById } from "../tasks/tasks";

/** What a publisher is looking at with a worker's eyes */
export interface Preview {
  task: ServerTask;
  isOfForm: boolean;
}

let shown: { id: string; preview: Preview | null } = { id: "", preview: null };

export function setOpenTask(id: string, preview: Preview | null) {
  shown = { id, preview };
}

export const openTaskId = () => shown.id;
export const shownPreview = () => shown.preview;

/** The task on the detail page, as the last synchronisation left it. */
export const openTask = (): ServerTask | undefined => shown.preview?.task ?? taskById(shown.id);
