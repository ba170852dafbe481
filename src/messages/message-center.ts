/*
 * Shows the message center: service entries, the newest notification and official message, and the
 * task conversations. startMessageCenter ties clicks to data attributes on the service page, and
 * the markup drawn here carries those same attributes, so both must change together. Opening first
 * settles the filter in centerChoice; reading and drawing then both look up the list of that
 * filter.
 */
import { conversationCount, conversationList, conversations } from "../chat/conversations";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { unreadBadge } from "../shell/badge";
import { openEntry } from "../shell/entries";
import { readTogether, whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import type { View } from "../shell/views";
import { openContentList } from "./content-view";
import { openHelp } from "./help-view";
import { titleOf } from "./labels";
import { centerChoice, filterNamed, notifications, unreadNotifications } from "./notifications";
import { openNotifications } from "./notifications-view";
import { officialMessages } from "./official-messages";
import { openOfficialMessages } from "./official-view";

/**
 * One table serves both sides: drawCenter writes the key into data-kvl-message-entry, and the
 * click handler finds the entry again by that key.
 */
const hub = [
  { key: "help", glyph: "question", title: "帮助中心", note: "常见问题与说明", open: openHelp },
  {
    key: "violation",
    glyph: "alert",
    title: "违规公示",
    note: "平台违规处理",
    open: () => openContentList("violation"),
  },
  {
    key: "announcement",
    glyph: "megaphone",
    title: "系统公告",
    note: "规则与平台动态",
    open: () => openContentList("announcement"),
  },
  { key: "official", glyph: "message", title: "官方消息", note: "官方联系用户", open: openOfficialMessages },
  {
    key: "feedback",
    glyph: "feedback",
    title: "意见反馈",
    note: "提交建议与问题",
    open: () => openEntry("feedback"),
  },
  {
    key: "support",
    glyph: "headset",
    title: "联系客服",
    note: "提交并跟进工单",
    open: () => openEntry("support"),
  },
];

export function startMessageCenter() {
  const page = byId("kvlRealServicePage");
  onInside(page, "click", "[data-kvl-message-entry]", ({ dataset }) => {
    // A key that matches no entry finds undefined, and the click does nothing.
    hub.find(({ key }) => key === dataset.kvlMessageEntry)?.open();
  });
  // The handler is given the clicked element. The arrow keeps it out of the status parameter, so
  // the list opens under 全部.
  onInside(page, "click", "[data-kvl-message-notifications]", () => openNotifications());
  onInside(page, "click", "[data-kvl-official-thread]", openOfficialMessages);
  onInside(page, "click", "[data-kvl-message-contact]", () => openEntry("support"));
  // Opens the view itself instead of calling openMessageCenter, which would set the filter back to
  // 全部 when a host had chosen another.
  onInside(page, "click", "[data-kvl-message-back]", () => openService(center, { replaces: true }));
}

/**
 * readNotificationNews compares the shown kind with "notifications" to decide whether to read the
 * center's list again. Renamed here alone, the page would no longer follow new notifications.
 */
const center: View = {
  kind: "notifications",
  title: "消息中心",
  draw: drawCenter,
  read: readCenter,
  left: conversations.rewind,
};

/**
 * Accepts anything a caller passes: "unread" and "read" are kept, while undefined or an unknown
 * word becomes "all". The filter must be set before the view opens, because drawing and reading
 * depend on it.
 */
export function openMessageCenter(status?: unknown) {
  centerChoice.filter = filterNamed(status);
  openService(center);
}

const shownNotifications = () => notifications[centerChoice.filter];

/**
 * The unread number has its own request, since the list may be filtered and comes in pages of 20.
 */
function readCenter() {
  shownNotifications().rewind();
  return readTogether(shownNotifications(), unreadNotifications, officialMessages, conversations);
}

function drawCenter(): Markup {
  // On an empty list this is undefined; the row then stays, with 暂无消息通知 as its preview and no
  // time.
  const [notification] = shownNotifications().items;
  const [official] = officialMessages.value.items;
  // The notification row counts as one conversation even when it is empty, the official thread
  // only when it has a message: with three task conversations and an official message the head
  // says 1 + 3 + 1 = 5.
  return html`<section class="card">
  <small>常用服务</small>
  <header class="head"><h2>消息与帮助</h2><small>${hub.length} 个入口</small></header>
  <nav class="message-hub" aria-label="消息与帮助">${hub.map(
    ({ key, glyph, title, note }) =>
      html`<button type="button" class="row" data-kvl-message-entry="${key}"><i class="glyph">${icon(glyph)}</i><span><b>${title}</b><small>${note}</small></span>${icon("next", "small")}</button>`,
  )}</nav>
</section>
<section class="card rows">
  <header class="head"><h2>最近消息</h2><small>${1 + conversationCount() + (official ? 1 : 0)} 个会话</small></header>
  ${whenRead(
    shownNotifications(),
    () =>
      recentRow("data-kvl-message-notifications", "megaphone", "消息通知", {
        preview: notification ? `${titleOf(notification)} · ${notification.body}` : "暂无消息通知",
        time: notification?.createdAt,
        unread: unreadNotifications.value,
      }),
    "正在读取真实通知…",
  )}
  ${
    official &&
    recentRow("data-kvl-official-thread", "message", "官方消息", {
      preview: `${official.title || "官方消息"} · ${official.body}`,
      time: official.createdAt,
      unread: officialMessages.value.unreadCount,
    })
  }
</section>
<section class="card rows kvl-task-conversation-card">
  <header class="head"><h2>任务会话</h2></header>
  ${conversationList()}
</section>`;
}

/**
 * The attribute is what the click handlers look for, and its type admits nothing but data- names.
 */
function recentRow(
  attribute: `data-${string}`,
  glyph: string,
  name: string,
  { preview, time, unread }: { preview: string; time: string | undefined; unread: number },
): Markup {
  return html`<button type="button" class="row" ${attribute}>
  <i class="glyph">${icon(glyph)}</i>
  <span class="kvl-task-conversation-copy"><b>${name}</b><small>${preview}</small></span>
  <i class="end kvl-task-conversation-side"><small>${shortTimeText(time)}</small>${unreadBadge(unread)}</i>
</button>`;
}
