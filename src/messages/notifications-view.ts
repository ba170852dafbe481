import type { Notification } from "../../contract/notifications";
import { refresh } from "../client/remote";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { openEntry } from "../shell/entries";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { openService, servicePage } from "../shell/service-page";
import { notify } from "../shell/toast";
import { readOrTell } from "../shell/views";
import { destinationOf } from "./destinations";
import { severityLabels, titleOf, typeLabel } from "./labels";
import {
  centerChoice,
  filterNamed,
  filters,
  markAllRead,
  markRead,
  type NotificationFilter,
  notifications,
  unreadNotifications,
} from "./notifications";
import { backToCenter, threadHead } from "./parts";

const KIND = "message-notifications";

let filter: NotificationFilter = "all";
/** Coming back from one notification, the list 未读 stays as it was: read anew, it would lose the reader's place. */
let keepsList = false;

export function startNotifications() {
  const page = byId("kvlRealServicePage");
  const on = (name: string, handle: (notification: Notification) => void) =>
    onInside(page, "click", `[${name}]`, (control) => {
      const notification = notifications[filter].items.find(({ id }) => id === control.getAttribute(name));
      if (notification) handle(notification);
    });
  on("data-phase6-notification-id", openNotification);
  on("data-notification-lead", follow);
  onInside(page, "click", "[data-notification-follow]", () => opened && follow(opened));
  onInside(page, "click", "[data-kvl-platform-thread-back]", servicePage.back);
  onInside(page, "click", "[data-phase6-notification-status]", ({ dataset }) => {
    choose(dataset.phase6NotificationStatus);
    void readOrTell({ read: readList });
  });
}

export function openNotifications(status?: string) {
  choose(status);
  keepsList = false;
  openService({ kind: KIND, title: "消息通知", draw: drawList, read: readList });
}

function choose(status: string | undefined) {
  filter = filterNamed(status);
  notifications[filter].rewind();
  redraw();
}

async function readList() {
  if (keepsList) keepsList = false;
  else await readTogether(notifications[filter], unreadNotifications);
}

/** Asks for the number alone, and for a list only when that has changed while the list is shown. */
export async function readNotificationNews() {
  const before = unreadNotifications.value;
  await unreadNotifications.read();
  if (unreadNotifications.value === before) return;
  const kind = servicePage.shown()?.kind;
  if (kind === KIND || kind === "notifications")
    await notifications[kind === KIND ? filter : centerChoice.filter].read();
}

function drawList(): Markup {
  const list = notifications[filter];
  const unread = unreadNotifications.value;
  return html`${threadHead("megaphone", "消息通知", "任务、资金、订单与账号状态通知统一汇总在这里", unreadNotifications.isRead && (unread > 0 ? `未读 ${unread}` : "全部已读"))}
<section class="card rows message-records">
  <header class="head"><h2>通知记录</h2><button type="button" class="link" data-phase6-notification-read-all>全部已读</button></header>
  <nav class="tabs" aria-label="筛选通知">${Object.entries(filters).map(
    ([status, name]) =>
      html`<button type="button" class="${status === filter && "on"}" aria-pressed="${String(status === filter)}" data-phase6-notification-status="${status}">${name}</button>`,
  )}</nav>
  ${whenRead(
    list,
    () =>
      list.items.length === 0
        ? html`<p class="kvl-real-empty">当前筛选下暂无消息通知</p>`
        : html`<ul>${list.items.map(row)}</ul>${moreOf(list, { text: "加载更早通知", attribute: "data-phase6-notification-more" })}`,
    "正在读取消息通知…",
  )}
</section>
${backToCenter()}`;
}

/** What was refused or waits for the reader is seen without reading. */
function iconOf({ severity, data }: Notification): string {
  if (data?.entityType === "reward") return "gift";
  return severity === "warning" || severity === "critical" ? "alert" : "megaphone";
}

function row(notification: Notification): Markup {
  const { id, type, body, createdAt, readAt } = notification;
  const destination = destinationOf(notification);
  return html`<li class="message-record" data-key="${id}">
  <button type="button" class="row ${!readAt && "unread"}" data-phase6-notification-id="${id}">
    <i class="glyph ${readAt && "plain"}">${icon(iconOf(notification))}${!readAt && html`<i class="badge dot" role="img" aria-label="未读"></i>`}</i>
    <span><b>${titleOf(notification)}</b><span class="copy short fine">${body}</span></span>${icon("next", "small")}
  </button>
  <p><small>${dotted(typeLabel(type), secondText(createdAt))}</small>${destination && html`<button type="button" class="link" data-notification-lead="${id}">${destination.text}</button>`}</p>
</li>`;
}

/** It stays as it was opened, whatever becomes of the list meanwhile. */
let opened: Notification | undefined;

function openNotification(notification: Notification) {
  opened = notification;
  openService({
    kind: "message-detail",
    id: notification.id,
    title: "消息详情",
    draw: () => fullText(notification),
    left() {
      opened = undefined;
      keepsList = filter === "unread";
    },
  });
  markBehind(notification);
}

function fullText(notification: Notification): Markup {
  const { type, body, createdAt, severity } = notification;
  const destination = destinationOf(notification);
  return html`<article class="card message-text">
  <h2>${titleOf(notification)}</h2><small>${typeLabel(type)}</small>
  <p class="lines">${body}</p>
  <small>${dotted(secondText(createdAt), severityLabels[severity] ?? severityLabels.info)}</small>
</article>
${destination && html`<button type="button" class="btn primary wide" data-notification-follow>${destination.text}</button>`}
<button type="button" class="btn quiet wide" data-kvl-platform-thread-back>返回消息通知</button>`;
}

function follow(notification: Notification) {
  const destination = destinationOf(notification);
  if (!destination) return;
  // The opened notification was marked as read when it was opened.
  if (notification !== opened) markBehind(notification);
  openEntry(destination.entry, { id: notification.data?.entityId });
}

/** In the background: nobody has to wait for the mark to read on, and without it the notification only stays unread. */
function markBehind(notification: Notification) {
  if (!notification.readAt) markRead(notification).catch((error) => notify(statusMessage(error)));
}

export async function readAllNotifications() {
  if (!confirm("确认把当前账号的全部通知标记为已读吗？")) return;
  const count = await markAllRead();
  // The count is 0 when an earlier press has marked them all and only its reply was lost.
  notify(count > 0 ? `已标记 ${count} 条通知` : "通知均已读");
  void refresh(unreadNotifications).then(() => {
    // What has come meanwhile stays unread and is counted in the head: the list must show it. Without any, 未读 keeps
    // the rows that the reader has before him.
    if (filter !== "unread" || unreadNotifications.value > 0) void refresh(notifications[filter]);
  });
}
