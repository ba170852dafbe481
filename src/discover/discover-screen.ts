import { byId, hide, isShown, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { statusMessage } from "../common/problem";
import { openDetail } from "../detail/detail-screen";
import { openAnnouncementPage } from "../hall/announcements-screen";
import { drawsItself, redrawNow } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { openArticle } from "./discover-article";
import { postCard } from "./discover-cards";
import { openComments } from "./discover-comments";
import { type Channel, channels, choice, discoverPosts, shownPosts } from "./discover-feed";

export function startDiscover() {
  const app = document.body;
  onInside(app, "click", "[data-discover-article]", ({ dataset }) =>
    openArticle(dataset.discoverArticle ?? ""),
  );
  onInside(app, "click", "[data-kvl-discover-task]", ({ dataset }) =>
    openDetail(dataset.kvlDiscoverTask ?? ""),
  );
  onInside(app, "click", "[data-discover-comment]", ({ dataset }) => {
    openComments(dataset.discoverComment ?? "").catch((error) => notify(statusMessage(error)));
  });
  const page = byId("discover");
  const searchInput = byId<HTMLInputElement>("discoverSearchInput");
  drawsItself(page, drawDiscover);

  onInside(page, "click", "[data-discover-tab]", ({ dataset }) => {
    choice.channel = dataset.discoverTab as Channel;
    redrawNow();
    page.querySelector(".screen-body")?.scrollTo(0, 0);
  });
  byId("discoverSearchButton").addEventListener("click", () => {
    const bar = byId("discoverSearchbar");
    if (isShown(bar)) return hide(bar);
    show(bar);
    searchInput.focus();
  });
  searchInput.addEventListener("input", () => search(searchInput.value));
  onInside(page, "click", ".discover-topic", ({ textContent }) => {
    searchInput.value = (textContent ?? "").replace(/^[#\s]+/, "");
    show(byId("discoverSearchbar"));
    search(searchInput.value);
  });
  byId("discoverInboxButton").addEventListener("click", () => showToast("发现消息将统一进入消息中心"));

  onInside(page, "click", "[data-open-task]", ({ dataset }) => openDetail(dataset.openTask ?? ""));
  onInside(page, "click", "[data-discover-share]", () => showToast("分享卡片已生成"));
  // The notice bar of the home screen opens the same list.
  onInside(page, "click", "[data-discover-notice]", openAnnouncementPage);
  onInside(page, "click", "[data-discover-feature]", () => showToast("活动页面即将开放"));
  onInside(page, "click", "[data-discover-trial]", ({ dataset }) => {
    const detail = { providerId: dataset.discoverTrial };
    document.dispatchEvent(new CustomEvent("kvl:discover-trial", { detail }));
    showToast("游戏试玩即将开放");
  });
}

function search(text: string) {
  choice.keyword = text.trim().toLowerCase();
  redrawNow();
}

function drawDiscover() {
  draw(
    byId("discoverTabs"),
    html`${channels.map((name) => html`<button type="button" class="${name === choice.channel && "on"}" data-discover-tab="${name}" aria-pressed="${name === choice.channel}">${name}</button>`)}`,
  );
  const posts = shownPosts();
  draw(
    byId("discoverFeed"),
    posts.length > 0
      ? html`${posts.map(postCard)}`
      : html`<p class="empty">${discoverPosts.isRead ? "暂时没有符合条件的内容" : "正在加载…"}</p>`,
  );
}
