/*
 * Checks wallet balances against the ledger after real requests to one shared test server, whose
 * database keeps what each test leaves. The first test lets 50 users act on their wallets at once
 * while `useTheWallet` keeps its own tally from the replies, then compares that tally with the
 * stored rows. The second takes a task to its end and looks for mismatches in the books.
 */
import { expect, test } from "vitest";
import { advanceClock } from "../base/clock";
import { wallets } from "../database/schema";
import { newPayee } from "../testing/money";
import { openOrder } from "../testing/orders";
import { openTestServer } from "../testing/server";
import { findMismatches, findMoneyMismatches } from "./invariants";

const server = await openTestServer();
const administrators = await Promise.all([1, 2, 3].map(() => server.newUser({ role: "admin" })));

test("50 users at once, each request sent twice: the balances are the ledger's, and nothing is booked twice", async () => {
  const users = await Promise.all(
    Array.from({ length: 50 }, () => newPayee(server, { incomeCents: 5_000, bountyCents: 5_000 })),
  );
  const expected = await Promise.all(users.map(useTheWallet));

  // Read only after every user has finished, so the rows are final. A user without a wallet row
  // yields undefined fields below, which fails the comparison.
  const stored = new Map((await server.db.select().from(wallets)).map((wallet) => [wallet.userId, wallet]));
  for (const [position, user] of users.entries()) {
    const { incomeCents, bountyCents, frozenCents } = stored.get(user.id) ?? {};
    expect({ incomeCents, bountyCents, frozenCents }).toEqual(expected[position]);
  }
  expect(await findMoneyMismatches(server.db)).toEqual([]);
}, 60_000);

/** Everything at once, in an order that the server chooses; gives what must be left of the money. */
async function useTheWallet(user: Awaited<ReturnType<typeof newPayee>>, position: number) {
  // Changed only once a reply reports success. Each change runs without an await in the middle, so
  // the parallel steps below lose none of them.
  const left = { incomeCents: 5_000, bountyCents: 5_000, frozenCents: 0 };
  // Both copies carry the same idempotency key, so if both succeed their bodies must be identical:
  // the second is the stored reply.
  const twice = async (path: string, body: object) => {
    const replies = await Promise.all([user.ask("POST", path, body), user.ask("POST", path, body)]);
    const carriedOut = replies.filter(({ statusCode }) => statusCode === 200);
    expect(new Set(carriedOut.map((reply) => reply.body)).size).toBeLessThan(2);
    // After a refusal the second may succeed, because money has arrived meanwhile.
    return carriedOut[0] ?? replies[0];
  };
  // A refusal is accepted only for lack of balance, and leaves the tally as it was.
  const transfer = async (amount: string, cents: number, idempotencyKey: string) => {
    const reply = await twice("/wallet/transfers/income-to-bounty", { amount, idempotencyKey });
    if (reply.statusCode !== 200) return expect(reply.json().error.code).toBe("BALANCE_INSUFFICIENT");
    left.incomeCents -= cents;
    left.bountyCents += cents;
  };
  // Two returns from the payment and one reconcile race each other, yet the 10.01 yuan may be
  // credited only once, as 1,001 cents.
  const topUp = async () => {
    const { payment } = (await twice("/wallet/topups", { amount: "10.01", idempotencyKey: "topup" })).json();
    const pay = () => server.ask("GET", `/payments/${payment.id}/return?result=paid`);
    await Promise.all([pay(), pay(), user.ask("POST", `/payments/${payment.id}/reconcile`)]);
    left.bountyCents += 1_001;
  };
  const withdraw = async (walletType: "income" | "bounty", decision: object | null) => {
    const side = walletType === "income" ? "incomeCents" : "bountyCents";
    // The wallet type serves as the key, so a user's two withdrawals don't count as repeats of
    // each other.
    const body = { walletType, bindingId: user.bindingId, amount: "30", idempotencyKey: walletType };
    const reply = await twice("/wallet/withdrawals", body);
    if (reply.statusCode !== 200) return expect(reply.json().error.code).toBe("BALANCE_INSUFFICIENT");
    left[side] -= 3_000;
    left.frozenCents += 3_000;
    if (!decision) return;
    const address = `/admin/withdrawals/${reply.json().withdrawal.id}/review`;
    const administrator = administrators[position % administrators.length];
    // The decision goes out twice without an idempotency key. Both must answer 200, though the
    // frozen money may move only once.
    const replies = await Promise.all([1, 2].map(() => administrator?.ask("POST", address, decision)));
    expect(replies.map((reply) => reply?.statusCode)).toEqual([200, 200]);
    left.frozenCents -= 3_000;
    // Only the rejection has a `reason`, and it returns the 3,000 cents to their wallet. After
    // `mark_paid` they are gone from both.
    if ("reason" in decision) left[side] += 3_000;
  };
  // Rotated by position: user 0 leaves the income withdrawal pending and has the bounty one
  // rejected, user 1 has them rejected and paid, user 2 paid and pending.
  const decisions = [
    null,
    { decision: "reject", reason: "账户有误" },
    { decision: "mark_paid", providerReference: `P${position}` },
  ];
  // The income wallet can't cover everything. One transfer first leaves 2,999 cents, one short of
  // the withdrawal; the withdrawal first leaves 2,000, one short of a transfer, unless a rejection
  // brings the money back.
  await Promise.all([
    transfer("20.01", 2_001, "transfer-1"),
    transfer("20.01", 2_001, "transfer-2"),
    topUp(),
    withdraw("income", decisions[position % 3] ?? null),
    withdraw("bounty", decisions[(position + 1) % 3] ?? null),
  ]);
  return left;
}

test.each([
  { totalSlots: 1, how: "by its last slot" },
  { totalSlots: 7, how: "early" },
])("of a task that ends $how, the platform has booked exactly what it kept", async ({ totalSlots }) => {
  // The fee on this reward is no whole number of cents.
  const { publisher, task, signUp, submit, approve } = await openOrder(server, {
    unitRewardCents: 153,
    totalSlots,
  });
  // One after the other, since each step builds on the one before.
  for (const step of [signUp, submit, approve]) await step();
  advanceClock(25 * 3_600_000);
  if (totalSlots > 1)
    await publisher.ask("POST", `/publisher/tasks/${task.id}/end`, {
      expectedVersion: task.version,
      idempotencyKey: "end",
    });
  expect((await publisher.ask("GET", `/tasks/${task.id}`)).json().task.status).toBe("ended");
  expect(await findMismatches(server.db)).toEqual([]);
});
