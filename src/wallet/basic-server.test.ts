// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";
import { balanceText, wallet } from "./wallet";

/**
 * A response body can be read only once, so each request gets a newly built one. A single shared
 * response would fail at the second read.
 */
const answer = (reply: object) =>
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json(reply));

test("one ledger for both wallets is told apart and added up, and no balance or fee is made up", async () => {
  const now = new Date().toISOString();
  // The entries mix both spellings, cents as text and as numbers, and a missing date, all of which
  // have to come out alike.
  const ledger = [
    { kind: "task_reward_received", amountCents: 150, createdAt: now, detail: { taskName: "好评" } },
    { kind: "invite_reward", amount_cents: "300", created_at: "2026-01-01T00:00:00.000Z" },
    { kind: "verified_topup", amount_cents: 5000 },
    { kind: "task_publish_payment", amount_cents: -2000, created_at: now },
    { kind: "withdrawal_paid", amount_cents: -100, created_at: now, detail: { walletType: "INCOME" } },
  ];
  answer({ account: { balance_cents: "12345" }, ledger });
  const income = await api("GET /wallet", { query: { walletType: "income" } });
  // The total is 150 + 300 + 5000 = 5450: credits of both wallets count, debits do not, although
  // the ledger beside it holds the income's entries alone. Today has just the 150, since the
  // invitation is dated earlier and the top-up has no date.
  expect(income).toMatchObject({
    account: { income_balance_cents: 12345, bounty_balance_cents: 0 },
    sums: { totalCents: 5450, todayCents: 150, taskCents: 150, benefitCents: 0, inviteCents: 300 },
    ledger: [
      { amount_cents: 150, detail: { taskTitle: "好评" } },
      { amount_cents: 300 },
      { amount_cents: -100 },
    ],
  });
  expect(income.account.bounty_withdraw_fee_bps).toBeUndefined();
  const bounty = await api("GET /wallet", { query: { walletType: "bounty" } });
  // Neither kind matches the income pattern and neither names a wallet, so both fall to the bounty
  // wallet.
  expect(bounty.ledger.map(({ amount_cents }) => amount_cents)).toEqual([5000, -2000]);

  // Here the income balance has a name of its own, so the missing bounty balance is unknown and
  // not zero.
  answer({ account: { income_balance_cents: 100, bounty_balance_cents: null } });
  await wallet.read();
  expect([balanceText("income"), balanceText("bounty")]).toEqual(["1.00", "--"]);

  // Without an account even the income is unknown, while the ledger still arrives with all five
  // entries.
  answer({ ledger });
  await wallet.read();
  expect([balanceText("income"), wallet.value?.ledger.length]).toEqual(["--", 5]);
});
