import type { OwnTask } from "../../contract/tasks";
import { html } from "../common/markup";
import { isTopped } from "../tasks/tasks";

const tools = {
  refresh: { label: "刷新" },
  top: { label: "置顶", runs: isTopped },
  "quick-review": { label: "快审", runs: (task: OwnTask) => task.expeditedReview },
  "schedule-top": { label: "定时置顶", runs: (task: OwnTask) => task.enabledPlans.top > 0 },
  "auto-refresh": { label: "自动刷新", runs: (task: OwnTask) => task.enabledPlans.refresh > 0 },
  "refresh-pack": { label: "刷新包" },
  "top-pack": { label: "置顶包" },
};

/** "置顶中" while it runs. A pin ends without a word from the server, so ask again every second. */
function promotionState(task: OwnTask, action: keyof typeof tools): { label: string; on?: boolean } {
  const tool = tools[action];
  if (!("runs" in tool)) return tool;
  const on = tool.runs(task);
  return { label: on ? `${tool.label}中` : tool.label, on };
}

/** For cards and the workspace: this area hears the press, wherever the button stands. */
export function promotionButton(task: OwnTask, action: keyof typeof tools) {
  const { label, on } = promotionState(task, action);
  const pressed = on !== undefined && html`aria-pressed="${String(on)}"`;
  return html`<button type="button" class="${on && "running on"}" data-task-action="${action}" data-task-id="${task.id}" ${pressed}>${label}</button>`;
}
