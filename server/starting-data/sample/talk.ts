/*
 * Writes messages and posts straight into the tables. Private messages and comments share the
 * messages table and are told apart by threadType; only private messages also keep a conversation
 * row up to date, with its last message and read marks. A comment needs the id that post returns.
 */
import { and, eq } from "drizzle-orm";
import type { Id } from "../../../contract/common";
import { clock } from "../../base/clock";
import { newId } from "../../base/ids";
import type { Tx } from "../../database/connection";
import { conversations, discoverPosts, messages } from "../../database/schema";

type UserId = Id<"user">;

/** A message about a task; whoever writes has read what came before. */
export async function writeMessage(
  tx: Tx,
  { taskId, memberId, publisherId }: { taskId: Id<"task">; memberId: UserId; publisherId: UserId },
  authorId: UserId,
  content: string,
) {
  const ofTask = and(eq(conversations.taskId, taskId), eq(conversations.memberId, memberId));
  // The first message creates the conversation and later ones meet the existing row. The id is
  // then selected separately, because an insert that does nothing returns no row.
  await tx.insert(conversations).values({ taskId, memberId, publisherId }).onConflictDoNothing();
  const [conversation] = await tx.select({ id: conversations.id }).from(conversations).where(ofTask);
  const threadId = conversation?.id as Id<"conversation">;
  const id = newId<"message">();
  await tx.insert(messages).values({ id, threadType: "conversation", threadId, authorId, content });
  await tx
    .update(conversations)
    .set({
      lastMessageId: id,
      updatedAt: clock.now(),
      [authorId === memberId ? "memberRead" : "publisherRead"]: id,
    })
    .where(ofTask);
}

export async function post(tx: Tx, values: Omit<typeof discoverPosts.$inferInsert, "id">) {
  const id = newId<"post">();
  await tx.insert(discoverPosts).values({ id, ...values });
  return id;
}

export async function comment(tx: Tx, threadId: Id<"post">, authorId: UserId, content: string) {
  await tx.insert(messages).values({ threadType: "discover_post", threadId, authorId, content });
}
