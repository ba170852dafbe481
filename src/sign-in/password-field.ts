/*
 * Builds the markup shared by forms that ask for a password: an input with the contract's length
 * limits, and the button whose clicks `startPasswordReset` listens for.
 */
import { LONGEST_PASSWORD, SHORTEST_PASSWORD } from "../../contract/choices";
import { html } from "../common/markup";

export function passwordField(
  label: string,
  name: string,
  hint: "current-password" | "new-password",
  placeholder = "",
) {
  return html`<label class="field">${label}<input name="${name}" type="password" autocomplete="${hint}" minlength="${SHORTEST_PASSWORD}"
  maxlength="${LONGEST_PASSWORD}" required placeholder="${placeholder}" /></label>`;
}

export const forgotLink = html`<button type="button" class="link" data-phase6-forgot>忘记密码？</button>`;
