import type { AuthSession } from "../../contract/account";
import { readStoredJson, store } from "../common/storage";

const AUTH_KEY = "korvel-real-auth-v1";

let current = readSession();

/** The signed-in user with the token, or null. */
export function session(): AuthSession | null {
  return current;
}

export function saveSession(next: AuthSession | null) {
  current = next;
  store(AUTH_KEY, next && JSON.stringify(next));
}

type SessionEnded = (message: string) => void;
let onEnded: SessionEnded = () => {};

/** Who is told when the server no longer knows the session: the sign-in gate. */
export function whenSessionEnds(tell: SessionEnded) {
  onEnded = tell;
}

export function dropSession(message: string) {
  saveSession(null);
  onEnded(message);
}

function readSession(): AuthSession | null {
  const stored = readStoredJson(AUTH_KEY) as AuthSession | null;
  return stored?.token && stored.user?.id ? stored : null;
}
