import { randomInt } from "node:crypto";
import { and, eq, ne } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type Database, only, type Tx } from "../database/connection";
import { inviteRelations, memberships, notices, users, wallets } from "../database/schema";
import { newId } from "../ids";
import { notFound } from "../refusal";
import type { Keys } from "../secrets";
import { withPhone } from "./one-person";

export type NewUser = Pick<typeof users.$inferInsert, "phone" | "passwordHash"> &
  Partial<Omit<typeof users.$inferInsert, "id">>;

/** What every new account finds among its official messages. */
const welcome = {
  channel: "official",
  type: "system",
  title: "欢迎来到榕帆集",
  body: "完成实名认证并绑定支付宝后即可提现。赏金只通过平台钱包结算，请勿私下交易，也不要向任何人提供验证码。",
} as const;

/** A user with everything that belongs to one: wallet, membership and the place in the invitation programme. */
export async function createUser(tx: Tx, values: NewUser, keys: Keys) {
  const id = newId<"user">();
  const newcomer = { id, personId: id, identityDigest: null };
  const person = values.phone ? await withPhone(tx, newcomer, values.phone, keys) : {};
  const digits = () => String(randomInt(10_000)).padStart(4, "0");
  const identity = { publicId: await freePublicId(tx), displayName: `榕帆用户_${digits()}`, ...values };
  const user = await only(
    tx
      .insert(users)
      .values({ ...newcomer, ...person, ...identity })
      .returning(),
  );
  await tx.insert(wallets).values({ userId: id });
  await tx.insert(memberships).values({ userId: id });
  await tx.insert(inviteRelations).values({ userId: id });
  await tx.insert(notices).values({ userId: id, ...welcome });
  return user;
}

/** The user's row, which every change of identity and payout accounts waits for. */
export function lockUser(tx: Tx, id: Id<"user">) {
  return only(tx.select().from(users).where(eq(users.id, id)).for("no key update"));
}

/** Another user by id, as long as the account exists. */
export async function findUser(db: Database | Tx, id: Id<"user">) {
  const [user] = await db
    .select()
    .from(users)
    .where(and(eq(users.id, id), ne(users.status, "deleted")));
  if (!user) throw notFound("用户不存在");
  return user;
}

export async function hasAccount(tx: Tx, phone: string): Promise<boolean> {
  return (await tx.$count(users, eq(users.phone, phone))) > 0;
}

/** Six digits, drawn at random so that nobody can count the users. */
async function freePublicId(tx: Tx): Promise<string> {
  for (;;) {
    const publicId = String(randomInt(100_000, 1_000_000));
    if ((await tx.$count(users, eq(users.publicId, publicId))) === 0) return publicId;
  }
}
