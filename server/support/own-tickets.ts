/*
 * Serves what signed-in users do with their own support tickets. The reads first close lapsed
 * tickets, then filter by the user's id, so somebody else's ticket looks the same as a missing
 * one. Writes to an existing ticket begin by locking it, test its state, and pass their change to
 * changeTicket, which also records the event. Opening has no ticket to lock yet and locks the user
 * instead. Administrators are told only when there is something new for them to read.
 */
import { and, eq, inArray, sql } from "drizzle-orm";
import {
  CloseTicket,
  ListTickets,
  OpenTicket,
  RateTicket,
  ReadTicket,
  WriteToSupport,
} from "../../contract/support";
import { chinaDay } from "../../rules/china-time";
import { isRunning, runningStatuses } from "../../rules/tickets";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { tickets } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { read, transact } from "../http/transact";
import { checkSwitch } from "../records/configuration";
import { notifyAdministrators } from "../records/notices";
import { lockUser } from "../records/users";
import {
  about,
  addMessage,
  changeTicket,
  checkTicketVersion,
  closeLapsedTickets,
  latestFirst,
  lockTicket,
  noSuchTicket,
  readMessages,
  recordEvent,
  type Ticket,
  ticketReply,
} from "./ticket";

/** A user's questions to the platform's staff. */
export const ownTicketRoutes: Routes = async (app) => {
  answer(app, ListTickets, read(listTickets));
  answer(app, ReadTicket, read(readTicket));
  answer(app, OpenTicket, transact(openTicket), thirtyAMinute);
  answer(app, WriteToSupport, transact(writeToSupport), thirtyAMinute);
  answer(app, CloseTicket, transact(closeTicket));
  answer(app, RateTicket, transact(rateTicket));
};

async function listTickets(db: Database, { user, query }: Asked<typeof ListTickets>) {
  await closeLapsedTickets(db, user.id);
  // Without a status in the query the second condition is undefined, which and() drops, so tickets
  // of every status are listed.
  const wanted = and(eq(tickets.userId, user.id), query.status && eq(tickets.status, query.status));
  // The count uses the same filter but no limit, so total covers all pages and not just this one.
  const [rows, total] = await Promise.all([
    db
      .select()
      .from(tickets)
      .where(wanted)
      .orderBy(...latestFirst)
      .limit(limitOf(query, 100, 20))
      .offset(query.offset ?? 0),
    db.$count(tickets, wanted),
  ]);
  return { items: rows.map(ticketReply), total };
}

async function readTicket(db: Database, asked: Asked<typeof ReadTicket>) {
  const { user, params, query } = asked;
  // Done before the select, so that a ticket whose time to be reopened has run out is shown as
  // closed and not as resolved.
  await closeLapsedTickets(db, user.id);
  const [ticket] = await db
    .select()
    .from(tickets)
    .where(and(eq(tickets.id, params.id), eq(tickets.userId, user.id)));
  if (!ticket) throw noSuchTicket();
  // Internal notes are left out here; the staff's reading of the same ticket includes them.
  return {
    ticket: ticketReply(ticket),
    ...(await readMessages(db, ticket.id, asked, { withNotes: false, before: query.before })),
  };
}

/** The staff read the newest first: no user may push those of others out of sight. */
const MOST_RUNNING = 10;

async function openTicket(tx: Tx, { user, body }: Asked<typeof OpenTicket>) {
  await checkSwitch(tx, "supportEnabled");
  // Must come before the count. Two openings at once could otherwise both count nine running
  // tickets, both pass, and leave the user with eleven.
  await lockUser(tx, user.id);
  const running = and(eq(tickets.userId, user.id), inArray(tickets.status, runningStatuses));
  if ((await tx.$count(tickets, running)) >= MOST_RUNNING)
    throw conflict(`您已有${MOST_RUNNING}张工单正在处理，请在原工单中补充说明，或先关闭不需要的工单`);
  const day = chinaDay(clock.now()).replaceAll("-", "");
  // The day without its hyphens, followed by a sequence value padded to six digits: 42 becomes
  // 000042. A sequence does not go back when a transaction fails, so numbers may have gaps.
  const ticketNo = sql`${day} || lpad(nextval('ticket_numbers')::text, 6, '0')`;
  const { subject, category } = body;
  const ticket = await only(
    tx.insert(tickets).values({ ticketNo, userId: user.id, subject, category }).returning(),
  );
  // Follows the insert because the message needs the ticket's id. The first question is thus an
  // ordinary message, and the ticket row itself holds only subject and category.
  await addMessage(tx, ticket, { authorId: user.id, type: "user_message" }, body);
  await recordEvent(tx, ticket, { action: "open", actorId: user.id });
  await tellStaff(tx, ticket, "收到新的客服工单");
  return { ticket: ticketReply(ticket) };
}

