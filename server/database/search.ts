import { type SQL, type SQLWrapper, sql } from "drizzle-orm";

/** Holds a typed text, in capitals or not. Its own % and _ mean themselves. */
export function contains(searched: SQLWrapper, text: string): SQL {
  const pattern = `%${text.replace(/[\\%_]/g, "\\$&")}%`;
  // Chinese and digits have no capitals, and not looking for any takes a quarter of the time.
  const hasCase = text.toLowerCase() !== text.toUpperCase();
  return hasCase ? sql`${searched} ILIKE ${pattern}` : sql`${searched} LIKE ${pattern}`;
}
