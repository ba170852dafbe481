import type { Id } from "../../contract/common";
import type { ConversationMessage } from "../../contract/conversations";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { type Remote, refresh, remote } from "../client/remote";
import { redraw } from "../shell/redraw";
import { conversations } from "./conversations";

/** All that belongs to one conversation. Whatever takes time holds on to its thread, so it reaches no other. */
export interface Thread {
  id: Id<"conversation">;
  /** Oldest first and without a gap */
  messages: Remote<ConversationMessage[]>;
  /** Own messages that the server has confirmed. They show at once, though others may yet come before them. */
  sent: ConversationMessage[];
  /** What the keys of new messages begin with: it names the page on which the user writes. */
  prefix: string;
  /** Ends when all texts written so far have been sent, or have failed */
  turn: Promise<unknown>;
  /** The message up to which the server was told that the user has seen them; null where there was none */
  seenThrough?: Id<"message"> | null | undefined;
}

const threads = new Map<string, Thread>();

export const forgetThreads = () => threads.clear();

export function threadOf(id: Id<"conversation">): Thread {
  const messages = remote(async () => (await api("GET /conversations/:id/messages", { id })).items, []);
  const thread = threads.get(id) ?? { id, messages, sent: [], prefix: "chat", turn: Promise.resolve() };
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

export function keepSent(thread: Thread, message: ConversationMessage) {
  thread.sent.push(message);
  redraw();
  // The other side may have written something before this message that has not been read yet.
  readOn(thread).catch(() => {});
}

/** Tells the server that everything that was read of the thread has been on the screen. */
export async function markSeen(thread: Thread) {
  const throughMessageId = lastOf(thread.messages.value)?.id ?? null;
  const before = thread.seenThrough;
  if (!thread.messages.isRead || throughMessageId === before) return;
  thread.seenThrough = throughMessageId;
  try {
    const body = throughMessageId ? { throughMessageId } : {};
    await api("POST /conversations/:id/read", { id: thread.id, body });
    await refresh(conversations);
  } catch {
    // Tried again when the thread is read next.
    thread.seenThrough = before;
  }
}
