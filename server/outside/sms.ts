import { maskAccount } from "../../rules/masks";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";

/**
 * For providers that want templates. 短信验证码: the three `warnings` of `phone-proof.ts`, each with its six digits.
 * 业务提醒: the title of a notice and "，请打开榕帆集查看。", in the morning after a time, "23:10 ". 安全提醒: the whole body of each
 * notice whose `type` is "security"; for a number that was taken away (`phone-change.ts`) with the account before it.
 */
type SendSms = (
  phone: string,
  subject: "短信验证码" | "安全提醒" | "业务提醒",
  text: string,
) => Promise<void>;

/** No provider is connected yet: a development server writes the message to its log instead. */
export function smsChannel({ production }: Pick<Settings, "production">): SendSms {
  if (production) throw new Refusal("SMS_UNAVAILABLE", "短信服务尚未开通，请稍后再试", { status: 503 });
  return async (phone, subject, text) => console.log(`${subject} ${maskAccount(phone)}：${text}`);
}
