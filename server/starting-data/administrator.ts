/*
 * Creates an administrator from the settings when the database has none, and otherwise leaves it
 * alone. The password is checked and hashed first, then a transaction looks again and writes the
 * user.
 */
import { eq } from "drizzle-orm";
import { LONGEST_PASSWORD, SHORTEST_PASSWORD } from "../../contract/choices";
import { checkNewPassword } from "../account/password-strength";
import { hashPassword } from "../account/passwords";
import { createUser } from "../account/users";
import { CannotStart } from "../base/cannot-start";
import type { Settings } from "../base/settings";
import type { Database } from "../database/connection";
import { inTransaction } from "../database/connection";
import { users } from "../database/schema";

/** Somebody has to be there who can review tasks and identities. */
export async function createFirstAdministrator(db: Database, settings: Settings) {
  if (!settings.firstAdministrator) return;
  // Returning here skips the strength check and the hashing on later starts, whatever password is
  // still set.
  if (await db.query.users.findFirst({ where: eq(users.role, "admin") })) return;
  const { phone, password } = settings.firstAdministrator;
  checkStrength(password, phone);
  // Hashed outside the transaction, so that a retry does not repeat it.
  const passwordHash = await hashPassword(password);
  // Of several processes that start at once, the second sees the first one's administrator when it tries again.
  await inTransaction(db, async (tx) => {
    if (await tx.query.users.findFirst({ where: eq(users.role, "admin") })) return;
    // No administrator exists at this point, so the number belongs to an ordinary user, who is not
    // promoted.
    if (await tx.query.users.findFirst({ where: eq(users.phone, phone) }))
      throw new CannotStart("ADMIN_PHONE belongs to a user who has already registered: set another number.");
    await createUser(tx, { phone, passwordHash, role: "admin", displayName: "平台运营" }, settings);
  });
}

function checkStrength(password: string, phone: string) {
  const fault = new CannotStart(
    `ADMIN_PASSWORD must have ${SHORTEST_PASSWORD} to ${LONGEST_PASSWORD} characters, and be neither common nor contain ADMIN_PHONE`,
  );
  if (password.length < SHORTEST_PASSWORD || password.length > LONGEST_PASSWORD) throw fault;
  try {
    checkNewPassword(password, phone);
  } catch {
    // Replaces the error meant for users with one that names the setting to correct.
    throw fault;
  }
}
