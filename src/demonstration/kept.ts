import { readStoredJson, store } from "../common/storage";

/** A list that outlives the page on this device. */
export function keptList<Item>(key: string, first: () => Item[] = () => []) {
  let items: Item[] | undefined;
  return {
    read(): Item[] {
      const stored = items ?? readStoredJson(key);
      items = Array.isArray(stored) ? stored : first();
      return items;
    },
    write(changed: Item[]) {
      items = changed;
      store(key, JSON.stringify(changed));
    },
  };
}

/** What the user has marked, by id */
export function keptMarks(key: string, first: string[] = []) {
  const marks = keptList(key, () => first);
  const others = (id: string) => marks.read().filter((other) => other !== id);
  return {
    all: marks.read,
    has: (id: string) => marks.read().includes(id),
    add: (id: string) => marks.write([...others(id), id]),
    remove: (id: string) => marks.write(others(id)),
  };
}
