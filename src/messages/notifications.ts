import type { Notification } from "../../contract/notifications";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { refresh, remote } from "../client/remote";
import { serverNow } from "../common/server-time";

export const filters = { all: "全部", unread: "未读", read: "已读" };
export type NotificationFilter = keyof typeof filters;

const listOf = (status: NotificationFilter) =>
  paged(({ before }) => api("GET /notifications", { query: { status, limit: 20, before } }));

/** A list for each filter: a late reply cannot stand under another tab. */
export const notifications = { all: listOf("all"), unread: listOf("unread"), read: listOf("read") };

/** Of which list the message center shows the newest. Only hosts ask for another. */
export const centerChoice = { filter: "all" as NotificationFilter };

export const filterNamed = (name: unknown): NotificationFilter =>
  name === "unread" || name === "read" ? name : "all";

export const unreadNotifications = remote(
  async () => (await api("GET /notifications/unread-count")).count,
  0,
);

export async function markRead({ id }: Notification) {
  const { notification } = await api("POST /notifications/:id/read", { id, body: {} });
  changeAll((other) => (other.id === id ? { ...other, readAt: now(), ...notification } : other));
  await refresh(unreadNotifications);
}

/** Marks the newest one that has been shown and all older ones, and tells how many there were. */
export async function markAllRead(): Promise<number> {
  const newest = Object.values(notifications).flatMap(({ items }) => items.slice(0, 1).map(({ id }) => id));
  const throughId = newest.sort().pop();
  const { updatedCount } = await api("POST /notifications/read-all", {
    body: throughId ? { throughId } : {},
  });
  const readAt = now();
  changeAll((notification) =>
    throughId && notification.id <= throughId ? { readAt, ...notification } : notification,
  );
  unreadNotifications.set(Math.max(0, unreadNotifications.value - updatedCount));
  return updatedCount;
}

const now = () => new Date(serverNow()).toISOString();

function changeAll(changed: (notification: Notification) => Notification) {
  for (const list of Object.values(notifications)) list.change((items) => items.map(changed));
}
