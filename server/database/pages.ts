import { invalid } from "../base/refusal";

/**
 * Cuts a page from rows of which one more was asked for than it holds. `keysOf` tells what the list is ordered by,
 * the id last: the next page begins behind these values, whatever has come or gone meanwhile.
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

/** The keys that `cutPage` has put into a mark, by name; times in milliseconds. */
export function keysBefore<Name extends string>(before: string, ...names: Name[]) {
  const keys = before.split("_");
  const id = keys.pop() ?? "";
  const isMark = keys.length === names.length && keys.every((key) => /^-?\d{1,13}$/.test(key));
  if (!isMark) throw invalid("列表已更新，请重新加载");
  const numbers = Object.fromEntries(names.map((name, position) => [name, Number(keys[position])]));
  return { ...(numbers as Record<Name, number>), id };
}
