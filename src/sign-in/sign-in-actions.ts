import type { AuthSession } from "../../contract/account";
import { agreementVersion, privacyVersion } from "../../rules/agreements";
import { isPhone } from "../../rules/phones";
import type { Action } from "../backend/actions";
import { ApiError, api } from "../backend/api";
import { dropOwnDrafts } from "../backend/drafts";
import { saveSession, session } from "../backend/session";
import { forgetUser, syncAll, syncPublic } from "../backend/synchronise";
import { byId, isShown } from "../common/dom";
import { statusMessage } from "../common/problem";
import { notify } from "../shell/toast";
import {
  gate,
  gateField,
  gateForm,
  gateMode,
  hideAuth,
  setAuthMode,
  setStatus,
  showAuth,
} from "./sign-in-gate";

/** What the gate's controls send. Their failures stand in the gate, where a toast would not be seen. */
export const signInActions: Action[] = [
  { control: "#kvlCaptchaRefresh", run: loadCaptcha },
  { control: "#kvlSmsSend", run: sendSms },
  { control: "#kvlAuthForm", on: "submit", run: submit },
];

/** How far the proof of the phone number has come. It lasts until somebody is signed in. */
const proof = { captchaId: "", smsChallengeId: "", token: "" };

const phoneText = () => gateField("phone").value.trim();
const startsWith = (error: unknown, kind: string) => error instanceof ApiError && error.code.startsWith(kind);

export function startSignInForm() {
  // Another number or code has to be proved anew.
  for (const name of ["phone", "smsCode"]) {
    gateField(name).addEventListener("input", () => {
      proof.token = "";
    });
  }
}

/** Registration begins with a picture, once the form is in view. */
export function prepareRegistration() {
  if (isShown(gate()) && gateMode() === "register" && !proof.captchaId && !proof.smsChallengeId) {
    void loadCaptcha();
  }
  // A captcha serves one SMS: with the code on its way, the form can go without.
  gateField("captchaCode").required = gateMode() === "register" && !proof.smsChallengeId;
}

async function loadCaptcha() {
  const picture = byId<HTMLImageElement>("kvlCaptchaImage");
  const button = byId<HTMLButtonElement>("kvlCaptchaRefresh");
  button.disabled = true;
  gateField("captchaCode").value = "";
  setStatus("正在加载图形验证码…", "news");
  try {
    const { captchaId, imageDataUrl } = await api("POST /auth/captcha", { body: { purpose: "register" } });
    if (!captchaId || !imageDataUrl) throw new Error("图形验证码返回格式不正确");
    proof.captchaId = captchaId;
    picture.src = imageDataUrl;
    picture.alt = "图形验证码，点击可刷新";
    setStatus("");
  } catch (error) {
    proof.captchaId = "";
    picture.removeAttribute("src");
    picture.alt = "加载失败，点击重试";
    setStatus(statusMessage(error));
  } finally {
    button.disabled = false;
  }
}

async function sendSms() {
  const captchaField = gateField("captchaCode");
  const captchaCode = captchaField.value.trim();
  if (!isPhone(phoneText())) return setStatus("请输入正确的11位手机号");
  const missing =
    (!captchaCode && "请先输入4位图形验证码") ||
    (captchaCode.length !== 4 && "请输入完整的4位图形验证码") ||
    (!proof.captchaId && "图形验证码已失效，请点击图片刷新");
  if (missing) {
    setStatus(missing);
    return captchaField.focus();
  }
  setStatus("正在发送短信验证码…", "news");
  byId("kvlSmsSend").textContent = "正在发送…";
  try {
    const { smsChallengeId, retryAfterSeconds } = await api("POST /auth/sms/send", {
      body: { phone: phoneText(), captchaId: proof.captchaId, captchaCode, purpose: "register" },
    });
    if (!smsChallengeId) throw new Error("短信验证返回格式不正确");
    Object.assign(proof, { captchaId: "", smsChallengeId, token: "" });
    captchaField.required = false;
    setStatus("验证码已发送，请注意查收", "news");
    startCountdown(retryAfterSeconds || 60);
  } catch (error) {
    startCountdown(0);
    // The next try needs another picture. Why this one failed stays to be read.
    if (startsWith(error, "CAPTCHA_")) await loadCaptcha();
    setStatus(statusMessage(error));
  }
}

let countdown: number | undefined;

function startCountdown(seconds: number) {
  clearTimeout(countdown);
  const button = byId<HTMLButtonElement>("kvlSmsSend");
  button.disabled = seconds > 0;
  button.textContent = seconds > 0 ? `${seconds}秒后重发` : "获取验证码";
  if (seconds > 0) countdown = window.setTimeout(() => startCountdown(seconds - 1), 1000);
}

const inviteCode = () => gateField("inviteCode").value.trim();

async function submit() {
  const registers = gateMode() === "register";
  if (!isPhone(phoneText())) return setStatus("请输入正确的11位手机号");
  if (registers && !/^(\d{6})?$/.test(inviteCode())) return setStatus("邀请码为6位数字，没有可不填");
  if (registers && !gateField("agreementAccepted").checked) {
    return setStatus("请先阅读并勾选用户协议和隐私政策");
  }
  setStatus(registers ? "正在验证并注册…" : "正在登录…", "news");
  try {
    const account = { phone: phoneText(), password: gateField("password").value };
    enter(registers ? await register(account) : await api("POST /auth/login", { body: account }));
  } catch (error) {
    if (startsWith(error, "SMS_")) proof.token = "";
    return setStatus(statusMessage(error));
  }
  await syncAll();
  notify(registers ? "注册成功，已连接真实后端" : "登录成功，真实数据已同步");
}

async function register(account: { phone: string; password: string }): Promise<AuthSession> {
  proof.token ||= await verifySms(account.phone);
  return api("POST /auth/register", {
    body: {
      ...account,
      smsVerificationToken: proof.token,
      agreementAccepted: true,
      userAgreementVersion: agreementVersion,
      privacyPolicyVersion: privacyVersion,
      ...(inviteCode() && { inviterPublicId: inviteCode() }),
    },
  });
}

async function verifySms(phone: string): Promise<string> {
  const smsCode = gateField("smsCode").value.trim();
  const { smsChallengeId } = proof;
  if (!smsCode || !smsChallengeId) throw new Error("请先获取并输入短信验证码");
  const { smsVerificationToken } = await api("POST /auth/sms/verify", {
    body: { phone, smsChallengeId, smsCode, purpose: "register" },
  });
  if (!smsVerificationToken) throw new Error("短信验证结果无效，请重新获取验证码");
  return smsVerificationToken;
}

/** Whoever was signed in before leaves nothing behind, and the form keeps no password for the next. */
function enter(next: AuthSession) {
  forgetUser();
  saveSession(next);
  Object.assign(proof, { captchaId: "", smsChallengeId: "", token: "" });
  startCountdown(0);
  hideAuth();
  gateForm().reset();
  setAuthMode("login");
}

/** Signs out on this device in any case, and tells whether the server has ended the session too. */
export async function logoutCurrentAccount(): Promise<{ serverRevoked: boolean; error: unknown }> {
  const request = session() ? api("POST /auth/logout") : Promise.resolve();
  const error: unknown = await request.then(
    () => null,
    (reason) => reason,
  );
  void dropOwnDrafts();
  saveSession(null);
  forgetUser();
  if (error) showAuth("本机已退出，服务器会话撤销失败；请重新登录后在登录设备管理中撤销该设备");
  else showAuth("已退出当前账号", "news");
  void syncPublic();
  return { serverRevoked: !error, error };
}
