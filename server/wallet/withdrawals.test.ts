/*
 * Follows withdrawals from the request to the administrator's decision: refusals, daily limits,
 * payment, return, and the warnings shown to who pays. The tests act through HTTP and reach into
 * the database where a state has no request of its own here. They share one server and one
 * administrator, so each makes its own users, looks for its own ids in the administrator's lists,
 * and undoes changes that would reach beyond them.
 */
import { and, eq, ne, sql } from "drizzle-orm";
import { expect, test } from "vitest";
import { replaceBinding } from "../account/payout-bindings";
import { newId } from "../base/ids";
import { payoutBindings, revenue, users, versions, withdrawals } from "../database/schema";
import { ACCOUNT, NAME, newPayee } from "../testing/money";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });

/**
 * Income, bounty and frozen cents, in this order in the expectations below.
 */
const balances = async (user: TestUser) => {
  const { account } = (await user.ask("GET", "/wallet")).json();
  return [account.income_balance_cents, account.bounty_balance_cents, account.frozen_cents];
};
const review = (id: string, body: object) =>
  administrator.ask("POST", `/admin/withdrawals/${id}/review`, body);

// The last row asks for far more than the 200 yuan in the wallet and still gets the limit's
// message, which pins that the limit is checked before the balance.
test.each([
  { wallet: "income", amount: "0", code: "AMOUNT_INVALID", message: "收益钱包1元起提，请输入整数金额" },
  { wallet: "income", amount: "12.5", code: "AMOUNT_INVALID", message: "收益钱包1元起提，请输入整数金额" },
  { wallet: "bounty", amount: "1e3", code: "AMOUNT_INVALID", message: "悬赏钱包提现仅支持整数金额" },
  { wallet: "bounty", amount: "1", code: "AMOUNT_INVALID", message: "提现金额需大于手续费" },
  { wallet: "income", amount: "101", code: "BALANCE_INSUFFICIENT", message: "提现金额不能超过可提现余额" },
  { wallet: "bounty", amount: "201", code: "BALANCE_INSUFFICIENT", message: "提现金额不能超过悬赏钱包余额" },
  { wallet: "bounty", amount: "20001", code: "WITHDRAWAL_LIMIT_REACHED", message: "单笔最多提现20000元" },
] as const)("$amount yuan from the $wallet balance: $message", async ({ wallet, amount, code, message }) => {
  const user = await newPayee(server, { incomeCents: 10_000, bountyCents: 20_000 });
  const reply = await user.withdraw(wallet, amount);
  expect(reply.json().error).toMatchObject({ code, message });
  // A refused request leaves the balances as they were, with nothing frozen.
  expect(await balances(user)).toEqual([10_000, 20_000, 0]);
});

test("money only goes to the verified user's own verified account", async () => {
  const user = await newPayee(server, { incomeCents: 10_000 });
  const other = await newPayee(server, {});
  const ask = (bindingId: string) =>
    user.ask("POST", "/wallet/withdrawals", {
      walletType: "income",
      bindingId,
      amount: "10",
      idempotencyKey: `to-${bindingId}`,
    });
  // A binding of somebody else is refused with the same code as one's own that is not verified.
  expect((await ask(other.bindingId)).json().error.code).toBe("PAYOUT_BINDING_INVALID");
  await server.db
    .update(payoutBindings)
    .set({ status: "pending" })
    .where(eq(payoutBindings.id, user.bindingId));
  expect((await ask(user.bindingId)).json().error.code).toBe("PAYOUT_BINDING_INVALID");
  await server.db.update(users).set({ identityStatus: "pending" }).where(eq(users.id, user.id));
  // The binding is still pending, so this code shows that the identity is checked first. The key
  // is the same as in the request before: a refused write does not hold on to its key.
  expect((await ask(user.bindingId)).json().error.code).toBe("REAL_NAME_REQUIRED");
});

test("of requests sent at once only three a day pass, and the other wallet has three of its own", async () => {
  const user = await newPayee(server, { incomeCents: 10_000, bountyCents: 10_000 });
  // Six requests at once compete for three places. Without the lock on the wallet several could
  // count the same earlier requests and pass together.
  const replies = await Promise.all(Array.from({ length: 6 }, () => user.withdraw("income", "10")));
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 200, 200, 409, 409, 409]);
  // Three times 1,000 cents went from the income balance to the frozen part: 10,000 - 3,000 =
  // 7,000.
  expect(await balances(user)).toEqual([7_000, 10_000, 3_000]);
  expect((await user.withdraw("bounty", "10")).statusCode).toBe(200);
});

