import "./chat.css";
import type { Area } from "../backend/area";
import { startChatReport } from "./chat-report-screen";
import { startChat } from "./chat-screen";
import { conversations, setTaskConversations } from "./conversations";
import { messageActions } from "./message-actions";
import { openMessageCenter } from "./message-center";
import {
  officialMessages,
  syncUnreadCounts,
  unreadInConversations,
  unreadNotifications,
  unreadTotal,
} from "./unread-counts";

/** Conversations between a task's publisher and its workers. */
export const chat: Area = {
  start() {
    startChat();
    startChatReport();
  },
  actions: messageActions,
  entries: { messages: openMessageCenter },
  read: syncUnreadCounts,
  readNews: syncUnreadCounts,
  host: { korvelSetTaskConversations: setTaskConversations },
  hostState: () => ({
    conversations: conversations.value,
    officialMessages: officialMessages.value.items,
    conversationUnreadCount: unreadInConversations(),
    officialUnreadCount: officialMessages.value.unreadCount,
    notificationUnreadCount: unreadNotifications.value,
    messageUnreadCount: unreadTotal(),
  }),
};
