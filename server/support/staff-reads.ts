/*
 * Gives administrators their views of all tickets: a searchable list, one ticket with its messages
 * and events, and figures over a period. List and single ticket share selectTickets, which joins
 * owner, membership and assignee, and adminTicket, which shapes the row and masks the phone
 * number. Both close lapsed tickets of all users first, so the statuses they show are current. The
 * figures are computed by the database in a single query.
 */
import { and, asc, count, eq, gte, inArray, lt, or, type SQL, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Id } from "../../contract/common";
import { type AdminTicket, ListAllTickets, ReadAnyTicket, ReadSupportFigures } from "../../contract/support";
import { addHours } from "../../rules/deadlines";
import { maskAccount } from "../../rules/masks";
import { runningStatuses } from "../../rules/tickets";
import { clock } from "../base/clock";
import { type Database, only } from "../database/connection";
import { audit, memberships, messages, tickets, users } from "../database/schema";
import { contains } from "../database/search";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";
import { isUser, userMatches } from "../records/user-search";
import { whoColumns } from "../records/users";
import { closeLapsedTickets, latestFirst, noSuchTicket, readMessages, ticketReply } from "./ticket";

/** Everybody's tickets, as the staff see them. */
export const staffReadRoutes: Routes = async (app) => {
  answer(app, ListAllTickets, read(listTickets), administrator);
  answer(app, ReadAnyTicket, read(readTicket), administrator);
  answer(app, ReadSupportFigures, read(readFigures), administrator);
};

/**
 * The users table is joined twice, once for the ticket's owner and once for its assignee, and SQL
 * needs a second name to keep the two apart.
 */
const assignees = alias(users, "assignees");

async function listTickets(db: Database, { query, settings }: Asked<typeof ListAllTickets>) {
  await closeLapsedTickets(db);
  const { status, priority, category, assigneeId, q } = query;
  // Not awaited: it is built into the main query as a subquery. It also keeps conditions on users
  // out of the outer filter, which the count below applies to the tickets table without any joins.
  // A filter naming a joined table directly would break that count.
  const idsOf = (found: SQL | undefined) => db.select({ id: users.id }).from(users).where(found);
  // A search text has to equal the whole ticket number, but may also match through the subject or
  // through the ticket's user.
  const fits = (text: string) =>
    or(
      eq(tickets.ticketNo, text),
      contains(tickets.subject, text),
      inArray(tickets.userId, idsOf(userMatches(text, settings))),
    );
  // Filters that were not given come out as undefined and are dropped by and(); with none at all,
  // every ticket is listed.
  const wanted = and(
    status && eq(tickets.status, status),
    priority && eq(tickets.priority, priority),
    category && eq(tickets.category, category),
    assigneeId ? inArray(tickets.assigneeId, idsOf(isUser(users, assigneeId))) : undefined,
    q ? fits(q) : undefined,
  );
  const [rows, total] = await Promise.all([
    selectTickets(db, wanted)
      .orderBy(...latestFirst)
      .limit(limitOf(query, 200, 20))
      .offset(query.offset ?? 0),
    db.$count(tickets, wanted),
  ]);
  return { items: rows.map(adminTicket), total };
}

async function readTicket(db: Database, asked: Asked<typeof ReadAnyTicket>) {
  const { params, query } = asked;
  const { id } = params;
  await closeLapsedTickets(db);
  const [found] = await selectTickets(db, eq(tickets.id, id));
  if (!found) throw noSuchTicket();
  const page = await readMessages(db, id, asked, { withNotes: true, before: query.before });
  const { action, reason, before, after, createdAt } = audit;
  // A subquery for the time of a message, used to cut the events to the same stretch as the page
  // of messages.
  const timeOf = (message: Id<"message">) =>
    db.select({ createdAt: messages.createdAt }).from(messages).where(eq(messages.id, message));
  // Events run from the oldest message of this page up to, but not including, the message the page
  // was asked to stop before. The next older page ends exactly where this one starts, so no event
  // is shown twice or lost between them. With no older messages the lower bound falls away, and
  // events before the first message appear too; on the newest page the upper bound falls away.
  const events = await db
    .select({ action, actor: whoColumns, reason, before, after, createdAt })
    .from(audit)
    .leftJoin(users, eq(users.id, audit.actorId))
    .where(
      and(
        eq(audit.entityType, "support_ticket"),
        eq(audit.entityId, found.ticket.id),
        page.nextBefore ? gte(createdAt, timeOf(page.nextBefore)) : undefined,
        query.before && lt(createdAt, timeOf(query.before)),
      ),
    )
    .orderBy(asc(audit.id));
  return {
    ticket: adminTicket(found),
    ...page,
    events: events.map((event) => ({ ...event, createdAt: event.createdAt.toISOString() })),
  };
}

