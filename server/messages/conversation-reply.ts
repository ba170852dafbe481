/*
 * Turns rows of conversations and messages into the replies that the app receives. A conversation
 * has two sides, the member and the publisher, and the SQL picks the peer and the read mark
 * according to which of them `userId` is. `isTakingPart` and `unreadMessages` are fragments for
 * queries that select from `conversations`, and `conversationReplies` combines both.
 */
import { and, desc, eq, inArray, or, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { ConversationMessage, TaskConversation } from "../../contract/conversations";
import type { Database, Tx } from "../database/connection";
import { conversations, messages, tasks, users } from "../database/schema";
import { picturePath } from "../http/picture-address";
import { userReference, userReferenceColumns } from "../records/users";

/** Some of the user's conversations as that side sees them, latest activity first. */
export async function conversationReplies(
  db: Database | Tx,
  userId: Id<"user">,
  origin: string,
  ids: Id<"conversation">[],
): Promise<TaskConversation[]> {
  // Ids of conversations in which the user has no part are left out without an error, so the
  // result may be shorter than `ids`, and its order is that of activity. The left join keeps
  // conversations that have no message yet.
  const rows = await db
    .select({
      conversation: conversations,
      taskTitle: tasks.title,
      peer: { ...userReferenceColumns, identityStatus: users.identityStatus },
      lastMessage: messages,
      unreadCount: unreadMessages(userId),
    })
    .from(conversations)
    .innerJoin(tasks, eq(tasks.id, conversations.taskId))
    .innerJoin(
      users,
      sql`${users.id} = CASE WHEN ${conversations.memberId} = ${userId} THEN ${conversations.publisherId} ELSE ${conversations.memberId} END`,
    )
    .leftJoin(messages, eq(messages.id, conversations.lastMessageId))
    .where(and(isTakingPart(userId), inArray(conversations.id, ids)))
    .orderBy(desc(conversations.updatedAt), desc(conversations.id));
  // Without a last message the spread adds nothing, and the key is absent instead of null.
  return rows.map(({ conversation, taskTitle, peer, lastMessage, unreadCount }) => ({
    id: conversation.id,
    taskId: conversation.taskId,
    taskTitle,
    peer: { ...userReference(peer, origin), verified: peer.identityStatus === "verified" },
    unreadCount,
    ...(lastMessage && {
      lastMessage: {
        id: lastMessage.id,
        content: mediaNames[lastMessage.type] ?? lastMessage.content,
        createdAt: lastMessage.createdAt.toISOString(),
      },
    }),
    createdAt: conversation.createdAt.toISOString(),
    updatedAt: conversation.updatedAt.toISOString(),
  }));
}

/**
 * Types that are not listed here, such as text, show their own content.
 */
const mediaNames: Record<string, string> = { image: "[图片]", video: "[视频]" };

export function isTakingPart(userId: Id<"user">) {
  return or(eq(conversations.memberId, userId), eq(conversations.publisherId, userId));
}

/** How many of the other side's messages stand behind the user's read mark. */
export function unreadMessages(userId: Id<"user">): SQL<number> {
  // Whoever is not the member gets the publisher's mark, so the query itself has to be restricted
  // with `isTakingPart`.
  const own = sql`CASE WHEN ${conversations.memberId} = ${userId} THEN ${conversations.memberRead} ELSE ${conversations.publisherRead} END`;
  // A side that has read nothing has no mark. Comparing with NULL would lead to the ELSE branch,
  // and an unread conversation would report 0.
  const mark = sql`coalesce(${own}, '00000000-0000-0000-0000-000000000000')`;
  // Most conversations are read to their end, and then nothing has to be counted.
  return sql<number>`CASE WHEN ${conversations.lastMessageId} > ${mark} THEN (
    SELECT count(*)::int FROM messages unread
    WHERE unread.thread_id = ${conversations}.id AND unread.author_id <> ${userId} AND unread.id > ${mark}
  ) ELSE 0 END`;
}

/**
 * Gives the full content, unlike the list above, which names media only by type.
 */
export function messageReply(message: typeof messages.$inferSelect, origin: string): ConversationMessage {
  // Only the first file is used. With one, the content is its address under `origin`; without, it
  // is the stored text.
  const [fileId] = message.files;
  return {
    id: message.id,
    senderId: message.authorId,
    type: message.type as ConversationMessage["type"],
    content: fileId ? origin + picturePath(fileId) : message.content,
    createdAt: message.createdAt.toISOString(),
  };
}
