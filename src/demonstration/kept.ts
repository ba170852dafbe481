import { readStored, readStoredJson, store } from "../common/storage";
import { notify } from "../shell/toast";

/** By its key: what forgets a record in this tab's memory */
const forgetting = new Map<string, () => void>();

/** What another tab has stored counts: this one's older records would take back what was bought there. */
export function followOtherTabs() {
  addEventListener("storage", ({ key }) => forgetting.get(key ?? "")?.());
}

/** Reads a record that stays in memory until another tab stores a newer one. */
export function readKept(key: string, forget: () => void): unknown {
  forgetting.set(key, forget);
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
  let items: Item[] | undefined;
  const forget = () => {
    items = undefined;
  };
  return {
    read(): Item[] {
      const stored = items ?? readKept(key, forget);
      items = Array.isArray(stored) ? stored : first();
      return items;
    },
    write(changed: Item[]) {
      items = changed;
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
