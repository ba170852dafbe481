import { and, eq, or, type SQL } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { sessions, users } from "../database/schema";
import type { SignedInUser } from "./asked";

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
  const hours = hoursUntil(await phoneHeldUntil(tx, userId));
  if (hours <= 0) return;
  throw new Refusal(
    "PHONE_HELD",
    `通过短信重置密码后，${PHONE_HELD_HOURS}小时内不能${operation}，请${hours}小时后再试`,
  );
}

const hoursUntil = (end: Date | null) =>
  Math.ceil(((end?.getTime() ?? 0) - clock.now().getTime()) / 3_600_000);

/**
 * With the number go all warnings and the way back, so a thief who has the password would take it first. It stays while
 * a device is new to the account: the owner was told of it, and has that time to set another password. The device on
 * which the account began is not new. Nor is one in a network known for longer: whoever clears his browser always has a
 * new one.
 */
export async function checkMayChangePhone(tx: Tx, { id, sessionId }: SignedInUser) {
  await checkNotJustReset(tx, id, "更换手机号");
  const isOwn = eq(sessions.userId, id);
  const first = (where?: SQL) =>
    only(tx.select().from(sessions).where(and(isOwn, where)).orderBy(sessions.createdAt).limit(1));
  const { deviceId, ipDigest } = await first(eq(sessions.id, sessionId));
  if ((await first()).deviceId === deviceId) return;
  const { createdAt } = await first(or(eq(sessions.deviceId, deviceId), eq(sessions.ipDigest, ipDigest)));
  const hours = hoursUntil(addHours(createdAt, PHONE_HELD_HOURS));
  if (hours <= 0) return;
  throw new Refusal(
    "PHONE_HELD",
    `在新设备上登录后，${PHONE_HELD_HOURS}小时内不能更换手机号，请用常用设备操作，或保持登录${hours}小时后再试`,
  );
}
