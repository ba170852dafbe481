import { getTableColumns, getTableName, sql } from "drizzle-orm";
import {
  bigint,
  check,
  customType,
  integer,
  jsonb,
  type PgColumn,
  text,
  timestamp,
  uuid,
} from "drizzle-orm/pg-core";
import type { Id } from "../../../contract/common";
import { clock } from "../../base/clock";
import { newId } from "../../base/ids";

export const id = <Kind extends string>() => uuid().$type<Id<Kind>>();
export const primaryId = <Kind extends string>() =>
  id<Kind>()
    .primaryKey()
    .$defaultFn(() => newId<Kind>());

export const at = () => timestamp({ withTimezone: true, mode: "date", precision: 3 });
const now = () =>
  at()
    .notNull()
    .$defaultFn(() => clock.now());
export const createdAt = now;
/** Set at the insert only: some writes, such as a counted view, do not count as a change. */
export const updatedAt = now;

/** Cents, micros and other whole numbers that may pass 2^31. */
export const amount = () => bigint({ mode: "number" });
export const count = () => integer().notNull().default(0);
/** A text that is empty until something is written. */
export const words = () => text().notNull().default("");
/** One of these values; the table's `valueChecks` let the database refuse any other. */
export const choice = <const Value extends string>(values: readonly [Value, ...Value[]]) =>
  text({ enum: values }).notNull();
export const list = <Item>() => jsonb().$type<Item[]>().notNull().default([]);

export const bytes = customType<{ data: Buffer }>({ dataType: () => "bytea" });

/** A column's name in the database */
export const snakeCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** The database refuses what a column's `enum` does not list. */
export function valueChecks(columns: Record<string, PgColumn>) {
  return Object.values(columns).flatMap(({ name, table }) => {
    const column = getTableColumns(table)[name];
    if (!column?.enumValues?.length) return [];
    const values = column.enumValues.map((value) => `'${value}'`).join(", ");
    return [
      check(`${getTableName(table)}_${snakeCase(name)}_values`, sql`${column} in (${sql.raw(values)})`),
    ];
  });
}
