import { timingSafeEqual } from "node:crypto";
import type { Id } from "../../contract/common";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { digest, type Keys } from "../base/secrets";
import type { SignedInUser } from "./asked";

export const QUARTER_HOUR = 15;
/** For what is done all day, as in the console */
export const HALF_DAY = 12 * 60;

/**
 * For what would give the account or its money to whoever has got hold of a token, but not of the password. The app
 * asks for the password in place, and sends the same request again. `operation` completes "the password is for …":
 * somebody else may have begun it on an unlocked phone.
 */
export function checkRecentSignIn(
  { typedPasswordAt }: SignedInUser,
  withinMinutes = QUARTER_HOUR,
  operation = "",
) {
  if (typedPasswordAt && typedPasswordAt > addMinutes(clock.now(), -withinMinutes)) return;
  throw new Refusal("SIGN_IN_AGAIN", "为保障账号安全，请先输入登录密码", {
    status: 403,
    details: { operation },
  });
}

/**
 * What an app gets for the password that was typed into it, and sends along with its requests. It tells when that was,
 * and counts with its own session only. Whoever has copied the token does not have it.
 */
export function passwordProof(sessionId: Id<"session">, typedAt: Date, keys: Keys): string {
  const time = typedAt.getTime();
  return `${time}.${digest(`password-proof:${sessionId}:${time}`, keys).toString("base64url")}`;
}

export function timeOfProof(proof: string, sessionId: Id<"session">, keys: Keys): Date | null {
  const typedAt = new Date(Number.parseInt(proof, 10));
  const [given, right] = [proof, passwordProof(sessionId, typedAt, keys)].map((text) => Buffer.from(text));
  const isRight = given && right && given.length === right.length && timingSafeEqual(given, right);
  return isRight ? typedAt : null;
}
