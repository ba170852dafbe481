import type { Id } from "../../contract/common";
import type { ConversationMessage } from "../../contract/conversations";
import { ownUserId } from "../backend/account";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { type Remote, refresh, remote } from "../backend/remote";
import { redraw } from "../shell/redraw";
import { conversations } from "./conversations";

/** All that belongs to one conversation. Whatever takes time holds on to its thread, so it reaches no other. */
export interface Thread {
  id: Id<"conversation">;
  /** Oldest first and without a gap */
  messages: Remote<ConversationMessage[]>;
  /** Own messages that the server has confirmed. They show at once, though others may yet come before them. */
  sent: ConversationMessage[];
  /** What is typed and not yet sent */
  draft: string;
  /** The text that is on its way, and how many messages were shown when it left */
  sending?: { text: string; after: number } | undefined;
  /** The message up to which the server was told that the user has seen them */
  seenThrough?: Id<"message"> | undefined;
}

const threads = new Map<string, Thread>();

export const forgetThreads = () => threads.clear();

export function threadOf(id: Id<"conversation">): Thread {
  const messages = remote(async () => (await api("GET /conversations/:id/messages", { id })).items, []);
  const thread = threads.get(id) ?? { id, messages, sent: [], draft: "" };
  threads.set(id, thread);
  return thread;
}

export const isOwn = ({ senderId }: ConversationMessage) => senderId === ownUserId();

const lastOf = (messages: ConversationMessage[]) => messages[messages.length - 1];

function joined(known: ConversationMessage[], later: ConversationMessage[]) {
  const ids = new Set(known.map(({ id }) => id));
  return [...known, ...later.filter(({ id }) => !ids.has(id))];
}

export const shownMessages = ({ messages, sent }: Thread) => joined(messages.value, sent);

/** Reads the thread once, and from then on only what has come since. */
export async function readOn(thread: Thread) {
  const { id, messages } = thread;
  if (messages.isRead) {
    const query = { after: lastOf(messages.value)?.id };
    const { items } = await api("GET /conversations/:id/messages", { id, query });
    const all = joined(messages.value, items);
    if (all.length > messages.value.length) messages.set(all);
  } else {
    await messages.read();
  }
}

/** The field is free for the next sentence at once. Words that could not be sent come back into it. */
export async function sendDraft(thread: Thread) {
  const { id } = thread;
  const text = thread.draft.trim();
  const tidyUp = () => {
    if (thread.draft.startsWith(text)) thread.draft = thread.draft.slice(text.length).trimStart();
    redraw();
    readOn(thread).catch(() => {});
  };
  thread.draft = "";
  thread.sending = { text, after: shownMessages(thread).length };
  redraw();
  try {
    const { message } = await keyedWrite(
      { prefix: "chat", scope: [id, text], name: "消息发送", tidyUp },
      (clientRequestId) =>
        api("POST /conversations/:id/messages", {
          id,
          body: { type: "text", content: text, clientRequestId },
        }),
    );
    keepSent(thread, message);
  } catch (error) {
    thread.draft = thread.draft ? `${text} ${thread.draft}` : text;
    throw error;
  } finally {
    thread.sending = undefined;
    redraw();
  }
}

/** A read of the thread may bring the message before its own reply does. */
export function textOnItsWay(thread: Thread): string | undefined {
  const { text, after } = thread.sending ?? {};
  const since = shownMessages(thread).slice(after);
  return since.some((message) => isOwn(message) && message.content === text) ? undefined : text;
}

export function keepSent(thread: Thread, message: ConversationMessage) {
  thread.sent.push(message);
  redraw();
  // What the other side wrote meanwhile stands before it.
  readOn(thread).catch(() => {});
}

/** Tells the server that everything that was read of the thread has been on the screen. */
export async function markSeen(thread: Thread) {
  const throughMessageId = lastOf(thread.messages.value)?.id;
  const before = thread.seenThrough;
  if (!throughMessageId || throughMessageId === before) return;
  thread.seenThrough = throughMessageId;
  try {
    await api("POST /conversations/:id/read", { id: thread.id, body: { throughMessageId } });
    await refresh(conversations);
  } catch {
    // Tried again when the thread is read next.
    thread.seenThrough = before;
  }
}
