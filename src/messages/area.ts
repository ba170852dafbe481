/*
 * Joins the message center to the app: what it starts, which clicks and entry names it answers,
 * what it reads, and what it offers to host pages. The notification count and the official
 * messages are kept in other modules; this object refreshes them and reads their values when
 * asked.
 */
import "./basic-server";
import "./messages.css";
import type { Area } from "../client/area";
import { refresh } from "../client/remote";
import { startContent, textsForHosts } from "./content-view";
import { openMessageCenter, startMessageCenter } from "./message-center";
import { unreadNotifications } from "./notifications";
import {
  openNotifications,
  readAllNotifications,
  readNotificationNews,
  startNotifications,
} from "./notifications-view";
import {
  markOfficialRead,
  officialMessages,
  readOfficialNews,
  setOfficialMessages,
} from "./official-messages";
import { openOfficialMessages } from "./official-view";
import { startUnreadBadges, unreadTotal } from "./unread";

/** 消息中心: what the platform has to tell the user, and its help. */
export const messages: Area = {
  start() {
    startUnreadBadges();
    startMessageCenter();
    startNotifications();
    startContent();
  },
  actions: [
    { control: "[data-phase6-notification-read-all]", run: readAllNotifications },
    {
      control: "[data-kvl-official-message-id]",
      run: ({ dataset }) => markOfficialRead(dataset.kvlOfficialMessageId ?? ""),
    },
  ],
  entries: {
    messages: openMessageCenter,
    "system-notices": openMessageCenter,
    "task-notices": openMessageCenter,
    "fund-notices": openMessageCenter,
    "appeal-notices": openMessageCenter,
  },
  read: () => refresh(unreadNotifications, officialMessages),
  // Settles when both have been read, and fails as soon as either does.
  readNews: () => Promise.all([readNotificationNews(), readOfficialNews()]),
  host: {
    korvelOpenMessageCenter: openMessageCenter,
    korvelOpenMessageNotificationThread: (status?: string) => overCenter(() => openNotifications(status)),
    korvelOpenPlatformNotificationThread: () => overCenter(openOfficialMessages),
    korvelSetOfficialMessages: setOfficialMessages,
  },
  // A function rather than an object, so that each call takes the values of that moment. The host
  // interface merges the result with the state of the other areas.
  hostState: () => ({
    content: textsForHosts(),
    officialMessages: officialMessages.value.items,
    officialUnreadCount: officialMessages.value.unreadCount,
    notificationUnreadCount: unreadNotifications.value,
    messageUnreadCount: unreadTotal(),
  }),
};

/** Back from a thread leads to the center, also when a host has opened it. */
function overCenter(openThread: () => void) {
  // The center must open first, so that the thread comes to lie over it.
  openMessageCenter();
  openThread();
}
