import { getTableColumns, is, SQL, type SQLWrapper, sql } from "drizzle-orm";
import type { PgColumn, PgTable } from "drizzle-orm/pg-core";
import type { Tx } from "../database/connection";

/** A JSON object whose lists are still queries. Any other value is given as its JSON text. */
export interface Outline {
  [name: string]: Outline | SQL | string;
}

/** The rows of a table, oldest first: the columns that are named, and members that are worked out. */
export function rowsOf<Table extends PgTable & { createdAt: PgColumn }>(
  table: Table,
  where: SQL | undefined,
  names: (keyof Table["_"]["columns"] & string)[],
  more: Record<string, SQLWrapper> = {},
): SQL {
  const columns = getTableColumns(table);
  const named = [...names, "createdAt"].map((name) => [name, columns[name]] as const);
  const members = [...named, ...Object.entries(more)].map(([name, value]) => sql`${name}::text, ${value}`);
  const row = sql`json_build_object(${sql.join(members, sql`, `)})`;
  return sql`SELECT ${row} AS row FROM ${table} WHERE ${where} ORDER BY ${table.createdAt}`;
}

/** Such rows as a member of another row */
export const nestedRows = (rows: SQL) => sql`to_json(ARRAY(${rows}))`;

/** Other requests are answered between two batches. */
const BATCH = 500;

/** The text of an outline, piece by piece. The database writes the rows, so that this process only hands them on. */
export async function* jsonOf(tx: Tx, outline: Outline): AsyncGenerator<string> {
  let before = "{";
  for (const [name, part] of Object.entries(outline)) {
    yield `${before}"${name}":`;
    if (typeof part === "string") yield part;
    else yield* is(part, SQL) ? jsonOfRows(tx, part) : jsonOf(tx, part);
    before = ",";
  }
  yield "}";
}

async function* jsonOfRows(tx: Tx, query: SQL) {
  await tx.execute(sql`DECLARE copied NO SCROLL CURSOR FOR SELECT row::text FROM (${query}) found`);
  yield "[";
  for (let before = ""; ; before = ",") {
    const { rows } = await tx.execute<{ row: string }>(`FETCH ${BATCH} FROM copied`);
    if (rows.length > 0) yield before + rows.map(({ row }) => row).join(",");
    if (rows.length < BATCH) break;
  }
  await tx.execute("CLOSE copied");
  yield "]";
}
