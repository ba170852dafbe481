/*
 * Serves the messages of one conversation, to read and to write. Both routes find the conversation
 * and the user's part in it with a single query, so an outsider gets the same answer as for an id
 * that does not exist. What is sent goes through that check, then a check of its media, then a
 * transaction. The transaction locks the conversation row, appends the message and perhaps the
 * publisher's automatic reply, and moves lastMessageId on. New ids are derived from lastMessageId,
 * so the order of the thread depends on that lock.
 */
import { and, desc, eq, gt, ne } from "drizzle-orm";
import { PICTURE_BYTES, PICTURE_MEGABYTES, UNREADABLE_PICTURE } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { type ConversationMessage, ListMessages, SendMessage } from "../../contract/conversations";
import { FORBIDDEN_WORDS_REFUSAL, hasForbiddenWord } from "../../rules/forbidden-words";
import { clock } from "../base/clock";
import { newIdAfter } from "../base/ids";
import { conflict, invalid, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { conversations, messages, tasks, users } from "../database/schema";
import { emptyNotes } from "../files/film-metadata";
import { cleanPicture } from "../files/picture-content";
import { type Content, decodeDataUrl, keepPictures, transactWithPictures } from "../files/pictures";
import { videoType } from "../files/video-type";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countRequest } from "../http/attempts";
import { largeInTurn } from "../http/large-bodies";
import { read } from "../http/transact";
import { isTakingPart, messageReply } from "./conversation-reply";

/**
 * Counting the request and checking that the sender takes part are hooked in before parsing, so a
 * refusal there comes before a body of up to 42 MB is parsed.
 */
export const threadRoutes: Routes = async (app) => {
  answer(app, ListMessages, read(listMessages));
  answer(app, SendMessage, transactWithPictures(checkTakingPart, mediaIn, sendMessage), {
    bodyLimit: BODY_BYTES,
    preParsing: [countRequest, largeInTurn(checkTakingPart)],
  });
};

/** The greatest video in base64 */
const BODY_BYTES = 42_000_000;
const MEBIBYTE = 1024 * 1024;
/**
 * 30 × 1,048,576 is 31,457,280 bytes, which base64 turns into 41,943,040 characters. That leaves
 * 56,960 of BODY_BYTES for the rest of the request, so raise both limits together.
 */
const VIDEO_MEGABYTES = 30;
const LONGEST_MESSAGE = 300;
const SHOWN_MESSAGES = 500;

/**
 * Without query.after the condition on the id drops out and the latest 500 messages are read. With
 * it, the newest 500 beyond that id are.
 */
async function listMessages(db: Database, { user, params, query, origin }: Asked<typeof ListMessages>) {
  await findConversation(db, params.id, user.id);
  const newest = await db
    .select()
    .from(messages)
    .where(and(eq(messages.threadId, params.id), query.after && gt(messages.id, query.after)))
    .orderBy(desc(messages.id))
    .limit(SHOWN_MESSAGES);
  // The query runs from the newest down so that the limit cuts off the oldest; the reply is turned
  // round to run forward in time.
  return { items: newest.reverse().map((message) => messageReply(message, origin)) };
}

async function findConversation(db: Database | Tx, id: Id<"conversation">, userId: Id<"user">) {
  const [conversation] = await db
    .select()
    .from(conversations)
    .where(and(eq(conversations.id, id), isTakingPart(userId)));
  if (!conversation) throw notFound("会话不存在");
  return conversation;
}

/**
 * Uses only the user and the path, never the body, so it can run before the body has been parsed.
 */
const checkTakingPart = (db: Database, { user, params }: Asked<typeof SendMessage>) =>
  findConversation(db, params.id, user.id);

