import { api } from "../client/api";
import { supplement } from "../client/replies";
import { madeAmong } from "../tasks/basic-server";

supplement({
  async "POST /support/tickets"({ ticket }, _sent, { body }) {
    if (ticket) return undefined;
    const { items } = await api("GET /support/tickets");
    return { ticket: madeAmong(items, ({ subject }) => subject === body.subject) };
  },
});
