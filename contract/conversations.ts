import { type Static, Type } from "typebox";
import { Before, IdempotencyKey, Iso, idOf, Limit, listOf, pageOf, pathId, UserRef } from "./common";
import type { Endpoint } from "./endpoint";

export const TaskConversation = Type.Object({
  id: idOf<"conversation">(),
  taskId: idOf<"task">(),
  taskTitle: Type.String(),
  peer: Type.Object({ ...UserRef.properties, verified: Type.Boolean() }),
  unreadCount: Type.Integer(),
  lastMessage: Type.Optional(
    Type.Object({
      id: idOf<"message">(),
      /** the text, or "[图片]" or "[视频]" */
      content: Type.String(),
      createdAt: Iso,
    }),
  ),
  createdAt: Iso,
  updatedAt: Iso,
});
export type TaskConversation = Static<typeof TaskConversation>;

export const ConversationMessage = Type.Object({
  id: idOf<"message">(),
  senderId: idOf<"user">(),
  type: Type.Enum(["text", "image", "video"]),
  /** the text, or the address of the picture or video */
  content: Type.String(),
  createdAt: Iso,
});
export type ConversationMessage = Static<typeof ConversationMessage>;

export const ListConversations = {
  route: "GET /conversations",
  querystring: Type.Object({
    limit: Type.Optional(Limit),
    before: Before,
  }),
  reply: Type.Object({
    ...pageOf(TaskConversation).properties,
    /** of all pages, as is the number of unread messages */
    total: Type.Integer(),
    unreadCount: Type.Integer(),
  }),
} satisfies Endpoint;

export const OpenConversation = {
  route: "POST /conversations",
  body: Type.Object({ taskId: idOf<"task">(), peerId: idOf<"user">() }),
  reply: Type.Object({ conversation: TaskConversation }),
} satisfies Endpoint;

export const CountUnreadMessages = {
  route: "GET /conversations/unread-count",
  reply: Type.Object({ count: Type.Integer() }),
} satisfies Endpoint;

export const ListMessages = {
  route: "GET /conversations/:id/messages",
  params: pathId<"conversation">(),
  /** `after`: the last one that the reader has; an open chat asks every few seconds */
  querystring: Type.Object({ after: Type.Optional(idOf<"message">()) }),
  reply: listOf(ConversationMessage),
} satisfies Endpoint;

export const SendMessage = {
  route: "POST /conversations/:id/messages",
  params: pathId<"conversation">(),
  body: Type.Object({
    type: ConversationMessage.properties.type,
    /** a text, or the media as a data address; how long it may be depends on the type */
    content: Type.String({ minLength: 1, message: "请输入消息内容" }),
    clientRequestId: IdempotencyKey,
  }),
  reply: Type.Object({ message: ConversationMessage }),
} satisfies Endpoint;

export const MarkConversationRead = {
  route: "POST /conversations/:id/read",
  params: pathId<"conversation">(),
  body: Type.Object({ throughMessageId: Type.Optional(idOf<"message">()) }),
} satisfies Endpoint;
