/*
 * Lists, counts and marks as read the rows of notices, which belong to one user and one channel
 * each. Every query goes through inChannel, so a row of another user or channel counts as missing.
 * A null readAt means unread, and the id gives both the order and the mark for paging. noticePage
 * and noticesIn take the channel as an argument, so the same code can serve channels other than
 * "user".
 */
import { and, desc, eq, isNotNull, isNull, lt, lte, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Query } from "../../contract/endpoint";
import {
  CountUnreadNotifications,
  ListNotifications,
  ListOfficialMessages,
  MarkAllNotificationsRead,
  MarkNotificationRead,
  MarkOfficialMessageRead,
  type Notification,
  type OfficialMessage,
  ReadOfficialMessage,
} from "../../contract/notifications";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { cutPage } from "../database/pages";
import { notices } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read, transact } from "../http/transact";

/** Notices of events, and messages from platform staff: the same rows, apart by their channel. */
export const notificationRoutes: Routes = async (app) => {
  const own = noticesIn("user");
  answer(app, ListNotifications, read(listNotifications));
  answer(app, CountUnreadNotifications, read(own.countUnread));
  answer(app, MarkNotificationRead, transact(own.markRead));
  answer(app, MarkAllNotificationsRead, transact(own.markAllRead));
  answer(app, ListOfficialMessages, read(listOfficialMessages));
  // Fetching an official message leaves it unread: this route only reads, and the mark is set by
  // the route below.
  answer(app, ReadOfficialMessage, read(readOfficialMessage));
  answer(app, MarkOfficialMessageRead, transact(markOfficialRead));
};

type Channel = typeof notices.$inferSelect.channel;

function listNotifications(db: Database, { user, query }: Asked<typeof ListNotifications>) {
  return noticePage(db, user.id, "user", query);
}

/**
 * The condition in wanted narrows the page further. Drizzle's and() leaves out undefined parts, so
 * a query without before or status gets the newest notices, read and unread alike. Filtering
 * happens in the database, before the limit, so a page is not thinned out afterwards.
 */
export async function noticePage(
  db: Database,
  userId: Id<"user">,
  channel: Channel,
  query: Query<typeof ListNotifications>,
  wanted?: SQL,
) {
  const limit = limitOf(query, 100, 20);
  const rows = await db
    .select()
    .from(notices)
    .where(
      and(
        inChannel(userId, channel),
        wanted,
        query.before ? lt(notices.id, query.before as Id<"notice">) : undefined,
        query.status === "unread" ? isNull(notices.readAt) : undefined,
        query.status === "read" ? isNotNull(notices.readAt) : undefined,
      ),
    )
    .orderBy(desc(notices.id))
    .limit(limit + 1);
  // With a limit of 2 and ids 5 to 1, the query fetches 5, 4 and 3; the page keeps 5 and 4, and
  // the next one asks for ids below 4.
  const page = cutPage(rows, limit, ({ id }) => [id]);
  return { items: page.rows.map(notificationReply), nextBefore: page.nextBefore };
}

/** Counting and marking are the same for a user's notices and for those of the console. */
export function noticesIn(channel: Channel) {
  async function countUnread(db: Database, { user }: Asked<typeof CountUnreadNotifications>) {
    return { count: await countUnreadIn(db, user.id, channel) };
  }

  async function markRead(tx: Tx, { user, params }: Asked<typeof MarkNotificationRead>) {
    return { notification: notificationReply(await markOne(tx, user.id, channel, params.id)) };
  }

  async function markAllRead(tx: Tx, { user, body }: Asked<typeof MarkAllNotificationsRead>) {
    // Only unread rows are touched, so earlier reading times stay and updatedCount tells how many
    // are newly read. throughId includes the notice it names; without it there is no upper bound.
    const marked = await tx
      .update(notices)
      .set({ readAt: clock.now() })
      .where(
        and(
          inChannel(user.id, channel),
          isNull(notices.readAt),
          body.throughId && lte(notices.id, body.throughId),
        ),
      );
    return { updatedCount: marked.rowCount ?? 0 };
  }

  return { countUnread, markRead, markAllRead };
}

async function listOfficialMessages(db: Database, { user, query }: Asked<typeof ListOfficialMessages>) {
  // The unread count covers the whole channel, so it may be larger than the number of unread
  // messages in the list.
  const [rows, unread] = await Promise.all([
    db
      .select()
      .from(notices)
      .where(inChannel(user.id, "official"))
      .orderBy(desc(notices.id))
      .limit(limitOf(query)),
    countUnreadIn(db, user.id, "official"),
  ]);
  return { items: rows.map(noticeReply), unreadCount: unread };
}

async function readOfficialMessage(db: Database, { user, params }: Asked<typeof ReadOfficialMessage>) {
  const [message] = await db
    .select()
    .from(notices)
    .where(and(inChannel(user.id, "official"), eq(notices.id, params.id)));
  if (!message) throw notFound("消息不存在");
  return { message: noticeReply(message) };
}

async function markOfficialRead(tx: Tx, { user, params }: Asked<typeof MarkOfficialMessageRead>) {
  // markOne returns the row as updated, so this is the time of the first reading. The fallback
  // satisfies the type of a nullable column.
  const { readAt } = await markOne(tx, user.id, "official", params.id);
  return { readAt: (readAt ?? clock.now()).toISOString() };
}

/** The first time counts, however often it is read. */
async function markOne(tx: Tx, userId: Id<"user">, channel: Channel, id: Id<"notice">) {
  // A message read at 10:00 and again at 11:00 keeps 10:00. Doing this in a single update leaves
  // no gap between looking and writing, and a repeated request still gets its row back.
  const [notice] = await tx
    .update(notices)
    .set({ readAt: sql`coalesce(${notices.readAt}, ${clock.now().toISOString()}::timestamptz)` })
    .where(and(inChannel(userId, channel), eq(notices.id, id)))
    .returning();
  if (!notice) throw notFound("消息不存在");
  return notice;
}

function countUnreadIn(db: Database, userId: Id<"user">, channel: Channel) {
  return db.$count(notices, and(inChannel(userId, channel), isNull(notices.readAt)));
}

function inChannel(userId: Id<"user">, channel: Channel) {
  return and(eq(notices.userId, userId), eq(notices.channel, channel));
}

type Notice = typeof notices.$inferSelect;

function noticeReply({ id, type, title, body, createdAt, readAt }: Notice): OfficialMessage {
  const notice = { id, type, title, body, createdAt: createdAt.toISOString() };
  // An unread message has no readAt field at all, rather than one that is null.
  return readAt ? { ...notice, readAt: readAt.toISOString() } : notice;
}

function notificationReply(notice: Notice): Notification {
  const { severity, entityType, entityId } = notice;
  // A reference needs both its type and its id; with only one of them data is null.
  return { ...noticeReply(notice), severity, data: entityType && entityId ? { entityType, entityId } : null };
}
