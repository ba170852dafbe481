import type { WalletType } from "../../contract/wallet";
import { readStoredJson, store } from "../common/storage";
import { openForm, openWalletPage, walletPage } from "./wallet-screen";

/** The wallet's form from which a user was sent to the verification. The way back to it outlives a reload. */
interface WaitingForm {
  type: WalletType;
  mode: (typeof modes)[number];
}

const modes = ["withdraw", "bounty-withdraw", "overview"] as const;

const KEY = "korvel-wallet-identity-return-context-v1";
let waiting = readWaiting();

export const isFormWaiting = () => waiting !== null;

export function letFormWait(form: { type: WalletType; mode: string } | null) {
  waiting = checked(form);
  store(KEY, waiting && JSON.stringify(waiting), sessionStorage);
}

export function returnToForm() {
  const form = waiting;
  letFormWait(null);
  // Only a reload takes the form away from under the verification.
  if (!form || walletPage.shown()) return;
  openWalletPage(form.type);
  if (form.mode !== "overview") openForm(form.mode);
}

function readWaiting() {
  return checked(readStoredJson(KEY, sessionStorage) as { type: unknown; mode: unknown } | null);
}

function checked(form: { type: unknown; mode: unknown } | null): WaitingForm | null {
  const type = (["income", "bounty"] as const).find((name) => name === form?.type);
  const mode = modes.find((name) => name === form?.mode);
  return type && mode ? { type, mode } : null;
}
