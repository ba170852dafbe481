import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { favorites } from "../tasks/task-marks";
import { openTask } from "./detail-screen";
import { taskMenuPageSettings } from "./task-info-pages";
import { clearReport, reportForm, startTaskReport } from "./task-report";

/** The menu of the open task, with the pages and the question to which it leads. */
export function startTaskMenu() {
  byId("detailMenuButton").addEventListener("click", openTaskMenu);
  closesBy(byId("taskMenuOverlay"), "#taskMenuCancel");
  onInside(byId("taskMenuEntries"), "click", "[data-menu-action]", ({ dataset }) => {
    closeTaskMenu();
    if (dataset.menuAction === "block-task") openTaskBlockConfirm();
    else openTaskInfoPage(dataset.menuAction ?? "");
  });
  byId("taskInfoBack").addEventListener("click", closeTaskInfoPage);
  byId("taskInfoAction").addEventListener("click", closeTaskInfoPage);
  closesBy(byId("taskBlockConfirm"), "#taskBlockCancel");
  startTaskReport();
}

function openTaskMenu() {
  const isKept = favorites.value.some(({ taskId }) => taskId === openTask()?.id);
  const entries = [
    ["report-task", "flag", "举报任务"],
    ["accept-rules", "book", "接单规则"],
    ["disclaimer", "info", "免责声明"],
    ["block-task", "ban", "屏蔽任务"],
    ["favorite-task", "star", isKept ? "取消收藏" : "收藏任务"],
  ] as const;
  draw(
    byId("taskMenuEntries"),
    html`${entries.map(([action, name, text]) => html`<button type="button" class="row" data-menu-action="${action}">${icon(name)}<span>${text}</span></button>`)}`,
  );
  openLayer(byId("taskMenuOverlay"));
}

export function closeTaskMenu() {
  closeLayer(byId("taskMenuOverlay"));
}

const openTitle = () => openTask()?.title || "当前任务";

function openTaskBlockConfirm() {
  byId("taskBlockName").textContent = openTitle();
  openLayer(byId("taskBlockConfirm"));
}

export function closeTaskBlockConfirm() {
  closeLayer(byId("taskBlockConfirm"));
}

let activeInfoPage = "";

export const isReportOpen = () => activeInfoPage === "report-task";

function openTaskInfoPage(name: string) {
  const page = taskMenuPageSettings[name];
  if (!page) return;
  activeInfoPage = name;
  byId("taskInfoTitle").textContent = page.title;
  byId("taskInfoAction").textContent = page.actionText || "我已阅读";
  const body = byId<HTMLFormElement>("taskInfoBody");
  draw(
    body,
    html`<div class="summary middle"><b class="avatar letter" aria-hidden="true">${page.mark || "i"}</b><span><h2>${page.title}</h2><small>${page.intro}</small></span></div>
${page.targetLabel && html`<p class="card"><small>${page.targetLabel}</small><br><b>${openTitle()}</b></p>`}
${page.sections.map(
  ({ title, paragraphs = [], bullets = [] }) => html`<section class="card stack"><h3>${title || "说明"}</h3>
${paragraphs.length > 0 && html`<p class="fine lines">${paragraphs.join("\n\n")}</p>`}
${bullets.length > 0 && html`<ul class="points">${bullets.map((text) => html`<li>${text}</li>`)}</ul>`}</section>`,
)}
${page.form && reportForm()}`,
  );
  // The same page drawn again keeps what was typed: a new report starts empty.
  body.reset();
  clearReport();
  openLayer(byId("taskInfoPage"));
  body.scrollTop = 0;
}

export function closeTaskInfoPage() {
  activeInfoPage = "";
  clearReport();
  closeLayer(byId("taskInfoPage"));
}
