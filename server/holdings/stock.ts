import { and, asc, gt, inArray, isNull, lte, or } from "drizzle-orm";
import type { Tool } from "../../contract/commerce";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { HOUR_SECONDS, TOP_TIME_LASTS_DAYS } from "../../rules/promotion";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import type { Database, Tx } from "../database/connection";
import { lockMemberships } from "../database/locks";
import { stock, stockMoves } from "../database/schema";
import { inChunks } from "../database/sweep";
import { updateRows } from "../database/update-rows";

type Row = typeof stock.$inferSelect;

/** So much of a stock, good until then: seconds of top time, pieces of all else. */
type Batch = Pick<Row, "quantity" | "expiresAt">;

/** Whose stock moves, and why */
export type Cause = Pick<typeof stockMoves.$inferInsert, "userId" | "type" | "reason" | "taskId">;

export interface Stock {
  /** What has lapsed already is lost. */
  add: (cause: Cause, ...batches: Batch[]) => void;
  /** Takes what lapses first, and tells what that was. Null when there is too little: then nothing is taken. */
  take: (cause: Cause, quantity: number) => Batch[] | null;
}

/**
 * Locks the stock of some users, lets it be changed, and stores the changes with their moves. Stock changes in no other
 * way until it lapses. However many users and changes there are, it takes the same few statements.
 */
export async function changeStock<Result>(
  tx: Tx,
  userIds: Id<"user">[],
  change: (stock: Stock) => Result,
): Promise<Result> {
  await lockMemberships(tx, userIds);
  const now = clock.now();
  const stored = await usableStock(tx, userIds, now);
  const rows = [...stored];
  const changed = new Set<Row>();
  const moves: (typeof stockMoves.$inferInsert)[] = [];

  const rowsOf = ({ userId, type }: Cause) =>
    rows.filter((row) => row.userId === userId && row.type === type);

  function book(row: Row, delta: number) {
    Object.assign(row, { quantity: row.quantity + delta, updatedAt: now });
    changed.add(row);
  }

  function add(cause: Cause, ...batches: Batch[]) {
    const usable = batches.filter((batch) => batch.quantity > 0 && lapsesAt(batch) > now.getTime());
    for (const { quantity, expiresAt } of usable) {
      let row = rowsOf(cause).find((row) => lapsesAt(row) === lapsesAt({ expiresAt }));
      if (!row) {
        const { userId, type } = cause;
        row = { id: newId(), userId, type, quantity: 0, expiresAt, createdAt: now, updatedAt: now };
        rows.push(row);
      }
      book(row, quantity);
    }
    if (usable.length > 0) moves.push({ ...cause, delta: totalOf(usable) });
  }

  function take(cause: Cause, quantity: number) {
    const own = rowsOf(cause).sort((a, b) => lapsesAt(a) - lapsesAt(b));
    if (totalOf(own) < quantity) return null;
    const taken: Batch[] = [];
    for (const row of own) {
      const part = Math.min(row.quantity, quantity - totalOf(taken));
      if (part === 0) continue;
      book(row, -part);
      taken.push({ quantity: part, expiresAt: row.expiresAt });
    }
    moves.push({ ...cause, delta: -quantity });
    return taken;
  }

  const result = change({ add, take });
  const added = rows.slice(stored.length);
  if (added.length > 0) await tx.insert(stock).values(added);
  await updateRows(
    tx,
    stock,
    ["quantity", "updatedAt"],
    stored.filter((row) => changed.has(row)),
  );
  if (moves.length > 0) await tx.insert(stockMoves).values(moves);
  return result;
}

const lapsesAt = ({ expiresAt }: Pick<Batch, "expiresAt">) => expiresAt?.getTime() ?? Number.MAX_SAFE_INTEGER;

export const totalOf = (batches: Batch[]) => batches.reduce((sum, { quantity }) => sum + quantity, 0);

export function usableStock(db: Database | Tx, userIds: Id<"user">[], now: Date) {
  return db
    .select()
    .from(stock)
    .where(and(inArray(stock.userId, userIds), or(isNull(stock.expiresAt), gt(stock.expiresAt, now))))
    .orderBy(asc(stock.id));
}

/** Stock that is bought, given or granted, counted as people count it: top time in hours. Only top time lapses. */
export function giveStock(
  tx: Tx,
  cause: Cause,
  units: number,
  topTimeLapsesAt = addHours(clock.now(), 24 * TOP_TIME_LASTS_DAYS),
) {
  const batch =
    cause.type === "top"
      ? { quantity: units * HOUR_SECONDS, expiresAt: topTimeLapsesAt }
      : { quantity: units, expiresAt: null };
  return changeStock(tx, [cause.userId], ({ add }) => add(cause, batch));
}

/** What is there in the units of `giveStock`, rounded down. */
export function unitsOf(rows: Row[], type: Tool): number {
  const total = totalOf(rows.filter((row) => row.type === type));
  return type === "top" ? Math.floor(total / HOUR_SECONDS) : total;
}

/** Lapsed batches count nowhere from their moment on; here they leave the books. */
export async function bookLapsedStock(db: Database) {
  const hasLapsed = lte(stock.expiresAt, clock.now());
  const owners = await db.selectDistinct({ id: stock.userId }).from(stock).where(hasLapsed);
  await inChunks(db, owners, async (tx, userIds) => {
    await lockMemberships(tx, userIds);
    const lapsed = await tx
      .delete(stock)
      .where(and(inArray(stock.userId, userIds), hasLapsed))
      .returning();
    const moves = lapsed
      .filter(({ quantity }) => quantity > 0)
      .map(({ userId, type, quantity }) => ({ userId, type, delta: -quantity, reason: "lapse" as const }));
    if (moves.length > 0) await tx.insert(stockMoves).values(moves);
  });
}
