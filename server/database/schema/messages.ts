import { sql } from "drizzle-orm";
import {
  boolean,
  index,
  integer,
  jsonb,
  type PgColumn,
  pgSequence,
  pgTable,
  text,
  unique,
  uuid,
} from "drizzle-orm/pg-core";
import type { Id } from "../../../contract/common";
import type { ContentItem } from "../../../contract/content";
import type { DiscoverPost } from "../../../contract/discover";
import type { MessageType, NoticeSubject, Severity } from "../../../contract/notifications";
import { ticketStatuses } from "../../../contract/statuses";
import type { TicketCategory } from "../../../contract/support";
import { ofUser, users } from "./accounts";
import { at, choice, count, createdAt, id, primaryId, updatedAt, valueChecks, words } from "./columns";
import { tasks } from "./tasks";

export const conversations = pgTable(
  "conversations",
  {
    id: primaryId<"conversation">(),
    taskId: id<"task">()
      .notNull()
      .references(() => tasks.id),
    memberId: ofUser(),
    publisherId: ofUser(),
    /** The last message each side has read. */
    memberRead: id<"message">(),
    publisherRead: id<"message">(),
    autoReplied: boolean().notNull().default(false),
    lastMessageId: id<"message">(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    unique().on(table.taskId, table.memberId),
    index().on(table.memberId, table.updatedAt),
    index().on(table.publisherId, table.updatedAt),
  ],
);

export const messages = pgTable(
  "messages",
  {
    id: primaryId<"message">(),
    threadType: choice(["conversation", "ticket", "discover_post"]),
    threadId: id<"conversation" | "ticket" | "post">().notNull(),
    authorId: ofUser(),
    type: choice(["text", "image", "video", "user_message", "admin_reply", "internal_note"]).default("text"),
    content: words(),
    /** The picture or video of a chat message; what is attached to a ticket's */
    files: uuid().array().$type<Id<"file">[]>().notNull().default([]),
    removedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [...valueChecks(table), index().on(table.threadId, table.id), index().on(table.authorId)],
);

export const isOfCase = ({ entityType }: Record<"entityType", PgColumn>) =>
  sql`${entityType} not in ('task', 'application', 'submission')`;

/** A notice for administrators is one row for each of them. */
export const notices = pgTable(
  "notices",
  {
    id: primaryId<"notice">(),
    userId: ofUser(),
    channel: choice(["user", "official", "admin"]).default("user"),
    type: text().$type<MessageType>().notNull(),
    severity: text().$type<Severity>().notNull().default("info"),
    title: text().notNull(),
    body: words(),
    entityType: text().$type<NoticeSubject>(),
    entityId: text(),
    readAt: at(),
    /** Of a notice that the clock causes, so that it comes once: event, record and time */
    key: text().unique(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.channel, table.id),
    // For erasing what others were told. Most notices are of tasks and sign-ups, and stay.
    index("notices_of_cases").on(table.entityId).where(isOfCase(table)),
    index("notices_unread").on(table.userId, table.channel).where(sql`${table.readAt} is null`),
  ],
);

/**
 * What waits to be sent by SMS. It is written with its event, so nothing goes out for one that was undone. Releases
 * before the approved texts wrote whole sentences, under other subjects: those are never sent.
 */
export const textMessages = pgTable(
  "text_messages",
  {
    id: primaryId<"textMessage">(),
    userId: ofUser(),
    /** The number at the time of the event: whoever takes over an account cannot redirect the warning. */
    phone: text().notNull(),
    subject: choice(["security", "notice"]),
    /** The news alone */
    text: text().notNull(),
    sendAt: at().notNull(),
  },
  (table) => [index().on(table.sendAt)],
);

type TextVersion = Pick<ContentItem, "audience" | "title" | "summary" | "content"> & {
  published: boolean;
  version: number;
};

export const contentItems = pgTable(
  "content_items",
  {
    id: primaryId<"content">(),
    type: choice(["announcement", "rule", "violation_notice"]),
    slug: text().notNull().unique(),
    audience: choice(["all", "member", "publisher"]).default("all"),
    title: text().notNull(),
    summary: words(),
    content: text().notNull(),
    sortOrder: count(),
    published: boolean().notNull().default(false),
    scheduledAt: at(),
    publishedAt: at(),
    version: integer().notNull().default(1),
    /** What readers see while the newest version waits for its time */
    inForce: jsonb().$type<TextVersion>(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [...valueChecks(table), index().on(table.type, table.sortOrder)],
);

export const discoverPosts = pgTable("discover_posts", {
  id: primaryId<"post">(),
  type: text().$type<DiscoverPost["type"]>().notNull(),
  authorId: id<"user">().references(() => users.id),
  taskId: id<"task">().references(() => tasks.id),
  title: text().notNull(),
  content: words(),
  payload: jsonb().$type<NonNullable<DiscoverPost["payload"]>>().notNull().default({}),
  publishedAt: createdAt(),
  createdAt: createdAt(),
});

/** The running part of ticket numbers. */
export const ticketNumbers = pgSequence("ticket_numbers", { maxValue: 999_999, cycle: true });

export const tickets = pgTable(
  "tickets",
  {
    id: primaryId<"ticket">(),
    ticketNo: text().notNull().unique(),
    userId: ofUser(),
    subject: text().notNull(),
    category: text().$type<TicketCategory>().notNull(),
    status: choice(ticketStatuses).default("open"),
    priority: choice(["low", "normal", "high", "urgent"]).default("normal"),
    version: integer().notNull().default(1),
    assigneeId: id<"user">().references(() => users.id),
    resolution: words(),
    resolvedAt: at(),
    rating: integer(),
    ratingComment: words(),
    latestMessageAt: createdAt(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.latestMessageAt),
    index().on(table.status, table.latestMessageAt),
  ],
);