/**
 * Takes no expected version, unlike closing and rating, so a message goes through even if the
 * staff changed the ticket while the user was typing.
 */
async function writeToSupport(tx: Tx, { user, params, body }: Asked<typeof WriteToSupport>) {
  await checkSwitch(tx, "supportEnabled");
  const ticket = await lockTicket(tx, params.id, user.id);
  // Also met by a resolved ticket whose time to be reopened has passed, since lockTicket hands it
  // back as closed.
  if (ticket.status === "closed") throw conflict("工单已关闭，如有问题请新建工单");
  await addMessage(tx, ticket, { authorId: user.id, type: "user_message" }, body);
  // A ticket still waiting for its first answer stays open. Any other that gets this far becomes
  // in_progress, a resolved one included.
  const status = ticket.status === "open" ? "open" : "in_progress";
  // A reply of the user reopens the ticket, so the earlier resolution no longer holds.
  const changes = { status, latestMessageAt: clock.now(), resolvedAt: null, resolution: "" } as const;
  await changeTicket(tx, ticket, changes, { action: "message", actorId: user.id });
  // ticket is still the row as it was before the change, as changeTicket returns a new one. That
  // is how a reopening can be told from a plain reply here.
  await tellStaff(tx, ticket, ticket.status === "resolved" ? "用户重开了客服工单" : "用户回复了客服工单");
  return {};
}

async function closeTicket(tx: Tx, { user, params, body }: Asked<typeof CloseTicket>) {
  const ticket = await lockTicket(tx, params.id, user.id);
  // Stands before the version check, so that a repeated request succeeds: the first one has raised
  // the version, and the second would otherwise be refused.
  if (ticket.status === "closed") return {};
  checkTicketVersion(ticket, body.expectedVersion);
  // What is neither closed nor running has been resolved, and closes by itself once its time to be
  // reopened is over.
  if (!isRunning(ticket.status)) throw conflict("工单已解决，无需关闭");
  // The reason is kept as a message and not in the event, whose history must hold none of the
  // user's words.
  if (body.reason) {
    const farewell = { message: `关闭原因：${body.reason}`, attachments: [] };
    await addMessage(tx, ticket, { authorId: user.id, type: "user_message" }, farewell);
  }
  await changeTicket(tx, ticket, { status: "closed" }, { action: "close", actorId: user.id });
  if (body.reason) await tellStaff(tx, ticket, "用户关闭了客服工单，并写明原因");
  return {};
}

async function rateTicket(tx: Tx, { user, params, body }: Asked<typeof RateTicket>) {
  const ticket = await lockTicket(tx, params.id, user.id);
  const { rating, comment: ratingComment = "" } = body;
  // The same rating sent twice is accepted quietly, before the version check for the same reason
  // as in closing. A rating of 5 without a comment is compared as 5 and the empty string, which is
  // also how it was stored.
  if (ticket.rating === rating && ticket.ratingComment === ratingComment) return {};
  // A rating is final: a different score or comment for a rated ticket is refused.
  if (ticket.rating !== null) throw conflict("这张工单已经评价过了");
  checkTicketVersion(ticket, body.expectedVersion);
  if (isRunning(ticket.status)) throw conflict("工单解决或关闭后才能评价");
  await changeTicket(tx, ticket, { rating, ratingComment }, { action: "rate", actorId: user.id });
  // A bare score raises no notice; only a written comment does.
  if (ratingComment) await tellStaff(tx, ticket, "用户评价了客服工单");
  return {};
}

/** Without the user's words, which must go when their account does. */
function tellStaff(tx: Tx, ticket: Ticket, title: string) {
  return notifyAdministrators(tx, {
    type: "system",
    title,
    body: `工单 ${ticket.ticketNo}`,
    ...about(ticket),
  });
}
