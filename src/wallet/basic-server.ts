import { creditSumsOf } from "../../rules/credit-sums";
import { supplement } from "../client/replies";
import { serverNow } from "../common/server-time";
import { asSent } from "./for-hosts";

const isIncome = (kind: string) => /_received$|^(benefit|invite)_reward$/.test(kind);

/** A basic server keeps one ledger for both wallets, and adds nothing up. */
supplement({
  "GET /wallet"(reply, sent, { query: { walletType } }) {
    if (!sent || sent.sums) return;
    // No balance is better than a wrong one.
    if (!sent.account) throw new Error("钱包余额读取失败，请稍后重试");
    const ledger = reply.ledger.map((entry) => ({
      ...asSent(entry),
      wallet_type: isIncome(entry.kind) ? ("income" as const) : ("bounty" as const),
    }));
    return {
      ...reply,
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
