import "./wallet.css";
import type { Area } from "../backend/area";
import { refresh } from "../backend/remote";
import { wallet as asRead, syncWallet, withdrawals } from "./wallet";
import { walletActions } from "./wallet-actions";
import { forgetWallet, openWalletPage, startWallet } from "./wallet-screen";

/** What the user has earned and put in. */
export const wallet: Area = {
  start: startWallet,
  actions: walletActions,
  entries: {
    "income-wallet": () => openWalletPage("income"),
    "bounty-wallet": () => openWalletPage("bounty"),
  },
  read: () => Promise.all([syncWallet(), refresh(withdrawals)]),
  forget: forgetWallet,
  host: {
    korvelRealApi: {
      getWallet: () => asRead ?? { account: { balance_cents: "0", frozen_cents: "0" }, ledger: [] },
    },
  },
  hostState: () => ({ withdrawals: withdrawals.value }),
};
