import type { AuthSession } from "../../contract/account";
import { readStored, readStoredJson, store } from "../common/storage";
import { keepPasswordProof } from "./password-proof";

const AUTH_KEY = "korvel-real-auth-v1";

let current = readSession();

/** The signed-in user with the token, or null. */
export function session(): AuthSession | null {
  return current;
}

export function saveSession(next: AuthSession | null) {
  const isNewToken = next && next.token !== current?.token;
  const stored = readSession();
  // Whoever has signed in in another tab stays so when this one's user leaves or changes.
  const isSignIn = next && next.user.id !== current?.user.id;
  const isOthers = !isSignIn && stored && stored.user.id !== current?.user.id;
  current = next && withoutProof(next);
  if (!next || next.passwordProof) keepPasswordProof(next?.passwordProof ?? "");
  // The demonstration may be opened at the address at which somebody uses the real app.
  if (!isOthers && !__DEMONSTRATION__) store(AUTH_KEY, current && JSON.stringify(current));
  if (isNewToken) store(CHANGE_KEY, null);
}

const withoutProof = ({ passwordProof: _proof, ...stored }: AuthSession): AuthSession => stored;

/**
 * Set while a password change is running: the time until which all tabs wait for the new token. "0" after one whose
 * answer was lost: the new password may be in force.
 */
const CHANGE_KEY = "kvl.password-change.v1";
const CHANGE_MS = 35_000;
let running: { wasInDoubt: boolean } | null = null;

const isInDoubt = () => running?.wasInDoubt ?? readStored(CHANGE_KEY) !== null;

/** The server revokes the old token before the new one arrives, so a 401 in between must not sign the user out. */
export async function whilePasswordChanges(
  change: () => Promise<void>,
  isAnswer: (error: unknown) => boolean,
) {
  const wasInDoubt = isInDoubt();
  running = { wasInDoubt };
  store(CHANGE_KEY, String(Date.now() + CHANGE_MS));
  try {
    await change();
    store(CHANGE_KEY, null);
  } catch (error) {
    store(CHANGE_KEY, isAnswer(error) && !wasInDoubt ? null : "0");
    throw error;
  } finally {
    running = null;
  }
}

let showGate: (message: string) => void = () => {};

/** Lets the sign-in area register how its screen is shown. */
export function whenSignInIsNeeded(show: typeof showGate) {
  showGate = show;
}

export const askToSignIn = (message = "") => showGate(message);

let askPassword: (operation: string) => Promise<boolean> = async () => false;

/** The same for the question that comes before a write which a session alone may not do */
export function whenPasswordIsNeeded(ask: typeof askPassword) {
  askPassword = ask;
}

export const askForPassword = (operation: string) => askPassword(operation);

export async function afterPasswordChange() {
  while (running || Number(readStored(CHANGE_KEY)) > Date.now()) {
    await new Promise((goOn) => setTimeout(goOn, 50));
  }
}

/**
 * Handles a 401, of which the server may have said why. True when the same user has a newer token by now, from this tab or another, with which the request
 * can be sent again.
 */
export function replaceRefused(refused: AuthSession | null, why = "登录已失效，请重新登录"): boolean {
  // What is still asked in nobody's name, such as a read that is tried again, must not replace the reason on the gate.
  if (refused && current?.token === refused.token) {
    const stored = readSession();
    // A sign-in that another page has stored is not ours to end.
    if (!stored || stored.token === refused.token) saveSession(null);
    else current = stored.user.id === refused.user.id ? stored : null;
    if (!current) {
      const other = stored?.token !== refused.token && stored?.user.displayName;
      const reason = other ? `「${other}」已在这台设备上登录，你的登录已结束；请重新登录` : why;
      askToSignIn(isInDoubt() ? "登录已失效，新密码可能已经生效，请先用新密码登录" : reason);
    }
  }
  return current !== null && current.user.id === refused?.user.id;
}

/** Who signs out in one tab has left them all, also where the server has not heard of it and the token still holds. */
export function followSignOut() {
  addEventListener("storage", ({ key, oldValue, newValue }) => {
    if (key !== AUTH_KEY || !oldValue || newValue || !current) return;
    const { user }: AuthSession = JSON.parse(oldValue);
    if (user.id === current.user.id) replaceRefused(current);
  });
}

function readSession(): AuthSession | null {
  const stored = readStoredJson(AUTH_KEY) as AuthSession | null;
  return stored?.token && stored.user?.id ? stored : null;
}
