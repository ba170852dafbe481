import { api } from "../client/api";
import { madeAmong, supplement } from "../client/replies";

supplement({
  async "POST /support/tickets"({ ticket }, _sent, { body }) {
    if (ticket) return undefined;
    const { items } = await api("GET /support/tickets");
    return { ticket: madeAmong(items, ({ subject }) => subject === body.subject) };
  },
});