async function sendMessage(
  tx: Tx,
  { user, params, body, origin }: Asked<typeof SendMessage>,
  media: Id<"file">[],
): Promise<{ message: ConversationMessage }> {
  // Looked up once more inside the transaction, which also tells which side the sender is on.
  const { memberId, publisherId, taskId } = await findConversation(tx, params.id, user.id);
  await checkReader(tx, user.id === memberId ? publisherId : memberId);
  const content = body.type === "text" ? checkText(body.content) : { files: media };
  // For a text the list of media is empty.
  await keepPictures(tx, media);
  // Messages are numbered one after the other: whoever has seen one has seen all with smaller ids.
  const conversation = await only(
    tx.select().from(conversations).where(eq(conversations.id, params.id)).for("update"),
  );
  let last = await append(tx, conversation.lastMessageId, {
    threadId: params.id,
    authorId: user.id,
    type: body.type,
    ...content,
  });
  // Built before the automatic reply is appended: the sender gets back their own message, not the
  // publisher's answer.
  const reply = { message: messageReply(last, origin) };

  // autoReplied comes from the locked row. Read before the lock, two first messages sent at once
  // could both find it false and be answered twice.
  const answer = user.id === memberId && !conversation.autoReplied && (await automaticReply(tx, taskId));
  if (answer) {
    last = await append(tx, last.id, { threadId: params.id, authorId: publisherId, content: answer });
  }
  // autoReplied turns true with the member's first message even if no reply was ready, so one
  // prepared later is not sent in this conversation.
  await tx
    .update(conversations)
    .set({
      lastMessageId: last.id,
      updatedAt: clock.now(),
      autoReplied: conversation.autoReplied || user.id === memberId,
    })
    .where(eq(conversations.id, params.id));
  return reply;
}

/** Whoever cannot sign in, if only for a while, answers nobody in time: the writer hears where help is. */
async function checkReader(tx: Tx, id: Id<"user">) {
  // An id without a row counts as zero as well and is refused like an inactive account.
  if ((await tx.$count(users, and(eq(users.id, id), eq(users.status, "active")))) === 0)
    throw conflict("对方账号已停用或注销，收不到消息；需要帮助请联系客服");
}

/**
 * The length is in UTF-16 units: 300 Chinese characters pass, while many emoji count as two or
 * more.
 */
function checkText(text: string) {
  if (text.length > LONGEST_MESSAGE) throw invalid(`消息不能超过${LONGEST_MESSAGE}字`);
  if (hasForbiddenWord(text)) throw invalid(FORBIDDEN_WORDS_REFUSAL);
  return { content: text };
}

/**
 * Sizes are measured on the decoded bytes, not on the longer base64 text. A text message yields no
 * content to store.
 */
async function mediaIn({ type, content }: Asked<typeof SendMessage>["body"]): Promise<Content[]> {
  if (type === "text") return [];
  const bytes = await decodeDataUrl(content);
  if (type === "video") {
    if (bytes.length > VIDEO_MEGABYTES * MEBIBYTE) throw invalid(`视频不能超过${VIDEO_MEGABYTES}MB`);
    // The type is read from the bytes themselves; what the sender calls a video does not decide
    // it.
    const contentType = videoType(bytes);
    if (!contentType || !emptyNotes(bytes, contentType)) throw invalid("视频无法识别，请重新选择");
    return [{ purpose: "chat_media", contentType, bytes }];
  }
  if (bytes.length > PICTURE_BYTES) throw invalid(`图片不能超过${PICTURE_MEGABYTES}MB`);
  // What is passed on is the result of cleanPicture, not the bytes that were sent.
  const picture = await cleanPicture(bytes);
  if (!picture) throw invalid(UNREADABLE_PICTURE);
  return [{ purpose: "chat_media", ...picture }];
}

/**
 * The caller must hold the lock on the conversation and pass its latest message id, or null for an
 * empty thread; otherwise two messages could be numbered after the same one.
 */
function append(
  tx: Tx,
  lastId: Id<"message"> | null,
  values: Omit<typeof messages.$inferInsert, "id" | "threadType">,
) {
  const message = { id: newIdAfter<"message">(lastId), threadType: "conversation" as const, ...values };
  return only(tx.insert(messages).values(message).returning());
}

/**
 * What the publisher has prepared for a worker's first message. It obeys the same rule as every text, and goes with a
 * task that the platform has taken down.
 */
async function automaticReply(tx: Tx, taskId: Id<"task">): Promise<string> {
  const [task] = await tx
    .select({ settings: tasks.settings })
    .from(tasks)
    .where(and(eq(tasks.id, taskId), ne(tasks.status, "violated")));
  // A violated task gives no row and a task may have no autoReply; both end as a disabled reply.
  // The empty string is falsy, so sendMessage then appends nothing.
  const { enabled, message } = task?.settings.autoReply ?? { enabled: false, message: "" };
  return enabled && !hasForbiddenWord(message) ? message : "";
}
