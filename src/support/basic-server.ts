import { api } from "../client/api";
import { supplement } from "../client/replies";

supplement({
  async "POST /support/tickets"({ ticket }, _sent, { body }) {
    if (ticket) return undefined;
    const { items } = await api("GET /support/tickets");
    const made = items.find(({ subject }) => subject === body.subject);
    if (!made) throw new Error("操作未生效，请重试");
    return { ticket: made };
  },
});
