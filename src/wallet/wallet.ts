import type { WalletType } from "../../contract/wallet";
import { yuanText } from "../../rules/money";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { remote } from "../client/remote";
import { longList } from "../shell/long-list";

/** The balances and the income sums */
export const wallet = remote(() => api("GET /wallet"), null, { retries: true });

export const balanceCents = (type: WalletType) => wallet.value?.account[`${type}_balance_cents`] ?? 0;

export const isKnown = (type: WalletType) => wallet.value?.account[`${type}_balance_cents`] !== undefined;

/** "128.60"; no figure is better than a wrong one. */
export const balanceText = (type: WalletType) => (isKnown(type) ? yuanText(balanceCents(type)) : "--");

/** In the bounty wallet. Below zero when something is left afterwards; zero as long as the balance is not known */
export const missingCents = (priceCents: number) =>
  isKnown("bounty") ? priceCents - balanceCents("bounty") : 0;

/** Of the list that is shown */
export const walletRows = longList();

/** A balance beside an old list looks as if money were missing. */
const options = { rowsInSight: walletRows.rowsInSight, retries: true };

const listsOf = (walletType: WalletType) => ({
  ledger: paged(async ({ before }) => {
    const { ledger, nextBefore } = await api("GET /wallet", { query: { walletType, before } });
    return { items: ledger, nextBefore };
  }, options),
  withdrawals: paged(
    ({ before }) => api("GET /wallet/withdrawals", { query: { walletType, before } }),
    options,
  ),
});

/** Each wallet's lists explain its own balance. */
export const lists = { income: listsOf("income"), bounty: listsOf("bounty") };

export type ListName = "ledger" | "withdrawals";
