import type { Id } from "../../contract/common";
import type { ConversationMessage } from "../../contract/conversations";
import { ownUserId } from "../backend/account";
import { api, isRefusal } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { newest } from "../backend/newest";
import { refresh } from "../backend/remote";
import { redraw } from "../shell/redraw";
import { conversations } from "./conversations";

interface Thread {
  conversationId: string;
  /** Oldest first, as the server sent them. */
  messages: ConversationMessage[];
  /** The message up to which the server was told that the user has seen them. */
  seenThrough: Id<"message"> | null;
}

/** The conversation on the chat page. */
export let thread: Thread = { conversationId: "", messages: [], seenThrough: null };

const isOwn = ({ senderId }: ConversationMessage) => senderId === ownUserId();

export async function readThread(conversationId: string, apply = keepMessages) {
  await newest(
    `messages:${conversationId}`,
    () => api("GET /conversations/:id/messages", { id: conversationId }),
    ({ items }) => apply(conversationId, items),
  );
}

export function startThread(conversationId: string, messages: ConversationMessage[]) {
  thread = { conversationId, messages, seenThrough: null };
}

function keepMessages(conversationId: string, messages: ConversationMessage[]) {
  if (thread.conversationId !== conversationId) return;
  const hasNews = messages[messages.length - 1]?.id !== thread.messages[thread.messages.length - 1]?.id;
  thread.messages = messages;
  dropArrivedDraft();
  if (hasNews) redraw();
}

/** What is typed and not yet sent stays with its conversation and its user. */
const drafts = new Map<string, string>();
const draftKey = (conversationId: string) => `${ownUserId()}:${conversationId}`;

export const draft = () => drafts.get(draftKey(thread.conversationId)) ?? "";
export const keepDraft = (text: string) => drafts.set(draftKey(thread.conversationId), text);

/** A text that got no answer. It may have arrived all the same. */
let unanswered: { key: string; text: string; after: string } | null = null;

function dropArrivedDraft() {
  if (unanswered?.key !== draftKey(thread.conversationId)) return;
  const { key, text, after } = unanswered;
  const later = thread.messages.slice(thread.messages.findIndex(({ id }) => id === after) + 1);
  if (!later.some((message) => isOwn(message) && message.content === text)) return;
  if (drafts.get(key)?.trim() === text) drafts.delete(key);
  unanswered = null;
}

export async function sendDraft() {
  const key = draftKey(thread.conversationId);
  const text = draft().trim();
  const after = lastOwnMessageId();
  try {
    await send("text", text, text);
  } catch (error) {
    if (!isRefusal(error)) unanswered = { key, text, after };
    throw error;
  }
  // The user may have typed on meanwhile.
  if (drafts.get(key)?.trim() === text) drafts.delete(key);
  redraw();
}

const lastOwnMessageId = () => thread.messages.filter(isOwn).pop()?.id ?? "";

/**
 * Sends to the open conversation. Pressed again after a lost reply it is the same message; once that has
 * turned up in the thread, the same words are a new one. `fingerprint` tells two messages apart.
 */
export async function send(type: ConversationMessage["type"], content: string, fingerprint: string) {
  const { conversationId } = thread;
  const { message } = await keyedWrite(
    { prefix: "chat", scope: [conversationId, type, fingerprint, lastOwnMessageId()] },
    (clientRequestId) =>
      api("POST /conversations/:id/messages", {
        id: conversationId,
        body: { type, content, clientRequestId },
      }),
  );
  // What the other side wrote meanwhile stands before it.
  await readThread(conversationId).catch(() => {});
  if (thread.conversationId === conversationId && !thread.messages.some(({ id }) => id === message.id)) {
    keepMessages(conversationId, [...thread.messages, message]);
  }
}

/** Tells the server that everything in the thread was on the screen. */
export async function markSeen() {
  const opened = thread;
  const last = opened.messages[opened.messages.length - 1];
  if (!last || last.id === opened.seenThrough) return;
  const before = opened.seenThrough;
  opened.seenThrough = last.id;
  try {
    await api("POST /conversations/:id/read", {
      id: opened.conversationId,
      body: { throughMessageId: last.id },
    });
    await refresh(conversations);
  } catch {
    // Tried again when the thread is read next.
    opened.seenThrough = before;
  }
}
