/*
 * Joins the wallet to the app as one area: it starts the page, names its entries, reads balances
 * and withdrawals, and hands both on to host pages. The first import is there for its effect
 * alone: loading it registers the additions to wallet replies, which the reads here then pass
 * through.
 */
import "./basic-server";
import "./wallet.css";
import { api } from "../client/api";
import type { Area } from "../client/area";
import { refresh, remote } from "../client/remote";
import { currentTab } from "../shell/tabs";
import { ledgerForHosts } from "./for-hosts";
import { openIncome } from "./income-view";
import { forgetPublisherRecharge } from "./publisher-recharge";
import { letFormWait } from "./waiting-form";
import { wallet as balances } from "./wallet";
import { followTopUps, walletActions } from "./wallet-actions";
import { walletPage } from "./wallet-page";
import { openPublisherRecharge, openWalletPage, readMoney, startWalletPage } from "./wallet-screen";

/** Of both wallets, as hosts read them */
const withdrawals = remote(async () => (await api("GET /wallet/withdrawals")).items, []);

/** What the user has earned and put in. */
export const wallet: Area = {
  start() {
    startWalletPage();
    followTopUps();
  },
  actions: walletActions,
  entries: {
    "income-statistics": openIncome,
    "income-wallet": () => openWalletPage("income"),
    "bounty-wallet": () => openWalletPage("bounty"),
  },
  // The two reads run side by side, and the promise fails as soon as one of them does.
  read: () => Promise.all([balances.read(), refresh(withdrawals)]),
  // A reward or a payout shows while the user is looking at the balance.
  readNews: async () => (currentTab() === "mine" || walletPage.shown()) && readMoney(),
  // Both the recharge and the waiting form live in their own modules, so they have to be reset
  // here by name.
  forget() {
    forgetPublisherRecharge();
    letFormWait(null);
  },
  host: {
    ...ledgerForHosts,
    korvelOpenPublisherRecharge: openPublisherRecharge,
    korvelRealApi: {
      // Until a wallet has been read, hosts get an account of zeros and an empty ledger instead of
      // nothing, so they can read its members without a check.
      getWallet: () => balances.value ?? { account: { balance_cents: "0", frozen_cents: "0" }, ledger: [] },
    },
  },
  hostState: () => ({ withdrawals: withdrawals.value }),
};
