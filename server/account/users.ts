import { randomInt } from "node:crypto";
import { eq } from "drizzle-orm";
import { newId } from "../base/ids";
import type { Keys } from "../base/secrets";
import { only, type Tx } from "../database/connection";
import { inviteRelations, memberships, notices, users, wallets } from "../database/schema";
import { switchedOff } from "../records/configuration";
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

export async function hasAccount(tx: Tx, phone: string): Promise<boolean> {
  return (await tx.$count(users, eq(users.phone, phone))) > 0;
}

/** More are needed only when nearly all numbers are taken. */
const MOST_DRAWS = 1000;

/** Six digits, drawn at random so that nobody can count the users. */
async function freePublicId(tx: Tx): Promise<string> {
  for (let draw = 0; draw < MOST_DRAWS; draw++) {
    const publicId = String(randomInt(100_000, 1_000_000));
    if ((await tx.$count(users, eq(users.publicId, publicId))) === 0) return publicId;
  }
  throw switchedOff("registrationEnabled");
}
