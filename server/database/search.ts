import { type SQL, type SQLWrapper, sql } from "drizzle-orm";

/** A case-insensitive substring match, with % and _ escaped. */
export function contains(searched: SQLWrapper, text: string): SQL {
  const pattern = `%${text.replace(/[\\%_]/g, "\\$&")}%`;
  // Chinese and digits have no case, and LIKE takes a quarter of the time of ILIKE.
  const hasCase = text.toLowerCase() !== text.toUpperCase();
  return hasCase ? sql`${searched} ILIKE ${pattern}` : sql`${searched} LIKE ${pattern}`;
}
