import { ApiError, isRefusal } from "../client/api-error";
import { wasCarriedOut } from "../client/keyed-writes";
import { readStoredJson, store } from "../common/storage";

/*
 * Some servers answer a key for ever as they did first: a form that was refused once could never be sent. There it goes
 * on with the next key. All tabs read here when they send which one that is: a tab that has slept would make a second
 * task with the old key, and pay for it.
 */
const STORED = "kvl.refused-draft-keys.v1";
const refused = new Set<string>();

/** The key under which the form's draft is made by now */
export function presentKey(draftKey: string): string {
  const stored = readStoredJson(STORED);
  for (const key of Array.isArray(stored) ? stored : []) refused.add(key);
  let key = draftKey;
  for (let time = 2; refused.has(key); time++) key = `${draftKey}-${time}`;
  return key;
}

/** The server's own failure, and no proxy's */
export const isServersFailure = (error: unknown) =>
  error instanceof ApiError && error.code !== "HTTP_ERROR" && (error.status ?? 0) >= 500;

/**
 * Whether an attempt has surely made no draft, so that the form can be sent as it is by now. Where its key is spent, the
 * next one takes its place.
 */
export async function isDecided(error: unknown, key: string, isRepeated: boolean): Promise<boolean> {
  const isRefused = isRefusal(error);
  // After 409 or a failure the first request may still be at work: they count when they come again.
  const isOver = isRepeated ? isRefused || isServersFailure(error) : isRefused && error.status !== 409;
  // A proxy refuses as too large what has then not reached the server.
  if (!isOver) return error instanceof ApiError && error.status === 413;
  // A server that can be asked about a key keeps only what was carried out.
  if ((await wasCarriedOut(key).catch(() => undefined)) !== undefined) return isRefused;
  refused.add(key);
  store(STORED, JSON.stringify([...refused].slice(-50)));
  return true;
}
