/*
 * Registers, when loaded, what is to be added to two wallet replies. For the wallet it brings the
 * entries into one spelling, assigns each to a wallet, adds them all up and only then narrows them
 * to the wallet asked for. Withdrawals are merely narrowed.
 */
import type { LedgerEntry, WalletType } from "../../contract/wallet";
import { creditSumsOf } from "../../rules/credit-sums";
import { supplement } from "../client/replies";
import { serverNow } from "../common/server-time";
import { asSent } from "./for-hosts";

/**
 * The wallet named in the detail wins over the kind. Without one, "task_reward_received" and
 * "invite_reward" are income, and "verified_topup" is bounty like every other kind.
 */
function walletOf({ kind, detail }: Pick<LedgerEntry, "kind" | "detail">): WalletType {
  const told = typeof detail === "object" && String(detail?.walletType).toLowerCase();
  if (told === "income" || told === "bounty") return told;
  return /_received$|^(benefit|invite)_reward$/.test(kind) ? "income" : "bounty";
}

/** A basic server keeps one ledger for both wallets, and adds nothing up. */
supplement({
  "GET /wallet"(reply, sent, { query: { walletType } }) {
    if (!sent || sent.sums) return;
    const ledger = reply.ledger.map((entry) => ({
      ...asSent(entry),
      wallet_type: walletOf(entry),
    }));
    // Where there is one balance, it is the income's.
    const told = sent.account ?? {};
    // Zero is right for the bounty wallet only if the server knows a single balance. Otherwise a
    // missing one stays undefined.
    const isOnlyOne = "balance_cents" in told && !("income_balance_cents" in told);
    const bountyCents = reply.account.bounty_balance_cents ?? (isOnlyOne ? 0 : undefined);
    // The sums use the whole ledger, the list a part of it. If no wallet was asked for, each entry
    // is compared with its own and stays.
    return {
      ...reply,
      account: { ...reply.account, bounty_balance_cents: bountyCents },
      sums: creditSumsOf(ledger, new Date(serverNow())),
      ledger: ledger.filter((entry) => entry.wallet_type === (walletType ?? entry.wallet_type)),
    };
  },
  "GET /wallet/withdrawals": (reply, sent, { query: { walletType } }) =>
    sent && {
      ...reply,
      items: reply.items.filter((one) => !walletType || !one.walletType || one.walletType === walletType),
    },
});
