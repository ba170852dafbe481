import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { users } from "../database/schema";

/** So long whoever owns the card can take the account back from somebody who talked a code out of him. */
export const PHONE_HELD_HOURS = 24;

export async function phoneHeldUntil(tx: Tx, userId: Id<"user">) {
  return (await only(tx.select({ until: users.phoneHeldUntil }).from(users).where(eq(users.id, userId))))
    .until;
}

/**
 * What could not be put right afterwards waits for a while after a reset by SMS: the number, the name, the inviter, the
 * payee and large payments.
 */
export async function checkNotJustReset(tx: Tx, userId: Id<"user">, operation: string) {
  const heldUntil = (await phoneHeldUntil(tx, userId))?.getTime() ?? 0;
  const hours = Math.ceil((heldUntil - clock.now().getTime()) / 3_600_000);
  if (hours <= 0) return;
  throw new Refusal(
    "PHONE_HELD",
    `通过短信重置密码后，${PHONE_HELD_HOURS}小时内不能${operation}，请${hours}小时后再试`,
  );
}
