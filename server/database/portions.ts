/** PostgreSQL takes 65,535 parameters a statement, and the rows of a few thousand approvals have more. */
export function inPortions<Item>(items: Item[], size = 500): Item[][] {
  const length = Math.ceil(items.length / size);
  return Array.from({ length }, (_, position) => items.slice(position * size, (position + 1) * size));
}
