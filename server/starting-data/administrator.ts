import { eq } from "drizzle-orm";
import { hashPassword } from "../account/passwords";
import { createUser } from "../account/users";
import type { Database } from "../database/connection";
import { users } from "../database/schema";
import type { Settings } from "../settings";

/** Somebody has to be there who can review tasks and identities. */
export async function createFirstAdministrator(
  db: Database,
  { firstAdministrator }: Pick<Settings, "firstAdministrator">,
) {
  if (!firstAdministrator) return;
  if (await db.query.users.findFirst({ where: eq(users.role, "admin") })) return;
  const { phone, password } = firstAdministrator;
  const passwordHash = await hashPassword(password);
  await db.transaction((tx) =>
    createUser(tx, { phone, passwordHash, role: "admin", displayName: "平台运营" }),
  );
}
