/*
 * Serves the endpoints for listing and opening conversations, counting unread messages and marking
 * them read. Listing, counting and marking keep to rows that isTakingPart admits for the user,
 * while opening works out for itself which task and member the conversation belongs to. Listing
 * and opening end in conversationReplies, which builds the reply from conversation ids. What has
 * been read is kept on the conversation row, in one column for the member and one for the
 * publisher.
 */
import { and, count, desc, eq, inArray, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import {
  CountUnreadMessages,
  ListConversations,
  MarkConversationRead,
  OpenConversation,
} from "../../contract/conversations";
import { conflict, notFound } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { applications, conversations, messages, tasks } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read, transact } from "../http/transact";
import { liveStatuses } from "../tasks/viewed-tasks";
import { conversationReplies, isTakingPart, unreadMessages } from "./conversation-reply";

export const conversationRoutes: Routes = async (app) => {
  answer(app, ListConversations, read(listConversations));
  answer(app, OpenConversation, transact(openConversation));
  answer(app, CountUnreadMessages, read(countUnreadMessages));
  answer(app, MarkConversationRead, transact(markRead));
};

async function listConversations(db: Database, { user, query, origin }: Asked<typeof ListConversations>) {
  const limit = limitOf(query, 100, 50);
  const { id, updatedAt } = conversations;
  const [places, totals] = await Promise.all([
    db
      .select({ id, updatedAt })
      .from(conversations)
      .where(and(isTakingPart(user.id), query.before ? isBefore(query.before) : undefined))
      .orderBy(desc(updatedAt), desc(id))
      .limit(limit + 1),
    totalsOf(db, user.id),
  ]);
  // One row more than the limit was asked for, so that cutPage can tell whether another page
  // follows. The key has the same two columns, in the same order, as the sorting and isBefore.
  const { rows, nextBefore } = cutPage(places, limit, (place) => [place.updatedAt, place.id]);
  const ids = rows.map((place) => place.id);
  return { items: await conversationReplies(db, user.id, origin, ids), nextBefore, ...totals };
}

function isBefore(mark: string) {
  const { time, id } = keysBefore(mark, "time");
  // Compares the time first and the id only when times are equal, as the list is sorted. After a
  // mark of (12:00, b), the row (12:00, a) still comes and (12:00, c) does not. By time alone,
  // conversations of the same moment could be lost at a page border.
  return sql`(${conversations.updatedAt}, ${conversations.id}) < (${new Date(time)}, ${id})`;
}

function totalsOf(db: Database, userId: Id<"user">) {
  // Without conversations sum gives null, which becomes 0.
  const unreadCount = sql<number>`coalesce(sum(${unreadMessages(userId)}), 0)::int`;
  return only(db.select({ total: count(), unreadCount }).from(conversations).where(isTakingPart(userId)));
}

async function openConversation(tx: Tx, { user, body, origin }: Asked<typeof OpenConversation>) {
  const [task] = await tx
    .select({ id: tasks.id, publisherId: tasks.publisherId })
    .from(tasks)
    .where(eq(tasks.id, body.taskId));
  if (!task) throw notFound("任务不存在");
  // Both sides must arrive at the same row: publisher P asking for M and M asking for P both give
  // member M.
  const memberId = user.id === task.publisherId ? body.peerId : user.id;
  if (user.id !== task.publisherId && body.peerId !== task.publisherId) throw notFound("会话对象不存在");

  const pair = and(eq(conversations.taskId, task.id), eq(conversations.memberId, memberId));
  const find = () => tx.select({ id: conversations.id }).from(conversations).where(pair);
  // An application is asked for only when the conversation is new, so an existing one still opens
  // after the application has ended.
  if ((await find()).length === 0) {
    await checkApplication(tx, task.id, memberId, memberId === user.id);
    // Both sides may ask at once: the second finds what the first has made.
    await tx
      .insert(conversations)
      .values({ taskId: task.id, memberId, publisherId: task.publisherId })
      .onConflictDoNothing();
  }
  // An insert skipped for a conflict returns no row, so the id is looked up again either way.
  const { id } = await only(find());
  return { conversation: await only(conversationReplies(tx, user.id, origin, [id])) };
}

/** A worker writes while signed up or paid; a publisher may write to whoever has signed up. */
async function checkApplication(tx: Tx, taskId: Id<"task">, memberId: Id<"user">, isMember: boolean) {
  const [application] = await tx
    .select({ id: applications.id })
    .from(applications)
    .where(
      and(
        eq(applications.taskId, taskId),
        eq(applications.memberId, memberId),
        isMember ? inArray(applications.status, [...liveStatuses]) : undefined,
      ),
    )
    .limit(1);
  if (!application) throw conflict(isMember ? "报名后才能联系悬赏主" : "该会员未报名此任务");
}

async function countUnreadMessages(db: Database, { user }: Asked<typeof CountUnreadMessages>) {
  return { count: (await totalsOf(db, user.id)).unreadCount };
}

async function markRead(tx: Tx, { user, params, body }: Asked<typeof MarkConversationRead>) {
  const [conversation] = await tx
    .select({ memberId: conversations.memberId })
    .from(conversations)
    .where(and(eq(conversations.id, params.id), isTakingPart(user.id)));
  if (!conversation) throw notFound("会话不存在");
  if (!body.throughMessageId) return {};
  // The message must belong to this conversation, or the mark could be set to an id from another
  // one.
  const [message] = await tx
    .select({ id: messages.id })
    .from(messages)
    .where(and(eq(messages.threadId, params.id), eq(messages.id, body.throughMessageId)));
  if (!message) throw notFound("消息不存在");
  const mark = conversation.memberId === user.id ? "memberRead" : "publisherRead";
  // The mark only moves forward: a late request for an older message changes nothing. In Postgres
  // greatest passes over null, so the first mark is set too.
  await tx
    .update(conversations)
    .set({ [mark]: sql`greatest(${conversations[mark]}, ${message.id}::uuid)` })
    .where(eq(conversations.id, params.id));
  return {};
}
