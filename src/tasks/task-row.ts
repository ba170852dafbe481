/*
 * Turns a task into the markup of one list row, taking plain fields from the task and asking the
 * neighbouring modules for its reward, picture, badge and flags. It keeps no state, so a changed
 * task shows only when its row is drawn again.
 */
import type { ServerTask } from "../../contract/tasks";
import { html } from "../common/markup";
import { rewardText } from "./applications";
import { publisherAvatar, publisherBadge } from "./publishers";
import { isQuick, isTopped, taskIndexOf } from "./tasks";

/** A task in a list. It looks the same everywhere. */
export function taskRow(task: ServerTask) {
  // The index is -1 for a task that has not been noted, and taskAt answers undefined to that. An
  // index holds only until the next synchronisation, whereas the id stays valid.
  return html`<article class="task-row" role="button" tabindex="0" data-index="${taskIndexOf(task.id)}" data-task-id="${task.id}">
  <span class="avatar"><img src="${publisherAvatar(task)}" alt="" loading="lazy">${publisherBadge(task)}</span>
  <h3>${task.title}</h3>
  <p class="tags">${isTopped(task) && html`<i class="flag pin">置顶</i>`}${isQuick(task) && html`<i class="flag fast">快审</i>`}<i class="tag">${task.category}</i><i class="tag">${task.bountyName}</i></p>
  <b class="money">+<em>${rewardText(task)}</em>元</b>
  <small>${task.completedCount}人已完成&nbsp; 剩余${task.availableSlots}份</small>
</article>`;
}
