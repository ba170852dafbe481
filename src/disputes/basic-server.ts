import { supplement } from "../client/replies";

supplement({
  // Such a server may also give the cases of both directions, whichever is asked for.
  "GET /order-disputes"({ items, nextBefore }, sent, { query }) {
    if (!sent || sent.counts?.sent !== undefined) return undefined;
    const of = (wanted?: string) =>
      items.filter((_case, at) => [undefined, wanted].includes(sent.items?.[at]?.direction));
    const counts = { involved: of("involved").length, sent: of("sent").length };
    return { items: of(query.direction), nextBefore, counts };
  },
});
