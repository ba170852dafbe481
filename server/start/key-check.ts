import { createHmac } from "node:crypto";
import { and, asc, isNotNull, sql } from "drizzle-orm";
import { accountDigest } from "../account/payout-bindings";
import { CannotStart } from "../base/cannot-start";
import { decrypt, digest, type Keys } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, hasTable } from "../database/connection";
import { identityChecks, keyFingerprints, payoutBindings, users } from "../database/schema";

/**
 * With another encryption key nothing stored could be read, and with another digest key one person could be verified
 * twice. So a database keeps the fingerprints of its keys, and is used with no others. Where people pay real money,
 * no stand-in may ever credit any. Whoever is refused leaves the data as they are: this comes before they are migrated.
 */
export async function checkKeys(db: Database, keys: Keys & Pick<Settings, "production">) {
  if (!(await hasTable(db, "key_fingerprints"))) return;
  // As text, because an earlier release may not have had all of the columns.
  const { rows } = await db.execute<{ stored: Record<string, unknown> }>(
    sql`SELECT to_jsonb(${keyFingerprints}) AS stored FROM ${keyFingerprints}`,
  );
  if (!rows[0]) return;
  const { production, encryption, digest } = rows[0].stored;
  if (production && !keys.production) {
    throw new CannotStart(
      "This database belongs to production: set NODE_ENV=production, or another DATABASE_URL or DATA_DIR",
    );
  }
  const isOf = (stored: unknown, key: Buffer) => stored === `\\x${fingerprint(key).toString("hex")}`;
  if (!isOf(encryption, keys.encryptionKey)) throw wrongKey("ENCRYPTION_KEY");
  if (!isOf(digest, keys.digestKey)) throw wrongKey("DIGEST_KEY");
}

/** The first server on a database keeps its keys' fingerprints there. */
export async function keepKeys(db: Database, keys: Keys & Pick<Settings, "production">) {
  if ((await db.$count(keyFingerprints)) > 0) return;
  await checkAgainstData(db, keys);
  const given = { encryption: fingerprint(keys.encryptionKey), digest: fingerprint(keys.digestKey) };
  // Of two servers that start at once, the first one's keys count.
  await db.insert(keyFingerprints).values(given).onConflictDoNothing();
  await checkKeys(db, keys);
}

const fingerprint = (key: Buffer) => createHmac("sha256", key).update("fingerprint").digest();

const wrongKey = (name: string) =>
  new CannotStart(`${name} is not the key that this database was written with: start with that one.`);

/** A database from before there were fingerprints: its oldest records must fit the keys. */
async function checkAgainstData(db: Database, keys: Keys) {
  const { query } = db;
  const named = await query.users.findFirst({ where: isNotNull(users.realNameEnc), orderBy: asc(users.id) });
  const hasPhone = and(isNotNull(users.phone), isNotNull(users.phoneDigest));
  const user = await query.users.findFirst({ where: hasPhone, orderBy: asc(users.id) });
  const check = await query.identityChecks.findFirst({ orderBy: asc(identityChecks.id) });
  const binding = await query.payoutBindings.findFirst({ orderBy: asc(payoutBindings.id) });

  function read(stored: Buffer) {
    try {
      return decrypt(stored, keys);
    } catch {
      throw wrongKey("ENCRYPTION_KEY");
    }
  }
  if (named?.realNameEnc) read(named.realNameEnc);
  const matches = [
    check?.identityDigest.equals(digest(read(check.numberEnc), keys)),
    binding?.accountDigest.equals(accountDigest(read(binding.accountEnc), keys)),
    user?.phoneDigest?.equals(digest(user.phone ?? "", keys)),
  ];
  if (matches.includes(false)) throw wrongKey("DIGEST_KEY");
}
