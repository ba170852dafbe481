import { and, asc, eq, inArray, isNotNull, max, ne, or, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaMinute } from "../../rules/china-time";
import { addHours, IDENTITY_REST_DAYS } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { digest, type Keys } from "../base/secrets";
import { type Database, only, type Tx } from "../database/connection";
import { deletions, inviteRelations, users } from "../database/schema";

// Whoever deletes an account and opens another stays the same person, and is no newcomer a second time.

type Account = Pick<typeof users.$inferSelect, "id" | "personId" | "identityDigest">;

/** The columns of an account that takes a phone number. Until it is verified, the number tells who it is. */
export async function withPhone(tx: Tx, account: Account, phone: string, keys: Keys) {
  const phoneDigest = digest(phone, keys);
  const earlier = account.identityDigest
    ? undefined
    : await deletedPerson(tx, eq(users.phoneDigest, phoneDigest));
  return { phone, phoneDigest, personId: earlier ?? account.personId };
}

/** The columns of an account whose identity is verified. */
export async function withIdentity(tx: Tx, { id, personId }: Account, identityDigest: Buffer) {
  const earlier = await deletedPerson(tx, eq(users.identityDigest, identityDigest));
  if (earlier) return { identityDigest, personId: earlier };
  // Phone numbers are given out again: a deleted account with this number but another identity was somebody else's.
  const other = await deletedPerson(tx, and(eq(users.personId, personId), isNotNull(users.identityDigest)));
  return { identityDigest, personId: other ? id : personId };
}

export const IDENTITY_TAKEN = "该身份信息已用于其他账号";

/**
 * What stands against an identity being verified on an account: a fault, or else a doubt that an administrator decides.
 * Its closed holder may have stolen it, and loses it then.
 */
export async function readClaim(tx: Tx, userId: Id<"user">, identityDigest: Buffer) {
  const others = await tx.query.users.findMany({
    where: and(eq(users.identityDigest, identityDigest), ne(users.id, userId)),
  });
  const holder = others.find(({ status }) => status !== "deleted");
  if (holder?.status === "active") return { fault: IDENTITY_TAKEN, doubt: null };
  const deleted = others.filter((other) => other !== holder).map(({ id }) => id);
  const doubt = holder ? "该身份已用于停用的账号，需要人工审核。" : await doubtOfPair(tx, userId, deleted);
  return { fault: await faultOfResting(tx, deleted), doubt, holder };
}

/**
 * One person could earn as his own inviter, and be paid for both under one name. But a thief could also bind himself to
 * the owner of the identity, and delete his account: a plain refusal would shut the owner out for ever.
 */
async function doubtOfPair(tx: Tx, userId: Id<"user">, deleted: Id<"user">[]): Promise<string | null> {
  const isPair = or(
    and(eq(inviteRelations.userId, userId), eq(inviteRelations.inviterId, users.id)),
    and(eq(inviteRelations.inviterId, userId), eq(inviteRelations.userId, users.id)),
  );
  const [other] = await tx
    .select({ publicId: users.publicId })
    .from(users)
    .innerJoin(inviteRelations, isPair)
    .where(inArray(users.id, deleted))
    .limit(1);
  if (!other) return null;
  return `该身份曾用于已注销的用户 ${other.publicId} ，双方是邀请人和好友：可能是同一人邀请自己，也可能是身份被盗用。`;
}

async function faultOfResting(tx: Tx, deleted: Id<"user">[]): Promise<string | null> {
  const isErased = and(inArray(deletions.userId, deleted), eq(deletions.status, "executed"));
  const { last } = await only(
    tx
      .select({ last: max(deletions.dueAt) })
      .from(deletions)
      .where(isErased),
  );
  const free = last && addHours(last, IDENTITY_REST_DAYS * 24);
  if (!free || free <= clock.now()) return null;
  return `该身份信息的原账号已注销，${chinaMinute(free)} 起可以重新认证`;
}

async function deletedPerson(tx: Tx, isMeant: SQL | undefined): Promise<Id<"user"> | undefined> {
  const first = await tx.query.users.findFirst({
    columns: { personId: true },
    where: and(eq(users.status, "deleted"), isMeant),
    orderBy: asc(users.id),
  });
  return first?.personId;
}

/** For accounts from before there were such digests. A migration cannot do it, as it does not know the key. */
export async function addPhoneDigests(db: Database, keys: Keys) {
  for (;;) {
    const { rows } = await db.execute<{ phone: string }>(
      sql`SELECT phone FROM users WHERE phone_digest IS NULL AND phone IS NOT NULL LIMIT 1000`,
    );
    if (rows.length === 0) return;
    const digests = rows.map(({ phone }) => sql`(${phone}, ${digest(phone, keys)}::bytea)`);
    await db.execute(sql`
      UPDATE users SET phone_digest = made.digest FROM (VALUES ${sql.join(digests, sql`, `)}) made (phone, digest)
      WHERE users.phone = made.phone`);
  }
}
