/*
 * Supplies the frame and the small pieces of markup that the promotion dialogs are built from; the
 * planner borrows the task line as well.
 */
import type { OwnTask } from "../../contract/tasks";
import { taskDisplayNo } from "../../rules/task-number";
import { taskName } from "../commerce/pack-view";
import { html, type Markup } from "../common/markup";
import { ownTask } from "../publisher/own-tasks";
import { openDialog } from "../shell/dialog";

/** It follows its task as the app knows it. */
export function openBoostDialog(task: OwnTask, title: string, content: (task: OwnTask) => Markup) {
  // Looked up at each drawing, so a changed task shows its new state. The task passed in serves
  // when the app does not hold it.
  const draw = () => html`<div class="promotion-dialog stack">${content(ownTask(task.id) ?? task)}</div>`;
  openDialog({ title, draw });
}

/**
 * `mark` is the short text at the end, such as a cost or the number of active plans.
 */
export const taskLine = (task: OwnTask, mark: string) =>
  html`<div class="row compact"><span><small>当前任务</small><b>${taskName(task)}</b><small>任务编号 ${taskDisplayNo(task.id)}</small></span><em class="promotion-cost">${mark}</em></div>`;

export const rule = (mark: string, title: string, text: string) =>
  html`<div class="row compact"><i class="glyph" aria-hidden="true">${mark}</i><span><b>${title}</b><small>${text}</small></span></div>`;

export const tip = (text: string) => html`<p><small>${text}</small></p>`;
