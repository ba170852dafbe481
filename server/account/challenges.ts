import { and, eq, lt, or } from "drizzle-orm";
import type { ProofPurpose } from "../../contract/account";
import type { Id } from "../../contract/common";
import { addHours, addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { isId, newId } from "../base/ids";
import { digest } from "../base/secrets";
import type { Settings } from "../base/settings";
import type { Database, Tx } from "../database/connection";
import { challenges } from "../database/schema";

/**
 * The steps that prove a phone number (captcha, SMS code, proof) and the binding of a WeChat account. Each is a
 * secret that lives for minutes, is bound to what it was made for, and is known to the database only by its digest.
 */
export type Challenge = typeof challenges.$inferSelect;
type Type = Challenge["type"];

interface NewChallenge {
  purpose?: ProofPurpose;
  phone?: string;
  userId?: Id<"user"> | null;
  smsId?: Id<"challenge">;
  secret: string;
  minutes: number;
}

export async function openChallenge(
  tx: Tx,
  type: Type,
  { secret, minutes, ...boundTo }: NewChallenge,
  settings: Settings,
): Promise<Id<"challenge">> {
  const id = newId<"challenge">();
  const expiresAt = addMinutes(clock.now(), minutes);
  await tx
    .insert(challenges)
    .values({ id, type, ...boundTo, expiresAt, secretHash: digest(id + secret, settings) });
  return id;
}

export const isChallengeId = (id: string): id is Id<"challenge"> => isId(id);

/** Locks the row: of several answers at once each one counts. */
export async function lockChallenge(tx: Tx, type: Type, id: string): Promise<Challenge | undefined> {
  if (!isChallengeId(id)) return undefined;
  const [challenge] = await tx
    .select()
    .from(challenges)
    .where(and(eq(challenges.id, id), eq(challenges.type, type)))
    .for("update");
  return challenge;
}

export const isExpired = ({ expiresAt }: Challenge) => expiresAt <= clock.now();

export const isAnswer = (secret: string, { id, secretHash }: Challenge, settings: Settings) =>
  digest(id + secret, settings).equals(secretHash);

/**
 * When a user's sessions end, the links to bind a WeChat account must end too: they work without a session, for
 * whoever holds them.
 */
export async function endWechatRequests(tx: Tx, userId: Id<"user">) {
  await tx
    .update(challenges)
    .set({ status: "expired" })
    .where(
      and(eq(challenges.userId, userId), eq(challenges.type, "wechat"), eq(challenges.status, "pending")),
    );
}

export async function deleteOldChallenges(db: Database) {
  const expiredFor = (hours: number) => lt(challenges.expiresAt, addHours(clock.now(), -hours));
  // A crowd asks for hundreds of thousands of captchas a day.
  await db.delete(challenges).where(or(expiredFor(24), and(eq(challenges.type, "captcha"), expiredFor(1))));
}
