import { readStoredJson, store } from "../common/storage";
import { api, isRefusal, randomHex } from "./api";
import { session } from "./session";

/**
 * Writes that create a record or move money carry a key. An attempt that got no answer may have been carried
 * out, so the next attempt at the same thing repeats its key (and its expected version), also after a reload;
 * only a decision of the server ends it, or its word that the attempt was carried out.
 */
interface PendingWrite {
  key: string;
  token: number;
  /** There while the server is to be asked what has become of it */
  inDoubt?: { prefix: string; note: string; sentAt: number };
}

const PENDING_KEY = "kvl.pending-critical-writes.v1";
const pending = readPending();
const running = new Map<string, Promise<unknown>>();

/** "withdraw-1766700000000-9f3a01c2" */
export function requestKey(prefix: string): string {
  return `${prefix}-${Date.now()}-${randomHex(4).replace(/^0+(?=.)/, "")}`;
}

interface KeyedWrite {
  /** Names the operation: "withdraw", "acquire-task". */
  prefix: string;
  /** What tells two operations of the kind apart: the record, the amount, the text. */
  scope: unknown[];
  /** The version of the record that the user saw. */
  version?: number;
  /** Handed to `whenCarriedOut`, also after a reload: an amount, an id. It is stored, so nothing private. */
  note?: string;
}

/** Runs a keyed write. While it runs, a second call for the same thing gets its outcome instead of sending again. */
export function keyedWrite<Result>(
  { prefix, scope, version = 0, note = "" }: KeyedWrite,
  run: (idempotencyKey: string, expectedVersion: number) => Promise<Result>,
): Promise<Result> {
  const id = `${owner()}:${prefix}:${fingerprint(JSON.stringify(scope))}`;
  const already = running.get(id) as Promise<Result> | undefined;
  if (already) return already;

  const write = pending[id] ?? { key: requestKey(prefix), token: version };
  pending[id] = listeners.has(prefix) ? { ...write, inDoubt: { prefix, note, sentAt: Date.now() } } : write;
  save();
  const result = run(write.key, write.token).then(
    (reply) => {
      release(id);
      return reply;
    },
    (error) => {
      if (isRefusal(error)) release(id);
      throw error;
    },
  );
  running.set(id, result);
  const finished = () => running.delete(id);
  result.then(finished, () => {
    finished();
    void settleDoubts();
  });
  return result;
}

const owner = () => session()?.user.id ?? "anonymous";

const listeners = new Map<string, (note: string) => void>();

/**
 * For writes that a user may well want twice. When an unanswered one turns out to have been carried out, an equal
 * wish is a new write from then on: `tell` says so, and empties the form that still holds the old wish.
 */
export function whenCarriedOut(prefix: string, tell: (note: string) => void) {
  listeners.set(prefix, tell);
}

/** No request is on its way for longer. */
const LATEST_ARRIVAL_MS = 600_000;

/** Asks what has become of unanswered writes: after a failure, and with every read of the news. Never fails. */
export async function settleDoubts() {
  const isOwn = (id: string) => id.startsWith(`${owner()}:`);
  const asked = Object.entries(pending).map(async ([id, write]) => {
    const { inDoubt, key, token } = write;
    if (!inDoubt || !isOwn(id) || running.has(id)) return;
    const isLastChance = Date.now() - inDoubt.sentAt > LATEST_ARRIVAL_MS;
    const { carriedOut } = await api("GET /writes/:key", { key });
    // Pressed again meanwhile, it gets its own answer; and the word must reach the one whom it concerns.
    if (pending[id] !== write || !isOwn(id) || document.hidden) return;
    if (carriedOut) {
      release(id);
      listeners.get(inDoubt.prefix)?.(inDoubt.note);
    } else if (isLastChance) {
      pending[id] = { key, token };
      save();
    }
  });
  await Promise.allSettled(asked);
}

function readPending(): Record<string, PendingWrite> {
  const stored = readStoredJson(PENDING_KEY, sessionStorage);
  return typeof stored === "object" && !Array.isArray(stored) ? { ...stored } : {};
}

function release(id: string) {
  delete pending[id];
  save();
}

function save() {
  store(PENDING_KEY, JSON.stringify(pending), sessionStorage);
}

/** Names, identity numbers and pictures may be part of a scope: none of them is stored. */
function fingerprint(text: string): string {
  let [a, b] = [0x811c9dc5, 0x01000193];
  for (let i = 0; i < text.length; i++) {
    a = Math.imul(a ^ text.charCodeAt(i), 0x01000193);
    b = Math.imul(b ^ text.charCodeAt(i), 0x85ebca6b);
  }
  return `${text.length}:${(a >>> 0).toString(16)}${(b >>> 0).toString(16)}`;
}
