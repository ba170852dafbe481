/*
 * Builds the small pieces of markup that the publisher's views share. They keep no state and
 * attach no listeners: buttons name their action, and where needed their task, in data attributes.
 */
import type { OwnTask } from "../../contract/tasks";
import { icon } from "../common/dom";
import { html, type Markup, type MarkupValue } from "../common/markup";
import { isHidden, statusText } from "./own-tasks";

/**
 * Being hidden outranks the status: an active task whose `hiddenUntil` is still ahead gets the
 * class "paused" and the text "暂不展示".
 */
export const taskPill = (task: Parameters<typeof statusText>[0]) =>
  html`<i class="pill ${isHidden(task) ? "paused" : task.status}">${statusText(task)}</i>`;

export function taskButton({ id }: OwnTask, action: string, label: string): Markup {
  return html`<button type="button" data-task-action="${action}" data-task-id="${id}">${label}</button>`;
}

/** The button of a dialog that carries its matter out */
export function confirmButton({ id }: OwnTask, action: string, label: string, isEnabled = true): Markup {
  return html`<button type="button" class="btn primary" data-publisher-dialog="${action}" data-task-id="${id}" ${!isEnabled && "disabled"}>${label}</button>`;
}

/** Takes the place of a button that would only be refused for want of money. */
export const topUpButton = () =>
  html`<button type="button" class="btn primary" data-mine-action="bounty-wallet">去充值</button>`;

/**
 * Only the note is optional. The value goes in unchecked, so `sums` passes "--" for counts it does
 * not know.
 */
export function figure(label: string, value: MarkupValue, note?: string): Markup {
  return html`<span><small>${label}</small><b>${value}</b>${note && html`<small>${note}</small>`}</span>`;
}

/**
 * `offersCreation` adds the button for a new task; the task list passes it only when no chip
 * counts a task.
 */
export function emptyState(glyph: string, heading: string, text: string, offersCreation = false): Markup {
  return html`<div class="empty"><i class="glyph plain">${icon(glyph)}</i><b>${heading}</b>${text}${
    offersCreation &&
    html`<p><button type="button" class="btn primary" data-publisher-action="create">发布任务</button></p>`
  }</div>`;
}

/**
 * `value` puts the current search back when the view is drawn anew. The id must match the selector
 * its listener uses, as "publisherTaskSearch" does in `startMyTasks`.
 */
export function searchField(id: string, placeholder: string, value = ""): Markup {
  return html`<label class="control search">${[
    icon("search", "small"),
    html`<input id="${id}" type="search" enterkeyhint="search" autocomplete="off" maxlength="200"
  aria-label="${placeholder}" placeholder="${placeholder}" value="${value}">`,
    html`<button type="button" class="link" data-publisher-action="search-tasks">搜索</button>`,
  ]}</label>`;
}
