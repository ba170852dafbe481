import { SHORTEST_PASSWORD } from "../../contract/choices";
import { isPhone } from "../../rules/phones";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { saveSession, session } from "../client/session";
import { byId, fieldOf, onInside } from "../common/dom";
import { statusMessage } from "../common/problem";
import { closeLayer, openLayer } from "../shell/layers";
import { phoneProof } from "./phone-proof";
import { gate, gateField, hideAuth, setAuthMode, setStatus, showAuth, writeStatus } from "./sign-in-gate";

const panel = () => byId("kvlPasswordReset");
const part = <Kind extends HTMLElement>(name: string) =>
  panel().querySelector(`[data-phase6-reset-${name}]`) as Kind;
const field = (name: string) => fieldOf(part("form"), name);
const tell = (message: string, kind?: "problem" | "news") => writeStatus(part("status"), message, kind);

const proof = phoneProof({
  purpose: "reset_password",
  field,
  captchaButton: () => part("captcha"),
  smsButton: () => part("sms"),
  tell,
});

export const passwordResetActions: Action[] = [
  { control: "[data-phase6-reset-captcha]", run: proof.loadCaptcha },
  { control: "[data-phase6-reset-sms]", run: proof.sendSms },
  { control: "[data-phase6-reset-form]", on: "submit", run: resetPassword },
];

export function startPasswordReset() {
  for (const place of [gate(), byId("passwordDialog"), byId("kvlRealServicePage")])
    onInside(place, "click", "[data-phase6-forgot]", open);
  onInside(gate(), "click", "[data-phase6-reset-close]", close);
}

/** The form is in the page only once it is wanted: password managers would take it for part of the sign-in. */
const unbuilt = () => panel().querySelector("template");

/** An SMS that has come meanwhile still counts: another one would be refused for a minute. */
function open() {
  if (session()) showAuth();
  const template = unbuilt();
  template?.replaceWith(template.content);
  if (!field("phone").value) field("phone").value = gateField("phone").value;
  field("captchaCode").required = !proof.mayHaveSms();
  openLayer(panel());
  void proof.loadCaptcha();
}

/** Who is signed in goes back to where he was asked for his password. */
function close() {
  proof.stopCountdown();
  closeLayer(panel());
  if (session()) hideAuth();
}

export function forgetPasswordReset() {
  // The page may have been reloaded since the SMS was sent.
  if (unbuilt()) return proof.forgetSms();
  proof.forget();
  part<HTMLFormElement>("form").reset();
}

async function resetPassword() {
  const phone = field("phone").value.trim();
  const newPassword = field("newPassword").value;
  if (newPassword !== field("confirmPassword").value) return tell("两次输入的新密码不一致");
  if (!isPhone(phone) || newPassword.length < SHORTEST_PASSWORD)
    return tell("请完整填写正确的手机号和新密码");
  tell("正在验证并重置密码…", "news");
  try {
    await proof.use((smsVerificationToken) =>
      api("POST /auth/password/reset", { body: { phone, newPassword, smsVerificationToken } }),
    );
  } catch (error) {
    return tell(statusMessage(error));
  }
  forgetPasswordReset();
  // The server has ended all sessions of this user.
  saveSession(null);
  close();
  setAuthMode("login");
  gateField("phone").value = phone;
  gateField("password").value = "";
  setStatus("密码已重置，请使用新密码登录", "news");
}
