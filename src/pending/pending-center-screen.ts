/*
 * Gathers what waits for the user in one layer, and shows its number on a button of the home page.
 * Button and layer draw themselves separately from the same shared counts. Opening the layer
 * starts a read of conversations, unread notifications and own task counts, while the page already
 * shows what was held before.
 */
import { openWaitingApplications } from "../applications/applications-screen";
import {
  conversationCount,
  conversationList,
  conversations,
  unreadInConversations,
} from "../chat/conversations";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html, type MarkupValue } from "../common/markup";
import { unreadNotifications } from "../messages/notifications";
import { openNotifications } from "../messages/notifications-view";
import { countText, setCount, unreadBadge } from "../shell/badge";
import { openEntry } from "../shell/entries";
import { closeLayer, openLayer } from "../shell/layers";
import { readTogether } from "../shell/lists";
import { drawsItself } from "../shell/redraw";
import { readOrTell } from "../shell/views";
import { openApplications } from "../tasks/applications";
import { ownTaskCounts } from "../tasks/own-task-counts";

export function startPendingCenter() {
  // The button is drawn with the home page and the list with its own layer, so the number on the
  // button does not depend on the layer ever being opened.
  drawsItself(byId("home"), drawButton);
  byId("homePendingOrders").addEventListener("click", openPendingCenter);

  const page = byId("pendingCenterPage");
  drawsItself(page, drawPendingCenter);
  byId("pendingCenterBack").addEventListener("click", () => closeLayer(page));
  onInside(page, "click", '[data-pending-center="orders"]', openWaitingApplications);
  onInside(page, "click", '[data-pending-center="reviews"]', () => openEntry("publisher-reviews"));
  // Opens the list under 未读, to match the row, which appears only while something is unread.
  onInside(page, "click", '[data-pending-center="news"]', () => openNotifications("unread"));
}

/** The number counts what is open. A message or a rejection leaves it as it is, so a dot tells of those. */
function drawButton() {
  // Two open applications and an openCount of three show as 5.
  setCount("homePendingCount", openApplications().length + ownTaskCounts.value.openCount);
  show(byId("homePendingNews"), unreadInConversations() + unreadNotifications.value > 0);
}

export function openPendingCenter() {
  conversations.rewind();
  openLayer(byId("pendingCenterPage"));
  // Comes after openLayer, because an element that is not displayed cannot be scrolled. Without
  // it, a layer opened again could stand where the reader had left it.
  byId("pendingCenterBody").scrollTop = 0;
  // Not awaited, so opening never waits for the server.
  void readOrTell({ read: () => readTogether(conversations, unreadNotifications, ownTaskCounts) });
}

/**
 * The first two rows stay even at zero, merely without a badge; the row for notifications goes
 * away altogether.
 */
function drawPendingCenter() {
  const unread = unreadNotifications.value;
  draw(
    byId("pendingCenterBody"),
    html`<section class="card rows">
  ${way("orders", "hall", "我的接单", "进入我的报名", countBadge(openApplications().length))}
  ${way("reviews", "check", "任务审核", "进入发布/管理悬赏进行中", countBadge(ownTaskCounts.value.openCount))}
  ${unread > 0 && way("news", "bell", "消息通知", "审核结果、申诉与资金的新动态", unreadBadge(unread))}
</section>
<section class="card rows pending-center-list-card kvl-task-conversation-card">
  <header class="head"><h2>任务会话</h2><small>${conversationCount()} 个会话</small></header>
  ${conversationList()}
</section>`,
  );
}

/**
 * Gives false for zero, which way places in the markup as no badge.
 */
const countBadge = (count: number) => count > 0 && html`<i class="badge">${countText(count)}</i>`;

/**
 * The name ends up in data-pending-center and must equal one of the selectors in
 * startPendingCenter, or the row does nothing when pressed.
 */
function way(name: string, glyph: string, title: string, note: string, badge: MarkupValue) {
  return html`<button type="button" class="row" data-pending-center="${name}"><i class="glyph">${icon(glyph)}</i><span><b>${title}</b><small>${note}</small></span>${badge}</button>`;
}
