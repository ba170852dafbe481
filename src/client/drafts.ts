import { session } from "./session";

/**
 * What a user has prepared and not yet sent stays on the device, pictures too: phones drop a page in the
 * background. Each user has his own drafts, until he signs out. Where the browser keeps nothing, a draft lasts as
 * long as the page.
 */
export async function keepDraft(name: string, draft: unknown) {
  const key = keyOf(name);
  await inStore("readwrite", (store) => store.put(draft, key));
}

export async function dropDraft(name: string) {
  const key = keyOf(name);
  await inStore("readwrite", (store) => store.delete(key));
}

/** The user's drafts whose names have this prefix: "proof:" */
export async function readDrafts(beginning: string): Promise<unknown[]> {
  const range = rangeOf(beginning);
  return (await inStore("readonly", (store) => store.getAll(range()))) ?? [];
}

export async function dropOwnDrafts() {
  const range = rangeOf("");
  await inStore("readwrite", (store) => store.delete(range()));
}

const keyOf = (name: string) => `${session()?.user.id ?? ""} ${name}`;

function rangeOf(beginning: string) {
  const first = keyOf(beginning);
  return () => IDBKeyRange.bound(first, `${first}\uffff`);
}

const STORE = "drafts";
let database: Promise<IDBDatabase> | undefined;

async function inStore<Result>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<Result>) {
  try {
    database ??= openDatabase();
    return await outcome(ask((await database).transaction(STORE, mode).objectStore(STORE)));
  } catch {
    // A phone may close the database of a page in the background: the next use opens it again.
    database = undefined;
    return undefined;
  }
}

function openDatabase() {
  const opening = indexedDB.open("korvel-drafts-v1");
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
  return outcome(opening);
}

function outcome<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
