import { html, type Markup } from "../../rules/markup";
import { withoutInvisible } from "../../rules/visible-text";
import { type ServiceFault, tellOutage } from "../base/outages";
import type { OutsideAccounts } from "../base/outside-settings";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { askService, readAnswer, refusedBy } from "./ask";
import type { PageWords } from "./page";

export interface WechatAccount {
  openId: string;
  nickname: string;
  picture: Buffer | null;
}

interface Visit {
  /** Whose account it is, in words that its owner knows */
  account: Markup;
  state: string;
  /** Where WeChat leads the user on to, with the state and, if he agreed, a code */
  returnAddress: string;
  userAgent: string;
}

/** What the server needs of the platform's WeChat official account. */
interface WechatChannel {
  /** The page to which QR code and link lead, and from which the user goes on to agree. */
  consentPage: (visit: Visit) => PageWords;
  /** Who agreed. A code serves once. What the user can do about a failure is told by a refusal. */
  account: (code: string) => Promise<WechatAccount>;
}

/** Whoever enters the same nickname is the same WeChat user. */
const standIn: WechatChannel = {
  consentPage: ({ state }) => [
    "微信授权",
    "测试环境未接入微信，请填写一个微信昵称并选择结果",
    html`<form action="callback">
<input type="hidden" name="state" value="${state}">
<input name="code" value="榕树下" maxlength="20" required aria-label="微信昵称">
<button class="main">同意授权</button>
</form>
<a href="callback?state=${state}">拒绝</a>`,
  ],
  account: async (nickname) => ({
    openId: `stand-in-${nickname}`,
    nickname,
    picture: Buffer.from(GREEN_DOT, "base64"),
  }),
};

const GREEN_DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mMwXZAPAAJSAUWbykpuAAAAAElFTkSuQmCC";

interface Token {
  openid: string;
  access_token: string;
  is_snapshotuser: number;
}

interface Person {
  nickname: string;
  headimgurl: string;
}

const officialAccount = ({ appId, secret }: NonNullable<OutsideAccounts["wechat"]>): WechatChannel => ({
  // WeChat lets only people agree: who comes to its page without a press on ours is shown a preview of ours.
  consentPage({ account, state, returnAddress, userAgent }) {
    if (!/MicroMessenger/i.test(userAgent))
      return [
        "请在微信中打开",
        "在榕帆集点“复制微信链接”，发给微信的“文件传输助手”后点开；或用微信“扫一扫”扫描榕帆集中的二维码",
      ];
    // WeChat wants the parameters in this order, and the end.
    const asked = new URLSearchParams({
      appid: appId,
      redirect_uri: returnAddress,
      response_type: "code",
      scope: "snsapi_userinfo",
      state,
    });
    const address = `https://open.weixin.qq.com/connect/oauth2/authorize?${asked}#wechat_redirect`;
    return [
      "绑定微信",
      html`${account}<br>微信询问是否提供昵称和头像时，请选择“允许”`,
      html`<a class="main" href="${address}">前往微信授权</a>`,
    ];
  },

  async account(code) {
    const asked = { appid: appId, secret, code, grant_type: "authorization_code" };
    const token = await askWechat<Token>("oauth2/access_token", asked);
    if (token.is_snapshotuser) throw new Refusal("WECHAT_PREVIEW", PREVIEW);
    const { openid = "", access_token = "" } = token;
    const person = await askWechat<Person>("userinfo", { access_token, openid, lang: "zh_CN" });
    return {
      openId: openid,
      nickname: withoutInvisible(person.nickname ?? "").trim(),
      picture: person.headimgurl ? await readPicture(person.headimgurl) : null,
    };
  },
});

/** The user of a preview exists nowhere else: money that is sent to him would be lost. */
const PREVIEW =
  "微信当前显示的是预览页，无法确认你的账号。请先点页面底部的“使用完整服务”，再返回榕帆集重新发起授权";

/** It refuses with status 200 too. */
async function askWechat<Answer extends object>(what: string, asked: Record<string, string>) {
  const address = `https://api.weixin.qq.com/sns/${what}?${new URLSearchParams(asked)}`;
  const answer = readAnswer<Answer & { openid: string; errcode: number }>(
    "WeChat",
    await askService("WeChat", address),
  );
  if (answer.errcode || !answer.openid) throw refusedBy("WeChat", answer.errcode);
  return answer;
}

/** Its address dies when the user takes another one, so the bytes are kept. The account is bound without them, too. */
const readPicture = (address: string) =>
  askService("WeChat's pictures", address).catch(({ message }: ServiceFault) => {
    tellOutage(message);
    return null;
  });

/** On a development server a page of its own stands for WeChat. */
export function wechatChannel({
  production,
  outside: { wechat },
}: Pick<Settings, "production" | "outside">): WechatChannel {
  if (!production) return standIn;
  if (wechat) return officialAccount(wechat);
  throw new Refusal("WECHAT_BINDING_UNAVAILABLE", "微信绑定服务暂未开通", { status: 503 });
}
