import { html } from "../../rules/markup";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import type { PageWords } from "./page";

export interface WechatAccount {
  openId: string;
  nickname: string;
  picture: Buffer | null;
}

/** What the server needs of the platform's WeChat official account. */
interface WechatChannel {
  /** Where users agree. WeChat leads them on to `returnAddress`, with the state and, if they agreed, a code. */
  authorizationUrl: (returnAddress: string, state: string) => string;
  /** Who agreed. A code serves once. */
  account: (code: string) => Promise<WechatAccount>;
}

const standIn: WechatChannel = {
  authorizationUrl: (returnAddress, state) => `${returnAddress}/stand-in?state=${state}`,
  account: async (nickname) => ({
    openId: `stand-in-${nickname}`,
    nickname,
    picture: Buffer.from(GREEN_DOT, "base64"),
  }),
};

const GREEN_DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mMwXZAPAAJSAUWbykpuAAAAAElFTkSuQmCC";

/** No official account is connected yet: a development server shows a page of its own instead. */
export function wechatChannel({ production }: Pick<Settings, "production">): WechatChannel {
  if (production) {
    throw new Refusal("WECHAT_BINDING_UNAVAILABLE", "微信绑定服务暂未开通", { status: 503 });
  }
  return standIn;
}

/** The stand-in's page: whoever enters the same nickname is the same WeChat user. */
export const standInPage = (state: string): PageWords => [
  "微信授权",
  "测试环境未接入微信，请填写一个微信昵称并选择结果",
  html`<form action="../callback">
<input type="hidden" name="state" value="${state}">
<input name="code" value="榕树下" maxlength="20" required aria-label="微信昵称">
<button class="main">同意授权</button>
</form>
<a href="../callback?state=${state}">拒绝</a>`,
];
