/*
 * Draws the worker's sign-ups as cards under status tabs and answers the presses on them. The
 * module's `tab` decides which list is drawn, read and searched: completed sign-ups come page by
 * page from `paidApplications`, those of other tabs are picked from the open applications by
 * `statusOf`. `startApplicationsPage` hangs its listeners on the page and its body, not on single
 * cards, so redrawn cards need none of their own. `openApplicationsPage` hands the shared page its
 * draw and read functions, and deadline texts are written into the drawn cards afterwards.
 */
import type { ServerApplication } from "../../contract/applications";
import { CORRECTIONS_IN_WORDS } from "../../rules/applications";
import { api } from "../client/api";
import { refresh } from "../client/remote";
import { byId, closest, icon, onInside, pressWithKeys } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { fullTimeText } from "../common/time-text";
import { openAppealPage } from "../detail/appeal-screen";
import { revise } from "../detail/apply-button";
import { openDetail } from "../detail/detail-screen";
import { everySecond } from "../shell/every-second";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { markPlace } from "../shell/place";
import { drawsItself, redrawNow } from "../shell/redraw";
import { notify } from "../shell/toast";
import {
  applicationById,
  isOpen,
  openApplications,
  ownApplications,
  readApplicationNews,
  rememberSnapshots,
  whenApplicationsChange,
} from "../tasks/applications";
import { publisherAvatar } from "../tasks/publishers";
import { ratingOf } from "../tasks/ratings";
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
import { applicationsPage, showAnotherList } from "./applications-page";
import { openBrowsingHistory } from "./browsing-history";
import { applicationRows, paidApplications } from "./past-applications";
import { givenStars, openRating, startRatingDialog } from "./rating-dialog";

/** 我的报名: the worker's sign-ups by status. */
let tab: Status = "doing";

