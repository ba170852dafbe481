import { addMinutes } from "../../rules/deadlines";
import type { AnyAsked } from "../asked";
import { checkAttempts, countAttempt, forgetAttempts } from "../attempts";
import { clock } from "../clock";
import type { Tx } from "../database/connection";
import { Refusal } from "../refusal";
import { isPassword } from "./passwords";

type From = Pick<AnyAsked, "networkAddress" | "settings">;

/** Comparing with it takes as long as with a real one, so that the time does not tell who has an account. */
const nobodysPassword = `${Buffer.alloc(16).toString("base64")}:${Buffer.alloc(32).toString("base64")}`;

const MOST_OF_AN_ADDRESS = 200;

const name = (phone: string, { networkAddress }: From) => `password:${phone}:${networkAddress}`;

/**
 * Compares a password, after ten wrong ones for a number from the same address only after a wait. The address
 * has a greater limit of its own: it could try the same few passwords with every number there is.
 */
export async function checkPassword(
  tx: Tx,
  account: { phone: string; passwordHash: string | undefined },
  password: string,
  from: From,
  { code, message } = { code: "PASSWORD_INCORRECT", message: "当前密码不正确" },
) {
  const attempt = name(account.phone, from);
  const address = `passwords:${from.networkAddress}`;
  const refusal = (seconds: number) => `密码错误次数过多，请${Math.ceil(seconds / 60)}分钟后再试`;
  const limit = { count: 10, until: addMinutes(clock.now(), 15), refusal };
  const limitOfAddress = { ...limit, count: MOST_OF_AN_ADDRESS };
  await countAttempt(tx, attempt, limit, from.settings);
  await checkAttempts(tx, address, limitOfAddress, from.settings);
  if (!(await isPassword(password, account.passwordHash || nobodysPassword))) {
    await countAttempt(tx, address, limitOfAddress, from.settings);
    throw new Refusal(code, message, { status: 400, keepsChanges: true });
  }
  await forgetAttempts(tx, attempt, from.settings);
}

/** Whoever has set a new password need not wait for the wrong ones before it. */
export const forgetWrongPasswords = (tx: Tx, phone: string, from: From) =>
  forgetAttempts(tx, name(phone, from), from.settings);
