/*
 * Shows two kinds of records on the page that the sign-ups use as well: tasks that were viewed,
 * and sign-ups that ended without a reward. The module's `tab` picks the list through `shownList`,
 * for drawing and reading alike. Both lists are turned into the same `BrowseRow` shape, so that
 * one function draws either of them. A press on a row opens the task's details.
 */
import { VIEW_DAYS, VIEWS_SHOWN } from "../../rules/views";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText, viewTimeText } from "../common/time-text";
import { openDetail } from "../detail/detail-screen";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { avatarOf, publisherAvatar } from "../tasks/publishers";
import { taskViews } from "../tasks/task-marks";
import { taskById } from "../tasks/tasks";
import { endings, nameOf, viewSources } from "./application-texts";
import { applicationsPage, showAnotherList } from "./applications-page";
import { closedApplications, closedAt } from "./past-applications";

/** 浏览记录: the tasks that the worker has opened, and the sign-ups that ended without a reward. */
const tabNames = { history: "浏览任务记录", cancelled: "取消报名记录" };
type BrowseTab = keyof typeof tabNames;

let tab: BrowseTab = "history";

/**
 * Asked afresh at each draw and each read, so a tab switch takes effect without opening the view
 * again.
 */
const shownList = () => (tab === "history" ? taskViews : closedApplications);

export function openBrowsingHistory(first: BrowseTab = "history") {
  tab = first;
  applicationsPage.open({
    kind: "browse",
    title: "浏览记录",
    top: browseTabs,
    draw: () => whenRead(shownList(), browseList),
    read: () => shownList().read(),
  });
}

export function startBrowsingHistory() {
  const page = byId("applicationsPage");
  // The arrow keeps the pressed element from arriving as `first`, so the link always starts on the
  // viewed tasks.
  onInside(page, "click", "#applicationsBrowseLink", () => openBrowsingHistory());
  onInside(page, "click", "[data-application-browse-tab]", ({ dataset }) => {
    // Set before `showAnotherList`, which redraws and reads by it.
    tab = dataset.applicationBrowseTab as BrowseTab;
    showAnotherList();
  });
  onInside(page, "click", "[data-application-history-index]", ({ dataset }) => {
    // The task is found by its id and not by the row's index, so a press stays right even if the
    // list has changed since it was drawn.
    openDetail(dataset.taskId ?? "", { source: "history" });
  });
}

function browseTabs(): Markup {
  return html`<nav class="tabs" id="applicationsTabs" aria-label="记录类型">${Object.entries(tabNames).map(
    ([name, text]) =>
      html`<button type="button" class="${name === tab && "on"}" aria-pressed="${String(name === tab)}" data-application-browse-tab="${name}">${text}</button>`,
  )}</nav>`;
}

function browseList(): Markup {
  const rows = tab === "history" ? viewRows() : closedRows();
  const [title, hint] =
    tab === "history"
      ? ["暂无浏览记录", "打开任务详情后，浏览记录会展示在这里"]
      : ["暂无取消记录", "主动取消报名的任务会展示在这里"];
  return html`<small class="head">仅展示最近${VIEW_DAYS}天或最近${VIEWS_SHOWN}条记录</small>
${
  rows.length > 0
    ? html`<div class="card rows">${rows.map(browseRow)}</div>`
    : html`<div class="card empty"><i class="glyph">${icon("inbox")}</i><b>${title}</b>${hint}</div>`
}`;
}

interface BrowseRow {
  taskId: string;
  name: string;
  avatar: string;
  time: string;
  source: string;
  tag: string;
}

function viewRows(): BrowseRow[] {
  // The name comes from the view's own record, so a task that `taskById` does not find still gets
  // a row. A name of blanks only is trimmed to nothing and gives way to the placeholder.
  return taskViews.value.map(({ taskId, bountyName, viewedAt, source }) => {
    const task = taskById(taskId);
    return {
      taskId,
      name: bountyName.trim() || "待补充名称",
      avatar: task ? publisherAvatar(task) : avatarOf({ id: taskId, avatarUrl: "" }),
      time: viewTimeText(viewedAt),
      source: viewSources[source] ?? "任务详情",
      tag: "查看",
    };
  });
}

function closedRows(): BrowseRow[] {
  return closedApplications.value.flatMap((application) => {
    const ending = endings[application.status];
    // An empty array makes `flatMap` drop the sign-up, so a status without an entry in `endings`
    // gets no row.
    if (!ending) return [];
    const { taskId, taskSnapshot } = application;
    // `closedAt` takes the time of the review, or that of the sign-up if there was no review.
    const time = secondText(closedAt(application));
    const [source, tag] = ending;
    const avatar = publisherAvatar(taskSnapshot);
    return [{ taskId, name: nameOf(application), avatar, time, source, tag }];
  });
}

function browseRow({ taskId, name, avatar, time, source, tag }: BrowseRow, position: number): Markup {
  return html`<div class="row" role="button" tabindex="0" data-application-history-index="${position}" data-task-id="${taskId}">${[
    html`<i class="avatar"><img src="${avatar}" alt="" loading="lazy"></i>`,
    html`<span><b>${name}</b><small>${dotted(time, source)}</small></span>`,
    html`<i class="pill">${tag}</i>`,
  ]}</div>`;
}
