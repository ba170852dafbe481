import { syncAll } from "../backend/synchronise";
import { byId, hide, icon, isShown, onInside, pressWithKeys, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { openDetail } from "../detail/detail-screen";
import { openEntry } from "../shell/entries";
import { drawsItself, redraw, redrawNow } from "../shell/redraw";
import { showToast } from "../shell/toast";
import {
  categories,
  filter,
  hallTasks,
  hidesDone,
  recommendedTasks,
  sorts,
  toggleHideDone,
} from "../tasks/hall-filter";
import { taskRow } from "../tasks/task-row";
import { publicTasksAre } from "../tasks/tasks";

/** The two lists in which a worker finds tasks: the hall, and the best of it on the home screen. */
export function startHall() {
  onInside(byId("hall"), "click", "[data-publish-entry]", () => openEntry("publish"));
  drawsItself(byId("home"), () => drawTasks("homeTasks", recommendedTasks()));
  drawsItself(byId("hall"), drawHall);
  for (const list of [byId("homeTasks"), byId("hallTasks")]) {
    onInside(list, "click", ".task-row", ({ dataset }) => openDetail(dataset.taskId ?? ""));
    onInside(list, "click", "button", () => void syncAll());
    pressWithKeys(list);
  }
  byId<HTMLInputElement>("taskSearch").addEventListener("input", ({ target }) => {
    choose({ keyword: (target as HTMLInputElement).value.trim().toLowerCase() });
  });
  onInside(byId("hallSorts"), "click", "[data-sort]", ({ dataset }) => {
    choose({ sort: dataset.sort as typeof filter.sort });
  });
  onInside(byId("hallSorts"), "click", "#typeBtn", () => {
    show(byId("cats"), !isShown(byId("cats")));
    redrawNow();
  });
  onInside(byId("cats"), "click", "[data-cat]", ({ dataset }) => {
    hide(byId("cats"));
    choose({ category: dataset.cat as typeof filter.category });
  });
  byId("hideDoneBtn").addEventListener("click", () => {
    toggleHideDone();
    redrawNow();
    showToast(hidesDone() ? "已屏蔽相同悬赏名称的任务" : "已取消屏蔽，24小时后自动恢复");
  });
  // Midnight frees daily tasks, tops run out, and done tasks hide again after a day.
  setInterval(redraw, 30_000);
}

function choose(choice: Partial<typeof filter>) {
  Object.assign(filter, choice);
  redrawNow();
}

export function drawHall() {
  const { category, sort } = filter;
  const choosesType = isShown(byId("cats"));
  draw(
    byId("hallSorts"),
    html`${sorts.map((name) => html`<button type="button" class="${name === sort && "on"}" data-sort="${name}">${name}</button>`)}
    <button type="button" class="${choosesType && "on"}" id="typeBtn" aria-expanded="${choosesType}">${category === "全部" ? "类型" : category}${icon("down", "small")}</button>`,
  );
  draw(
    byId("cats"),
    html`${categories.map((name) => html`<button type="button" class="${name === category && "on"}" data-cat="${name}">${name}</button>`)}`,
  );
  byId("hideDoneBtn").classList.toggle("on", hidesDone());
  byId("hideDoneBtn").setAttribute("aria-pressed", String(hidesDone()));
  drawTasks("hallTasks", hallTasks());
}

function drawTasks(id: string, tasks: ReturnType<typeof hallTasks>) {
  draw(
    byId(id),
    tasks.length > 0
      ? html`${tasks.map(taskRow)}`
      : html`<p class="empty-tasks">${noTasks[publicTasksAre]}</p>`,
  );
}

const noTasks = {
  awaited: "正在加载任务…",
  known: "未找到符合条件的任务",
  "out of reach": html`任务加载失败，请检查网络<br><button type="button" class="btn small">重新加载</button>`,
};
