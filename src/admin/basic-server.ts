import { supplement } from "../client/replies";

supplement({
  "GET /admin/dashboard/overview": (reply, sent, { query: { days = 7 } }) =>
    sent && !sent.period?.days ? { ...reply, period: { ...reply.period, days } } : undefined,
  "GET /admin/search": (reply, sent, { query: { q = "" } }) =>
    sent && !sent.query ? { ...reply, query: q } : undefined,
  // One that tells its own limit may list fewer than were asked for.
  "GET /admin/system/config/audit": (reply, sent, { query: { limit = 20, offset = 0 } }) =>
    sent && { ...reply, limit: reply.limit || limit, offset: reply.offset || offset },
  // Who has to be paid how much, also where the fee is none
  "GET /admin/withdrawals"({ items, waiting }, sent) {
    if (!sent || sent.waiting !== undefined) return undefined;
    const told = items.map(({ payoutCents, ...item }) => {
      const { amountCents, feeCents = 0, user, userPublicId: publicId } = item;
      return { ...item, payoutCents: payoutCents ?? amountCents - feeCents, user: { ...user, publicId } };
    });
    return { items: told, waiting };
  },
});
