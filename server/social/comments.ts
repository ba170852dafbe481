/*
 * Lists, adds and removes the comments under the posts of the feed. A comment is a row of messages
 * whose threadId is the post's id and whose threadType is "discover_post". Listing and writing
 * first go through checkPost, so a post outside the feed neither shows nor takes comments.
 * Deleting only sets removedAt, and isShownComment then leaves the row out of lists and counts.
 */
import { and, desc, eq } from "drizzle-orm";
import { DeleteComment, type DiscoverComment, ListComments, WriteComment } from "../../contract/discover";
import { FORBIDDEN_WORDS_REFUSAL, hasForbiddenWord } from "../../rules/forbidden-words";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { invalid, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { messages, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { read, transact } from "../http/transact";
import { userReference, userReferenceColumns } from "../records/users";
import { checkPost, isShownComment } from "./posts";

export const commentRoutes: Routes = async (app) => {
  answer(app, ListComments, read(listComments));
  answer(app, WriteComment, transact(writeComment), thirtyAMinute);
  answer(app, DeleteComment, transact(deleteComment));
};

async function listComments(db: Database, { params, origin }: Asked<typeof ListComments>) {
  await checkPost(db, params.id);
  // At most 200 come back, highest id first. There is no cursor, so this route does not reach the
  // rest. The filter isShownComment reads the author's status and so depends on the join in
  // selectComments.
  const rows = await selectComments(db)
    .where(and(eq(messages.threadId, params.id), isShownComment))
    .orderBy(desc(messages.id))
    .limit(200);
  return { items: rows.map((row) => commentReply(row, origin)) };
}

async function writeComment(tx: Tx, { user, params, body, origin }: Asked<typeof WriteComment>) {
  await checkPost(tx, params.id);
  if (hasForbiddenWord(body.content)) throw invalid(FORBIDDEN_WORDS_REFUSAL);
  const id = newId<"message">();
  await tx.insert(messages).values({
    id,
    threadType: "discover_post",
    threadId: params.id,
    authorId: user.id,
    content: body.content,
  });
  // Read back inside the transaction through the same select as the list, which also supplies the
  // createdAt that the insert left to the database.
  return { comment: commentReply(await only(selectComments(tx).where(eq(messages.id, id))), origin) };
}

async function deleteComment(tx: Tx, { user, params }: Asked<typeof DeleteComment>) {
  // The conditions are the permission check: an unknown id, another user's comment and a message
  // of another thread type all match no row and get the same answer.
  const removed = await tx
    .update(messages)
    .set({ removedAt: clock.now() })
    .where(
      and(
        eq(messages.id, params.id),
        eq(messages.threadType, "discover_post"),
        eq(messages.authorId, user.id),
      ),
    )
    .returning({ id: messages.id });
  if (removed.length === 0) throw notFound("评论不存在或已被移除");
  return {};
}

function selectComments(db: Database | Tx) {
  return db
    .select({
      id: messages.id,
      user: userReferenceColumns,
      content: messages.content,
      createdAt: messages.createdAt,
    })
    .from(messages)
    .innerJoin(users, eq(users.id, messages.authorId));
}

type CommentRow = Awaited<ReturnType<typeof selectComments>>[number];

function commentReply({ user, createdAt, ...comment }: CommentRow, origin: string): DiscoverComment {
  return { ...comment, user: userReference(user, origin), createdAt: createdAt.toISOString() };
}
