/*
 * Gives test users money and a payout account. The money is booked through the ledger's own move,
 * so that balance and entries agree, and the account is bound without a review.
 */
import { replaceBinding } from "../account/payout-bindings";
import { newId } from "../base/ids";
import { encrypt } from "../base/secrets";
import { move } from "../ledger/move";
import type { TestServer, TestUser } from "./server";

export const ACCOUNT = "payee-account@example.com";
export const NAME = "张小明";

export async function fund(
  { db }: Pick<TestServer, "db">,
  { id }: Pick<TestUser, "id">,
  { incomeCents = 0, bountyCents = 0 }: { incomeCents?: number; bountyCents?: number },
) {
  await db.transaction(async (tx) => {
    // A new source key for each credit, so funding a user twice adds up and is not taken for a
    // repetition.
    const credit = (wallet: "income" | "bounty", kind: string, amountCents: number) =>
      move(tx, id, { wallet, kind, amountCents, sourceKey: `test:${newId()}` });
    // An amount of zero, also the default, books no entry.
    if (incomeCents) await credit("income", "benefit_reward", incomeCents);
    if (bountyCents) await credit("bounty", "recharge_confirmed", bountyCents);
  });
}

/** A user whose identity and payout account are verified. */
export async function newPayee(
  server: TestServer,
  money: Parameters<typeof fund>[2],
  binding: Partial<Parameters<typeof replaceBinding>[2]> = {},
) {
  const { db, settings } = server;
  const user = await server.newUser({ identityStatus: "verified", realNameEnc: encrypt(NAME, settings) });
  // The public id in front makes the account different for each user. A test that wants a shared
  // one passes it in binding, which is spread later.
  const account = `${user.publicId}-${ACCOUNT}`;
  const { id: bindingId } = await db.transaction((tx) =>
    replaceBinding(tx, user.id, { type: "alipay", status: "verified", account, ...binding }, settings),
  );
  await fund(server, user, money);
  // Pass the same key twice to test a repeated request.
  const withdraw = (
    walletType: "income" | "bounty",
    amount: string,
    idempotencyKey = `withdraw-${newId()}`,
  ) => user.ask("POST", "/wallet/withdrawals", { walletType, bindingId, amount, idempotencyKey });

  return { ...user, bindingId, withdraw };
}
