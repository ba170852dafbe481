/*
 * Lists the usable stock of users by tool and lets an administrator add to it or take from it. The
 * list first picks one page of user and tool pairs in SQL, then reads holders and quantities for
 * those users alone. An adjustment locks the holder, compares the quantity the caller expected,
 * gives or takes, and then records and announces the result. There is no revision here: the
 * quantity itself shows whether something has changed.
 */
import { inArray, sql } from "drizzle-orm";
import { AdjustStock, ListStock, ListStockAdjustments } from "../../../contract/admin/holdings";
import { Tool } from "../../../contract/commerce";
import type { Id } from "../../../contract/common";
import { HOUR_SECONDS, toolNames } from "../../../rules/promotion";
import { clock } from "../../base/clock";
import { Refusal } from "../../base/refusal";
import type { Database, Tx } from "../../database/connection";
import { users } from "../../database/schema";
import { changeStock, giveStock, unitsOf, usableStock } from "../../holdings/stock";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read, transact } from "../../http/transact";
import { record } from "../../records/audit";
import { notifyUser } from "../../records/notices";
import { userMatches } from "../../records/user-search";
import { changesOf, readChanges } from "../audit-timeline";
import { pagingOf } from "../list-parts";
import { holderColumns, holderReply, lockHolder } from "./holder";

export const stockAdjustmentRoutes: Routes = async (app) => {
  answer(app, ListStock, read(listStock), administrator);
  answer(app, ListStockAdjustments, read(listAdjustments), administrator);
  answer(app, AdjustStock, transact(adjustStock), administrator);
};

/** A row for every user and tool, also where there is nothing yet: else nothing could be granted. */
async function listStock(db: Database, { query, settings }: Asked<typeof ListStock>) {
  const tools = query.type ? [query.type] : Tool.enum;
  // The condition stands in both halves of the query and in the count, so without a search it must
  // still be valid SQL, and true lets everyone through.
  const isWanted = (query.q && userMatches(query.q, settings)) || sql`true`;
  // With offset 40 and limit 20 each half yields at most 60 rows, since the whole page could come
  // from either one; the outer query then skips 40 and keeps 20. The first half takes the latest
  // stock row of a pair, the higher id winning a tie. The second adds the pairs without any row,
  // which sort last because their time is null.
  const { limit, offset } = pagingOf(query);
  // Each half is read from an index, and no further than the page reaches.
  const [{ rows }, userCount] = await Promise.all([
    db.execute<{ userId: Id<"user">; type: Tool; updatedAt: string | null }>(sql`
      SELECT user_id AS "userId", type, to_json(updated_at) AS "updatedAt" FROM (
        (SELECT s.user_id, s.type, s.updated_at, 0 AS place
          FROM stock s JOIN users ON users.id = s.user_id
          WHERE ${isWanted} AND s.type IN ${tools} AND NOT EXISTS (
            SELECT FROM stock later WHERE (later.user_id, later.type) = (s.user_id, s.type)
              AND (later.updated_at, later.id) > (s.updated_at, s.id))
          ORDER BY s.updated_at DESC, s.user_id DESC, s.type LIMIT ${offset + limit})
        UNION ALL
        (SELECT users.id, tool.type, NULL, tool.place
          FROM users CROSS JOIN unnest(${sql.param(tools)}::text[]) WITH ORDINALITY tool(type, place)
          WHERE ${isWanted} AND NOT EXISTS (SELECT FROM stock WHERE user_id = users.id AND type = tool.type)
          ORDER BY users.id DESC, tool.place LIMIT ${offset + limit})
      ) pairs ORDER BY updated_at DESC NULLS LAST, user_id DESC, place, type LIMIT ${limit} OFFSET ${offset}`),
    db.$count(users, isWanted),
  ]);
  const userIds = rows.map(({ userId }) => userId);
  const [holders, usable] = await Promise.all([
    db.select(holderColumns).from(users).where(inArray(users.id, userIds)),
    usableStock(db, userIds, clock.now()),
  ]);
  // Built from the page's rows and not from the holders, which come back in no set order. A user
  // with several tools on the page appears once for each of them.
  const items = rows.flatMap(({ userId, type, updatedAt }) => {
    const holder = holders.find(({ user }) => user.id === userId);
    const own = usable.filter((row) => row.userId === userId);
    // The raw query gives the time as JSON text, which is brought to the usual ISO form. Null
    // stays null for a pair that never had stock.
    const changed = updatedAt && new Date(updatedAt).toISOString();
    return holder ? [{ ...holderReply(holder), type, quantity: unitsOf(own, type), updatedAt: changed }] : [];
  });
  // A pair comes from exactly one half, so the product is exact: 50 matching users give 50 rows
  // with a type chosen, and 100 if there were two tools.
  return { items, total: userCount * tools.length };
}

/**
 * Written as the detail of an audit entry and read back from there by the list. Quantities are in
 * the units shown to people, which are hours for `top`, and the delta keeps its sign.
 */
type Adjustment = { type: Tool; delta: number; quantityBefore: number; quantityAfter: number };

async function listAdjustments(db: Database, { params, query }: Asked<typeof ListStockAdjustments>) {
  const changes = await readChanges<Adjustment>(
    db,
    changesOf("inventory_adjustment", "inventory", params.id),
    query,
  );
  return { items: changes.map((change) => ({ ...change, admin: change.actor })) };
}

async function adjustStock(tx: Tx, { user, body }: Asked<typeof AdjustStock>) {
  const { type, delta, reason } = body;
  const { userId } = await lockHolder(tx, body.userId);
  // Read after the lock, so that the comparison still holds when the stock is changed. If two
  // administrators both saw 5 and each takes 2, the second finds 3 and is refused.
  const quantityBefore = unitsOf(await usableStock(tx, [userId], clock.now()), type);
  if (quantityBefore !== body.expectedQuantity) {
    throw new Refusal("INVENTORY_VERSION_CONFLICT", `库存已变为 ${quantityBefore}，请核对后重新调整`);
  }
  const cause = { userId, type, reason: "correction" as const };
  // Giving counts in units, but taking counts `top` in seconds: a delta of -2 takes 2 times
  // HOUR_SECONDS there, and plainly 2 for any other tool. The minus sign makes the amount
  // positive.
  if (delta > 0) await giveStock(tx, cause, delta);
  else if (
    !(await changeStock(tx, [userId], ({ take }) =>
      take(cause, -delta * (type === "top" ? HOUR_SECONDS : 1)),
    ))
  ) {
    throw new Refusal("INVENTORY_INSUFFICIENT", "扣减后库存不得小于0");
  }
  const quantityAfter = quantityBefore + delta;
  await record(tx, {
    source: "inventory_adjustment",
    action: "inventory-adjust",
    entityType: "inventory",
    entityId: userId,
    actorId: user.id,
    reason,
    detail: { type, delta, quantityBefore, quantityAfter } satisfies Adjustment,
  });
  const unit = type === "top" ? "小时" : "次";
  // Here the entity is the tool, while the audit entry names the user. A delta of -3 on 10 units
  // reads as 3 taken and 7 left, the direction being told by the verb and not by a sign.
  await notifyUser(tx, userId, {
    type: "product_order",
    title: "推广库存已调整",
    body: `${toolNames[type]}${delta > 0 ? "增加" : "扣减"}${Math.abs(delta)}${unit}，现有${quantityAfter}${unit}。`,
    entityType: "inventory",
    entityId: type,
  });
  return {};
}
