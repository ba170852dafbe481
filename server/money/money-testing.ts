/*
 * Prepares users with money and a verified payout account for tests. newPayee creates the user,
 * writes identity and binding straight into the database, funds the wallets through move and
 * returns a shortcut for withdrawals.
 */
import { eq } from "drizzle-orm";
import { payoutBindings, users } from "../database/schema";
import { newId } from "../ids";
import { digest, encrypt } from "../secrets";
import type { TestServer, TestUser } from "../testing";
import { move } from "./move";

export const ACCOUNT = "payee-account@example.com";
export const NAME = "张小明";

export async function fund(
  { db }: TestServer,
  { id }: TestUser,
  { incomeCents = 0, bountyCents = 0 }: { incomeCents?: number; bountyCents?: number },
) {
  await db.transaction(async (tx) => {
    // Every credit gets a fresh source key, so funding the same user again is a movement of its
    // own.
    const credit = (wallet: "income" | "bounty", kind: string, amountCents: number) =>
      move(tx, id, { wallet, kind, amountCents, sourceKey: `test:${newId()}` });
    // A sum of 0 writes no entry at all.
    if (incomeCents) await credit("income", "benefit_reward", incomeCents);
    if (bountyCents) await credit("bounty", "recharge_confirmed", bountyCents);
  });
}

/** A user whose identity and payout account are verified. */
export async function newPayee(
  server: TestServer,
  money: Parameters<typeof fund>[2],
  binding: Partial<typeof payoutBindings.$inferInsert> = {},
) {
  const { db, settings } = server;
  const user = await server.newUser();
  // The public id in front gives each payee an account, and so a digest, of their own.
  const account = `${user.publicId}-${ACCOUNT}`;
  await db
    .update(users)
    .set({ identityStatus: "verified", realNameEnc: encrypt(NAME, settings) })
    .where(eq(users.id, user.id));
  const bindingId = newId<"binding">();
  // Values in binding override the defaults. An id given there would not reach withdraw, which
  // keeps asking with bindingId.
  await db.insert(payoutBindings).values({
    id: bindingId,
    userId: user.id,
    type: "alipay",
    status: "verified",
    accountEnc: encrypt(account, settings),
    accountDigest: digest(account, settings),
    accountMasked: "pay****.com",
    ...binding,
  });
  await fund(server, user, money);
  // Pass the same idempotencyKey twice to test a repeated request; by default each call has a new
  // one.
  const withdraw = (
    walletType: "income" | "bounty",
    amount: string,
    idempotencyKey = `withdraw-${newId()}`,
  ) => user.ask("POST", "/wallet/withdrawals", { walletType, bindingId, amount, idempotencyKey });

  return { ...user, bindingId, withdraw };
}
