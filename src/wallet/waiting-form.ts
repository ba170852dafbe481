import type { WalletType } from "../../contract/wallet";
import { readStoredJson, store } from "../common/storage";

/** The wallet's form from which a user was sent to the verification. The way back to it outlives a reload. */
interface WaitingForm {
  type: WalletType;
  mode: (typeof modes)[number];
}

const modes = ["withdraw", "bounty-withdraw", "overview"] as const;

const KEY = "korvel-wallet-identity-return-context-v1";
let waiting = readWaiting();

export const waitingForm = () => waiting;

export function letFormWait(form: { type: WalletType; mode: string } | null) {
  waiting = checked(form);
  store(KEY, waiting && JSON.stringify(waiting), "sessionStorage");
}

function readWaiting() {
  return checked(readStoredJson(KEY, "sessionStorage") as { type: unknown; mode: unknown } | null);
}

function checked(form: { type: unknown; mode: unknown } | null): WaitingForm | null {
  const type = (["income", "bounty"] as const).find((name) => name === form?.type);
  const mode = modes.find((name) => name === form?.mode);
  return type && mode ? { type, mode } : null;
}
