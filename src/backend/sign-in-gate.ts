/*
 * Passes a sign-in message, empty by default, on to `notify`.
 */
import { notify } from "../shell/toast";

export function showAuth(message = "") {
  notify(message);
}
