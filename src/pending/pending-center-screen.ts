import { openWaitingApplications } from "../applications/applications-screen";
import { refresh } from "../backend/remote";
import {
  conversationCount,
  conversationList,
  conversations,
  unreadInConversations,
} from "../chat/conversations";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { unreadNotifications } from "../messages/notifications";
import { openNotifications } from "../messages/notifications-view";
import { countText, setCount, unreadBadge } from "../shell/badge";
import { openEntry } from "../shell/entries";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";
import { openApplications } from "../tasks/applications";
import { ownTaskCounts } from "../tasks/own-task-counts";

export function startPendingCenter() {
  drawsItself(byId("home"), drawButton);
  byId("homePendingOrders").addEventListener("click", openPendingCenter);

  const page = byId("pendingCenterPage");
  drawsItself(page, drawPendingCenter);
  byId("pendingCenterBack").addEventListener("click", () => closeLayer(page));
  onInside(page, "click", '[data-pending-center="orders"]', openWaitingApplications);
  onInside(page, "click", '[data-pending-center="reviews"]', () => openEntry("publisher-reviews"));
  onInside(page, "click", '[data-pending-center="news"]', () => openNotifications("unread"));
}

/** The number counts what is open. A message or a rejection leaves it as it is, so a dot tells of those. */
function drawButton() {
  setCount("homePendingCount", openApplications().length + ownTaskCounts.value.openCount);
  show(byId("homePendingNews"), unreadInConversations() + unreadNotifications.value > 0);
}

export function openPendingCenter() {
  conversations.rewind();
  openLayer(byId("pendingCenterPage"));
  byId("pendingCenterBody").scrollTop = 0;
  void refresh(conversations, unreadNotifications, ownTaskCounts);
}

function drawPendingCenter() {
  draw(
    byId("pendingCenterBody"),
    html`<div class="pair">
  <button type="button" class="card" data-pending-center="orders"><i class="glyph">${icon("hall")}</i><span><b>我的接单</b><small>进入我的报名</small></span>${countBadge(openApplications().length)}</button>
  <button type="button" class="card" data-pending-center="reviews"><i class="glyph">${icon("check")}</i><span><b>任务审核</b><small>进入发布/管理悬赏进行中</small></span>${countBadge(ownTaskCounts.value.openCount)}</button>
</div>
${unreadNotifications.value > 0 && newsCard(unreadNotifications.value)}
<section class="card rows pending-center-list-card kvl-task-conversation-card">
  <header class="head"><h2>任务会话</h2><small>${conversationCount()} 个会话</small></header>
  ${conversationList()}
</section>`,
  );
}

const countBadge = (count: number) => count > 0 && html`<i class="badge">${countText(count)}</i>`;

function newsCard(unread: number) {
  return html`<div class="card rows"><button type="button" class="row" data-pending-center="news"><i class="glyph">${icon("bell")}</i><span><b>消息通知</b><small>审核结果、申诉与资金的新动态</small></span>${unreadBadge(unread)}</button></div>`;
}
