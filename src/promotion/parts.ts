import type { OwnTask } from "../../contract/tasks";
import { taskDisplayNo } from "../../rules/task-number";
import { taskName } from "../commerce/pack-view";
import { html, type Markup } from "../common/markup";
import { ownTask } from "../publisher/own-tasks";
import { openDialog } from "../publisher/publisher-dialog";

/** A dialog that follows its task while it is open. */
export function openTaskDialog(title: string, task: OwnTask, draw: (task: OwnTask) => Markup) {
  openDialog({
    title,
    draw: () => html`<div class="promotion-dialog stack">${draw(ownTask(task.id) ?? task)}</div>`,
  });
}

export const taskLine = (task: OwnTask, mark: string) =>
  html`<div class="row compact"><span><small>当前任务</small><b>${taskName(task)}</b><small>任务编号 ${taskDisplayNo(task.id)}</small></span><em class="promotion-cost">${mark}</em></div>`;

export const rule = (mark: string, title: string, text: string) =>
  html`<div class="row compact"><i class="glyph" aria-hidden="true">${mark}</i><span><b>${title}</b><small>${text}</small></span></div>`;

export const tip = (text: string) => html`<p><small>${text}</small></p>`;

export const mainButton = (name: string, { id }: OwnTask, label: string, isEnabled = true) =>
  html`<button type="button" class="btn primary" data-publisher-dialog="${name}" data-task-id="${id}" ${!isEnabled && html`disabled`}>${label}</button>`;
