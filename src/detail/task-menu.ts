/*
 * Draws the menu of the open task and leads from its entries to an explaining page or to the
 * question before blocking. A click closes the menu first, then its `data-menu-action` chooses the
 * way. Page texts come from `taskMenuPageSettings`; a page with a form also gets a picture form,
 * which is shared through `pictures` so that `openReport` can hand it out.
 */
import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { drawsItself, redraw } from "../shell/redraw";
import { pageOfViews } from "../shell/views";
import { favoriteMark } from "../tasks/task-marks";
import { openTask, openTaskId } from "./open-task";
import { taskMenuPageSettings } from "./task-info-pages";
import { reportDraft, reportForm, reportPictures } from "./task-report";

export const taskInfoPage = pageOfViews("taskInfoPage");

/** The menu of the open task, with the pages and the question to which it leads. */
export function startTaskMenu() {
  byId("detailMenuButton").addEventListener("click", () => openLayer(byId("taskMenuOverlay")));
  drawsItself(byId("taskMenuOverlay"), drawTaskMenu);
  closesBy(byId("taskMenuOverlay"), "#taskMenuCancel");
  // `favorite-task` also ends up in `openTaskInfoPage`, which does nothing for it because no page
  // has that name.
  onInside(byId("taskMenuEntries"), "click", "[data-menu-action]", ({ dataset }) => {
    closeTaskMenu();
    if (dataset.menuAction === "block-task") openTaskBlockConfirm();
    else openTaskInfoPage(dataset.menuAction ?? "");
  });
  taskInfoPage.start();
  onInside(byId("taskInfoPage"), "click", "#taskInfoAction", taskInfoPage.close);
  // The report's character count is worked out while drawing, so typing has to cause a redraw.
  byId("taskInfoBody").addEventListener("input", redraw);
  closesBy(byId("taskBlockConfirm"), "#taskBlockCancel");
}

function drawTaskMenu() {
  const entries = [
    ["report-task", "flag", "举报任务"],
    ["accept-rules", "book", "接单规则"],
    ["disclaimer", "info", "免责声明"],
    ["block-task", "ban", "屏蔽任务"],
    ["favorite-task", "star", favoriteMark(openTaskId()).value ? "取消收藏" : "收藏任务"],
  ] as const;
  draw(
    byId("taskMenuEntries"),
    html`${entries.map(([action, name, text]) => html`<button type="button" class="row" data-menu-action="${action}">${icon(name)}<span>${text}</span></button>`)}`,
  );
}

export function closeTaskMenu() {
  closeLayer(byId("taskMenuOverlay"));
}

/**
 * Falls back when no task is open or its title is empty.
 */
const openTitle = () => openTask()?.title || "当前任务";

function openTaskBlockConfirm() {
  byId("taskBlockName").textContent = openTitle();
  openLayer(byId("taskBlockConfirm"));
}

export function closeTaskBlockConfirm() {
  closeLayer(byId("taskBlockConfirm"));
}

/**
 * Replaced whenever a page opens, and undefined for a page without a form. Leaving a page doesn't
 * clear it, so `openReport` checks the shown kind as well.
 */
let pictures: ReturnType<typeof reportPictures> | undefined;

/** The screenshots of the report that is open; nothing while none is. */
export const openReport = () => (taskInfoPage.shown()?.kind === "report-task" ? pictures : undefined);

function openTaskInfoPage(name: string) {
  const page = taskMenuPageSettings[name];
  if (!page) return;
  // The draft key is fixed at opening, so the form stays with the task for which it was opened.
  const draft = reportDraft(openTaskId());
  const own = page.form ? reportPictures(draft) : undefined;
  pictures = own;
  taskInfoPage.replace({
    kind: name,
    title: page.title,
    // Runs anew at each redraw and reads `page` then, so texts that a host has merged in meanwhile
    // appear here.
    draw: () => html`<div class="summary middle"><b class="avatar letter" aria-hidden="true">${page.mark || "i"}</b><span><h2>${page.title}</h2><small>${page.intro}</small></span></div>
${page.targetLabel && html`<p class="card"><small>${page.targetLabel}</small><br><b>${openTitle()}</b></p>`}
${page.sections.map(
  ({ title, paragraphs = [], bullets = [] }) => html`<section class="card stack"><h3>${title || "说明"}</h3>
${paragraphs.length > 0 && html`<p class="fine lines">${paragraphs.join("\n\n")}</p>`}
${bullets.length > 0 && html`<ul class="points">${bullets.map((text) => html`<li>${text}</li>`)}</ul>`}</section>`,
)}
${own && reportForm(own, draft)}`,
    foot: () =>
      html`<button type="button" class="btn primary wide" id="taskInfoAction">${page.actionText || "我已阅读"}</button>`,
    // Uses `own` and not `pictures`, which may already hold the form of the next page by the time
    // this one is left.
    left: () => own?.drop(),
  });
}
