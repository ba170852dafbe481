/*
 * Defines the support desk's contract twice over: users open, read, answer, close and rate
 * tickets, and administrators list, answer, assign and move them. Both sides build on the same
 * ticket, message and paging parts, and the administrators' replies add to them. Text limits and
 * their messages come from small helpers. Changes to an existing ticket mostly carry the
 * `expectedVersion` that the sender last saw, matching the ticket's `version`; a user's own
 * message does not.
 */
import { type Static, Type } from "typebox";
import { Administrator, AdminUserRef, Snapshot } from "./admin/lists";
import { MOST_ATTACHMENTS } from "./choices";
import {
  countedPageOf,
  ExpectedVersion,
  IdempotencyKey,
  Iso,
  idOf,
  Limit,
  nullable,
  Offset,
  pathId,
  type Who,
} from "./common";
import type { Endpoint } from "./endpoint";
import { ticketStatuses } from "./statuses";

/**
 * Without a fallback here, so a request with an unknown category fails; only the copy inside
 * `SupportTicket` has one.
 */
export const TicketCategory = Type.Enum([
  "account",
  "task",
  "payment",
  "withdrawal",
  "real_name",
  "violation",
  "technical",
  "other",
]);
export type TicketCategory = Static<typeof TicketCategory>;

/**
 * Copied from the shared list, so a status added there is at once valid in replies, in the
 * `status` filter and in `SetTicketStatus`.
 */
const TicketStatus = Type.Enum([...ticketStatuses]);
const TicketPriority = Type.Enum(["low", "normal", "high", "urgent"]);

/**
 * The three enums are built anew from `.enum` to carry `untold` values. Put on the shared schemas,
 * those values would also reach filters and request bodies.
 */
const SupportTicket = Type.Object({
  id: idOf<"ticket">(),
  ticketNo: Type.String({ orElse: ["id"] }),
  subject: Type.String(),
  category: Type.Enum(TicketCategory.enum, { untold: "other" }),
  status: Type.Enum(TicketStatus.enum, { untold: "open" }),
  priority: Type.Enum(TicketPriority.enum, { untold: "normal" }),
  version: Type.Integer(),
  latestMessageAt: Type.String({ holds: "time", orElse: ["updatedAt"] }),
  updatedAt: Iso,
  /** "" until given */
  resolution: Type.String(),
  satisfactionRating: Type.Optional(Type.Integer()),
});
export type SupportTicket = Static<typeof SupportTicket>;

/**
 * One shape serves both sides, so the schema itself does not keep an `internal_note` from a user:
 * whoever builds the reply of `ReadTicket` must leave notes out.
 */
const SupportMessage = Type.Object({
  id: idOf<"message">(),
  /** Notes are sent to administrators only. */
  type: Type.Enum(["user_message", "admin_reply", "internal_note"]),
  author: Type.Object({ role: Type.Enum(["user", "admin"], { untold: "user" }) }),
  content: Type.String(),
  /** Picture addresses, good for half a day */
  attachments: Type.Array(Type.String()),
  createdAt: Iso,
});
export type SupportMessage = Static<typeof SupportMessage>;

/**
 * Writes the limits into the sentence, so the rule and its message cannot drift apart: `text("主题",
 * 4, 120)` gives "主题须为4—120字".
 */
const text = (name: string, minLength: number, maxLength: number) =>
  Type.String({ minLength, maxLength, message: `${name}须为${minLength}—${maxLength}字` });
/**
 * Both a missing field and "" pass, as there is no lower limit.
 */
const optionalText = (name: string, maxLength: number) =>
  Type.Optional(Type.String({ maxLength, message: `${name}不能超过${maxLength}字` }));

/**
 * Returns bare properties, not a schema, so that callers can spread them beside their own fields.
 * Only the least length differs: 5 to open a ticket, 1 for later messages, where a short "ok" must
 * pass. The inner `message` options are error sentences; the outer `message` is the field with the
 * text.
 */
const newMessage = (minLength: number) => ({
  message: text("内容", minLength, 5000),
  attachments: Type.Array(idOf<"file">(), {
    maxItems: MOST_ATTACHMENTS,
    default: [],
    message: `最多上传${MOST_ATTACHMENTS}张图片`,
  }),
  clientRequestId: IdempotencyKey,
});

/**
 * Bare properties again: `ListTickets` wraps them as they are, and `ListAllTickets` spreads them
 * among its further filters.
 */
const page = {
  limit: Type.Optional(Limit),
  offset: Type.Optional(Offset),
  status: Type.Optional(TicketStatus),
};
const params = pathId<"ticket">();

export const ListTickets = {
  route: "GET /support/tickets",
  querystring: Type.Object(page),
  reply: countedPageOf(SupportTicket),
} satisfies Endpoint;

/** The newest messages, oldest first; with the `nextBefore` of a reply, those before them. */
const messagePage = {
  querystring: Type.Object({ before: Type.Optional(idOf<"message">()) }),
  reply: { messages: Type.Array(SupportMessage), nextBefore: nullable(idOf<"message">()) },
};

/**
 * `before` is a message id, not a ticket id or an offset, so messages that arrive while someone
 * reads back do not shift the older pages.
 */
