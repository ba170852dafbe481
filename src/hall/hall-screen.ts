/*
 * Draws the two task lists and connects the hall's search, sorting, categories and hiding of done
 * tasks. A choice goes into the shared filter through choose, which redraws at once; drawHall then
 * asks chosenTasks for the list that belongs to the filter and draws rows, buttons and the foot
 * from it. Home uses bestTasks in the same way, so both share taskList and the texts for an empty
 * list.
 */
import type { ServerTask } from "../../contract/tasks";
import { SHOW_DONE_HOURS } from "../../rules/deadlines";
import { refresh } from "../client/remote";
import { syncAll } from "../client/synchronise";
import { byId, hide, icon, isShown, onInside, pressWithKeys, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { onSearch } from "../common/search-field";
import { openDetail } from "../detail/detail-screen";
import { openEntry } from "../shell/entries";
import { moreOf } from "../shell/lists";
import { drawsItself, redraw, redrawNow } from "../shell/redraw";
import { whenTabOpens } from "../shell/tabs";
import { showToast } from "../shell/toast";
import { categories, changeFilter, filter, hallTasks, recommendedTasks, sorts } from "../tasks/hall-filter";
import { hidesDone, toggleHideDone } from "../tasks/task-marks";
import { taskRow } from "../tasks/task-row";
import { bestTasks, chosenTasks, isReadingOn, readOnIfNoneIsLeft } from "../tasks/tasks";

/** The two lists in which a worker finds tasks: the hall, and the best of it on the home screen. */
export function startHall() {
  onInside(byId("hall"), "click", "[data-publish-entry]", () => openEntry("publish"));
  drawsItself(byId("home"), () => draw(byId("homeTasks"), taskList(recommendedTasks(), bestTasks)));
  drawsItself(byId("hall"), drawHall);
  for (const list of [byId("homeTasks"), byId("hallTasks")]) {
    onInside(list, "click", ".task-row", ({ dataset }) => openDetail(dataset.taskId ?? ""));
    pressWithKeys(list);
  }
  onInside(byId("homeTasks"), "click", "button", () => readAgain(bestTasks));
  // chosenTasks is called at the tap, not once at the start, because another filter may mean
  // another list.
  onInside(byId("hallTasks"), "click", "button", () => readAgain(chosenTasks()));
  whenTabOpens((tab) => {
    // Drops all pages but the first: otherwise every sign-up would read again all that was once scrolled through.
    for (const list of [bestTasks, chosenTasks()]) list.rewind();
    if (tab === "home" || tab === "hall") void refresh(tab === "home" ? bestTasks : chosenTasks());
  });
  // The same keyword again changes nothing, so the list is neither redrawn nor scrolled to its
  // top.
  onSearch(byId("hall"), "#taskSearch", (keyword) => keyword === filter.keyword || choose({ keyword }));
  onInside(byId("hallSorts"), "click", "[data-sort]", ({ dataset }) => {
    choose({ sort: dataset.sort as typeof filter.sort });
  });
  onInside(byId("hallSorts"), "click", "#typeBtn", () => {
    // Whether the categories are open is kept in the element itself. drawHall reads it from there
    // for the type button, hence the redraw right after.
    show(byId("cats"), !isShown(byId("cats")));
    redrawNow();
  });
  onInside(byId("cats"), "click", "[data-cat]", ({ dataset }) => {
    // Hidden before choose, whose redraw would otherwise still show the type button as expanded.
    hide(byId("cats"));
    choose({ category: dataset.cat as typeof filter.category });
  });
  byId("hideDoneBtn").addEventListener("click", () => {
    toggleHideDone();
    redrawNow();
    // Hiding can empty the list although further pages hold tasks to show, so reading may have to
    // go on.
    void readOnIfNoneIsLeft();
    showToast(hidesDone() ? "已屏蔽相同悬赏名称的任务" : `已取消屏蔽，${SHOW_DONE_HOURS}小时后自动恢复`);
  });
  // Midnight frees daily tasks, tops run out, and done tasks hide again after a day.
  setInterval(redraw, 30_000);
}

function choose(choice: Partial<typeof filter>) {
  changeFilter(choice);
  redrawNow();
  // The rows now answer another question, so the reader starts again at the top.
  byId("hallTasks").parentElement?.scrollTo(0, 0);
}

type Offers = typeof bestTasks;

function readAgain(list: Offers) {
  // Forgotten first, so that the reading that follows does not build on what the failed attempt
  // left.
  list.forget();
  // Reads everything, not only the list: if the network was away at the start, nothing else was read either.
  void syncAll();
}

export function drawHall() {
  const { category, sort } = filter;
  const choosesType = isShown(byId("cats"));
  draw(
    byId("hallSorts"),
    html`${sorts.map((name) => html`<button type="button" class="${name === sort && "on"}" aria-pressed="${String(name === sort)}" data-sort="${name}">${name}</button>`)}
    <button type="button" class="${choosesType && "on"}" id="typeBtn" aria-expanded="${String(choosesType)}">${category === "全部" ? "类型" : category}${icon("down", "small")}</button>`,
  );
  draw(
    byId("cats"),
    html`${categories.map((name) => html`<button type="button" class="${name === category && "on"}" aria-pressed="${String(name === category)}" data-cat="${name}">${name}</button>`)}`,
  );
  byId("hideDoneBtn").classList.toggle("on", hidesDone());
  byId("hideDoneBtn").setAttribute("aria-pressed", String(hidesDone()));
  const list = chosenTasks();
  const rows = byId("hallTasks");
  // What was found last stays, paled, until the server has answered the next question.
  const isAwaited = !list.isRead && !list.problem && rows.querySelector(".task-row") !== null;
  rows.setAttribute("aria-busy", String(isAwaited));
  // While an answer is awaited the rows are not drawn at all; otherwise the loading text would
  // replace them for a moment.
  if (!isAwaited) draw(rows, taskList(hallTasks(), list));
  draw(byId("hallMore"), html`${moreOf(list)}`);
}

function taskList(tasks: ServerTask[], list: Offers) {
  return tasks.length > 0 ? html`${tasks.map(taskRow)}` : html`<p class="empty-tasks">${whyNone(list)}</p>`;
}

/**
 * The order of the cases matters. A list that was read and is not being read on has no match,
 * whatever its problem says. Short of that, a list without a problem is still loading, even if its
 * first page is there but all its tasks are hidden. The rest has failed and gets the button that
 * startHall listens for.
 */
function whyNone({ isRead, problem }: Offers) {
  if (isRead && !isReadingOn()) return "未找到符合条件的任务";
  if (!problem) return "正在加载任务…";
  return html`任务加载失败，请检查网络<br><button type="button" class="btn small">重新加载</button>`;
}