test("a withdrawal is paid out less its fee, once, and its payee is seen only by who pays", async () => {
  const user = await newPayee(server, { bountyCents: 30_000 });
  const asked = await user.withdraw("bounty", "250");
  const { withdrawal } = asked.json();
  // The fee is taken out of the amount and not added to it. All 25,000 cents are frozen, 30,000 -
  // 25,000 = 5,000 stay, and 25,000 - 250 = 24,750 are to be paid out.
  expect(withdrawal).toMatchObject({ amountCents: 25_000, feeCents: 250, status: "处理中" });
  expect(await balances(user)).toEqual([0, 5_000, 25_000]);

  // Found by id, because the list also holds withdrawals that other tests left on the shared
  // server.
  const request = async () => {
    const { items } = (await administrator.ask("GET", "/admin/withdrawals")).json();
    return items.find(({ id }: { id: string }) => id === withdrawal.id);
  };
  expect(await request()).toMatchObject({
    payoutCents: 24_750,
    isUserDisabled: false,
    payee: { type: "alipay", account: `${user.publicId}-${ACCOUNT}`, name: NAME },
  });
  expect((await user.ask("GET", "/admin/withdrawals")).statusCode).toBe(403);

  const paid = { decision: "mark_paid", providerReference: "2026082500001" };
  // The same decision by the same administrator, sent twice at once, succeeds both times but must
  // take effect once. The balances and the single fee row below prove that.
  const decisions = await Promise.all([review(withdrawal.id, paid), review(withdrawal.id, paid)]);
  expect(decisions.map(({ statusCode }) => statusCode)).toEqual([200, 200]);
  // Another reference would mean a second payment, so it is a conflict, and the message names the
  // reference already recorded.
  const other = await review(withdrawal.id, { ...paid, providerReference: "2026082500002" });
  expect(other.json().error).toEqual({
    code: "STATE_CONFLICT",
    message: expect.stringContaining("已打款，流水号 2026082500001"),
  });
  // A paid withdrawal can no longer be returned; otherwise the user would have the money twice.
  expect((await review(withdrawal.id, { decision: "reject", reason: "重复" })).statusCode).toBe(409);
  // Two people may write the same reference, such as 支付宝, and have both paid.
  const colleague = await server.newUser({ role: "admin" });
  const twice = await colleague.ask("POST", `/admin/withdrawals/${withdrawal.id}/review`, paid);
  expect(twice.json().error.message).toContain("重复支付");

  // The frozen 25,000 are gone as a whole: the fee does not come back to the user.
  expect(await balances(user)).toEqual([0, 5_000, 0]);
  expect(await request()).toMatchObject({ payee: { name: NAME }, providerReference: "2026082500001" });
  const { metrics } = (await administrator.ask("GET", "/admin/finance/summary")).json();
  // This figure covers the whole server. It is exact because none of the tests above has a
  // withdrawal paid; one added before this test would change it.
  expect(metrics.paidWithdrawalCents).toBe(24_750);
  const fees = await server.db.select().from(revenue).where(eq(revenue.sourceId, withdrawal.id));
  // The fee of 250 cents is 2.50 yuan, or 2,500,000 micros. A single row shows that the repeated
  // decisions booked it once.
  expect(fees.map(({ commissionMicros }) => commissionMicros)).toEqual([2_500_000]);
  const { items } = (await user.ask("GET", "/wallet/withdrawals")).json();
  expect(items).toMatchObject([{ id: withdrawal.id, status: "已到账" }]);

  // Nowhere in the database does the account or the name stand in the clear.
  const { rows: tables } = await server.db.execute<{ name: string }>(
    sql`SELECT table_name AS name FROM information_schema.tables WHERE table_schema = 'public'`,
  );
  // Guards the loop below, which would pass without checking anything if the query found no
  // tables.
  expect(tables.length).toBeGreaterThan(20);
  // Each row is cast to text as a whole, so columns added later are searched without a change
  // here. The table's name is given to expect to show where a match was found.
  for (const { name } of tables) {
    const { rows } = await server.db.execute(
      sql`SELECT 1 FROM ${sql.identifier(name)} t WHERE t::text LIKE ${`%${ACCOUNT}%`} OR t::text LIKE ${`%${NAME}%`}`,
    );
    expect(rows, name).toEqual([]);
  }
});

test("whoever has paid learns that a colleague was faster, also while hundreds wait", async () => {
  const user = await newPayee(server, { incomeCents: 10_00 });
  const { id } = (await user.withdraw("income", "10")).json().withdrawal;
  // Read before the payment, so the copies made from this row below are still pending.
  const [asked] = await server.db.select().from(withdrawals).where(eq(withdrawals.id, id));
  await review(id, { decision: "mark_paid", providerReference: "2026082500011" });
  const others = Array.from({ length: 200 }, () => ({ ...asked, id: newId<"withdrawal">() }));
  await server.db.insert(withdrawals).values(others as (typeof withdrawals.$inferInsert)[]);
  const { items } = (await administrator.ask("GET", "/admin/withdrawals")).json();
  // The copies are removed before the expectation, so that a failure does not leave 200 pending
  // rows to the tests that follow.
  await server.db.delete(withdrawals).where(and(eq(withdrawals.userId, user.id), ne(withdrawals.id, id)));
  // The paid withdrawal has to stay in the list although 200 pending ones compete for room in it.
  expect(items).toContainEqual(expect.objectContaining({ id, status: "paid" }));
});

