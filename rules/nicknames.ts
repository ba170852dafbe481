import { NICKNAME_LENGTH_FAULT } from "../contract/choices";
import { asRead } from "./visible-text";

/**
 * What the platform, its staff and its notices go by. A newcomer is called "榕帆用户_5821". Trades and boasts pass, such
 * as 安全员 and 审核快.
 */
const platformWords = [
  /榕帆(?!用户\d{4}$)|(?:^|[^上])官方|客服|平[台臺]|系[统統](?!工程$)|管理[员員]|[运運][营營][团團][队隊]|[财財][务務](?!自由)/,
  /(安全|[审審]核|[风風][控险險]|仲裁|[结結]算|[申投][诉訴]|[举舉][报報]|提[现現]|支付|退款|[赔賠]付|理[赔賠]|[资資]金|[认認][证證]|交易|任[务務]|[运運][营營]|[账賬帳用客][号號户戶]|服[务務]|消息|通知|[帮幫]助).{0,2}(中心|[专專][员員]|人[员員]|小[组組]|通知|提醒)/,
  /([审審]核|[风風]控|仲裁|[结結]算)[员員部]|工作人[员員]|人工服[务務]/,
  /admin(?!ton)|official|system/,
  // Greek and Cyrillic letters that pass for Latin ones among those
  /[a-z][\p{sc=Greek}\p{sc=Cyrillic}]|[\p{sc=Greek}\p{sc=Cyrillic}][a-z]/u,
];

/** Why nobody may go by this name; null when anybody may. */
export function nicknameFault(name: string): string | null {
  const read = asRead(name);
  if (read === "") return NICKNAME_LENGTH_FAULT;
  // Single strokes count as letters, but nicknames use them as dots and bars.
  const withoutPunctuation = read.replace(/[\p{P}\p{S}丶丨丿灬ー]/gu, "");
  if (platformWords.some((words) => words.test(withoutPunctuation)) || /\d{7}/.test(withoutPunctuation))
    return "昵称不能冒充平台身份或包含联系方式";
  // Six could be another's user number.
  return /\d{6}/.test(withoutPunctuation) ? "昵称中的数字不能连续超过5位" : null;
}
