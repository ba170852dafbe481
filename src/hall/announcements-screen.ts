import type { HomeAnnouncement } from "../../contract/home";
import { firstAnnouncements } from "../../rules/home";
import { platform } from "../backend/platform";
import { byId, icon, onInside, show } from "../common/dom";
import { draw, html } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redrawNow } from "../shell/redraw";
import { startRotation } from "./rotation";

/** The platform's announcements: one after the other in the notice bar of the home screen, and on their page. */
export function startAnnouncements() {
  drawsItself(byId("home"), () => drawNotice());
  drawsItself(byId("announcementPage"), drawPage);
  const restart = startRotation(4000, () => {
    if (announcements().length < 2) return;
    position++;
    drawNotice(FADE_MS);
  });
  byId("homeNotice").addEventListener("click", openAnnouncementPage);
  onInside(byId("announcementBody"), "click", "[data-announcement-index]", ({ dataset }) => {
    turnTo(announcements()[Number(dataset.announcementIndex)] ?? null);
  });
  byId("announcementBack").addEventListener("click", () => {
    if (opened) return turnTo(null);
    closeLayer(byId("announcementPage"));
    restart();
  });
}

export function openAnnouncementPage() {
  openLayer(byId("announcementPage"));
  turnTo(null);
}

/** Turned on without end; what is shown is the remainder. */
let position = 0;
/** The announcement that is read in full. It stays, whatever a synchronisation brings meanwhile. */
let opened: HomeAnnouncement | null = null;

function announcements(): HomeAnnouncement[] {
  if (!platform.homeConfig) return firstAnnouncements;
  const { enabled, items } = platform.homeConfig.announcementEntry;
  return enabled ? items : [];
}

const FADE_MS = 180;
let fading = 0;

function drawNotice(fadeMs = 0) {
  const all = announcements();
  const { title = "" } = all[position % all.length] ?? {};
  const [notice, text] = [byId("homeNotice"), byId("homeNoticeText")];
  show(notice, all.length > 0);
  if (text.textContent === title) return;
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

function turnTo(announcement: HomeAnnouncement | null) {
  opened = announcement;
  redrawNow();
  byId("announcementBody").scrollTop = 0;
}

function drawPage() {
  byId("announcementPageTitle").textContent = opened ? "公告详情" : "系统公告";
  draw(byId("announcementBody"), opened ? fullText(opened) : list());
}

function list() {
  const all = announcements();
  if (all.length === 0) return html`<p class="empty">暂无公告，平台发布后会显示在这里</p>`;
  return html`${all.map(
    ({ date, title, summary }, index) => html`
<button type="button" class="card announcement-card" data-announcement-index="${index}" aria-label="查看全文：${title}">
  <small>${date}</small><b>${title}</b><span>${summary}</span><i class="link">查看全文${icon("next", "small")}</i>
</button>`,
  )}`;
}

function fullText({ date, title, content }: HomeAnnouncement) {
  return html`<article class="card announcement-card"><small>${date}</small><h2>${title}</h2><p>${content}</p></article>
<p class="note">请以平台页面及任务详情中的最新规则为准；如遇私下交易、索要验证码或转账要求，请立即停止并举报。</p>`;
}
