import type { ServerApplication } from "../../contract/applications";
import { byId, closest, icon, onInside, pressWithKeys, show } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { fullTimeText } from "../common/time-text";
import { openAppealPage } from "../detail/appeal-screen";
import { revise } from "../detail/apply-button";
import { openDetail } from "../detail/detail-screen";
import { everySecond } from "../shell/every-second";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redrawNow } from "../shell/redraw";
import { applications, areApplicationsRead, syncApplications } from "../tasks/applications";
import { publisherAvatar } from "../tasks/publishers";
import { starsOf } from "../tasks/ratings";
import { askToCancel, openRejectReason, startApplicationDialogs } from "./application-dialogs";
import {
  cardActions,
  deadlineText,
  hintText,
  nameOf,
  pillText,
  rewardOf,
  type Status,
  statuses,
  statusOf,
} from "./application-texts";
import { type BrowseTab, browseList, browseTabs } from "./browsing-history";
import { openRating, startRatingDialog } from "./rating-dialog";

/** 我的报名: the worker's sign-ups by status, and behind them what was looked at or given up. */
let mode: "tasks" | "browse" = "tasks";
let tab: Status = "doing";
let browseTab: BrowseTab = "history";

export function startApplicationsPage() {
  const page = byId("applicationsPage");
  const body = byId("applicationsPageBody");
  drawsItself(page, drawPage);
  everySecond(page, writeCountdowns);
  startApplicationDialogs();
  startRatingDialog();

  byId("applicationsPageBack").addEventListener("click", () => {
    mode === "browse" ? turnTo(() => (mode = "tasks")) : closeLayer(page);
  });
  byId("applicationsBrowseLink").addEventListener("click", () => {
    turnTo(() => ([mode, browseTab] = ["browse", "history"]));
  });
  onInside(byId("applicationsTabs"), "click", "[data-application-tab]", ({ dataset }) => {
    turnTo(() => (tab = dataset.applicationTab as Status));
  });
  onInside(byId("applicationsTabs"), "click", "[data-application-browse-tab]", ({ dataset }) => {
    turnTo(() => (browseTab = dataset.applicationBrowseTab as BrowseTab));
  });
  onInside(body, "click", "[data-application-history-index]", ({ dataset }) => {
    openDetail(dataset.taskId ?? "", { source: "history" });
  });
  pressWithKeys(body);

  onInside(body, "click", "[data-application-action]", ({ dataset }) => {
    const application = applications.find(({ id }) => id === dataset.applicationId);
    if (application) acts[dataset.applicationAction as keyof typeof acts](application);
  });
  onInside(body, "click", "[data-application-card]", (card, { target }) => {
    if (!closest(target, "button")) openDetail(card.dataset.taskId ?? "");
  });
  onInside(body, "keydown", "[data-application-card]", (card, event) => {
    if (event.target !== card || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    card.click();
  });
}

export function openApplicationsPage(status: Status = tab) {
  mode = "tasks";
  tab = status in statuses ? status : tab;
  openLayer(byId("applicationsPage"));
  byId("applicationsPageBody").scrollTop = 0;
  // Publishers decide while the app stands open. Without a network the last reading stays.
  syncApplications().catch(() => {});
}

const acts = {
  continue: openTaskOf,
  view: openTaskOf,
  cancel: askToCancel,
  rate: openRating,
  reason: openRejectReason,
  appeal: ({ id }: ServerApplication) => openAppealPage(id),
  revise: (application: ServerApplication) => {
    openTaskOf(application);
    revise(application);
  },
};

function openTaskOf({ taskId }: ServerApplication) {
  openDetail(taskId);
}

function turnTo(choose: () => void) {
  choose();
  redrawNow();
  byId("applicationsPageBody").scrollTop = 0;
}

function drawPage() {
  const browses = mode === "browse";
  byId("applicationsPageTitle").textContent = browses ? "浏览记录" : "我的报名";
  byId("applicationsTabs").setAttribute("aria-label", browses ? "记录类型" : "报名状态");
  show(byId("applicationsBrowseLink"), !browses);
  draw(byId("applicationsTabs"), browses ? browseTabs(browseTab) : statusTabs());
  draw(byId("applicationsPageBody"), browses ? browseList(browseTab) : statusList());
  writeCountdowns();
}

function statusTabs(): Markup {
  const names = Object.keys(statuses) as Status[];
  return html`${names.map((name) => {
    const count = withStatus(name).length;
    return html`<button type="button" class="${name === tab && "on"}" data-application-tab="${name}">${statuses[name]}${count > 0 && ` ${count}`}</button>`;
  })}`;
}

function statusList(): Markup {
  const shown = withStatus(tab);
  return html`<header class="head"><span><h2>${statuses[tab]}任务</h2><small>报名、提交、审核和奖励状态集中管理</small></span><small>共 ${shown.length} 个</small></header>
${shown.length > 0 ? shown.map(card) : noCards()}`;
}

function noCards(): Markup {
  if (!areApplicationsRead) return html`<div class="card empty">正在加载…</div>`;
  return html`<div class="card empty"><i class="glyph">${icon("inbox")}</i><b>暂无相关任务</b>完成报名后，任务会自动出现在这里</div>`;
}

function withStatus(status: Status) {
  return applications.filter((application) => statusOf(application) === status);
}

function card(application: ServerApplication): Markup {
  const { id, taskId, taskSnapshot, registeredAt } = application;
  const name = nameOf(application);
  const status = statusOf(application);
  return html`<article class="card stack" data-application-card="${id}" data-task-id="${taskId}" tabindex="0" aria-label="查看${name}任务详情">
  <div class="entry"><span class="avatar"><img src="${publisherAvatar(taskSnapshot)}" alt="" loading="lazy"></span><h3>${name}</h3><b class="money">＋<em>${rewardOf(application)}</em>元</b><small>报名时间：${fullTimeText(registeredAt)}</small></div>
  <p class="row compact"><i class="pill ${status}">${pillText(application)}</i>${deadline(application)}</p>
  <i class="progress" style="--done: ${status === "doing" ? 12 : 100}%"></i>
  <p class="actions even">${cardActions(application, starsOf(id)).map(({ text, action }) =>
    action
      ? html`<button type="button" class="btn ${mainActions.has(action) && "soft"}" data-application-action="${action}" data-application-id="${id}">${text}</button>`
      : html`<button type="button" class="btn" disabled>${text}</button>`,
  )}</p>
  <small>任务提示：${hintText(application)}</small>
</article>`;
}

const mainActions = new Set(["continue", "rate", "revise", "appeal"]);

/** A running deadline is left empty in the markup: each second writes it anew without a redraw. */
function deadline(application: ServerApplication): Markup {
  const { id, status, resubmitDeadline } = application;
  return status === "doing" || status === "pending" || resubmitDeadline
    ? html`<span class="countdown" data-application-countdown="${id}"></span>`
    : html`<span>${deadlineText(application)}</span>`;
}

function writeCountdowns() {
  for (const line of byId("applicationsPageBody").querySelectorAll<HTMLElement>(
    "[data-application-countdown]",
  )) {
    const application = applications.find(({ id }) => id === line.dataset.applicationCountdown);
    if (application) line.textContent = deadlineText(application);
  }
}
