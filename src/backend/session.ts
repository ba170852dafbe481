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

let showGate: (message: string) => void = () => {};

/** Who is told when somebody has to sign in: the gate. */
export function whenSignInIsNeeded(show: typeof showGate) {
  showGate = show;
}

export const askToSignIn = (message = "") => showGate(message);

/**
 * The server no longer knows a token. True when the same user has a newer one by now, from this page or from
 * another open one, with which the request can be sent again.
 */
export function replaceRefused(refused: AuthSession | null): boolean {
  if (current?.token === refused?.token) {
    const stored = readSession();
    // A sign-in that another page has stored is not ours to end.
    if (!stored || stored.token === refused?.token) saveSession(null);
    else current = stored.user.id === refused?.user.id ? stored : null;
    if (!current) askToSignIn("登录已失效，请重新登录");
  }
  return current !== null && current.user.id === refused?.user.id;
}

function readSession(): AuthSession | null {
  const stored = readStoredJson(AUTH_KEY) as AuthSession | null;
  return stored?.token && stored.user?.id ? stored : null;
}
