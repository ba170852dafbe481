/*
 * Simulates task conversations on a kept list of threads, each pairing a conversation with its
 * messages. A request finds its thread by id, or by task and peer, and a pair without a thread
 * gets a new one. Sample messages, the user's own and the automatic reply all pass through one
 * function, which appends the message, renews the preview and unread count, moves the thread to
 * the front and saves. The list lives in a shared record that is filled on first use, so the other
 * functions reach it through its accessor and not directly.
 */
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
import type { ServerTask } from "../../contract/tasks";
import { addHours } from "../../rules/deadlines";
import { FORBIDDEN_WORDS_REFUSAL, hasForbiddenWord } from "../../rules/forbidden-words";
import { readOn, threadOf as shownThread } from "../chat/thread";
import type { Action } from "../client/area";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { textOf } from "../personal/personal-actions";
import { showToast } from "../shell/toast";
import { sampleUser } from "./account";
import { type Kept, keep, readKept } from "./kept";
import { logOperation, published, savePublished, submissionOf } from "./publisher";
import { sampleMessages } from "./sample-submissions";
import { storedTask } from "./tasks";

/** Conversations without a server: a sample task's publisher answers once by himself, a member never. */
export const chatAnswers = {
  "GET /conversations": (): Reply<typeof ListConversations> => ({
    items: threads().map(({ conversation }) => conversation),
    nextBefore: null,
    total: threads().length,
    unreadCount: unreadCount(),
  }),
  "POST /conversations": ({
    body,
  }: SimulatedRequest<typeof OpenConversation>): Reply<typeof OpenConversation> => ({
    conversation: threadWith(body.taskId, body.peerId).conversation,
  }),
  "GET /conversations/unread-count": (): Reply<typeof CountUnreadMessages> => ({
    count: unreadCount(),
  }),
  "GET /conversations/:id/messages": ({
    id,
  }: SimulatedRequest<typeof ListMessages>): Reply<typeof ListMessages> => ({
    items: threadOf(id).messages,
  }),
  "POST /conversations/:id/messages": send,
  "POST /conversations/:id/read": ({ id }: SimulatedRequest<typeof MarkConversationRead>) => {
    // The thread is the stored object itself and not a copy, so resetting the count here is enough
    // for the save that follows.
    threadOf(id).conversation.unreadCount = 0;
    save();
  },
};

/** With a server, an empty message to a member is passed over in silence. */
export const chatActions: Action[] = [
  {
    control: "[data-member-message-send]",
    // The action applies only while the input has no text.
    when: () => !textOf("publisherMemberMessageInput"),
    run: () => showToast("请输入消息内容"),
  },
];

interface Thread {
  conversation: TaskConversation;
  messages: ConversationMessage[];
}

const THREADS_KEY = "korvel-chat-threads-v1";
const kept: Kept<Thread[]> = {};

/** The one last used first */
function threads(): Thread[] {
  // Later calls return the list in memory, so storage is read just when the record is unset.
  if (kept.record) return kept.record;
  const stored = readKept(THREADS_KEY, kept);
  // The record must be set before the samples are added: adding them calls this function again,
  // which would otherwise find no record and recurse without end.
  kept.record = Array.isArray(stored) ? stored : [];
  // A stored empty list is still an array, so the samples come in only when nothing usable was
  // stored.
  if (!Array.isArray(stored)) addSampleMessages();
  // Adding a message replaces the array in the record, so the record is read again here; a
  // variable holding the earlier array would miss the samples.
  return kept.record;
}

function addSampleMessages() {
  // Each message moves its thread to the front, so the thread of the last sample ends up first. A
  // sample with an hoursAgo of 2 is dated two hours before now.
  for (const [submissionId, side, text, hoursAgo] of sampleMessages) {
    const { taskId, memberId } = submissionOf(submissionId);
    const thread = threadWith(taskId, memberId);
    const senderId = side === "member" ? thread.conversation.peer.id : sampleUser.id;
    add(thread, senderId, "text", text, addHours(new Date(), -hoursAgo));
  }
}

const unreadCount = () => threads().reduce((sum, { conversation }) => sum + conversation.unreadCount, 0);

const save = () => keep(THREADS_KEY, threads());

function threadOf(id: string): Thread {
  // An unknown id is refused here, so callers can rely on getting a thread.
  const thread = threads().find(({ conversation }) => conversation.id === id);
  if (!thread) throw refusal("会话不存在");
  return thread;
}

