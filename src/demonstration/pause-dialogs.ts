/*
 * Puts a dialog between the click on pause or resume and the change itself. The first two rows
 * only open a dialog for the task. Resuming goes on from there: the button in its dialog carries
 * the name that the third row listens for, so that name must stay the same in both places.
 */
import type { OwnTask } from "../../contract/tasks";
import type { Action } from "../client/area";
import { html } from "../common/markup";
import { confirmButton } from "../publisher/parts";
import { changeStatus } from "../publisher/task-actions";
import { onTask, openTaskDialog, pauseDialog } from "../publisher/task-dialogs";
import { dialogButtons } from "../shell/dialog";
import { notify } from "../shell/toast";

/** Here pausing and resuming ask first. These rows stand before the center's, which act at once. */
export const pauseActions: Action[] = [
  {
    control: '[data-task-action="pause"]',
    run: onTask((task) => openTaskDialog(task, "暂停任务", pauseDialog)),
  },
  {
    control: '[data-task-action="resume"]',
    run: onTask((task) => openTaskDialog(task, "恢复展示", resumeDialog)),
  },
  { control: '[data-publisher-dialog="confirm-resume-task"]', run: onTask(resume) },
];

function resumeDialog(task: OwnTask) {
  return html`<p>恢复后任务将重新对外展示，并可继续接收新的报名。</p>
${dialogButtons(confirmButton(task, "confirm-resume-task", "确认恢复"))}`;
}

async function resume(task: OwnTask) {
  // The word of success waits for this; if the change fails, the error leaves here and no toast
  // claims otherwise.
  await changeStatus(task, "resume");
  notify("任务已恢复展示");
}
