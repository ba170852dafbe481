import { and, asc, eq, isNotNull, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { digest, type Keys } from "../base/secrets";
import type { Database, Tx } from "../database/connection";
import { users } from "../database/schema";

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
