/*
 * Sends all rows as one JSON parameter, which PostgreSQL unpacks into typed records and joins to
 * the table by id; an id without a stored row changes nothing.
 */
import { sql } from "drizzle-orm";
import type { PgTable } from "drizzle-orm/pg-core";
import type { Tx } from "./connection";
import { snakeCase } from "./schema/columns";

/** Stores some columns of many rows, each with values of its own, in one statement. */
export async function updateRows<Table extends PgTable, Column extends keyof Table["$inferSelect"] & string>(
  tx: Tx,
  table: Table,
  columns: Column[],
  rows: (Pick<Table["$inferSelect"], Column> & { id: string })[],
) {
  if (rows.length === 0) return;
  // json_populate_recordset matches keys to column names, hence snake case.
  const values = rows.map((row) => ({
    id: row.id,
    ...Object.fromEntries(columns.map((name) => [snakeCase(name), row[name]])),
  }));
  // At least one column is needed, or SET stays empty and the statement fails.
  const changes = columns.map(snakeCase).map((name) => sql.raw(`"${name}" = changed."${name}"`));
  await tx.execute(sql`UPDATE ${table} SET ${sql.join(changes, sql`, `)}
    FROM json_populate_recordset(NULL::${table}, ${JSON.stringify(values)}) changed WHERE ${table}.id = changed.id`);
}