export function startApplicationsPage() {
  const page = byId("applicationsPage");
  const body = byId("applicationsPageBody");
  applicationsPage.start();
  drawsItself(page, () => applicationRows.fill(body));
  // A card that `follow` puts into the page comes with an empty countdown, so the texts are
  // written straight after it instead of at the next second.
  const follow = () => {
    applicationRows.follow(body);
    writeCountdowns();
  };
  body.addEventListener("scroll", follow, { passive: true });
  drawsItself(page, writeCountdowns);
  everySecond(page, writeCountdowns);
  startApplicationDialogs();
  startRatingDialog();
  whenApplicationsChange(() => {
    // The paid count and the completed cards come from two separate lists. If the first page says
    // 4 approved and `paidCount` says 5, the completed list is read again, but only while the page
    // is shown and only if that list was read before.
    const isBehind = paidApplications.first?.applicationCounts.approved !== ownApplications.value.paidCount;
    if (isBehind && paidApplications.isRead && applicationsPage.shown()) void refresh(paidApplications);
  });

  onInside(page, "click", "[data-application-tab]", ({ dataset }) => {
    // The tab has to change first, because `showAnotherList` draws and reads by it.
    tab = dataset.applicationTab as Status;
    showAnotherList();
  });
  pressWithKeys(body);

  onInside(body, "click", "[data-application-action]", ({ dataset }) => {
    // Ids are looked up in the shown tab's list only. A button whose sign-up has meanwhile left
    // that list finds nothing, and the press does nothing.
    const application = shownApplication(dataset.applicationId);
    if (application) acts[dataset.applicationAction as keyof typeof acts](application);
  });
  onInside(body, "click", "[data-application-card]", (card, { target }) => {
    const application = shownApplication(card.dataset.applicationCard);
    // The action buttons lie inside the card, so their clicks arrive here too. Without this check,
    // cancelling would also open the task.
    if (application && !closest(target, "button")) openTaskOf(application);
  });
  onInside(body, "keydown", "[data-application-card]", (card, event) => {
    // Enter on a button within the card bubbles up with that button as its target and is left to
    // the button. On the card itself the default is stopped, as the space key would scroll the
    // page, and `click` takes the same path as the pointer.
    if (event.target !== card || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    card.click();
  });
}

export function openApplicationsPage(status: Status = tab) {
  // Hosts are given this function as it is, so the status is checked at run time too: an unknown
  // name leaves the tab where it was.
  tab = status in statuses ? status : tab;
  paidApplications.rewind();
  applicationsPage.open({
    kind: "applications",
    title: "我的报名",
    headButton: () => html`<button type="button" id="applicationsBrowseLink">浏览记录</button>`,
    top: statusTabs,
    // `tab` is looked at in each draw, so switching tabs needs a redraw but no second `open`.
    draw: () => whenRead(tab === "completed" ? paidApplications : ownApplications, statusList),
    read: readList,
  });
}

/**
 * The paid list is read along only on the completed tab. `tab` is checked when the read runs, not
 * when the page is opened.
 */
const readList = () =>
  readTogether({ read: readApplicationNews }, ...(tab === "completed" ? [paidApplications] : []));

/** On the list that holds what waits: first what the worker has to answer, then to do, then to wait for. */
export function openWaitingApplications() {
  const waiting = openApplications()
    .filter(({ status }) => status !== "appealed")
    .map(statusOf);
  // The order of this array sets the priority, not the order of the sign-ups: with "reviewing" and
  // "doing" both waiting, "doing" is found first.
  const first = (["rejected", "doing", "reviewing"] as const).find((status) => waiting.includes(status));
  // When appealed sign-ups are the only open ones, nothing is found above and the rejected tab is
  // opened. With no open sign-up at all, the last tab stays.
  openApplicationsPage(first ?? (openApplications().length > 0 ? "rejected" : tab));
}

/** From a notice: the page opens at once, and turns to where the sign-up stands by now. */
export async function showApplication(id: string) {
  const known = applicationById(id);
  openApplicationsPage((known && statusOf(known)) ?? tab);
  // The place is marked after the page has opened, so it stands for this page. It is asked again
  // after the waits below, so that a late answer does not turn a page the worker has since moved
  // to.
  const isStillHere = markPlace();
  try {
    const { application } = await api("GET /applications/:id", { id });
    const status = statusOf(application);
    if (!isStillHere()) return;
    // A sign-up without a status has no tab here, so its record is looked for among the cancelled
    // ones.
    if (!status) return openBrowsingHistory("cancelled");
    tab = status;
    redrawNow();
    // Only the list that holds this sign-up is refreshed. The tab has already been redrawn, so the
    // worker does not wait for this to see it turn.
    await refresh(isOpen(application) ? ownApplications : paidApplications);
    // The newest come first, by their ids.
    const isBeyond = () => status === "completed" && !withStatus(status).some((listed) => listed.id <= id);
    // Reads further pages until the list reaches down to the sought id. With "d" and "c" read and
    // "b" sought, no listed id is at or below "b", so another page is read. An id at or below it
    // ends the loop even if the sought one is not among them.
    while (isStillHere() && paidApplications.hasMore && isBeyond()) await paidApplications.readMore();
    if (!isStillHere()) return;
    // Looked up anew at each call, since `reach` may put the card into the page between the two
    // uses.
    const card = () => document.querySelector(`[data-application-card="${application.id}"]`);
    const position = withStatus(status).findIndex((listed) => listed.id === application.id);
    if (!card()) applicationRows.reach(byId("applicationsPageBody"), position);
    card()?.scrollIntoView({ block: "nearest" });
  } catch (error) {
    notify(statusMessage(error));
  }
}

const shownApplication = (id: string | undefined) => withStatus(tab).find((shown) => shown.id === id);

/**
 * The keys are the action names that `cardActions` gives and the buttons carry in
 * `data-application-action`. A new action there needs an entry here, or its press has nothing to
 * call.
 */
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

function openTaskOf(application: ServerApplication) {
  // `openDetail` gets no more than the task id, so the sign-up's snapshot has to be remembered
  // before it is called.
  rememberSnapshots([application]);
  openDetail(application.taskId);
}

function statusTabs(): Markup {
  const names = Object.keys(statuses) as Status[];
  return html`<nav class="tabs" id="applicationsTabs" aria-label="报名状态">${names.map((name) => {
    const count = countOf(name);
    return html`<button type="button" class="${name === tab && "on"}" aria-pressed="${String(name === tab)}" data-application-tab="${name}">${statuses[name]}${count > 0 && ` ${count}`}</button>`;
  })}</nav>`;
}

function statusList(): Markup {
  const shown = withStatus(tab);
  return html`<header class="head"><span><h2>${statuses[tab]}任务</h2><small>报名、提交、审核和奖励状态集中管理</small></span><small>共 ${countOf(tab)} 个</small></header>
${shown.length > 0 ? html`<div class="long-cards">${applicationRows.places(shown, card)}</div>` : html`<div class="card empty"><i class="glyph">${icon("inbox")}</i><b>暂无相关任务</b>完成报名后，任务会自动出现在这里</div>`}
${tab === "completed" && moreOf(paidApplications)}`;
}

function withStatus(status: Status) {
  if (status === "completed") return paidApplications.items;
  return openApplications().filter((application) => statusOf(application) === status);
}

/**
 * Completed sign-ups are counted by the server's number, as their list is paged: with 20 cards
 * read of 37, the tab still says 37.
 */
const countOf = (status: Status) =>
  status === "completed" ? ownApplications.value.paidCount : withStatus(status).length;

/**
 * An entry of `cardActions` without an action becomes a disabled button. The progress bar is a
 * fixed 12% for a sign-up in the doing state, not a measured share.
 */
function card(application: ServerApplication): Markup {
  const { id, taskId, taskSnapshot, registeredAt } = application;
  const name = nameOf(application);
  const status = statusOf(application);
  return html`<article class="card stack" data-application-card="${id}" data-task-id="${taskId}" tabindex="0" aria-label="查看${name}任务详情">
  <div class="entry">${[
    html`<span class="avatar"><img src="${publisherAvatar(taskSnapshot)}" alt="" loading="lazy"></span>`,
    html`<h3>${name}</h3>`,
    html`<b class="money">＋<em>${rewardOf(application)}</em>元</b>`,
    html`<small>报名时间：<span>${fullTimeText(registeredAt)}</span></small>`,
  ]}</div>
  <p class="row compact"><i class="pill ${status}">${pillText(application)}</i>${deadline(application)}</p>
  ${application.appealDeadline && html`<small>${CORRECTIONS_IN_WORDS}复审已用完，仅可申诉</small>`}
  ${status === "doing" ? html`<i class="progress" style="--done: 12%"></i>` : html`<i class="hairline"></i>`}
  <p class="actions even">${cardActions(application, givenStars(application)).map(({ text, action }) =>
    action
      ? html`<button type="button" class="btn ${weights[action]}" data-application-action="${action}" data-application-id="${id}">${text}</button>`
      : html`<button type="button" class="btn" disabled>${text}</button>`,
  )}</p>
  <small>任务提示：${hintText(application, ratingOf(application.id))}</small>
</article>`;
}

/** How a button looks: solid where it leads on to the reward */
const weights: Partial<Record<keyof typeof acts, string>> = {
  continue: "primary",
  revise: "primary",
  rate: "soft",
  appeal: "soft",
};

/** A running deadline is left empty in the markup: each second writes it anew without a redraw. */
function deadline(application: ServerApplication): Markup {
  // Statuses with a clock, and sign-ups that carry a resubmit or appeal deadline, get a span
  // marked with their id for `writeCountdowns` to find. Others get their text once, in the markup.
  const { id, status, resubmitDeadline, appealDeadline } = application;
  return status === "doing" || status === "pending" || resubmitDeadline || appealDeadline
    ? html`<span class="countdown" data-application-countdown="${id}"></span>`
    : html`<span>${deadlineText(application)}</span>`;
}

function writeCountdowns() {
  const shown = withStatus(tab);
  for (const line of byId("applicationsPageBody").querySelectorAll<HTMLElement>(
    "[data-application-countdown]",
  )) {
    // The cards in the page may be older than the list. A countdown whose sign-up is no longer in
    // it keeps its last text.
    const application = shown.find(({ id }) => id === line.dataset.applicationCountdown);
    if (!application) continue;
    const text = deadlineText(application);
    // Each scroll event comes here too, and a text that is replaced by itself would lay out the page anew.
    if (line.textContent !== text) line.textContent = text;
  }
}