function threadWith(taskId: string, peerId: string | undefined): Thread {
  const task = storedTask(taskId);
  const peer = peerOf(task, peerId);
  // Compares with the peer as resolved and not with the id passed in. A missing or unknown peerId
  // resolves to the publisher and so finds the publisher's thread instead of opening a second one.
  const known = threads().find(
    ({ conversation }) => conversation.taskId === taskId && conversation.peer.id === peer.id,
  );
  if (known) return known;
  const now = new Date().toISOString();
  const conversation: TaskConversation = {
    id: newId<"conversation">(),
    taskId: task.id,
    taskTitle: task.title,
    peer,
    unreadCount: 0,
    createdAt: now,
    updatedAt: now,
  };
  const thread = { conversation, messages: [] };
  // A thread is listed and saved as soon as it is opened, before it has a message.
  threads().unshift(thread);
  save();
  return thread;
}

const signUpOf = (taskId: string, memberId: string | undefined) =>
  published().submissions.find((signUp) => signUp.taskId === taskId && signUp.memberId === memberId);

/** A member who has signed up for the sample user's task, else the task's publisher */
function peerOf(task: ServerTask, peerId: string | undefined): TaskConversation["peer"] {
  // Without a sign-up the empty object leaves memberId undefined, and the publisher is returned
  // below.
  const { memberId, memberPublicId = "", memberName = "" } = signUpOf(task.id, peerId) ?? {};
  if (memberId) {
    return { id: memberId, publicId: memberPublicId, displayName: memberName, avatarUrl: "", verified: true };
  }
  return {
    id: task.publisherId,
    publicId: task.publisherPublicId,
    displayName: task.publisherDisplayName,
    avatarUrl: task.publisherAvatarUrl,
    verified: true,
  };
}

const REPLY = "收到，我会按照当前任务要求为你说明；请勿私下交易，完成后直接在任务页提交验证资料。";
const REPLY_AFTER_MS = 700;

function send({
  id,
  body: { type, content },
}: SimulatedRequest<typeof SendMessage>): Reply<typeof SendMessage> {
  const thread = threadOf(id);
  const { taskId, taskTitle, peer } = thread.conversation;
  // A sign-up of the peer for this task means that the sample user is writing as its publisher.
  // This decides between logging the message and answering it.
  const isToMember = signUpOf(taskId, peer.id) !== undefined;
  // Comes before the message is added, so a refused text leaves no trace in the thread. Only text
  // is checked.
  if (type === "text" && hasForbiddenWord(content)) throw refusal(FORBIDDEN_WORDS_REFUSAL);
  const message = add(thread, sampleUser.id, type, content);
  if (isToMember) {
    logOperation(
      { id: taskId, title: taskTitle },
      "member-message",
      `向会员 ${peer.displayName} 发送任务消息`,
    );
    savePublished();
  } else if (type === "text") {
    setTimeout(() => {
      // Checked when the timer fires, not on sending: of two texts sent within 700 ms, the second
      // timer finds the first one's reply and stops. An earlier message from the peer also
      // prevents the reply.
      if (thread.messages.some(({ senderId }) => senderId === peer.id)) return;
      add(thread, peer.id, "text", REPLY);
      void readOn(shownThread(id));
    }, REPLY_AFTER_MS);
  }
  return { message };
}

/**
 * Stands in for the content of an image or video in the conversation's preview.
 */
const mediaTexts = { image: "[图片]", video: "[视频]" };

function add(
  thread: Thread,
  senderId: Id<"user">,
  type: ConversationMessage["type"],
  content: string,
  at = new Date(),
): ConversationMessage {
  const createdAt = at.toISOString();
  const message = { id: newId<"message">(), senderId, type, content, createdAt };
  const { conversation, messages } = thread;
  messages.push(message);
  conversation.lastMessage = {
    id: message.id,
    content: type === "text" ? content : mediaTexts[type],
    createdAt,
  };
  conversation.updatedAt = createdAt;
  // The user's own messages do not count as unread.
  if (senderId !== sampleUser.id) conversation.unreadCount++;
  // Puts the thread first and filters it out of the rest by identity, so it is listed once.
  kept.record = [thread, ...threads().filter((other) => other !== thread)];
  save();
  return message;
}
