import { isPhone } from "../../rules/phones";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import { smsProof } from "../client/sms-proof";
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

/** How a visitor proves a phone number: captcha, SMS code, token, use. */
export function phoneProof({ purpose, field, captchaButton, smsButton, tell }: ProofForm) {
  const sms = smsProof(purpose);
  let captchaId = "";
  let countdown: number | undefined;

  const typed = (name: string) => field(name).value.trim();

  async function loadCaptcha(pressed?: HTMLElement) {
    const [picture, problem] = captchaButton().children as unknown as [HTMLImageElement, HTMLElement];
    // Who has an SMS and has not asked for a picture may be told something else meanwhile.
    const tellOfPicture = pressed || !sms.mayBeSent() ? tell : () => {};
    captchaButton().disabled = true;
    field("captchaCode").value = "";
    tellOfPicture("正在加载图形验证码…", "news");
    try {
      const captcha = await api("POST /auth/captcha", { body: { purpose } });
      if (!captcha.captchaId || !captcha.imageDataUrl) throw new Error("图形验证码返回格式不正确");
      captchaId = captcha.captchaId;
      picture.src = captcha.imageDataUrl;
      picture.alt = "图形验证码，点击可刷新";
      problem.textContent = "";
      tellOfPicture("");
    } catch (error) {
      captchaId = "";
      picture.removeAttribute("src");
      problem.textContent = "加载失败，点击重试";
      tellOfPicture(statusMessage(error));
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
      const secondsToWait = await sms.send({ phone, captchaId, captchaCode });
      captchaId = "";
      // The captcha was only needed for the SMS, which is on its way: the form can be sent without one.
      field("captchaCode").required = false;
      tell("验证码已发送，请注意查收", "news");
      countDown(Date.now() + secondsToWait * 1000);
    } catch (error) {
      countDown(0);
      // The next try needs another picture. Why this one failed stays to be read.
      if (error instanceof ApiError && error.code.startsWith("CAPTCHA_")) await loadCaptcha(smsButton());
      tell(statusMessage(error));
    }
  }

  /** By the clock, because the page may sleep while its owner reads the SMS. */
  function countDown(until: number) {
    clearTimeout(countdown);
    const seconds = Math.ceil((until - Date.now()) / 1000);
    smsButton().disabled = seconds > 0;
    smsButton().textContent = seconds > 0 ? `${seconds}秒后重发` : "获取验证码";
    if (seconds > 0) countdown = window.setTimeout(countDown, 1000, until);
  }

  function forget() {
    captchaId = "";
    sms.forget();
    countDown(0);
  }

  return {
    loadCaptcha,
    sendSms,
    use: <Reply>(write: (token: string) => Promise<Reply>) =>
      sms.use(typed("phone"), typed("smsCode"), write),
    forget,
    forgetSms: sms.forget,
    stopCountdown: () => countDown(0),
    hasCaptcha: () => captchaId !== "",
    mayHaveSms: sms.mayBeSent,
  };
}
