import { type Static, Type } from "typebox";
import { Before, Iso, idOf, Limit, Nothing, nullable, pageOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";

export const MessageType = Type.Enum([
  "security",
  "identity",
  "binding",
  "task",
  "task_status",
  "application",
  "wallet",
  "report",
  "appeal",
  "system",
  "product_order",
  "membership",
]);
export type MessageType = Static<typeof MessageType>;

/** What a notice is about. Where that leads its reader: `src/messages/destinations.ts`. */
export const NoticeSubject = Type.Enum([
  "application", // for its worker
  "submission", // the same sign-up, for the publisher who reviews it
  "task",
  "task_violation",
  "order_dispute",
  "support_ticket",
  "device_case",
  "identity_verification",
  "binding",
  "withdrawal",
  "bounty_withdrawal",
  "payment",
  "refund",
  "product_order", // in older notices
  "membership",
  "inventory", // its id is the kind of stock, in older notices the user
  "reward",
  "report",
  "user",
]);
export type NoticeSubject = Static<typeof NoticeSubject>;

export const Severity = Type.Enum(["info", "success", "warning", "critical"]);
export type Severity = Static<typeof Severity>;

/** A message from platform staff to one user */
export const OfficialMessage = Type.Object({
  id: idOf<"notice">(),
  type: MessageType,
  title: Type.String(),
  body: Type.String(),
  createdAt: Iso,
  /** absent while unread */
  readAt: Type.Optional(Iso),
});
export type OfficialMessage = Static<typeof OfficialMessage>;

export const Notification = Type.Object({
  ...OfficialMessage.properties,
  severity: Severity,
  /** What it is about, and so where it leads */
  data: nullable(Type.Object({ entityType: NoticeSubject, entityId: Type.String() })),
});
export type Notification = Static<typeof Notification>;

export const ListNotifications = {
  route: "GET /notifications",
  querystring: Type.Object({
    status: Type.Optional(Type.Enum(["all", "unread", "read"])),
    limit: Type.Optional(Limit),
    before: Before,
  }),
  reply: pageOf(Notification),
} satisfies Endpoint;

export const CountUnreadNotifications = {
  route: "GET /notifications/unread-count",
  reply: Type.Object({ count: Type.Integer() }),
} satisfies Endpoint;

export const MarkNotificationRead = {
  route: "POST /notifications/:id/read",
  params: pathId<"notice">(),
  body: Nothing,
  reply: Type.Object({ notification: Notification }),
} satisfies Endpoint;

export const MarkAllNotificationsRead = {
  route: "POST /notifications/read-all",
  /** The newest one that the reader has before them: what came later stays unread. */
  body: Type.Object({ throughId: Type.Optional(idOf<"notice">()) }),
  reply: Type.Object({ updatedCount: Type.Integer() }),
} satisfies Endpoint;

export const ListOfficialMessages = {
  route: "GET /official-messages",
  querystring: Type.Object({ limit: Type.Optional(Limit) }),
  reply: Type.Object({
    items: Type.Array(OfficialMessage),
    unreadCount: Type.Integer(),
  }),
} satisfies Endpoint;

export const ReadOfficialMessage = {
  route: "GET /official-messages/:id",
  params: pathId<"notice">(),
  reply: Type.Object({ message: OfficialMessage }),
} satisfies Endpoint;

export const MarkOfficialMessageRead = {
  route: "POST /official-messages/:id/read",
  params: pathId<"notice">(),
  body: Nothing,
  reply: Type.Object({ readAt: Iso }),
} satisfies Endpoint;
