/*
 * Lets administrators answer a ticket, set its status and assign it. Each action locks the ticket,
 * checks the version the administrator had in view and passes its change to changeTicket, which
 * raises the version and records the event in the administrators' trail. Replies and real news
 * about the status also reach the user as a notice; internal notes and assignments do not. All of
 * this happens in one transaction.
 */
import { and, eq } from "drizzle-orm";
import { AnswerTicket, AssignTicket, SetTicketStatus } from "../../contract/support";
import { isRunning, REOPEN_DAYS, ticketStatusTexts } from "../../rules/tickets";
import { clock } from "../base/clock";
import { invalid } from "../base/refusal";
import type { Tx } from "../database/connection";
import { users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, SignedInUser } from "../http/asked";
import { transact } from "../http/transact";
import { notifyUser, quoted } from "../records/notices";
import { isUser } from "../records/user-search";
import { about, addMessage, changeTicket, checkTicketVersion, lockTicket, type Ticket } from "./ticket";

/** What the staff do to a ticket. */
export const staffWriteRoutes: Routes = async (app) => {
  answer(app, AnswerTicket, transact(answerTicket), administrator);
  answer(app, SetTicketStatus, transact(setStatus), administrator);
  answer(app, AssignTicket, transact(assignTicket), administrator);
};

async function answerTicket(tx: Tx, { user, params, body }: Asked<typeof AnswerTicket>) {
  const ticket = await lockTicket(tx, params.id);
  checkTicketVersion(ticket, body.expectedVersion);
  await addMessage(
    tx,
    ticket,
    { authorId: user.id, type: body.internal ? "internal_note" : "admin_reply" },
    body,
  );
  // A note changes no column of its own, yet changeTicket still raises the version, so a colleague
  // who has not seen the note is refused. Status and latestMessageAt stay, so the ticket does not
  // move up in the user's list and give the note away.
  if (body.internal) {
    await changeTicket(tx, ticket, {}, by(user, "note"));
    return {};
  }
  const now = clock.now();
  // The first answer moves an open ticket to in_progress; one already in progress keeps its
  // status.
  const running = { status: ticket.status === "open" ? ("in_progress" as const) : ticket.status };
  // Of any other ticket the time to answer begins anew, also where it was closed.
  const standing = isRunning(ticket.status) ? running : { status: "resolved" as const, resolvedAt: now };
  await changeTicket(tx, ticket, { ...standing, latestMessageAt: now }, by(user, "reply"));
  await tellUser(tx, ticket, "客服回复了你的工单", body.message);
  return {};
}

async function setStatus(tx: Tx, { user, params, body }: Asked<typeof SetTicketStatus>) {
  const ticket = await lockTicket(tx, params.id);
  checkTicketVersion(ticket, body.expectedVersion);
  const { status, priority, reason } = body;
  if (status === "resolved" && !body.resolution) throw invalid("解决工单必须填写解决方案");
  // The console's form holds the solution in force, and sends it along also where the ticket is opened again.
  const isTakenBack = isRunning(status) && !isRunning(ticket.status) && body.resolution === ticket.resolution;
  const given = isTakenBack ? "" : body.resolution;
  // Only undefined or null falls through ?? here, so the empty string of a solution taken back is
  // kept. Without a solution in the request, a running ticket loses its old one, while closing a
  // resolved ticket keeps it.
  const resolution = given ?? (isRunning(status) ? "" : ticket.resolution);
  // Decides whether the user is told. A new priority alone is no news; neither is saving the same
  // solution again.
  const isNew = status !== ticket.status || (resolution !== "" && resolution !== ticket.resolution);
  // The resolution date starts the time in which the user may reopen. It is set afresh for a new
  // resolution, cleared while the ticket runs, and otherwise kept, so that changing the priority
  // of a resolved ticket does not prolong that time.
  const resolvedAt = isRunning(status)
    ? null
    : status === "resolved" && isNew
      ? clock.now()
      : ticket.resolvedAt;
  // With his next message its user takes the solution back. What he was told has to stay.
  if (resolution && resolution !== ticket.resolution) {
    const author = { authorId: user.id, type: "admin_reply" } as const;
    await addMessage(tx, ticket, author, { message: resolution, attachments: [] });
  }
  await changeTicket(tx, ticket, { status, priority, resolution, resolvedAt }, by(user, "status", reason));
  if (isNew) {
    const reopening = status === "resolved" ? `如仍有问题，可在${REOPEN_DAYS}天内回复重开。` : "";
    // Resolving gives the reopening hint followed by the solution. Going back to in_progress
    // without a solution leaves both empty, and the general sentence after || steps in.
    const text = [reopening, resolution && `处理结果：${resolution}`].join("") || "请进入工单查看。";
    await tellUser(tx, ticket, `工单状态更新：${ticketStatusTexts[status]}`, text);
  }
  return {};
}

async function assignTicket(tx: Tx, { user, params, body }: Asked<typeof AssignTicket>) {
  const ticket = await lockTicket(tx, params.id);
  checkTicketVersion(ticket, body.expectedVersion);
  // A request without an assignee takes the present one off the ticket.
  const assigneeId = body.assigneeId ? await activeAdministrator(tx, body.assigneeId) : null;
  await changeTicket(tx, ticket, { assigneeId }, by(user, "assign", body.reason));
  return {};
}

/**
 * Returns the id from the row found, not the text given, which may name the user in any form
 * isUser accepts. Ordinary users and administrators who are not active count as not found.
 */
async function activeAdministrator(tx: Tx, named: string) {
  const [found] = await tx
    .select({ id: users.id })
    .from(users)
    .where(and(isUser(users, named), eq(users.role, "admin"), eq(users.status, "active")));
  if (!found) throw invalid("只能指派给状态正常的管理员");
  return found.id;
}

/**
 * Its source replaces the ticket_event that recordEvent sets by default.
 */
const by = ({ id }: SignedInUser, action: string, reason = "") =>
  ({ source: "admin_action", actorId: id, action, reason }) as const;

const EXCERPT_CHARACTERS = 120;

function tellUser(tx: Tx, ticket: Ticket, title: string, text: string) {
  // Spreading splits by code points, so the cut cannot fall inside an emoji made of two UTF-16
  // units. A text of 120 characters goes out whole; one of 121 becomes 120 and an ellipsis.
  const characters = [...text];
  const excerpt =
    characters.length > EXCERPT_CHARACTERS ? `${characters.slice(0, EXCERPT_CHARACTERS).join("")}…` : text;
  const body = `${quoted(ticket.subject)}${excerpt}`;
  return notifyUser(tx, ticket.userId, {
    type: "system",
    title,
    body,
    wasAskedFor: true,
    ...about(ticket),
  });
}
