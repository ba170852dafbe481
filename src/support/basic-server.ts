/*
 * Adapts support replies to the values this client has words for, registering the adaptations as
 * the module loads.
 */
import { ticketStatuses } from "../../contract/statuses";
import type { SupportTicket } from "../../contract/support";
import { api } from "../client/api";
import { known, madeAmong, supplement } from "../client/replies";
import { categoryTexts, priorityTexts } from "./texts";

const statusOf = known(ticketStatuses, "in_progress");

/**
 * Works on a copy. A category missing from `categoryTexts` becomes "other" and an unknown priority
 * "normal", so the labels looked up later exist.
 */
const inOurWords = (ticket: SupportTicket): SupportTicket => ({
  ...ticket,
  status: statusOf(ticket.status),
  category: ticket.category in categoryTexts ? ticket.category : "other",
  priority: ticket.priority in priorityTexts ? ticket.priority : "normal",
});

supplement({
  "GET /support/tickets": ({ items, total }, sent) => sent && { items: items.map(inOurWords), total },
  "GET /support/tickets/:id": (reply, sent) => sent && { ...reply, ticket: inOurWords(reply.ticket) },
  // A reply with its ticket needs no addition. Otherwise the list is read, and the ticket is
  // sought among those with the subject just sent.
  async "POST /support/tickets"({ ticket }, _sent, { body }) {
    if (ticket) return undefined;
    const { items } = await api("GET /support/tickets");
    return { ticket: madeAmong(items, ({ subject }) => subject === body.subject) };
  },
});
