import type { TaskStatus } from "../../contract/tasks";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { refresh } from "../client/remote";
import { byId, closest, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { onSearch } from "../common/search-field";
import { everySecond } from "../shell/every-second";
import { moreOf, whenRead } from "../shell/lists";
import { moved } from "../shell/place";
import { drawsItself, redraw, redrawNow } from "../shell/redraw";
import type { View } from "../shell/views";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { announcementBar, announcements } from "./announcements";
import { ownTask, readOwnTasks, statusTexts } from "./own-tasks";
import { emptyState, searchField } from "./parts";
import { publisherPage } from "./publisher-page";
import { taskCard, topRemainingText } from "./task-card";

const backNames: Record<string, string> = { tasks: "返回发布中心", reviews: "返回任务管理" };
const chips: TaskStatus[] = ["platform_review", "active", "paused", "rejected", "ended", "violated"];

/** As many as an old phone draws without a stutter */
const CARDS_A_PAGE = 20;

let status: TaskStatus = "active";
let search = "";
/** The number that a notice has put into the search field */
let soughtNumber = "";

const list = paged(({ before }) => {
  const query = { status, search: search || undefined, before, limit: CARDS_A_PAGE };
  return readOwnTasks(api("GET /publisher/tasks", { query }), ({ items }) => items);
});

export const myTasks: View = {
  kind: "tasks",
  title: "管理悬赏",
  headButton: () =>
    html`<button type="button" data-publisher-action="show-publisher-rules">规则说明</button>`,
  draw: () =>
    html`${announcementBar()}${chipRow()}${searchField("publisherTaskSearch", "输入项目名称、ID", search)}${waitingElsewhere()}${whenRead(list, cards)}`,
  read() {
    if (!announcements.isRead) void refresh(announcements);
    // The row of chips is drawn anew when the user comes back from another view, and has to be scrolled to the chosen
    // one.
    requestAnimationFrame(() => chosenChip()?.parentElement?.scrollLeft === 0 && centreChip());
    return list.read();
  },
  left: list.rewind,
};

export const isMyTasksShown = () => publisherPage.shown() === myTasks;

/** From the beginning, whatever the page has shown: back leaves the center. */
export function openMyTasks(chip?: string, taskNumber?: string) {
  beginMyTasks(chip, taskNumber);
  returnToMyTasks();
}

/** The same on the chip and with the search that its user has left there. */
export function returnToMyTasks() {
  publisherPage.close();
  // Those that are not read yet are asked for by the view itself.
  if (announcements.isRead) void refresh(announcements);
  publisherPage.open(myTasks);
}

export function beginMyTasks(chip = "active", taskNumber = "") {
  soughtNumber = taskNumber;
  ask(chip, taskNumber);
}

function ask(chip: string | undefined, text: string) {
  // A notice whose task is still being read no longer turns the list to it.
  moved();
  status = chips.find((known) => known === chip) ?? "active";
  search = text;
  list.forget();
}

export function startMyTasks() {
  const body = byId("publisherPageBody");
  onInside(body, "click", "[data-task-filter]", ({ dataset }) => {
    ask(dataset.taskFilter, search === soughtNumber ? "" : search);
    redrawNow();
    body.scrollTop = 0;
    centreChip();
    void refresh(list);
  });
  onSearch(body, "#publisherTaskSearch", (text) => {
    if (text === search || !isMyTasksShown()) return;
    ask(status, text);
    void refresh(list);
  });
  onInside(body, "click", ".publisher-task", (card, { target }) => {
    if (!closest(target, "button")) card.querySelector("button")?.click();
  });
  drawsItself(byId("publisherPage"), () =>
    byId("publisherPageBack").setAttribute(
      "aria-label",
      backNames[publisherPage.shown()?.kind ?? ""] ?? "返回",
    ),
  );
  let countdowns = "";
  everySecond(byId("publisherPage"), () => {
    const now = listedTasks().map(topRemainingText).join("");
    if (now !== countdowns) redraw();
    countdowns = now;
  });
}

/** A task that a write has moved to another chip goes at once. */
function listedTasks() {
  return list.items.flatMap(({ id }) => ownTask(id) ?? []).filter((task) => task.status === status);
}

const counts = () => (list.first ?? ownTaskCounts.value.listed)?.taskCounts;
const hasNone = () => chips.every((key) => !counts()?.[key]);

function chipRow(): Markup {
  const chip = (key: TaskStatus) =>
    html`<button type="button" class="${key === status && "on"}" data-task-filter="${key}" aria-pressed="${String(key === status)}">${statusTexts[key]} ${counts()?.[key]}</button>`;
  return html`<nav class="chips publisher-chips" aria-label="任务状态">${chips.map(chip)}</nav>`;
}

const chosenChip = () => document.querySelector<HTMLElement>("[data-task-filter].on");

function centreChip() {
  const chip = chosenChip();
  const row = chip?.parentElement;
  if (chip && row) row.scrollLeft = chip.offsetLeft - (row.clientWidth - chip.offsetWidth) / 2;
}

/**
 * Both figures are as the list was read: what is known of a task may be newer, and they would not fit each other. Only
 * what a write has moved to another chip waits there from now on. Where none waits the line stays, or the cards would
 * move under the finger.
 */
function waitingElsewhere(): Markup | undefined {
  if (!list.first || hasNone()) return;
  let count = list.first.applicationCounts.pending;
  for (const { id, applicationCounts } of list.items) {
    const task = ownTask(id);
    count -= applicationCounts.pending;
    if (task && task.status !== status) count += task.applicationCounts.pending;
  }
  const text = count > 0 ? `其他任务还有 ${count} 条待审核` : "其他任务没有待审核";
  return html`<p class="fine"><button type="button" class="link" data-publisher-mode="reviews">${text} ›</button></p>`;
}

function cards(): Markup {
  const tasks = listedTasks();
  if (tasks.length > 0 || list.hasMore) return html`${tasks.map(taskCard)}${moreOf(list)}`;
  return search
    ? emptyState("search", "没有匹配的任务", "换个关键词或清除搜索条件。", hasNone())
    : emptyState("inbox", "当前分类暂无任务", "切换其他状态查看，或发布新的任务。", hasNone());
}
