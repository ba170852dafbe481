import { asRead } from "./visible-text";

/** Words by which people lure each other off the platform or out of their codes. */
const forbiddenWords = [
  "微信",
  "加我",
  "手机号",
  "手机号码",
  "电话",
  "qq",
  "二维码",
  "转账",
  "付款",
  "验证码",
];

export const FORBIDDEN_WORDS_REFUSAL = "为保护交易安全，请勿发送联系方式、验证码或私下交易信息";

export function hasForbiddenWord(text: string): boolean {
  const read = asRead(text);
  return forbiddenWords.some((word) => read.includes(word));
}
