import { supplement } from "../client/replies";

supplement({
  "GET /order-disputes"({ items, nextBefore }, sent, { query }) {
    if (!sent || typeof sent.counts?.sent === "number") return undefined;
    // A case that does not tell its direction is of the one that was asked for.
    const asked = query.direction === "all" ? undefined : query.direction;
    const told = items.map((item, at) => ({
      ...item,
      direction:
        sent.items?.[at]?.direction ?? asked ?? (item.currentRole === "publisher" ? "involved" : "sent"),
    }));
    const countOf = (wanted: string) => told.filter(({ direction }) => direction === wanted).length;
    return { items: told, nextBefore, counts: { involved: countOf("involved"), sent: countOf("sent") } };
  },
});
