/*
 * Runs the discover tab: it binds the clicks, keeps the search bar and the chosen channel in step
 * with feedChoice, and draws the tabs and posts. A press changes feedChoice and asks for a redraw,
 * and drawDiscover then builds everything from the present state. Posts are read when the tab
 * opens. startDiscover has to run once the page's elements exist, as it looks them up by id.
 */
import { hasDailyMissions } from "../client/home-config";
import { refresh } from "../client/remote";
import { byId, hide, isShown, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { onSearch } from "../common/search-field";
import { openDetail } from "../detail/detail-screen";
import { openAnnouncementPage } from "../hall/announcements-screen";
import { openEntry } from "../shell/entries";
import { whenRead } from "../shell/lists";
import { drawsItself, redrawNow } from "../shell/redraw";
import { currentTab, whenTabOpens } from "../shell/tabs";
import { showToast } from "../shell/toast";
import { openArticle } from "./discover-article";
import { postCard } from "./discover-cards";
import { openComments } from "./discover-comments";
import { type Channel, channels, discoverPosts, feedChoice, shownPosts } from "./discover-feed";
import { followed } from "./follows";

export function startDiscover() {
  const app = document.body;
  // The first three are bound to the body, so that they also work for controls drawn outside the
  // discover page. The ones bound to page below are limited to it.
  onInside(app, "click", "[data-discover-article]", ({ dataset }) =>
    openArticle(dataset.discoverArticle ?? ""),
  );
  onInside(app, "click", "[data-kvl-discover-task]", ({ dataset }) =>
    openDetail(dataset.kvlDiscoverTask ?? ""),
  );
  onInside(app, "click", "[data-discover-comment]", ({ dataset }) => {
    void openComments(dataset.discoverComment ?? "");
  });
  const page = byId("discover");
  const searchInput = byId<HTMLInputElement>("discoverSearchInput");
  drawsItself(page, drawDiscover);
  whenTabOpens(readFeed);

  onInside(page, "click", "[data-discover-tab]", ({ dataset }) => {
    // The cast holds because drawDiscover writes these buttons from channels.
    feedChoice.channel = dataset.discoverTab as Channel;
    redrawNow();
    // Comes after the redraw, so that the new channel starts at its top.
    page.querySelector(".screen-body")?.scrollTo(0, 0);
  });
  byId("discoverSearchButton").addEventListener("click", () => {
    // The same button closes an open search bar, which also clears the keyword. Otherwise the feed
    // would stay filtered with nothing on screen to show why.
    if (isShown(byId("discoverSearchbar"))) return endDiscoverSearch();
    show(byId("discoverSearchbar"));
    searchInput.focus();
  });
  onSearch(page, "#discoverSearchInput", search);
  onInside(page, "click", ".discover-topic", ({ textContent }) => {
    // A topic "# 新手攻略" becomes "新手攻略". Setting the value from code fires no input event, so search
    // is called by hand two lines down.
    searchInput.value = (textContent ?? "").replace(/^[#\s]+/, "");
    show(byId("discoverSearchbar"));
    search(searchInput.value);
  });
  byId("discoverInboxButton").addEventListener("click", () => showToast("发现消息将统一进入消息中心"));

  onInside(page, "click", "[data-open-task]", ({ dataset }) => openDetail(dataset.openTask ?? ""));
  onInside(page, "click", "[data-discover-share]", () => showToast("分享卡片已生成"));
  // The notice bar of the home screen opens the same list.
  onInside(page, "click", "[data-discover-notice]", openAnnouncementPage);
  onInside(page, "click", "[data-discover-feature]", ({ dataset }) =>
    openEntry(dataset.discoverFeature ?? ""),
  );
  onInside(page, "click", "[data-discover-trial]", ({ dataset }) => {
    const detail = { providerId: dataset.discoverTrial };
    // Sent as an event on the document, where startGameTrials listens, so this module needs no
    // import of it.
    document.dispatchEvent(new CustomEvent("kvl:discover-trial", { detail }));
  });
}

export async function readFeed() {
  // Does nothing on another tab. The follows are read along with the posts, since the follow
  // buttons and the 关注 channel depend on them.
  if (currentTab() === "discover") await refresh(discoverPosts, followed);
}

export function endDiscoverSearch() {
  hide(byId("discoverSearchbar"));
  byId<HTMLInputElement>("discoverSearchInput").value = "";
  search("");
}

/**
 * Brings the keyword to the form shownPosts compares with: " ABC " becomes "abc". An empty one
 * filters nothing.
 */
function search(text: string) {
  feedChoice.keyword = text.trim().toLowerCase();
  redrawNow();
}

function drawDiscover() {
  show(byId("discoverDaily"), hasDailyMissions());
  draw(
    byId("discoverTabs"),
    html`${channels.map(
      (
        name,
      ) => html`<button type="button" class="${name === feedChoice.channel && "on"}" data-discover-tab="${name}"
  aria-pressed="${String(name === feedChoice.channel)}">${name}</button>`,
    )}`,
  );
  // The 关注 channel waits for the follows as well. With the posts alone, the list of follows would
  // still be empty and the feed would wrongly say that nothing matches.
  draw(
    byId("discoverFeed"),
    whenRead(discoverPosts, () => (feedChoice.channel === "关注" ? whenRead(followed, feed) : feed())),
  );
}

function feed() {
  const posts = shownPosts();
  return posts.length > 0 ? html`${posts.map(postCard)}` : html`<p class="empty">暂时没有符合条件的内容</p>`;
}
