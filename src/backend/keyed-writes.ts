import { readStoredJson, store } from "../common/storage";
import { isRefusal, randomHex } from "./api";
import { session } from "./session";

/**
 * Writes that create a record or move money carry a key. An attempt that got no answer may have been carried
 * out, so the next attempt at the same thing repeats its key (and its expected version), also after a reload;
 * only a decision of the server ends it.
 */
interface PendingWrite {
  key: string;
  token: number;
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
}

/** Runs a keyed write. While it runs, a second call for the same thing gets its outcome instead of sending again. */
export function keyedWrite<Result>(
  { prefix, scope, version = 0 }: KeyedWrite,
  run: (idempotencyKey: string, expectedVersion: number) => Promise<Result>,
): Promise<Result> {
  const id = `${session()?.user.id ?? "anonymous"}:${prefix}:${fingerprint(JSON.stringify(scope))}`;
  const already = running.get(id) as Promise<Result> | undefined;
  if (already) return already;

  const write = pending[id] ?? { key: requestKey(prefix), token: version };
  pending[id] = write;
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
  result.then(finished, finished);
  return result;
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
