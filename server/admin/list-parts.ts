import { type AnyColumn, and, asc, desc, eq, gte, inArray, lte, type SQL, sql } from "drizzle-orm";
import type { PgColumn, PgSelect, PgTable } from "drizzle-orm/pg-core";
import type { AdminUserRef, Period } from "../../contract/admin/lists";
import { maskAccount } from "../../rules/masks";
import { invalid } from "../base/refusal";
import type { Database } from "../database/connection";
import { users } from "../database/schema";
import { limitOf } from "../http/asked";
import { whoColumns } from "../records/users";

export interface Paging {
  limit?: number;
  offset?: number;
}

export const pagingOf = (query: Paging) => ({ limit: limitOf(query, 200, 20), offset: query.offset ?? 0 });

export function onePage<Rows extends PgSelect>(rows: Rows, query: Paging) {
  const { limit, offset } = pagingOf(query);
  return rows.limit(limit).offset(offset);
}

/**
 * Counts what is wanted and finds one page of it, newest first. Only ids are skipped and sorted, which an index
 * can do by itself: the rows, and whatever is joined to them, are read for `onPage` alone.
 */
export async function newestPage(
  db: Database,
  table: PgTable & { id: PgColumn },
  wanted: SQL | undefined,
  paging: Paging,
) {
  const [page, total] = await Promise.all([
    onePage(db.select({ id: table.id }).from(table).where(wanted).orderBy(desc(table.id)).$dynamic(), paging),
    db.$count(table, wanted),
  ]);
  return {
    onPage: inArray(
      table.id,
      page.map(({ id }) => id),
    ),
    total,
  };
}

/** A filter that was not given lets everything through. It may hold a text that the column never does. */
export function equalIfGiven(column: AnyColumn | SQL, text: string | undefined) {
  return text ? sql`${column} = ${text}` : undefined;
}

/** The same for several texts, with commas between them */
export function amongIfGiven(column: AnyColumn | SQL, texts: string | undefined) {
  return texts ? sql`${column} IN ${texts.split(",")}` : undefined;
}

export const isOrderNo = (text: string) => /^\d{14}$/.test(text);

export function instantOf(text: string): Date {
  const instant = new Date(text);
  const year = instant.getUTCFullYear();
  if (!(year >= 1970 && year <= 9999)) throw invalid("时间无效");
  return instant;
}

export function within(time: AnyColumn, { from, to }: Period) {
  return and(from ? gte(time, instantOf(from)) : undefined, to ? lte(time, instantOf(to)) : undefined);
}

/** Select these, then pass them to `adminUserRef`. */
export const adminUserColumns = { id: users.id, ...whoColumns, phone: users.phone };

export function adminUserRef({ phone, ...user }: AdminUserRef & { phone: string | null }): AdminUserRef {
  return { ...user, ...(phone && { phoneMasked: maskAccount(phone) }) };
}

/** Before a queue's own order: what a disabled account waits for cannot be approved, and would hold up all others. */
export const disabledLast = asc(eq(users.status, "disabled"));
