/*
 * Shows the worker's favorite tasks, page by page, on the shared service page. `openFavorites`
 * rewinds the list and hands over how to read and draw it, while the listeners from
 * `startFavorites` serve the cards' details buttons and the way to the task hall.
 */
import type { FavoriteTask } from "../../contract/tasks";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { openDetail } from "../detail/detail-screen";
import { dotted } from "../shell/dotted";
import { moreOf, whenRead } from "../shell/lists";
import { openService, servicePage } from "../shell/service-page";
import { showTab } from "../shell/tabs";
import { publisherAvatar, shownPublicId } from "../tasks/publishers";
import { favorites } from "../tasks/task-marks";
import { taskById } from "../tasks/tasks";

export function startFavorites() {
  const page = byId("kvlRealServicePage");
  onInside(page, "click", "[data-real-favorite-open]", ({ dataset }) =>
    openDetail(dataset.realFavoriteOpen ?? "", { goneText: "该收藏任务暂时无法查看" }),
  );
  onInside(page, "click", "[data-kvl-favorites-hall]", () => {
    // The service page is closed before the hall's tab is shown, so it does not stay open over it.
    servicePage.close();
    showTab("hall");
  });
}

export function openFavorites() {
  favorites.rewind();
  openService({
    kind: "favorites",
    title: "我的收藏",
    read: favorites.read,
    draw: () => whenRead(favorites, favoritesPage),
  });
}

/**
 * The empty notice waits until `hasMore` is false: no items so far does not yet mean no favorites.
 */
function favoritesPage(): Markup {
  const { items, first, hasMore } = favorites;
  // While pages are still to come, the total from the first page is shown, so 20 read of 45 says
  // 45. Once all are read, the items themselves are counted, and the number follows the list in
  // hand.
  const count = hasMore ? first?.total : items.length;
  return html`<header class="kvl-real-card">
  <small>我的任务收藏夹</small>
  <div class="head"><h2>稍后继续处理</h2><small>${count} 个收藏</small></div>
  <p class="fine">收藏保存在当前真实账号中，可随时查看任务状态或取消收藏。</p>
</header>
${items.length > 0 ? items.map(favoriteCard) : !hasMore && noFavorites()}
${moreOf(favorites)}`;
}

function noFavorites() {
  return html`<section class="card empty">
  <i class="glyph">${icon("star")}</i><b>还没有收藏任务</b>在任务详情右上角菜单中收藏，方便稍后回来继续查看。
  <p><button type="button" class="btn primary" data-kvl-favorites-hall>去任务大厅看看</button></p>
</section>`;
}

function favoriteCard(favorite: FavoriteTask) {
  const { taskId, title, bountyName, category, status, publisherPublicId } = favorite;
  const task = taskById(taskId);
  // An empty address counts as none: the publisher's picture of a known task is tried next, and
  // without that the card shows a letter.
  const avatar = favorite.publisherAvatarUrl || (task && publisherAvatar(task));
  // The last fallback makes sure there is a name to take the letter from. Spreading the name
  // splits it by code points, so a first character outside the basic plane is not cut in half.
  const publisher = favorite.publisherDisplayName || publisherPublicId || "悬赏主";
  return html`<article class="kvl-real-card">
  <div class="summary">
    ${
      avatar
        ? html`<i class="avatar"><img src="${avatar}" alt="${publisher}" loading="lazy"></i>`
        : html`<i class="avatar letter" aria-hidden="true">${[...publisher][0]}</i>`
    }
    <div><h3>${title || "收藏任务"}</h3><small>${dotted(bountyName || category || "任务", `悬赏主 ${shownPublicId({ publicId: publisherPublicId })}`)}</small></div>
    <i class="pill ${status}">${statusLabels[status] ?? "已收藏"}</i>
  </div>
  <p class="kvl-real-actions"><button type="button" data-real-favorite-open="${taskId}">查看详情</button><button type="button" data-real-favorite-remove="${taskId}">取消收藏</button></p>
</article>`;
}

/**
 * Partial on purpose of the lookup: a status without a label here is shown as 已收藏.
 */
const statusLabels: Partial<Record<FavoriteTask["status"] | "offline" | "completed", string>> = {
  active: "进行中",
  paused: "已暂停",
  ended: "已结束",
  platform_review: "待审核",
  rejected: "审核失败",
  violated: "已下架",
  // These two only another server tells.
  offline: "已下架",
  completed: "已完成",
};
