/*
 * Draws the poster carousel and the reward entries at the top of the home screen, and opens what a
 * tap on them names. Timer, swipes and dots all end in showPoster, which alone moves `position`
 * and marks the poster and its dot. A turn by hand also restarts the timer, so that the chosen
 * poster stays its full time. Posters are drawn anew when their markup differs from the last;
 * entries are drawn each time.
 */
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { openEntry } from "../shell/entries";
import { drawsItself } from "../shell/redraw";
import { showTab } from "../shell/tabs";
import { showToast } from "../shell/toast";
import { openAnnouncementPage } from "./announcements-screen";
import { type Banner, type FeatureEntry, homeBanners, homeEntries } from "./home-configuration";
import { startRotation } from "./rotation";

/** The top of the home screen: posters, and the ways to the platform's rewards. */
export function startHome() {
  const carousel = byId("homeCarousel");
  const entries = byId("homeEntries");
  drawsItself(byId("home"), () => {
    drawPosters();
    drawEntries();
  });

  // Not `:hover`, which on a touch screen stays on after a tap.
  let isPointedAt = false;
  carousel.addEventListener("pointerenter", () => (isPointedAt = true));
  carousel.addEventListener("pointerleave", () => (isPointedAt = false));
  restart = startRotation(4500, () => {
    // Under the pointer the turn is skipped, not put off: the poster waits for the next tick after
    // the pointer has left.
    if (!isPointedAt) showPoster(position + 1);
  });
  const turnTo = (next: number) => {
    showPoster(next);
    restart();
  };
  let touchedAt = { x: 0, y: 0 };
  carousel.addEventListener(
    "touchstart",
    ({ changedTouches: [touch] }) => (touchedAt = { x: touch?.clientX ?? 0, y: touch?.clientY ?? 0 }),
    {
      passive: true,
    },
  );
  carousel.addEventListener("touchend", ({ changedTouches: [touch] }) => {
    // From x 200 to 150 with y moved by 10, the distance is -50: farther than SWIPE_PX and more
    // sideways than down, so the next poster comes. Had y moved by 60, it would count as
    // scrolling. If the touch is missing, the distance is 0 and nothing turns.
    const distance = (touch?.clientX ?? touchedAt.x) - touchedAt.x;
    const isScroll = Math.abs((touch?.clientY ?? touchedAt.y) - touchedAt.y) >= Math.abs(distance);
    if (Math.abs(distance) > SWIPE_PX && !isScroll) turnTo(distance < 0 ? position + 1 : position - 1);
  });
  onInside(carousel, "click", "[data-poster]", ({ dataset }) => turnTo(Number(dataset.poster)));
  onInside(carousel, "click", "[data-jump]", ({ dataset }) => openPage(dataset.jump));
  onInside(entries, "click", "[data-jump]", ({ dataset }) => openPage(dataset.jump));
  byId("homeHallLink").addEventListener("click", () => showTab("hall"));

  // An entry's own picture covers the drawn icon once it is there.
  entries.addEventListener("load", ({ target }) => (target as Element).classList.add("on"), true);
  // Load and error events of a picture do not bubble, so both listeners use the capture phase. A
  // picture that fails is removed, and the drawn icon stays in view.
  entries.addEventListener("error", ({ target }) => (target as Element).remove(), true);
}

const SWIPE_PX = 38;
const MOST_ENTRIES = 5;
/** The poster on display */
let position = 0;
/**
 * The markup drawn last, kept to tell whether the posters have changed.
 */
let drawnBanners = "";
/**
 * Does nothing until startHome has started the rotation, so drawing may call it earlier.
 */
let restart = () => {};

/**
 * The jump "reward" opens the entry `rank`, since the entry `reward` is meant for notifications.
 * An absent or unknown key opens nothing and only shows a toast.
 */
function openPage(jumpKey = "") {
  if (jumpKey === "hall") showTab("hall");
  else if (jumpKey === "reward") openEntry("rank");
  else if (["newbie", "daily", "invite", "promotion-ranking"].includes(jumpKey)) openEntry(jumpKey);
  else if (["system-announcements", "announcement-detail"].includes(jumpKey)) openAnnouncementPage();
  else showToast("活动入口已打开");
}

function drawPosters() {
  const banners = homeBanners();
  const carousel = byId("homeCarousel");
  const markup = html`${banners.map(poster)}
${banners.length > 1 && html`<p class="dots">${banners.map((_banner, index) => html`<button type="button" data-poster="${index}" aria-label="切换到第${index + 1}张海报"></button>`)}</p>`}`;
  // Only other posters begin again with the first: a synchronisation that brings the same ones goes unseen.
  if (markup.text === drawnBanners && carousel.firstElementChild) return;
  drawnBanners = markup.text;
  show(carousel, banners.length > 0);
  draw(carousel, markup);
  showPoster(0);
  // Gives the first poster its full time, however far the timer had run.
  restart();
}

/** The drawn posters stay as they are, so that one fades into the next. */
function showPoster(next: number) {
  const posters = byId("homeCarousel").querySelectorAll(".poster");
  if (posters.length === 0) return;
  // Adding the length lets one step back from the first reach the last: with three posters, -1
  // becomes 2, and 3 becomes 0.
  position = (next + posters.length) % posters.length;
  for (const list of [posters, byId("homeCarousel").querySelectorAll(".dots button")]) {
    list.forEach((element, index) => {
      element.classList.toggle("on", index === position);
    });
  }
}

function poster(banner: Banner, index: number) {
  const { type, imageUrl, label, theme = "reward", jumpKey } = banner;
  const name = label || banner.title || `活动海报${index + 1}`;
  // Quotes, backslashes and line breaks in the picture's address are percent-encoded, so that they
  // cannot end the quoted url early: a double quote becomes %22. Without an address the button
  // gets the "newbie" look instead of a picture.
  if (type === "image") {
    const picture =
      imageUrl && `background-image: url("${imageUrl.replace(/["\\\n]/g, encodeURIComponent)}")`;
    return html`<button type="button" class="poster ${!imageUrl && "newbie"}" data-jump="${jumpKey}" aria-label="${name}" ${picture && html`style="${picture}"`}></button>`;
  }
  return html`<button type="button" class="poster ${theme}" data-jump="${jumpKey}" aria-label="${name}">
  <small>${banner.kicker || "精选活动"}</small><b>${banner.title || "活动进行中"}</b><span>${banner.subtitle || "点击查看活动详情"}</span><i>${banner.cta || "去看看"}</i>
</button>`;
}

function drawEntries() {
  const entries = homeEntries().slice(0, MOST_ENTRIES);
  const container = byId("homeEntries");
  // At least one column, as zero would be no valid number of columns; without entries the
  // container is hidden anyway.
  container.style.setProperty("--columns", String(Math.max(1, entries.length)));
  container.classList.toggle("compact", entries.length === MOST_ENTRIES);
  draw(container, html`${entries.map(entry)}`);
  show(container, entries.length > 0);
}

const icons: Record<string, string> = {
  新人福利: "gift",
  任务奖励: "coin",
  推广奖励: "trophy",
  每日福利: "calendar",
};

function entry({ label: text, iconUrl, jumpKey }: FeatureEntry) {
  const label = text || "功能入口";
  // The entry labelled 推广奖励 leads to the promotion ranking whatever jump it was given.
  return html`<button type="button" data-jump="${label === "推广奖励" ? "promotion-ranking" : jumpKey}">
  <span class="glyph">${icon(icons[label] ?? "gift")}${iconUrl && html`<img src="${iconUrl}" alt="">`}</span>${label}
</button>`;
}