test("one payment closes one withdrawal, also when two are decided at once", async () => {
  const [first, second] = [
    await newPayee(server, { incomeCents: 10_00 }),
    await newPayee(server, { incomeCents: 10_00 }),
  ];
  const ids: string[] = [];
  // Asked one after the other, so that ids stand in the order of the users, which the choice of
  // closed and open below relies on.
  for (const user of [first, second]) ids.push((await user.withdraw("income", "10")).json().withdrawal.id);
  // The second is the same number with its first eight digits in full width, as a Chinese keyboard
  // may type them. It must be recognised as the same payment.
  const typed = ["2026082500009", "２０２６０８２５00009"];
  const replies = await Promise.all(
    ids.map((id, position) => review(id, { decision: "mark_paid", providerReference: typed[position] })),
  );
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 409]);

  // Which of the two wins is left open, so the expectations follow the reply that succeeded.
  const [closed, open] = replies[0]?.statusCode === 200 ? [first, second] : [second, first];
  const refused = replies.find(({ statusCode }) => statusCode === 409);
  // The refusal names the user and the amount the payment is registered with, which lets the
  // administrator find the mix-up.
  expect(refused?.json().error.message).toContain(`已登记在用户 ${closed.publicId} 的提现 ¥10.00 上`);
  // The loser's 1,000 cents stay frozen: the refused decision leaves that withdrawal undecided.
  expect([await balances(closed), await balances(open)]).toEqual([
    [0, 0, 0],
    [0, 0, 10_00],
  ]);
});

test("a returned withdrawal comes back whole, and may be returned again without effect", async () => {
  const user = await newPayee(server, { bountyCents: 30_000 });
  const { id } = (await user.withdraw("bounty", "250")).json().withdrawal;
  const returned = { decision: "reject", reason: "收款账户姓名不符" };
  // The attempt number is passed as the message, so a failure tells which of the two it was.
  for (const attempt of [1, 2]) expect((await review(id, returned)).statusCode, `${attempt}`).toBe(200);
  // The 250 cents of fee come back too, which makes the full 30,000 again.
  expect(await balances(user)).toEqual([0, 30_000, 0]);
  const { ledger } = (await user.ask("GET", "/wallet")).json();
  // Newest first. There is one return entry despite two decisions, and the freeze stays visible
  // because it is hidden only for paid withdrawals.
  expect(ledger.map(({ kind }: { kind: string }) => kind)).toEqual([
    "withdrawal_rejected",
    "withdrawal_freeze",
    "recharge_confirmed",
  ]);
});

test("a payout that arrived proves the name of the WeChat account", async () => {
  // This server has to allow payouts to WeChat; where they are off, the request would be refused
  // and there would be no withdrawal to pay.
  const user = await newPayee(server, { incomeCents: 1_000 }, { type: "wechat" });
  const { id } = (await user.withdraw("income", "10")).json().withdrawal;
  await review(id, { decision: "mark_paid", providerReference: "W1" });
  const binding = await server.db.query.payoutBindings.findFirst({
    where: eq(payoutBindings.id, user.bindingId),
  });
  expect(binding?.nameChecked).toBe(true);
});

test("while withdrawals are switched off nothing is frozen", async () => {
  const user = await newPayee(server, { incomeCents: 1_000 });
  const data = { withdrawalsEnabled: false };
  // The configuration is kept as versions, and the highest one holds. Version 2 switches
  // withdrawals off.
  await server.db.insert(versions).values({ type: "system_config", key: "", version: 2, data });
  const refused = await user.withdraw("income", "10");
  // Switched on again before the expectations, because the setting reaches the whole server and a
  // failure here would otherwise spoil later tests.
  await server.db.insert(versions).values({ type: "system_config", key: "", version: 3, data: {} });
  expect([refused.statusCode, refused.json().error.code]).toEqual([503, "WITHDRAWALS_DISABLED"]);
  // This takes the entire balance, so it can only succeed if the refused request froze nothing.
  expect((await user.withdraw("income", "10")).statusCode).toBe(200);
});

test("who pays is told that the payout account was replaced, or the user's account shut, after it asked", async () => {
  const user = await newPayee(server, { bountyCents: 30_000 });
  const { id } = (await user.withdraw("bounty", "250")).json().withdrawal;
  // The status is checked along with the warnings: neither a new account nor a ban decides the
  // withdrawal, they are only told to who pays.
  const expectTold = async (warnings: object) => {
    const { items } = (await administrator.ask("GET", "/admin/withdrawals")).json();
    expect(items).toContainEqual(expect.objectContaining({ id, status: "pending", ...warnings }));
  };
  const bind = (account: string) =>
    server.db.transaction((tx) =>
      replaceBinding(tx, user.id, { type: "alipay", status: "pending", account }, server.settings),
    );
  // Bound anew, it is another record, but the money still goes where its owner wants it.
  await bind(`${user.publicId}-${ACCOUNT}`);
  await expectTold({ isPayeeReplaced: false, isUserDisabled: false });
  // A different account this time, so the money would no longer go where its owner now wants it.
  await bind(`new-${user.publicId}-${ACCOUNT}`);
  const ban = { userId: user.id, action: "ban", reason: "刷单", idempotencyKey: id };
  await administrator.ask("POST", "/admin/violations", ban);
  await expectTold({ isPayeeReplaced: true, isUserDisabled: true });
});
