/*
 * Gathers the chat's parts into one area: wiring at the start, reading, news, forgetting on
 * request, and what the host may call or see. The import of `basic-server` is for its effect
 * alone, since loading it registers the supplements.
 */
import "./basic-server";
import "./chat.css";
import type { Area } from "../client/area";
import { refresh } from "../client/remote";
import { copyOf } from "../common/copy-of";
import { chatActions } from "./chat-actions";
import { startChatReport } from "./chat-report-screen";
import { closeChat, startChat } from "./chat-screen";
import {
  conversations,
  readConversationNews,
  setTaskConversations,
  unreadInConversations,
} from "./conversations";
import { followOtherTabs, forgetOutgoing, restoreTexts } from "./outgoing";
import { forgetThreads } from "./thread";

/** Conversations between a task's publisher and its workers. */
export const chat: Area = {
  start() {
    startChat();
    startChatReport();
    followOtherTabs();
  },
  actions: chatActions,
  read: () => Promise.all([refresh(conversations), restoreTexts()]),
  readNews: readConversationNews,
  // Closing comes first: it clears the shown conversation, so the screen's timer finds no thread
  // to read while the threads are forgotten.
  forget() {
    closeChat();
    forgetOutgoing();
    forgetThreads();
  },
  host: {
    korvelGetTaskConversations: () => copyOf(conversations.items),
    korvelSetTaskConversations: setTaskConversations,
  },
  hostState: () => ({ conversations: conversations.items, conversationUnreadCount: unreadInConversations() }),
};
