/*
 * Shows announcements in a rotating notice bar and on a page that lists them, from which a tap
 * leads to the full text. Both draw from announcements(), so a list given by a host or read from
 * the server reaches them alike. `position` decides which title the bar shows: the rotation moves
 * it on, and a new list from a host sets it back to the first.
 */
import type { HomeAnnouncement } from "../../contract/home";
import { homeConfig } from "../client/home-config";
import { byId, icon, onInside, show } from "../common/dom";
import { html } from "../common/markup";
import { drawsItself } from "../shell/redraw";
import { pageOfViews } from "../shell/views";
import { announcements, takeAnnouncements } from "./home-configuration";
import { startRotation } from "./rotation";

/** The platform's announcements: one after the other in the notice bar of the home screen, and on their page. */
export function startAnnouncements() {
  drawsItself(byId("home"), () => drawNotice());
  page.start();
  restartNotice = startRotation(4000, () => {
    // With one announcement or none there is nothing to turn to, so the position stays.
    if (announcements().length < 2) return;
    position++;
    drawNotice(FADE_MS);
  });
  byId("homeNotice").addEventListener("click", openAnnouncementPage);
  onInside(byId("announcementBody"), "click", "[data-announcement-index]", ({ dataset }) => {
    // An index past the end, as when the list has shrunk since it was drawn, finds nothing and
    // opens nothing.
    const announcement = announcements()[Number(dataset.announcementIndex)];
    // The page keeps the announcement as it was opened, whatever a synchronisation brings meanwhile.
    if (announcement)
      page.open({ kind: "announcement", title: "公告详情", draw: () => fullText(announcement) });
  });
}

const page = pageOfViews("announcementPage");
/**
 * Does nothing until startAnnouncements has put the real function here, so a host may set
 * announcements before that.
 */
let restartNotice = () => {};

export function openAnnouncementPage() {
  page.open({
    kind: "announcements",
    title: "系统公告",
    read: homeConfig.read,
    draw: list,
    left: restartNotice,
  });
}

/** Counts up for ever: taken modulo the number of announcements. */
let position = 0;

/** For hosts. What is no list changes nothing. */
export function setSystemAnnouncements(items: unknown) {
  if (!Array.isArray(items)) return;
  // Back to the first before the new list is taken, since taking it asks for a redraw.
  position = 0;
  takeAnnouncements(items);
  // The full text on display may not be in the new list, so the page returns from it.
  if (page.shown()?.kind === "announcement") page.back();
  restartNotice();
}

const FADE_MS = 180;
let fading = 0;

function drawNotice(fadeMs = 0) {
  const all = announcements();
  // At position 7 with three announcements, 7 % 3 shows the one at index 1. With none, the
  // remainder is NaN, which finds nothing, and the title is empty.
  const { title = "" } = all[position % all.length] ?? {};
  const [notice, text] = [byId("homeNotice"), byId("homeNoticeText")];
  show(notice, all.length > 0);
  if (text.textContent === title) return;
  // A redraw in the middle of a fade still finds the old title: it drops the pending change and
  // writes the new title at once.
  clearTimeout(fading);
  text.classList.toggle("changing", fadeMs > 0);
  const change = () => {
    text.textContent = title;
    text.classList.remove("changing");
    notice.setAttribute("aria-label", `查看系统公告：${title}`);
  };
  if (fadeMs > 0) fading = window.setTimeout(change, fadeMs);
  else change();
}

function list() {
  const all = announcements();
  if (all.length === 0) return html`<p class="empty">暂无公告，平台发布后会显示在这里</p>`;
  const card = ({ date, title, summary }: HomeAnnouncement, index: number) =>
    html`<button type="button" class="card announcement-card" data-announcement-index="${index}" aria-label="查看全文：${title}">${[
      html`<small>${date}</small>`,
      html`<b>${title}</b>`,
      html`<span class="fine">${summary}</span>`,
      html`<i class="link">查看全文${icon("next", "small")}</i>`,
    ]}</button>`;
  return html`${all.map(card)}`;
}

function fullText({ date, title, content }: HomeAnnouncement) {
  return html`<article class="card announcement-card"><small>${date}</small><h2>${title}</h2><p class="lines">${content}</p></article>
<p class="note">请以平台页面及任务详情中的最新规则为准；如遇私下交易、索要验证码或转账要求，请立即停止并举报。</p>`;
}
