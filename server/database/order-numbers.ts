import { sql } from "drizzle-orm";
import { chinaDay } from "../../rules/china-time";

/** "20260825000123": the day in China and a running number, for the column of an insert. */
export function newOrderNo(now: Date) {
  return sql<string>`${chinaDay(now).replaceAll("-", "")} || lpad(nextval('order_numbers')::text, 6, '0')`;
}
