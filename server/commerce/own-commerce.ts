/*
 * Answers a user's questions about what he holds and what he bought or used. One handler gathers
 * membership, benefits, stock and free refreshes side by side, with a single reading of the clock
 * for stock, refreshes and expiry. The other lists records newest first, either paid membership
 * orders or stock moves tied to a task, in one common record shape. Both lists page by id, and
 * cutPage divides what they find into the rows to show and the mark for the next request.
 */
import { and, desc, eq, isNotNull, sql } from "drizzle-orm";
import type { AnyPgColumn } from "drizzle-orm/pg-core";
import { type CommerceRecord, ListCommerceRecords, ReadCommerce, Tool } from "../../contract/commerce";
import { clock, isoOrNull } from "../base/clock";
import { type Database, only } from "../database/connection";
import { cutPage } from "../database/pages";
import { memberships, productOrders, stockMoves, tasks } from "../database/schema";
import { benefitsInForce } from "../holdings/benefits-in-force";
import { freeRefreshes } from "../holdings/free-refreshes";
import { totalOf, unitsOf, usableStock } from "../holdings/stock";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";

export const ownCommerceRoutes: Routes = async (app) => {
  answer(app, ReadCommerce, read(readCommerce));
  answer(app, ListCommerceRecords, read(listRecords));
};

async function readCommerce(db: Database, { user }: Asked<typeof ReadCommerce>) {
  const now = clock.now();
  const [membership, inForce, batches, dailyBenefits] = await Promise.all([
    only(db.select().from(memberships).where(eq(memberships.userId, user.id))),
    benefitsInForce(db, user.id),
    usableStock(db, [user.id], now),
    freeRefreshes(db, user.id, now),
  ]);
  // A membership that expires exactly now is already over, and one without an end date is not
  // live.
  const isLive = membership.expiresAt !== null && membership.expiresAt > now;
  // While the membership is live, the snapshot shows the benefits in force and ownBenefits adds
  // those stored with it. Afterwards only the stored ones are shown, or an empty object if there
  // are none.
  return {
    membership: {
      planId: membership.planId,
      productId: membership.productId,
      startsAt: isoOrNull(membership.startsAt),
      expiresAt: isoOrNull(membership.expiresAt),
      benefitSnapshot: (isLive ? inForce : membership.benefits) ?? {},
      benefitConfigVersion: membership.benefits?.configVersion ?? null,
    },
    ...(isLive && membership.benefits && { ownBenefits: membership.benefits }),
    inventory: Tool.enum.map((type) => ({ type, quantity: unitsOf(batches, type) })),
    topSeconds: totalOf(batches.filter(({ type }) => type === "top")),
    dailyBenefits,
  };
}

const PAGE = 50;

type Listing = Asked<typeof ListCommerceRecords>;

async function listRecords(db: Database, asked: Listing) {
  const { type } = asked.query;
  const found = await (type === "membership" ? membershipsBought(db, asked) : uses(db, type, asked));
  const { rows, nextBefore } = cutPage(found, PAGE, ({ id }) => [id]);
  return { items: rows, nextBefore };
}

/**
 * Strictly less, so the row whose id is given is not listed again. Without a mark the condition is
 * undefined, which and() leaves out.
 */
const olderThan = (id: AnyPgColumn, before?: string) => (before ? sql`${id} < ${before}` : undefined);

async function membershipsBought(db: Database, { user, query }: Listing): Promise<CommerceRecord[]> {
  const { id, userId, status, benefits } = productOrders;
  // Asks for 51 rows to fill a page of 50: the extra one shows that more follow. Orders not yet
  // paid stay out of the list.
  const orders = await db
    .select()
    .from(productOrders)
    .where(and(eq(userId, user.id), eq(status, "paid"), isNotNull(benefits), olderThan(id, query.before)))
    .orderBy(desc(id))
    .limit(PAGE + 1);
  return orders.map(({ id, product, createdAt, orderNo, amountCents, paymentMethod }) => ({
    id,
    title: product.name,
    createdAt: createdAt.toISOString(),
    order: { orderNo, amountCents, paymentMethod },
  }));
}

const useTitles: Record<"refresh" | "top", Record<string, string>> = {
  refresh: { use: "任务刷新", free: "任务刷新", plan: "自动刷新" },
  top: { use: "任务置顶", plan: "定时置顶执行", return: "暂停任务退回置顶时长" },
};

async function uses(
  db: Database,
  type: "refresh" | "top",
  { user, query }: Listing,
): Promise<CommerceRecord[]> {
  const { id, userId, reason, delta, createdAt } = stockMoves;
  // The inner join leaves out moves that belong to no task, as there would be no title to show for
  // them.
  const moves = await db
    .select({ id, reason, createdAt, use: { taskId: tasks.id, taskTitle: tasks.title, delta } })
    .from(stockMoves)
    .innerJoin(tasks, eq(tasks.id, stockMoves.taskId))
    .where(and(eq(userId, user.id), eq(stockMoves.type, type), olderThan(id, query.before)))
    .orderBy(desc(id))
    .limit(PAGE + 1);
  // A reason that the table lacks for this type, such as "return" for a refresh, gives an empty
  // title instead of a failure.
  return moves.map(({ id, reason, createdAt, use }) => ({
    id,
    title: useTitles[type][reason] ?? "",
    createdAt: createdAt.toISOString(),
    use,
  }));
}
