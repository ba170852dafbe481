import type { Id } from "../../contract/common";
import type {
  ConversationMessage,
  CountUnreadMessages,
  ListConversations,
  ListMessages,
  MarkConversationRead,
  OpenConversation,
  SendMessage,
  TaskConversation,
} from "../../contract/conversations";
import type { Reply } from "../../contract/endpoint";
import { BARRED_WORDS_REFUSAL, hasBarredWord } from "../../rules/barred-words";
import { type Asked, newId, refusal } from "../backend/demonstration";
import { readOn, threadOf as shownThread } from "../chat/thread";
import { readStoredJson, store } from "../common/storage";
import { sampleUser } from "./account";
import { taskOf } from "./tasks";

/** Conversations without a server: the publisher answers once by itself. */
export const chatAnswers = {
  "GET /conversations": (): Reply<typeof ListConversations> => ({
    items: threads().map(({ conversation }) => conversation),
    nextBefore: null,
    total: threads().length,
    unreadCount: unreadCount(),
  }),
  "POST /conversations": open,
  "GET /conversations/unread-count": (): Reply<typeof CountUnreadMessages> => ({
    count: unreadCount(),
  }),
  "GET /conversations/:id/messages": ({ id }: Asked<typeof ListMessages>): Reply<typeof ListMessages> => ({
    items: threadOf(id).messages,
  }),
  "POST /conversations/:id/messages": send,
  "POST /conversations/:id/read": ({ id }: Asked<typeof MarkConversationRead>) => {
    threadOf(id).conversation.unreadCount = 0;
    save();
  },
};

interface Thread {
  conversation: TaskConversation;
  messages: ConversationMessage[];
}

const THREADS_KEY = "korvel-chat-threads-v1";
let current: Thread[] | null = null;

/** The one last used first */
function threads(): Thread[] {
  const stored = current ?? readStoredJson(THREADS_KEY);
  current = Array.isArray(stored) ? stored : [];
  return current;
}

const unreadCount = () => threads().reduce((sum, { conversation }) => sum + conversation.unreadCount, 0);

const save = () => store(THREADS_KEY, JSON.stringify(threads()));

function threadOf(id: string): Thread {
  const thread = threads().find(({ conversation }) => conversation.id === id);
  if (!thread) throw refusal("会话不存在");
  return thread;
}

function open({ body }: Asked<typeof OpenConversation>): Reply<typeof OpenConversation> {
  const known = threads().find(({ conversation }) => conversation.taskId === body.taskId);
  if (known) return { conversation: known.conversation };
  const task = taskOf(body.taskId);
  const now = new Date().toISOString();
  const conversation: TaskConversation = {
    id: newId<"conversation">(),
    taskId: task.id,
    taskTitle: task.title,
    peer: {
      id: task.publisherId,
      publicId: task.publisherPublicId,
      displayName: task.publisherDisplayName,
      avatarUrl: task.publisherAvatarUrl,
      verified: true,
    },
    unreadCount: 0,
    createdAt: now,
    updatedAt: now,
  };
  threads().unshift({ conversation, messages: [] });
  save();
  return { conversation };
}

const REPLY = "收到，我会按照当前任务要求为你说明；请勿私下交易，完成后直接在任务页提交验证资料。";
const REPLY_AFTER_MS = 700;

function send({ id, body: { type, content } }: Asked<typeof SendMessage>): Reply<typeof SendMessage> {
  if (type === "text" && hasBarredWord(content)) throw refusal(BARRED_WORDS_REFUSAL);
  const thread = threadOf(id);
  const message = add(thread, sampleUser.id, type, content);
  const { peer } = thread.conversation;
  if (type === "text") {
    setTimeout(() => {
      if (thread.messages.some(({ senderId }) => senderId === peer.id)) return;
      add(thread, peer.id, "text", REPLY);
      void readOn(shownThread(id));
    }, REPLY_AFTER_MS);
  }
  return { message };
}

const mediaTexts = { image: "[图片]", video: "[视频]" };

function add(
  thread: Thread,
  senderId: Id<"user">,
  type: ConversationMessage["type"],
  content: string,
): ConversationMessage {
  const createdAt = new Date().toISOString();
  const message = { id: newId<"message">(), senderId, type, content, createdAt };
  const { conversation, messages } = thread;
  messages.push(message);
  conversation.lastMessage = {
    id: message.id,
    content: type === "text" ? content : mediaTexts[type],
    createdAt,
  };
  conversation.updatedAt = createdAt;
  if (senderId !== sampleUser.id) conversation.unreadCount++;
  current = [thread, ...threads().filter((other) => other !== thread)];
  save();
  return message;
}
