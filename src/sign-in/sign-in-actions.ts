import type { AuthSession } from "../../contract/account";
import { agreementVersion, privacyVersion } from "../../rules/agreements";
import { isPhone } from "../../rules/phones";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import type { Action } from "../client/area";
import { dropOwnDrafts } from "../client/drafts";
import { saveSession, session } from "../client/session";
import { forgetUser, syncAll, syncPublic } from "../client/synchronise";
import { statusMessage } from "../common/problem";
import { markField } from "../shell/field-fault";
import { notify } from "../shell/toast";
import { forgetInvitation, keepInviteCode } from "./invitation";
import { isPublicSite } from "./operator";
import {
  gateField,
  gateForm,
  gateMode,
  hideAuth,
  registrationProof,
  setAuthMode,
  setStatus,
  showAuth,
} from "./sign-in-gate";
import { followTabUser } from "./tab-user";

/** What the gate's controls send. Their failures stand in the gate, where a toast would not be seen. */
export const signInActions: Action[] = [
  { control: "#kvlCaptchaRefresh", run: registrationProof.loadCaptcha },
  { control: "#kvlSmsSend", run: () => registrationProof.sendSms().then(keepInviteCode) },
  { control: "#kvlAuthForm", on: "submit", run: submit },
];

const phoneText = () => gateField("phone").value.trim();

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
    const account = { phone: phoneText(), password: gateField("password").value, keepsProof: true };
    const next = registers ? await register(account) : await api("POST /auth/login", { body: account });
    if (next.token && next.user) enter(next);
    else if (registers) return leadToSignIn("注册成功，请登录");
    else throw new Error("登录服务返回不完整，请稍后重试");
  } catch (error) {
    if (error instanceof ApiError && error.code === "PHONE_REGISTERED") return leadToSignIn(error.message);
    setStatus(statusMessage(error));
    if (error instanceof ApiError && error.code === "LOGIN_INVALID") markField(gateField("password"));
    return;
  }
  // Not awaited: on a slow line the form would still be busy for whoever signs in next.
  void syncAll().then(() => notify(welcome(registers)));
}

function welcome(registers: boolean): string {
  if (isPublicSite()) return registers ? "注册成功" : "登录成功";
  return registers ? "注册成功，已连接真实后端" : "登录成功，真实数据已同步";
}

function register(account: { phone: string; password: string; keepsProof: boolean }): Promise<AuthSession> {
  return registrationProof.use((smsVerificationToken) =>
    api("POST /auth/register", {
      body: {
        ...account,
        smsVerificationToken,
        agreementAccepted: true,
        userAgreementVersion: agreementVersion,
        privacyPolicyVersion: privacyVersion,
        ...(inviteCode() && { inviterPublicId: inviteCode() }),
      },
    }),
  );
}

/** Number and password stay filled in: after a lost reply they are those of the new account. */
function leadToSignIn(message: string) {
  registrationProof.forget();
  gateField("smsCode").value = "";
  setAuthMode("login");
  setStatus(message, "news");
}

/** Whoever was signed in before leaves nothing behind, and the form keeps no password for the next. */
function enter(next: AuthSession) {
  forgetUser();
  saveSession(next);
  followTabUser({ hasJustSignedIn: true });
  registrationProof.forget();
  hideAuth();
  forgetInvitation();
  gateForm().reset();
  setAuthMode("login");
}

/** Signs out on this device at once, and tells whether the server has ended the session too. */
export async function logoutCurrentAccount(): Promise<{ serverRevoked: boolean; error: unknown }> {
  const request = session() ? api("POST /auth/logout") : Promise.resolve();
  void dropOwnDrafts();
  saveSession(null);
  forgetUser();
  showAuth("已退出当前账号", "news");
  void syncPublic();
  const error: unknown = await request.then(
    () => null,
    (reason) => reason,
  );
  if (error && !session())
    setStatus("本机已退出，服务器会话撤销失败；请重新登录后在登录设备管理中撤销该设备");
  return { serverRevoked: !error, error };
}
