import { invalid } from "../base/refusal";

/**
 * Keyset pagination. `rows` holds one more than the page if there is a next one. `keysOf` gives a row's sort keys,
 * the id last; they become the cursor, which stays valid while rows come and go.
 */
export function cutPage<Row>(
  rows: Row[],
  size: number,
  keysOf: (row: Row) => [...(number | Date)[], string],
) {
  const last = rows.length > size ? rows[size - 1] : undefined;
  const keys = last && keysOf(last).map((key) => key.valueOf());
  return { rows: rows.slice(0, size), nextBefore: keys?.join("_") ?? null };
}

/** Decodes a cursor of `cutPage`; times are in milliseconds. */
export function keysBefore<Name extends string>(before: string, ...names: Name[]) {
  const keys = before.split("_");
  const id = keys.pop() ?? "";
  const isMark = keys.length === names.length && keys.every((key) => /^-?\d{1,13}$/.test(key));
  if (!isMark) throw invalid("列表已更新，请重新加载");
  const numbers = Object.fromEntries(names.map((name, position) => [name, Number(keys[position])]));
  return { ...(numbers as Record<Name, number>), id };
}
