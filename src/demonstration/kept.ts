import { readStored, readStoredJson, store } from "../common/storage";
import { notify } from "../shell/toast";

/** A stored record in this tab's memory */
export interface Kept<Stored> {
  record?: Stored;
}

const known = new Map<string, Kept<unknown>>();

/** What another tab has stored counts: this one's older records would take back what was bought there. */
export function followOtherTabs() {
  addEventListener("storage", ({ key }) => delete known.get(key ?? "")?.record);
}

/** Reads a record, which may then stay in `kept` until another tab stores a newer one. */
export function readKept(key: string, kept: Kept<unknown>): unknown {
  known.set(key, kept);
  return readStoredJson(key);
}

export function keep(key: string, record: unknown) {
  const text = JSON.stringify(record);
  store(key, text);
  // Where nothing at all can be stored, nobody expects it. The word of success, which comes first, is left standing.
  const isFull = ![text, null].includes(readStored(key));
  if (isFull) setTimeout(() => notify("本机存储空间已满，刚才的操作在刷新后会丢失"), 2000);
}

/** A list that outlives the page on this device. */
export function keptList<Item>(key: string, first: () => Item[] = () => []) {
  const kept: Kept<Item[]> = {};
  return {
    read(): Item[] {
      const stored = kept.record ?? readKept(key, kept);
      kept.record = Array.isArray(stored) ? stored : first();
      return kept.record;
    },
    write(changed: Item[]) {
      kept.record = changed;
      keep(key, changed);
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
