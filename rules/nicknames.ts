import { NICKNAME_LENGTH_FAULT } from "../contract/choices";
import { asRead } from "./visible-text";

/** Why nobody may go by this name; null when anybody may. */
export function nicknameFault(name: string): string | null {
  const read = asRead(name);
  if (read === "") return NICKNAME_LENGTH_FAULT;
  // Single strokes count as letters, but nicknames use them as dots and bars.
  const withoutPunctuation = read.replace(/[\p{P}\p{S}丶丨丿灬ー]/gu, "");
  return /官方|客服|管理员|\d{7}/.test(withoutPunctuation) ? "昵称不能冒充平台身份或包含联系方式" : null;
}
