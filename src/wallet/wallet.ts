import type { Reply } from "../../contract/endpoint";
import type { ReadWallet } from "../../contract/wallet";
import { yuanText } from "../../rules/money";
import { api } from "../backend/api";
import { newest } from "../backend/newest";
import { remote } from "../backend/remote";
import { redraw } from "../shell/redraw";

/** Balances and ledger as last read; null while the server has not said anything yet. */
export let wallet: Reply<typeof ReadWallet> | null = null;

export async function syncWallet() {
  await newest(
    "wallet",
    () => api("GET /wallet"),
    (reply) => {
      wallet = reply;
      redraw();
    },
  );
}

export function forgetBalances() {
  wallet = null;
  redraw();
}

export const balanceCents = (side: "income" | "bounty") =>
  wallet?.account[side === "income" ? "income_balance_cents" : "bounty_balance_cents"] ?? 0;

/** "128.60"; no figure is better than a wrong one. */
export const balanceText = (side: "income" | "bounty") => (wallet ? yuanText(balanceCents(side)) : "--");

export const withdrawals = remote(async () => (await api("GET /wallet/withdrawals")).items, []);
