import { readStored, store } from "../common/storage";

/*
 * What the server gave for the password, and wants to see before a payee is named or much is spent. Every request bears
 * it, because who has it is counted apart from who has only copied the token. It lives as long as the tab and never
 * lies beside the stored session, so that a copy of that is worth little. The other tabs of this browser are told, and
 * need not ask for the password again.
 */

const NAME = "kvl.password-proof.v1";

let proof = readStored(NAME, "sessionStorage") ?? "";
const otherTabs = channel();

/** Old web views have none, and some frames may not open one: there each tab asks for itself. */
function channel() {
  try {
    return new BroadcastChannel(NAME);
  } catch {
    return null;
  }
}

export const passwordProof = () => proof;

export function keepPasswordProof(next: string) {
  keep(next);
  if (next) otherTabs?.postMessage(next);
}

function keep(next: string) {
  proof = next;
  store(NAME, next || null, "sessionStorage");
}

/** An empty message is the question of a tab that has just been opened. */
export function startPasswordProof() {
  if (!otherTabs) return;
  otherTabs.onmessage = ({ data }) => {
    if (data) keep(String(data));
    else if (proof) otherTabs.postMessage(proof);
  };
  if (!proof) otherTabs.postMessage("");
}
