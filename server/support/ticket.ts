/*
 * Carries the rules that the user's and the staff's ticket routes share. Work on an existing
 * ticket starts with lockTicket, which holds the row and closes it if its time to be reopened has
 * run out. Changes then go through changeTicket, which raises the version that checkTicketVersion
 * compares and records the state before and after. Message ids sort in the order of writing, and
 * readMessages pages backwards by them. Lapsed tickets are closed through the same lock, one by
 * one, before tickets are read.
 */
import { and, desc, eq, lt, lte, ne } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { SupportMessage, SupportTicket } from "../../contract/support";
import { addHours } from "../../rules/deadlines";
import { REOPEN_DAYS } from "../../rules/tickets";
import { clock } from "../base/clock";
import { newIdAfter } from "../base/ids";
import { notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { messages, tickets } from "../database/schema";
import { inChunks } from "../database/sweep";
import { createDownloadLinks, WORKDAY_HOURS } from "../files/downloads";
import { takeFiles } from "../files/uploads";
import type { AnyAsked } from "../http/asked";
import { record } from "../records/audit";

export type Ticket = typeof tickets.$inferSelect;

export const noSuchTicket = () => notFound("工单不存在");

/** With an owner, the tickets of others do not exist. */
export async function lockTicket(tx: Tx, id: Id<"ticket">, ownerId?: Id<"user">): Promise<Ticket> {
  // This lock makes writers of the same ticket wait for each other, yet lets through the weaker
  // lock that PostgreSQL takes for foreign key checks.
  const [ticket] = await tx
    .select()
    .from(tickets)
    .where(and(eq(tickets.id, id), ownerId && eq(tickets.userId, ownerId)))
    .for("no key update");
  if (!ticket) throw noSuchTicket();
  // Callers get the row as it is after a possible closing, and have to work with this one.
  return closeIfLapsed(tx, ticket);
}

/**
 * Meaningful only on a locked ticket. If the form shows version 4 and the lock has just closed the
 * lapsed ticket, the version is 5 and the form is refused.
 */
export function checkTicketVersion(ticket: Ticket, expected: number) {
  if (ticket.version === expected) return;
  throw new Refusal("SUPPORT_TICKET_VERSION_CONFLICT", "工单已有新的进展，请查看后再次提交");
}

interface TicketEvent {
  action: string;
  /** Nobody: the clock */
  actorId?: Id<"user">;
  /** What administrators do stands in their audit trail too. */
  source?: "ticket_event" | "admin_action";
  reason?: string;
}

/** Stores the next version of a locked ticket, and the event that made it. */
export async function changeTicket(tx: Tx, ticket: Ticket, changes: Partial<Ticket>, event: TicketEvent) {
  // The new version is counted from the row in hand, so that row must be locked and current. Two
  // calls with the same object would both write the same version; a second change has to start
  // from the returned row.
  const next = { ...changes, version: ticket.version + 1, updatedAt: clock.now() };
  const changed = await only(tx.update(tickets).set(next).where(eq(tickets.id, ticket.id)).returning());
  await recordEvent(tx, changed, event, ticket);
  return changed;
}

/** The history is kept for good, so it holds none of the user's words. */
export function recordEvent(tx: Tx, ticket: Ticket, { action, ...event }: TicketEvent, before?: Ticket) {
  // Only these fields are compared in the history. The rating's comment and the resolution text
  // stay out of it.
  const stateOf = ({ status, priority, assigneeId, rating }: Ticket) => ({
    status,
    priority,
    assigneeId,
    rating,
  });
  // event is spread after source, so a source given by the caller wins. action was taken out
  // beforehand and keeps its prefix. before is null for an event without an earlier state, such as
  // the opening.
  return record(tx, {
    source: "ticket_event",
    action: `support_ticket-${action}`,
    ...about(ticket),
    ...event,
    detail: { ticketNo: ticket.ticketNo },
    before: before ? stateOf(before) : null,
    after: stateOf(ticket),
  });
}

export const about = ({ id }: Ticket) => ({ entityType: "support_ticket", entityId: id }) as const;

/**
 * Expects a ticket that is locked or was inserted in this transaction. Otherwise two messages
 * could read the same last id and lose their order.
 */
export async function addMessage(
  tx: Tx,
  ticket: Ticket,
  { authorId, type }: { authorId: Id<"user">; type: SupportMessage["type"] },
  { message, attachments }: { message: string; attachments: Id<"file">[] },
) {
  const last = await tx.query.messages.findFirst({
    columns: { id: true },
    where: eq(messages.threadId, ticket.id),
    orderBy: desc(messages.id),
  });
  // The id is made before the insert because the files are claimed in its name first.
  const id = newIdAfter(last?.id ?? null);
  const holder = { ownerId: authorId, purpose: "support_attachment", usedBy: id } as const;
  // The holder names the author as owner, so attachments are claimed as the author's own uploads
  // and tied to this one message.
  await takeFiles(tx, attachments, holder, "图片无效，请重新上传");
  await tx.insert(messages).values({
    id,
    threadType: "ticket",
    threadId: ticket.id,
    authorId,
    type,
    content: message,
    files: attachments,
  });
}

const MESSAGES_A_PAGE = 200;

export async function readMessages(
  db: Database,
  ticketId: Id<"ticket">,
  { origin, settings }: Pick<AnyAsked, "origin" | "settings">,
  { withNotes, before }: { withNotes: boolean; before: Id<"message"> | undefined },
): Promise<{ messages: SupportMessage[]; nextBefore: Id<"message"> | null }> {
  // Reads one row more than a page, newest first, to learn whether older messages remain without a
  // second query.
  const newest = await db
    .select()
    .from(messages)
    .where(
      and(
        eq(messages.threadId, ticketId),
        withNotes ? undefined : ne(messages.type, "internal_note"),
        before && lt(messages.id, before),
      ),
    )
    .orderBy(desc(messages.id))
    .limit(MESSAGES_A_PAGE + 1);
  // Cuts off the extra row, which is the oldest, and turns the rest round to reading order.
  const rows = newest.slice(0, MESSAGES_A_PAGE).reverse();
  // With 201 rows found, this is the oldest of the 200 shown, and the next request asks for ids
  // below it. With exactly 200 it is null: there is nothing older.
  const nextBefore = (newest.length > MESSAGES_A_PAGE && rows[0]?.id) || null;
  // Links for the whole page are prepared in one call, not one for each message.
  const linkTo = await createDownloadLinks(
    db,
    rows.flatMap(({ files }) => files),
    settings,
    WORKDAY_HOURS,
  );
  const page = rows.map(({ id, type, content, files, createdAt }) => ({
    id,
    type: type === "admin_reply" || type === "internal_note" ? type : ("user_message" as const),
    author: { role: type === "user_message" ? ("user" as const) : ("admin" as const) },
    content,
    attachments: files.map((fileId) => origin + linkTo(fileId)),
    createdAt: createdAt.toISOString(),
  }));
  return { messages: page, nextBefore };
}

/**
 * An unrated ticket has no satisfactionRating key at all. Rating comment and assignee are absent
 * too, as users get this same reply; the staff's view adds them.
 */
export function ticketReply(ticket: Ticket): SupportTicket {
  const { id, ticketNo, subject, category, status, priority, version, resolution, rating } = ticket;
  return {
    ...{ id, ticketNo, subject, category, status, priority, version, resolution },
    latestMessageAt: ticket.latestMessageAt.toISOString(),
    updatedAt: ticket.updatedAt.toISOString(),
    ...(rating !== null && { satisfactionRating: rating }),
  };
}

/**
 * The id breaks ties between equal times, so that paging by offset has a definite order.
 */
export const latestFirst = [desc(tickets.latestMessageAt), desc(tickets.id)];

/**
 * A function and not a constant, because the limit moves on with the clock.
 */
const lapsedIfResolvedBy = () => addHours(clock.now(), -24 * REOPEN_DAYS);

async function closeIfLapsed(tx: Tx, ticket: Ticket): Promise<Ticket> {
  const { status, resolvedAt } = ticket;
  // The limit itself counts as lapsed, just as lte does in closeLapsedTickets; if the two
  // differed, a ticket could be selected as due and then left alone.
  const hasLapsed = status === "resolved" && resolvedAt && resolvedAt <= lapsedIfResolvedBy();
  // No actor is given, since nobody did this.
  return hasLapsed ? changeTicket(tx, ticket, { status: "closed" }, { action: "lapse" }) : ticket;
}

/** Closes what nobody has opened again in time: of one user before a read, else of all. */
export async function closeLapsedTickets(db: Database, ownerId?: Id<"user">) {
  const isDue = and(eq(tickets.status, "resolved"), lte(tickets.resolvedAt, lapsedIfResolvedBy()));
  // Sorted by id so that two sweeps running at once take their locks in the same order and do not
  // block each other for good.
  const due = await db
    .select({ id: tickets.id })
    .from(tickets)
    .where(and(isDue, ownerId && eq(tickets.userId, ownerId)))
    .orderBy(tickets.id);
  // The list was read without locks, so a ticket may have been reopened since. lockTicket tests
  // each one again under its lock and closes only what is still due, which is why its result is
  // not needed here.
  await inChunks(db, due, async (tx, ids) => {
    for (const id of ids) await lockTicket(tx, id);
  });
}
