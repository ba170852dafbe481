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

/** The last that was to be kept under each key. One that has been dropped or changed meanwhile must not come back. */
const newest = new Map<string, symbol>();

export async function keepDraft(name: string, draft: unknown, { isTold = true }: Telling = {}) {
  const key = keyOf(name);
  const own = Symbol();
  newest.set(key, own);
  const put = (content: unknown) => inStore("readwrite", (store) => store.put(content, key));
  if (!(await put(draft))) {
    // A chosen file may be gone by now.
    const content = await inBytes(draft).catch(() => undefined);
    if (content && newest.get(key) === own) await put(content);
  }
  if (isTold) tellOtherTabs({ key });
}

export async function dropDraft(name: string, { isTold = true }: Telling = {}) {
  const key = keyOf(name);
  newest.delete(key);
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
    if (draft !== undefined && own === keyOf("")) kept?.(fromBytes(draft));
  });
}

/** The user's drafts whose names have this prefix: "proof:" */
export async function readDrafts(beginning: string): Promise<unknown[]> {
  const range = rangeOf(beginning);
  const drafts: unknown[] = (await inStore("readonly", (store) => store.getAll(range()))) ?? [];
  return drafts.map(fromBytes);
}

export async function dropOwnDrafts() {
  const range = rangeOf("");
  newest.clear();
  await inStore("readwrite", (store) => store.delete(range()));
}

/** An iPhone's private window stores no `Blob`, only its bytes. */
async function inBytes(draft: unknown): Promise<unknown> {
  if (draft instanceof Blob) {
    const name = draft instanceof File ? draft.name : undefined;
    return { bytes: await new Response(draft).arrayBuffer(), type: draft.type, name };
  }
  if (!(draft instanceof Object)) return draft;
  const members = Object.entries(draft).map(async ([name, part]) => [name, await inBytes(part)]);
  return Object.assign(Array.isArray(draft) ? [] : {}, Object.fromEntries(await Promise.all(members)));
}

/** What was read is a copy, and is changed itself. */
function fromBytes(stored: unknown): unknown {
  const { bytes, type, name } = Object(stored);
  if (bytes instanceof ArrayBuffer)
    return name === undefined ? new Blob([bytes], { type }) : new File([bytes], name, { type });
  if (!(stored instanceof Object)) return stored;
  const members = Object.entries(stored).map(([name, part]) => [name, fromBytes(part)]);
  return Object.assign(stored, Object.fromEntries(members));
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
  const run = async (opened: IDBDatabase) => {
    const transaction = opened.transaction(STORE, mode);
    const answer = outcome(ask(transaction.objectStore(STORE)));
    // Otherwise it waits for another word of this page, which a reload or a phone may end before.
    transaction.commit?.();
    return answer;
  };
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
