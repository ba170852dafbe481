import { type Static, Type } from "typebox";
import { Empty, IdempotencyKey, Iso, idOf, listOf, pathId, UserRef } from "./common";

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
  response: { 200: listOf(TaskConversation) },
};

export const OpenConversation = {
  body: Type.Object({ taskId: idOf<"task">(), peerId: idOf<"user">() }),
  response: { 200: Type.Object({ conversation: TaskConversation }) },
};

export const CountUnreadMessages = {
  response: { 200: Type.Object({ count: Type.Integer() }) },
};

export const ListMessages = {
  params: pathId<"conversation">(),
  response: { 200: listOf(ConversationMessage) },
};

export const SendMessage = {
  params: pathId<"conversation">(),
  body: Type.Object({
    type: ConversationMessage.properties.type,
    /** a text, or the media as a data address; how long it may be depends on the type */
    content: Type.String({ minLength: 1, message: "请输入消息内容" }),
    clientRequestId: IdempotencyKey,
  }),
  response: { 200: Type.Object({ message: ConversationMessage }) },
};

export const MarkConversationRead = {
  params: pathId<"conversation">(),
  body: Type.Object({ throughMessageId: Type.Optional(idOf<"message">()) }),
  response: { 200: Empty },
};