/**
 * The owner is an inner join, as a ticket belongs to a user; membership and assignee are left
 * joins, so tickets without them stay in the result. A missing or expired membership, or one
 * without the benefit, yields null or false, which coalesce turns into a plain false.
 */
function selectTickets(db: Database, wanted: SQL | undefined) {
  return db
    .select({
      ticket: tickets,
      user: { id: users.id, ...whoColumns, phone: users.phone },
      isUserDisabled: sql<boolean>`${users.status} <> 'active'`,
      dedicatedService: sql<boolean>`coalesce(${memberships.expiresAt} > ${clock.now()}
        AND (${memberships.benefits} -> 'dedicatedService')::boolean, false)`,
      assignee: { id: assignees.id, publicId: assignees.publicId, displayName: assignees.displayName },
    })
    .from(tickets)
    .innerJoin(users, eq(users.id, tickets.userId))
    .leftJoin(memberships, eq(memberships.userId, tickets.userId))
    .leftJoin(assignees, eq(assignees.id, tickets.assigneeId))
    .where(wanted);
}

/**
 * Derived from the query, so a column changed there is checked against AdminTicket in the function
 * below.
 */
type Row = Awaited<ReturnType<typeof selectTickets>>[number];

/**
 * The phone number is split off from the user before the rest is spread, so the full number does
 * not reach the reply. Without a number, phoneMasked is left out altogether.
 */
function adminTicket({ ticket, user: { phone, ...user }, ...more }: Row): AdminTicket {
  return {
    ...ticketReply(ticket),
    user: { ...user, ...(phone && { phoneMasked: maskAccount(phone) }) },
    ratingComment: ticket.ratingComment,
    ...more,
  };
}

/** Of the tickets opened in the period. A resolved one counts as that also after it was closed. */
async function readFigures(db: Database, { query: { days = 30 } }: Asked<typeof ReadSupportFigures>) {
  const isOpen = inArray(tickets.status, runningStatuses);
  // FILTER lets several counts share one pass over the rows. The cast is there because count gives
  // a bigint, which the driver would otherwise hand over as a string.
  const countOf = (which: SQL | undefined) => sql<number>`count(*) FILTER (WHERE ${which})::int`;
  // avg skips nulls, so unrated or unresolved tickets do not pull the figure down: ratings 5, 4
  // and none give 4.5. With no values at all the result is 0 and not null.
  const average = (value: SQL) => sql<number>`coalesce(round(avg(${value}), 1), 0)::float8`;
  // The period goes by opening time: 30 days are 720 hours back from now. count(resolvedAt) counts
  // tickets with a resolution date, so one that was reopened drops out, because reopening clears
  // that date.
  const metrics = db
    .select({
      openCount: countOf(isOpen),
      escalatedOpenCount: countOf(and(isOpen, inArray(tickets.priority, ["high", "urgent"]))),
      resolvedCount: count(tickets.resolvedAt),
      averageResolutionMinutes: average(
        sql`extract(epoch FROM ${tickets.resolvedAt} - ${tickets.createdAt}) / 60`,
      ),
      averageRating: average(sql`${tickets.rating}`),
    })
    .from(tickets)
    .where(gte(tickets.createdAt, addHours(clock.now(), -24 * days)));
  return { metrics: await only(metrics) };
}
