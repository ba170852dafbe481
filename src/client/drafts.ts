import { store as storeText } from "../common/storage";
import { session } from "./session";

/*
 * What a user has prepared and not yet sent stays on the device, pictures too: phones drop a page in the
 * background. Each user has his own drafts, until he signs out. Where the browser keeps nothing, a draft lasts as
 * long as the page. All open tabs have the same drafts, or one would store its older copy over what is typed in another,
 * and send what has been sent.
 */
interface Telling {
  /** Whether the other tabs hear of it */
  isTold?: boolean;
}

export async function keepDraft(name: string, draft: unknown, { isTold = true }: Telling = {}) {
  const key = keyOf(name);
  await inStore("readwrite", (store) => store.put(draft, key));
  if (isTold) tellOtherTabs({ key });
}

export async function dropDraft(name: string, { isTold = true }: Telling = {}) {
  const key = keyOf(name);
  await inStore("readwrite", (store) => store.delete(key));
  if (isTold) tellOtherTabs({ key, isDropped: true });
}

interface News {
  key: string;
  isDropped?: true;
}

const NEWS_KEY = "kvl.draft-news.v1";

/** The browser tells a change of its storage to all other tabs, also on phones that have no other way to. */
function tellOtherTabs(news: News) {
  storeText(NEWS_KEY, JSON.stringify(news));
  storeText(NEWS_KEY, null);
}

/**
 * Hears of the user's drafts with this prefix that another tab has kept or dropped. A tab that has slept hears late: what
 * was kept is read as it is by now.
 */
export function followDrafts(
  beginning: string,
  { kept, dropped }: { kept?: (draft: unknown) => unknown; dropped?: (name: string) => unknown },
) {
  addEventListener("storage", async ({ key, newValue }) => {
    if (key !== NEWS_KEY || !newValue) return;
    const news: News = JSON.parse(newValue);
    const own = keyOf("");
    if (!news.key.startsWith(own + beginning)) return;
    const name = news.key.slice(own.length);
    if (news.isDropped) return dropped?.(name);
    const draft = await inStore("readonly", (store) => store.get(news.key));
    if (draft !== undefined && own === keyOf("")) kept?.(draft);
  });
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

const PATIENCE_MS = 2000;

/**
 * Some browsers' databases never answer, and others late: nobody waits longer for what is restored from there. Whatever
 * comes after all must leave alone what the user has begun meanwhile.
 */
export const inTime = (restored: Promise<unknown>) =>
  Promise.race([restored, new Promise<unknown>((goOn) => setTimeout(goOn, PATIENCE_MS))]);

const STORE = "drafts";
let database: Promise<IDBDatabase> | undefined;

async function inStore<Result>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<Result>) {
  const run = async (opened: IDBDatabase) => outcome(ask(opened.transaction(STORE, mode).objectStore(STORE)));
  try {
    database ??= openDatabase();
    // A phone may close the database of a page in the background: then it is opened again.
    return await run(await database).catch(async () => {
      database = openDatabase();
      return run(await database);
    });
  } catch {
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
