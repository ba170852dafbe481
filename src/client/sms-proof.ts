import type { ProofPurpose } from "../../contract/account";
import { SMS_CODE_MINUTES } from "../../rules/deadlines";
import { readStoredJson, store } from "../common/storage";
import { api } from "./api";
import { ApiError, isUnanswered } from "./api-error";

interface SmsRequest {
  phone: string;
  captchaId: string;
  captchaCode: string;
}

interface Sms {
  id: string;
  phone: string;
  goodUntil: number;
}

/** The requests that prove a phone number: an SMS for a captcha, a token for its code, and the token's use. */
export function smsProof(purpose: ProofPurpose) {
  const key = `kvl.sms.${purpose}.v1`;
  const stored = readStoredJson(key) as Sms | null;
  let sms = stored && stored.goodUntil > Date.now() ? stored : null;
  /** For the next page: an old phone or a chat app drops this one, with its tab, while its owner reads the SMS. */
  const keep = (known: typeof sms) => store(key, known && JSON.stringify(known));
  if (!sms) keep(null);
  /**
   * A request without an answer, whose SMS may have arrived. Sent again, it gives the id of that SMS and sends no
   * other.
   */
  let unanswered: SmsRequest | null = null;
  /**
   * Kept until the proof has been used: a write whose reply was lost has spent the code, and is answered again only
   * with the same token.
   */
  let verified: { phone: string; smsCode: string; token: string } | null = null;

  /** Gives the seconds until the next SMS may be asked for. */
  async function send(request: SmsRequest): Promise<number> {
    // Without an answer another SMS may have come, whose code does not fit this one.
    keep(null);
    const sent = await api("POST /auth/sms/send", { body: { ...request, purpose } }).catch((error) => {
      if (isUnanswered(error)) unanswered = request;
      else {
        if (unanswered?.captchaId === request.captchaId) unanswered = null;
        if (!unanswered) keep(sms);
      }
      throw error;
    });
    if (!sent.smsChallengeId) throw new Error("短信验证返回格式不正确");
    forget();
    sms = {
      id: sent.smsChallengeId,
      phone: request.phone,
      goodUntil: Date.now() + SMS_CODE_MINUTES * 60_000,
    };
    keep(sms);
    return sent.retryAfterSeconds || 60;
  }

  async function tokenFor(phone: string, smsCode: string): Promise<string> {
    if (verified?.phone === phone && verified.smsCode === smsCode) return verified.token;
    if (smsCode && unanswered?.phone === phone) await send(unanswered);
    if (!smsCode || sms?.phone !== phone) throw new Error("请先获取并输入短信验证码");
    const { smsVerificationToken: token } = await api("POST /auth/sms/verify", {
      body: { phone, smsChallengeId: sms.id, smsCode, purpose },
    });
    if (!token) throw new Error("短信验证结果无效，请重新获取验证码");
    verified = { phone, smsCode, token };
    return token;
  }

  async function use<Reply>(phone: string, smsCode: string, write: (token: string) => Promise<Reply>) {
    return write(await tokenFor(phone, smsCode)).catch((error) => {
      if (error instanceof ApiError && error.code.startsWith("SMS_")) verified = null;
      throw error;
    });
  }

  function forget() {
    sms = unanswered = verified = null;
    keep(null);
  }

  return { send, use, forget, mayBeSent: () => sms !== null || unanswered !== null };
}
