import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { SignedInUser } from "./asked";

const QUARTER_HOUR = 15;
/** For what is done all day, as in the console */
export const HALF_DAY = 12 * 60;

/**
 * For what would give the account or its money to whoever has got hold of a token, but not of the password. The app
 * asks for the password in place, and sends the same request again.
 */
export function checkRecentSignIn({ signedInAt }: SignedInUser, withinMinutes = QUARTER_HOUR) {
  if (signedInAt > addMinutes(clock.now(), -withinMinutes)) return;
  throw new Refusal("SIGN_IN_AGAIN", "为保障账号安全，请先输入登录密码", { status: 403 });
}