export const ReadTicket = {
  route: "GET /support/tickets/:id",
  params,
  querystring: messagePage.querystring,
  reply: Type.Object({ ticket: SupportTicket, ...messagePage.reply }),
} satisfies Endpoint;

export const OpenTicket = {
  route: "POST /support/tickets",
  body: Type.Object({ category: TicketCategory, subject: text("主题", 4, 120), ...newMessage(5) }),
  reply: Type.Object({ ticket: SupportTicket }),
} satisfies Endpoint;

/**
 * Needs no `expectedVersion`, so the request cannot say which state of the ticket its writer saw;
 * `clientRequestId` only tells a repetition from a new message.
 */
export const WriteToSupport = {
  route: "POST /support/tickets/:id/messages",
  params,
  body: Type.Object(newMessage(1)),
} satisfies Endpoint;

export const CloseTicket = {
  route: "POST /support/tickets/:id/close",
  params,
  body: Type.Object({ reason: optionalText("关闭原因", 500), expectedVersion: ExpectedVersion }),
} satisfies Endpoint;

export const RateTicket = {
  route: "POST /support/tickets/:id/rating",
  params,
  body: Type.Object({
    rating: Type.Integer({ minimum: 1, maximum: 5, message: "请选择1—5星" }),
    comment: optionalText("评价内容", 1000),
    expectedVersion: ExpectedVersion,
  }),
} satisfies Endpoint;

// The administrators' side

const AdminTicket = Type.Object({
  ...SupportTicket.properties,
  user: AdminUserRef,
  /** suspended, banned or deleted by now */
  isUserDisabled: Type.Boolean(),
  assignee: nullable(Type.Object({ id: idOf<"user">(), ...Administrator.properties })),
  ratingComment: Type.String(),
  /** The user's membership includes 专属客服. */
  dedicatedService: Type.Boolean(),
});
export type AdminTicket = Static<typeof AdminTicket>;

/**
 * Shares its name with the constant below, which is allowed because types and values have separate
 * namespaces. `Type.Unsafe` only lends this type to `Snapshot`; the fields listed here are not
 * themselves checked at run time.
 */
interface TicketEvent {
  action: string;
  /** null: the clock */
  actor: Static<typeof Who> | null;
  reason: string;
  before: Record<string, unknown> | null;
  after: Record<string, unknown> | null;
  createdAt: string;
}
/** It is shown whole, so nothing is made up in it. */
const TicketEvent = Type.Unsafe<TicketEvent>(Snapshot);

export const ListAllTickets = {
  route: "GET /admin/support/tickets",
  querystring: Type.Object({
    ...page,
    priority: Type.Optional(TicketPriority),
    category: Type.Optional(TicketCategory),
    /** An id or a user number */
    assigneeId: Type.Optional(Type.String({ maxLength: 200 })),
    q: Type.Optional(Type.String({ maxLength: 200 })),
  }),
  reply: countedPageOf(AdminTicket),
} satisfies Endpoint;

export const ReadSupportFigures = {
  route: "GET /admin/support/stats",
  querystring: Type.Object({ days: Type.Optional(Type.Integer({ minimum: 1, maximum: 366 })) }),
  reply: Type.Object({
    metrics: Type.Object({
      openCount: Type.Integer(),
      resolvedCount: Type.Integer(),
      averageResolutionMinutes: Type.Number(),
      escalatedOpenCount: Type.Integer(),
      averageRating: Type.Number(),
    }),
  }),
} satisfies Endpoint;

/**
 * Pages through messages as `ReadTicket` does, but with `AdminTicket` and the events that belong
 * to the same stretch of time.
 */
export const ReadAnyTicket = {
  route: "GET /admin/support/tickets/:id",
  params,
  querystring: messagePage.querystring,
  reply: Type.Object({
    ticket: AdminTicket,
    ...messagePage.reply,
    /** From the time of these messages */
    events: Type.Array(TicketEvent),
  }),
} satisfies Endpoint;

/**
 * `internal` has no default, so the sender must state whether the text is a note or an answer to
 * the user.
 */
export const AnswerTicket = {
  route: "POST /admin/support/tickets/:id/messages",
  params,
  body: Type.Object({ ...newMessage(1), internal: Type.Boolean(), expectedVersion: ExpectedVersion }),
} satisfies Endpoint;

/**
 * Spread into the bodies of `SetTicketStatus` and `AssignTicket`, so both demand a reason of 2 to
 * 500 characters.
 */
const change = {
  expectedVersion: ExpectedVersion,
  reason: text("原因", 2, 500),
  idempotencyKey: IdempotencyKey,
};

/**
 * Status and priority are both required: to change one, send the other's present value along.
 */
export const SetTicketStatus = {
  route: "POST /admin/support/tickets/:id/status",
  params,
  body: Type.Object({
    status: TicketStatus,
    priority: TicketPriority,
    resolution: optionalText("解决方案", 2000),
    ...change,
  }),
} satisfies Endpoint;

/**
 * The key `assigneeId` must be there even to release a ticket; null and a missing key are not the
 * same.
 */
export const AssignTicket = {
  route: "POST /admin/support/tickets/:id/assign",
  params,
  /** `assigneeId`: an id or a user number; null releases the ticket. */
  body: Type.Object({ assigneeId: nullable(Type.String({ maxLength: 200 })), ...change }),
} satisfies Endpoint;
