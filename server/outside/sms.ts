import { setImmediate } from "node:timers/promises";
import { maskAccount } from "../../rules/masks";
import { ServiceFault } from "../base/outages";
import type { SmsTemplate } from "../base/outside-settings";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { askAliyun } from "./aliyun";
import { refusedBy } from "./ask";

/**
 * Carriers let no other texts through. The operator has submitted these word for word (OWNER.md): one that changes here
 * has to be approved anew. A code is easily talked out of somebody who does not know what it opens, so that comes first.
 */
export const smsTemplates: Record<SmsTemplate, (variable: string) => string> = {
  register: (code) => `用于注册账号，5分钟内有效。任何人向你索要都是诈骗。验证码：${code}`,
  reset_password: (code) => `用于重置登录密码，告诉他人会丢失账号。任何人向你索要都是诈骗。验证码：${code}`,
  change_phone: (code) =>
    `用于把账号的登录手机号换成本号，5分钟内有效。任何人向你索要都是诈骗。验证码：${code}`,
  security: (news) => `安全提醒：${news}。非本人操作或有疑问，请联系客服并重置密码。`,
  notice: (news) => `你有新的通知：${news}，请打开榕帆集查看。`,
};

/** The variable is a code, or news of 35 letters at most (`server/records/sms-news.ts`). */
type SendSms = (phone: string, template: SmsTemplate, variable: string) => Promise<void>;

const newsSubjects: Partial<Record<SmsTemplate, string>> = { security: "安全提醒", notice: "业务提醒" };

/** A development server writes the message to its log instead. */
const standIn: SendSms = async (phone, template, variable) => {
  const subject = newsSubjects[template] ?? "短信验证码";
  console.log(`${subject} ${maskAccount(phone)}：${smsTemplates[template](variable)}`);
};

export function smsChannel({ production, outside }: Pick<Settings, "production" | "outside">): SendSms {
  if (!production) return standIn;
  if (!outside.sms) throw new Refusal("SMS_UNAVAILABLE", "短信服务尚未开通，请稍后再试", { status: 503 });
  const { sign, templates, ...key } = outside.sms;
  return async (phone, template, variable) => {
    // After the reply to who does not wait for this: its time must not tell that there is a message.
    await setImmediate();
    const { Code } = await askAliyun<{ Code: string }>("SMS", key, {
      host: "dysmsapi.aliyuncs.com",
      action: "SendSms",
      version: "2017-05-25",
      query: {
        PhoneNumbers: phone,
        SignName: sign,
        TemplateCode: templates[template],
        TemplateParam: JSON.stringify({ [newsSubjects[template] ? "news" : "code"]: variable }),
      },
    });
    if (Code !== "OK") throw refusedBy("SMS", Code);
  };
}

/**
 * Whether a message that failed has surely not gone out, and may do so soon. The same request twice is two messages, so
 * one that got no answer is not repeated: a slow service has sent it.
 */
export const maySoonBeSent = (error: unknown) =>
  error instanceof ServiceFault &&
  /^(isp\.SYSTEM_ERROR|Throttling.*|ECONNREFUSED|ENOTFOUND|EAI_AGAIN)$/.test(error.code);

const reasons: Record<string, string> = {
  "isv.MOBILE_NUMBER_ILLEGAL": "该手机号无法接收短信，请核对号码",
  "isv.BUSINESS_LIMIT_CONTROL": "该手机号收到的验证码已达上限，请一小时后或明天再试",
};

/** For who waits for a code. All other reasons are the operator's, who finds them in the log. */
export const whyNotSent = (error: unknown) =>
  (error instanceof ServiceFault && reasons[error.code]) || "短信暂时无法发送，请一分钟后再试";
