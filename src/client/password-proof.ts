import { readStored, store } from "../common/storage";

/*
 * What the server gave for the password, and wants to see before a payee is named or much is spent. Every request bears
 * it, because who has it is counted apart from who has only copied the token. It lives as long as the tab and never
 * lies beside the stored session, so that a copy of that is worth little. The other tabs of this browser that share the
 * session are told, and need not ask for the password again. For any other session it counts nothing.
 */

const NAME = "kvl.password-proof.v1";

let proof = readStored(NAME, "sessionStorage") ?? "";
const otherTabs = channel();
let ownToken = () => "";

/** An empty proof is the question of a tab that has just been opened. */
interface Told {
  token: string;
  proof: string;
}

/** Old web views have none, and some frames may not open one: there each tab asks for itself. */
function channel() {
  try {
    return new BroadcastChannel("kvl.password-proof.v2");
  } catch {
    return null;
  }
}

export const passwordProof = () => proof;

export function keepPasswordProof(next: string) {
  keep(next);
  if (next) tell(next);
}

const tell = (next: string) => otherTabs?.postMessage({ token: ownToken(), proof: next } satisfies Told);

function keep(next: string) {
  proof = next;
  store(NAME, next || null, "sessionStorage");
}

export function startPasswordProof(token: typeof ownToken) {
  ownToken = token;
  if (!otherTabs) return;
  otherTabs.onmessage = ({ data }: MessageEvent<Told>) => {
    if (data.token !== ownToken()) return;
    if (data.proof) keep(data.proof);
    else if (proof) tell(proof);
  };
  if (!proof) tell("");
}
