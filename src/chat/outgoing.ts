import type { Id } from "../../contract/common";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import { dropDraft, followDrafts, inTime, keepDraft, readDrafts } from "../client/drafts";
import { keyedWrite, requestKey, tidyUpLater } from "../client/keyed-writes";
import { statusMessage } from "../common/problem";
import { dataUrlOf, shrinkPicture } from "../shell/pictures";
import { redraw } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { isOwn, keepSent, readOn, shownMessages, type Thread, threadOf } from "./thread";

/** A text, picture or video on its way, or waiting for another try. */
export interface Outgoing {
  key: string;
  thread: Thread;
  /** As that of its thread when it was written: without it, the key of one in doubt is not found again. */
  prefix: string;
  type: keyof typeof names;
  /** The text itself, or the address of a preview */
  preview: string;
  /** What is sent: the text, or a data address */
  content: Promise<string>;
  /** How much of it has been sent; nothing after a failure */
  share: number | undefined;
  /** How many messages were shown when it was written */
  after: number;
}

const names = { text: "消息", image: "图片", video: "视频" };
const megabytes = { image: 8, video: 30 };

let outgoing: Outgoing[] = [];

export const outgoingByKey = (key: string | undefined) => outgoing.find((message) => message.key === key);

const BEGINNING = "chat-text:";

/** A text that has not arrived waits on the device, also over a reload. */
interface KeptText {
  key: string;
  conversationId: Id<"conversation">;
  text: string;
  /** Earlier releases did not store it. */
  prefix?: string;
}

function isKeptText(stored: unknown): stored is KeptText {
  const { key, conversationId, text } = Object(stored);
  return [key, conversationId, text].every((value) => typeof value === "string");
}

let restoring: Promise<unknown> | undefined;

export function restoreTexts(): Promise<unknown> {
  restoring ??= inTime(restore());
  return restoring;
}

async function restore() {
  const userId = ownUserId();
  const texts = (await readDrafts(BEGINNING)).filter(isKeptText);
  if (userId !== ownUserId()) return;
  for (const { key, conversationId, text, prefix = "chat" } of texts) {
    if (outgoingByKey(key)) continue;
    const thread = threadOf(conversationId);
    const content = Promise.resolve(text);
    const message = {
      key,
      thread,
      prefix,
      type: "text" as const,
      preview: text,
      content,
      share: undefined,
      after: 0,
    };
    outgoing.push(message);
    tidyUpLater(writeOf(message));
  }
  redraw();
}

/** One that another tab has sent no longer waits here. */
export const followOtherTabs = () =>
  followDrafts(BEGINNING, {
    dropped(name) {
      const message = outgoingByKey(name.slice(BEGINNING.length));
      if (message) takeOut(message);
    },
  });

export function forgetOutgoing() {
  outgoing.forEach(takeOut);
  restoring = undefined;
}

/** A read of the thread may bring a text before its own reply does: then it is not shown twice. */
export function outgoingOf(thread: Thread): Outgoing[] {
  const confirmed = new Set(thread.sent.map(({ id }) => id));
  const arrived = ({ type, preview, after, share }: Outgoing) =>
    type === "text" &&
    share !== undefined &&
    shownMessages(thread)
      .slice(after)
      .some((message) => isOwn(message) && !confirmed.has(message.id) && message.content === preview);
  return outgoing.filter((message) => message.thread === thread && !arrived(message));
}

/** The field is free for the next sentence at once. Texts are sent in the order in which they were written. */
export function sendText(thread: Thread, text: string): Promise<boolean> {
  const message = add(thread, "text", text, Promise.resolve(text));
  const sent = thread.turn.then(() => sendOutgoing(message));
  thread.turn = sent;
  return sent;
}

/** Shows it at once and sends it behind: the user may write on, or leave. */
export function sendMedium(thread: Thread, type: keyof typeof megabytes, file: File) {
  const most = megabytes[type];
  if (file.size > most * 1024 * 1024) return showToast(`${names[type]}不能超过${most}MB`);
  // A GIF is not shrunk: as a JPEG it would no longer move.
  const small = type === "image" && file.type !== "image/gif" ? shrinkPicture(file) : Promise.resolve(file);
  const content = small.then((blob) =>
    dataUrlOf(blob).catch(() => {
      throw new Error(`${names[type]}读取失败，请重新选择`);
    }),
  );
  const medium = add(thread, type, URL.createObjectURL(file), content);
  content.then(
    () => sendOutgoing(medium),
    (error) => {
      dropOutgoing(medium);
      showToast(statusMessage(error));
    },
  );
}

function add(thread: Thread, type: Outgoing["type"], preview: string, content: Promise<string>): Outgoing {
  const after = shownMessages(thread).length;
  const { prefix } = thread;
  const message = { key: requestKey(type), thread, prefix, type, preview, content, share: 0, after };
  outgoing.push(message);
  if (type === "text")
    void keepDraft(BEGINNING + message.key, {
      key: message.key,
      conversationId: thread.id,
      text: preview,
      prefix,
    });
  redraw();
  return message;
}

const writeOf = (message: Outgoing) => ({
  prefix: message.prefix,
  scope: [message.key],
  name: `${names[message.type]}发送`,
  tidyUp() {
    dropOutgoing(message);
    readOn(message.thread).catch(() => {});
  },
});

/** Tells whether it was sent. What was not stays in the conversation, and says so. */
export async function sendOutgoing(message: Outgoing): Promise<boolean> {
  const { thread, type } = message;
  const onProgress = (share: number | undefined) => {
    message.share = share;
    redraw();
  };
  onProgress(0);
  const content = await message.content;
  if (!outgoing.includes(message)) return false;
  try {
    const reply = await keyedWrite(writeOf(message), (clientRequestId) =>
      api("POST /conversations/:id/messages", {
        id: thread.id,
        body: { type, content, clientRequestId },
        ...(type !== "text" && { onProgress }),
      }),
    );
    dropOutgoing(message);
    if (type !== "text") showToast(`${names[type]}已发送`);
    keepSent(thread, reply.message);
    return true;
  } catch (error) {
    // Words are kept also after a refusal: nobody writes them twice.
    if (isRefusal(error) && type !== "text") dropOutgoing(message);
    else onProgress(undefined);
    notify(statusMessage(error));
    return false;
  }
}

export function dropOutgoing(message: Outgoing) {
  if (message.type === "text") void dropDraft(BEGINNING + message.key);
  takeOut(message);
}

function takeOut(message: Outgoing) {
  if (message.type !== "text") URL.revokeObjectURL(message.preview);
  outgoing = outgoing.filter((other) => other !== message);
  redraw();
}
