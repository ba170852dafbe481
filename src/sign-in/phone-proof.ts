import { isPhone } from "../../rules/phones";
import { ApiError, api } from "../backend/api";
import { statusMessage } from "../common/problem";

/** A form with the fields `phone`, `captchaCode` and `smsCode`. */
interface ProofForm {
  purpose: "register" | "reset_password";
  field: (name: string) => HTMLInputElement;
  /** It holds the picture. */
  captchaButton: () => HTMLButtonElement;
  smsButton: () => HTMLButtonElement;
  tell: (message: string, kind?: "problem" | "news") => void;
}

const isOfKind = (error: unknown, kind: string) => error instanceof ApiError && error.code.startsWith(kind);

/** How a visitor proves a phone number: captcha, SMS code, token, use. */
export function phoneProof({ purpose, field, captchaButton, smsButton, tell }: ProofForm) {
  let captchaId = "";
  let sms: { id: string; phone: string } | null = null;
  let token = "";
  let countdown: number | undefined;

  const typed = (name: string) => field(name).value.trim();

  function start() {
    // Another number or code has to be proved anew.
    for (const name of ["phone", "smsCode"]) {
      field(name).addEventListener("input", () => {
        token = "";
      });
    }
  }

  async function loadCaptcha() {
    const picture = captchaButton().firstElementChild as HTMLImageElement;
    captchaButton().disabled = true;
    field("captchaCode").value = "";
    tell("正在加载图形验证码…", "news");
    try {
      const captcha = await api("POST /auth/captcha", { body: { purpose } });
      if (!captcha.captchaId || !captcha.imageDataUrl) throw new Error("图形验证码返回格式不正确");
      captchaId = captcha.captchaId;
      picture.src = captcha.imageDataUrl;
      picture.alt = "图形验证码，点击可刷新";
      tell("");
    } catch (error) {
      captchaId = "";
      picture.removeAttribute("src");
      picture.alt = "加载失败，点击重试";
      tell(statusMessage(error));
    } finally {
      captchaButton().disabled = false;
    }
  }

  function ask(name: string, message: string) {
    tell(message);
    field(name).focus();
  }

  async function sendSms() {
    const [phone, captchaCode] = [typed("phone"), typed("captchaCode")];
    if (!isPhone(phone)) return ask("phone", "请输入正确的11位手机号");
    if (!captchaCode) return ask("captchaCode", "请先输入4位图形验证码");
    if (captchaCode.length !== 4) return ask("captchaCode", "请输入完整的4位图形验证码");
    if (!captchaId) return ask("captchaCode", "图形验证码已失效，请点击图片刷新");
    tell("正在发送短信验证码…", "news");
    smsButton().textContent = "正在发送…";
    try {
      const sent = await api("POST /auth/sms/send", { body: { phone, captchaId, captchaCode, purpose } });
      if (!sent.smsChallengeId) throw new Error("短信验证返回格式不正确");
      sms = { id: sent.smsChallengeId, phone };
      captchaId = token = "";
      // A captcha serves one SMS: with the code on its way, the form can go without.
      field("captchaCode").required = false;
      tell("验证码已发送，请注意查收", "news");
      countDown(sent.retryAfterSeconds || 60);
    } catch (error) {
      countDown(0);
      // The next try needs another picture. Why this one failed stays to be read.
      if (isOfKind(error, "CAPTCHA_")) await loadCaptcha();
      tell(statusMessage(error));
    }
  }

  function countDown(seconds: number) {
    clearTimeout(countdown);
    smsButton().disabled = seconds > 0;
    smsButton().textContent = seconds > 0 ? `${seconds}秒后重发` : "获取验证码";
    if (seconds > 0) countdown = window.setTimeout(() => countDown(seconds - 1), 1000);
  }

  async function verify(): Promise<string> {
    const [phone, smsCode] = [typed("phone"), typed("smsCode")];
    if (!smsCode || sms?.phone !== phone) throw new Error("请先获取并输入短信验证码");
    const { smsVerificationToken } = await api("POST /auth/sms/verify", {
      body: { phone, smsChallengeId: sms.id, smsCode, purpose },
    });
    if (!smsVerificationToken) throw new Error("短信验证结果无效，请重新获取验证码");
    return smsVerificationToken;
  }

  /** A token that was kept may have been spent by a request whose reply was lost: the same code gives another. */
  async function use<Reply>(send: (smsVerificationToken: string) => Promise<Reply>): Promise<Reply> {
    const wasKept = token !== "";
    token ||= await verify();
    try {
      return await send(token);
    } catch (error) {
      if (!isOfKind(error, "SMS_")) throw error;
      token = "";
      if (!wasKept) throw error;
      return use(send);
    }
  }

  function forget() {
    captchaId = token = "";
    sms = null;
    countDown(0);
  }

  return {
    start,
    loadCaptcha,
    sendSms,
    use,
    forget,
    stopCountdown: () => countDown(0),
    hasCaptcha: () => captchaId !== "",
    isSmsSent: () => sms !== null,
  };
}
